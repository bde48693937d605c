// The warnings and the error of one request, which go to the client at the end of the reply.
#pragma once

#include <string>
#include <vector>

#include "svclayer/service/messages.h"

namespace svclayer {

// Thrown, it fails the verb that is being served.
struct Diagnostic {
  // The text gets the SQLSTATE in brackets in front, and is cut to what clients have room for.
  Diagnostic(protocol::DiagnosticType type, protocol::Component component,
             std::u16string_view sqlState, std::u16string_view message, int32_t nativeCode = 0);
  // Adds a sentence in brackets, for which a long text is cut.
  void append(std::u16string_view sentence);

  std::u16string text;
  protocol::DiagnosticType type;
  protocol::Component component;
  int32_t nativeCode;
  protocol::Verb verb = {};
  int32_t column = 0;
};

class BREMDIAG {
 public:
  // A record for one of the service's own messages, in the client's language.
  Diagnostic make(protocol::DiagnosticType type, const ServiceMessage& message,
                  const std::string& argument = {}) const;
  Diagnostic make(const AdminError& error) const;

  // The record is put down to the current verb.
  void add(Diagnostic record);
  void warn(const ServiceMessage& message, const std::string& argument = {});
  // Warns that the value of a column or parameter was cut, once for each position in a reply.
  void warnOfTruncation(int32_t position);

  protocol::ReturnCode returnCode() const;

  std::vector<Diagnostic> records;
  protocol::Verb currentVerb = {};
  std::string locale;
};

}  // namespace svclayer
