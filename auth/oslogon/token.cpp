// A token comes from the peer, so no size in it is believed before it has been checked.
#include "auth/oslogon/token.h"

#include <cstring>

#include "auth/mechanism.h"
#include "svclayer/config/attribute_wire.h"

namespace auth {
namespace {

using svclayer::AttributeList;

// Reading and writing must use the same setting, or the texts come out garbled.
constexpr bool kScrambled = true;

// Copies the head because a list inside a block need not be aligned. The place must hold at least
// a whole head.
uint32_t sizeOfListAt(const char* place) {
  BREM_AttrList head;
  std::memcpy(&head, place, sizeof head);
  return head.allocated;
}

AttributeList takeList(std::string_view& block) {
  // This has to come first: sizeOfListAt copies a whole head, and removing more than the view
  // holds is undefined.
  require(BREM_AttrList_IsValid(block.data(), block.size()), VGSS_S_DEFECTIVE_TOKEN);
  AttributeList list(reinterpret_cast<const BREM_AttrList*>(block.data()));
  block.remove_prefix(sizeOfListAt(block.data()));
  return list;
}

const BREM_Attr* findOfType(const AttributeList& list, uint32_t id, BREM_AttrType type) {
  const BREM_Attr* found = list.find(id);
  // Without this a text sent where a number belongs would be read as a number.
  require(BREM_Attr_GetType(found) == type, VGSS_S_DEFECTIVE_TOKEN);
  return found;
}

}  // namespace

// With 200 bytes allocated and 120 used in the first list, the second starts at 200 and the gap
// stays zero. size_ must be declared before bytes_, whose allocation uses it.
TokenBlock::TokenBlock(const BREM_AttrList& first, const BREM_AttrList& second)
    : size_(first.allocated + second.allocated),
      bytes_(static_cast<char*>(MMFLAT_NewClear(size_))) {
  if (!bytes_) throw std::bad_alloc();
  std::memcpy(bytes_.get(), &first, first.used);
  std::memcpy(bytes_.get() + first.allocated, &second, second.used);
}

// Releasing first keeps the owner from freeing the block again; after an earlier release there is
// nothing left to discard.
TokenBlock::~TokenBlock() { discard(release()); }

void TokenBlock::discard(void* block) {
  if (!block) return;
  const uint32_t first = sizeOfListAt(static_cast<char*>(block));
  // Both sizes are read before the overwriting starts, since it destroys the heads. A plain memset
  // before a free could be optimized away.
  explicit_bzero(block, first + sizeOfListAt(static_cast<char*>(block) + first));
  MMFLAT_Free(block);
}

Token Token::split(std::string_view block) {
  Token token;
  token.entries = takeList(block);
  token.echoed = takeList(block);
  // A token is exactly two lists, so leftover bytes are refused.
  require(block.empty(), VGSS_S_DEFECTIVE_TOKEN);
  return token;
}

Token Token::read(STRM_Stream& stream) {
  Token token;
  BRADM_Stream_GetAttrListEx(&stream, token.entries.address(), kScrambled);
  BRADM_Stream_GetAttrListEx(&stream, token.echoed.address(), kScrambled);
  // Tested before the general check, which would blame the peer for our own lack of memory.
  require(stream.error != STRM_Stream::kNoMemory, VGSS_S_NO_MEMORY);
  require(stream.error == STRM_Stream::kSound, VGSS_S_DEFECTIVE_TOKEN);
  return token;
}

void Token::write(STRM_Stream& stream) const {
  BRADM_Stream_PutAttrListEx(&stream, entries.get(), kScrambled);
  BRADM_Stream_PutAttrListEx(&stream, echoed.get(), kScrambled);
}

int32_t Token::integer(TokenEntry entry) const {
  return BREM_Attr_GetInteger(findOfType(entries, entry, kBREM_TYPE_INTEGER));
}

const char* Token::text(TokenEntry entry) const {
  return BREM_Attr_GetString(findOfType(entries, entry, kBREM_TYPE_STRING));
}

}  // namespace auth
