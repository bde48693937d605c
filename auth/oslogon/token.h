// What the two sides of an operating-system logon send each other. A token is two attribute lists:
// the first has the entries below, the second is only echoed by the service. In memory the lists'
// blocks lie one after the other; on the wire they are written with their texts scrambled.
#pragma once

#include <string_view>

#include "svclayer/config/attribute_list.h"
#include "svclayer/runtime/owned.h"

namespace auth {

enum TokenEntry : uint32_t {
  kVersionEntry = 1,  // in all but the first request, which has the next two
  kLowestVersionEntry = 2,
  kHighestVersionEntry = 3,
  kUserEntry = 4,  // texts are empty in replies
  kPasswordEntry = 5,
  kHostUserEntry = 6,
  kHostPasswordEntry = 7,
  kResultEntry = 9,
  kNewPasswordEntry = 10,
  kMayPromptEntry = 11,
};

inline constexpr int32_t kTokenVersion = 1;
enum LogonResult : int32_t { kMustChangePassword = 5, kLoggedOn = 6 };

// The memory form of a token. It is overwritten when it goes, as it holds passwords.
class TokenBlock {
 public:
  TokenBlock(const BREM_AttrList& first, const BREM_AttrList& second);
  ~TokenBlock();

  void* data() const { return bytes_.get(); }
  uint32_t size() const { return size_; }
  // The caller gives the block to `discard`.
  void* release() { return bytes_.release(); }
  static void discard(void* block);

 private:
  uint32_t size_;
  svclayer::Owned<char> bytes_;
};

// What is malformed or missing throws the Failure VGSS_S_DEFECTIVE_TOKEN.
struct Token {
  static Token split(std::string_view block);
  static Token read(STRM_Stream& stream);
  void write(STRM_Stream& stream) const;

  int32_t integer(TokenEntry entry) const;
  const char* text(TokenEntry entry) const;

  svclayer::AttributeList entries, echoed;
};

}  // namespace auth
