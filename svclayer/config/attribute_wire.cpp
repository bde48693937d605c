// The wire forms of attribute lists and entities. A count from the wire reserves nothing: reading
// simply ends where the data does.
//
// A list is its count in four bytes and then, for each attribute, its identifier and its type as
// compact numbers, and its value. One integer 5 with the identifier 7 is
//
//   00000001  07 03 00000005
#include "svclayer/config/attribute_wire.h"

#include "svclayer/runtime/ciphers.h"
#include "svclayer/runtime/wire_stream.h"

namespace {

using namespace svclayer;

// A scrambled text is padded to a multiple of this, so that its size says little about a password.
constexpr size_t kScrambledBlock = 100;

bool isScrambled(uint32_t id, bool scramble) {
  return scramble && id != kBREM_ATTRIB_BREMDATASOURCE_CUSTOMPROPERTIES;
}

void putScrambled(STRM_Stream& stream, const char* text) {
  const size_t mostBytes =
      std::strlen(text) * (stream.transliterator ? stream.charSizes.remoteMin : 1);
  // At least half a block is left for the header and the filler: up to 49 bytes take 100, and up to
  // 149 take 200.
  const size_t blockSize =
      (mostBytes + kScrambledBlock * 3 / 2) / kScrambledBlock * kScrambledBlock;
  if (STRM_MakeRoom(&stream, STRM_Stream::kEscapedSize + 1 + blockSize))
    STRM_PutCipherString(&stream, text, SCRYP_sCode_Encrypt, blockSize);
}

std::string getScrambled(STRM_Stream& stream) {
  const std::string_view wire = stream.getRawString();
  std::string text(wire);
  // A zero byte marks a scrambled text; a peer may also send a plain one.
  if (wire.starts_with('\0')) {
    uint32_t length = 0;
    if (SCRYP_sCode_Decrypt(wire.data() + 1, wire.size() - 1, text.data(), text.size(), &length,
                            nullptr) != kOk) {
      stream.fail(STRM_Stream::kBadLength);
      length = 0;
    }
    text.resize(length);
  }
  TransliterationHandle* handle = stream.transliterator;
  if (!handle) return text;
  std::string local(text.size() * stream.charSizes.localMax, '\0');
  local.resize(std::max(
      handle->ToLocal(handle, text.data(), text.size(), local.data(), local.size(), nullptr), 0));
  return local;
}

void putValue(STRM_Stream& stream, const BREM_Attr* attribute, bool scramble) {
  uint32_t length;
  switch (attribute->type) {
    case kBREM_TYPE_STRING:
      if (isScrambled(attribute->id, scramble))
        return putScrambled(stream, BREM_Attr_GetString(attribute));
      return stream.putString(BREM_Attr_GetString(attribute));
    case kBREM_TYPE_BINARY: {
      const void* bytes = BREM_Attr_GetBinary(attribute, &length);
      return STRM_PutBinary(&stream, bytes, length);
    }
    case kBREM_TYPE_DOUBLE: return stream.putFixed(BREM_Attr_GetDouble(attribute));
    case kBREM_TYPE_BOOLEAN: return stream.putFixed<uint8_t>(BREM_Attr_GetBoolean(attribute));
    default: return stream.putFixed(BREM_Attr_GetInteger(attribute));
  }
}

// Null when memory runs out or the type is unknown.
BREM_Attr* getValue(STRM_Stream& stream, BREM_AttrList** list, uint32_t id, uint32_t type,
                    bool scramble) {
  switch (type) {
    case kBREM_TYPE_INTEGER:
    case kBREM_TYPE_TIME: {
      BREM_Attr* added = BREM_AttrList_AddInteger(list, id, stream.getFixed<int32_t>());
      if (added) added->type = type;
      return added;
    }
    case kBREM_TYPE_STRING:
      return BREM_AttrList_AddString(
          list, id,
          (isScrambled(id, scramble) ? getScrambled(stream) : stream.getString()).c_str());
    case kBREM_TYPE_BINARY: {
      const std::string_view bytes = stream.getBinary();
      return BREM_AttrList_AddBinary(list, id, bytes.data(), bytes.size());
    }
    case kBREM_TYPE_DOUBLE: return BREM_AttrList_AddDouble(list, id, stream.getFixed<double>());
    case kBREM_TYPE_BOOLEAN: return BREM_AttrList_AddBoolean(list, id, stream.getFixed<uint8_t>());
  }
  stream.fail(STRM_Stream::kBadValue);
  return nullptr;
}

// Reads a count, and that many times what `readOne` reads.
template <typename ReadOne>
void getCounted(STRM_Stream& stream, ReadOne readOne) try {
  for (uint32_t left = stream.getFixed<uint32_t>(); left > 0 && stream.error == STRM_Stream::kSound;
       --left)
    readOne();
} catch (const std::bad_alloc&) {
  stream.fail(STRM_Stream::kNoMemory);
}

}  // namespace

void BRADM_Stream_PutAttrListEx(STRM_Stream* stream, const BREM_AttrList* list, bool scramble) {
  stream->putFixed<uint32_t>(list ? list->count : 0);
  for (const BREM_Attr* each = BREM_AttrList_GetFirst(list); each;
       each = BREM_AttrList_GetNext(list, each)) {
    stream->putSigned(each->id);
    stream->putSigned(each->type);
    putValue(*stream, each, scramble);
  }
}

void BRADM_Stream_GetAttrListEx(STRM_Stream* stream, BREM_AttrList** list, bool scramble) {
  BREM_AttrList* unwanted = nullptr;
  if (!list) list = &unwanted;
  getCounted(*stream, [&] {
    const uint32_t id = stream->getSigned();
    const uint32_t type = stream->getSigned();
    const BREM_Attr* added = getValue(*stream, list, id, type, scramble);
    if (!added) return stream->fail(STRM_Stream::kNoMemory);
    if (stream->error != STRM_Stream::kSound) BREM_AttrList_Delete(list, added);
  });
  BREM_AttrList_Destroy(unwanted);
}

void BRADM_Stream_PutAttrList(STRM_Stream* stream, const BREM_AttrList* list) {
  BRADM_Stream_PutAttrListEx(stream, list, false);
}
void BRADM_Stream_GetAttrList(STRM_Stream* stream, BREM_AttrList** list) {
  BRADM_Stream_GetAttrListEx(stream, list, false);
}

void BRADM_Stream_PutEntity(STRM_Stream* stream, const BRADM_NamedEntity* entity) {
  stream->putSigned(entity ? entity->id : 0);
  stream->putString(entity ? entity->name.c_str() : "");
  stream->putSigned(entity ? entity->number : 0);
  BRADM_Stream_PutAttrList(stream, entity ? entity->attributes.get() : nullptr);
}

void BRADM_Stream_GetEntity(STRM_Stream* stream, BRADM_NamedEntity* entity) try {
  BRADM_NamedEntity read{stream->getSigned(), stream->getString(), stream->getSigned(), {}};
  BRADM_Stream_GetAttrList(stream, read.attributes.address());
  if (entity) *entity = std::move(read);
} catch (const std::bad_alloc&) {
  stream->fail(STRM_Stream::kNoMemory);
}

void BRADM_Stream_PutEntityList(STRM_Stream* stream, const BRADM_EntityList* list) {
  stream->putFixed<int32_t>(list ? BRADM_EntityList_GetCount(list) : 0);
  uint32_t position;
  for (const BRADM_Entity* each = BRADM_EntityList_GetFirst(list, &position); each;
       each = BRADM_EntityList_GetNext(list, &position)) {
    stream->putSigned(each->type);
    BRADM_Stream_PutAttrList(stream, each->attributes.get());
  }
}

void BRADM_Stream_GetEntityList(STRM_Stream* stream, BRADM_EntityList* list) {
  getCounted(*stream, [&] {
    const int32_t type = stream->getSigned();
    AttributeList attributes;
    BRADM_Stream_GetAttrList(stream, attributes.address());
    if (!list || stream->error != STRM_Stream::kSound) return;
    if (BRADM_EntityList_Add(list, type, attributes.get()) != 0) throw std::bad_alloc();
    attributes.release();
  });
}
