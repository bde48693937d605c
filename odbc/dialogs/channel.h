// What the libraries and the program odbcdialogs say to each other over a socket.
//
// The library begins with a request for a window, and the program ends with kClosed. In between,
// the setup sheet may ask for its values to be saved, any number of times:
//
//   library   kSetupSheet {DSN, Host, ..., driver}        kRefused {text}              kSaved
//   program                            kSave {DSN, Host, ...}       kSave {DSN, ...}        kClosed
//
// On the wire a message is its kind and its number of fields, then each name and value with its
// length in front. Numbers have 32 bits, in the machine's order.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

namespace odbc::dialogs {

// A data source's keywords appear under their own long names.
using Fields = std::map<std::string, std::string>;

namespace field {
inline constexpr char kName[] = "DSN";
inline constexpr char kBlock[] = "block";  // the bytes of a LogonDialogParams
inline constexpr char kCaption[] = "caption";
inline constexpr char kText[] = "text";
inline constexpr char kDriver[] = "driver";
inline constexpr char kDriverFile[] = "driver file";
inline constexpr char kStoredTranslatorName[] = "stored translator name";
inline constexpr char kStoredTranslatorPath[] = "stored translator path";
inline constexpr char kStoredTranslatorOption[] = "stored translator option";
// These count by being there.
inline constexpr char kCancelled[] = "cancelled";
inline constexpr char kNameIsFixed[] = "name is fixed";
inline constexpr char kHasLogo[] = "has logo";
inline constexpr char kMayReplace[] = "may replace";
}  // namespace field

struct Message {
  enum class Kind : uint32_t {
    // Requests for a window.
    kSetupSheet,
    kConnectDialog,
    kLdapDialog,
    kLogonDialog,
    kMessageBox,
    // From the program.
    kSave,
    kClosed,
    // The answers to kSave.
    kSaved,
    kRefused,
    kExistsAlready,
  };

  // Empty for a field that isn't there.
  std::string operator[](const std::string& name) const;
  bool has(const std::string& name) const { return fields.contains(name); }

  Kind kind;
  Fields fields;
};

// Where the program finds its end of the socket.
inline constexpr int kProgramSocket = 3;

// Both wait as long as it takes and raise no signal. They give false or nothing when the other side
// has gone, or talks nonsense.
bool send(int socket, const Message& message);
std::optional<Message> receive(int socket);

}  // namespace odbc::dialogs
