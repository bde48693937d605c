// Reading the binary schema file. Every count, offset and length in it is checked before it is
// believed.
//
// A request that names a table goes to that table's part of a section; any other reads the whole
// section and lets the search object select. Finding a name takes one pass over the table section,
// so the last names found are remembered, each with all the tables that have it.
//
// A record with the text "ab", a NULL text, the number 7 and a NULL number:
//
//   10 00 00 00   02 00 00 00 61 62   FF FF FF FF   31 07 00 00 00   30
#include "engine/catalog/binary_schema.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <vector>

#include "engine/base/connection.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/catalog/system_catalog.h"
#include "engine/tree/schema/object_fields.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "platform/trusted_file.h"

namespace engine {
namespace {

constexpr size_t kMaxBodyBytes = 8192;
constexpr size_t kWindowBytes = 32 << 10;
constexpr char kPresent = '1';

// The kinds, in the order of the descriptors at the start of the file.
constexpr int kSections[] = {DAMOBJ_TYPE_CATALOG, DAMOBJ_TYPE_SCHEMA, DAMOBJ_TYPE_TABLE,
                             DAMOBJ_TYPE_COLUMN,  DAMOBJ_TYPE_STAT,   DAMOBJ_TYPE_PKEY,
                             DAMOBJ_TYPE_FKEY,    DAMOBJ_TYPE_PROC,   DAMOBJ_TYPE_PROC_COLUMN};
// The kinds whose count and offset stand in the header of a table, and of a procedure.
constexpr int kPartsOfTable[] = {DAMOBJ_TYPE_COLUMN, DAMOBJ_TYPE_STAT, DAMOBJ_TYPE_PKEY,
                                 DAMOBJ_TYPE_FKEY};
constexpr int kPartsOfProcedure[] = {DAMOBJ_TYPE_PROC_COLUMN};

// How the trace words the reading of each kind.
constexpr struct KindWords {
  int kind;
  const char *noun, *reader, *converter;
} kKindWords[] = {
    {DAMOBJ_TYPE_TABLE, "table", "dam_binschema_ReadTableObj()", "ReadTableObj(): readWString()"},
    {DAMOBJ_TYPE_CATALOG, "catalog", "dam_binschema_ReadTableObj() for CATALOG",
     "ReadTableObj(): readWString()"},
    {DAMOBJ_TYPE_SCHEMA, "schema", "dam_binschema_ReadTableObj() for SCHEMA",
     "ReadTableObj(): readWString()"},
    {DAMOBJ_TYPE_COLUMN, "column", "dam_binschema_ReadColumnObj()",
     "ReadColumnObj(): dam_binschema_readWStringField()"},
    {DAMOBJ_TYPE_STAT, "statistic", "dam_binschema_ReadStatObj()",
     "ReadStatObj(): dam_binschema_readWStringField()"},
    {DAMOBJ_TYPE_PKEY, "primary key", "dam_binschema_ReadPKeyObj()",
     "ReadFKeyObj(): dam_binschema_readWStringField()"},
    {DAMOBJ_TYPE_FKEY, "foreign key", "dam_binschema_ReadFKeyObj()",
     "ReadFKeyObj(): dam_binschema_readWStringField()"},
    {DAMOBJ_TYPE_PROC, "procedure", "dam_binschema_ReadProcObj()",
     "ReadProcObj(): dam_binschema_readWStringField()"},
    {DAMOBJ_TYPE_PROC_COLUMN, "procedure column", "ReadProcColumnObj()",
     "ReadProcColumnObj(): dam_binschema_readWStringField()"},
};
static_assert(std::size(kKindWords) == std::size(kSections));

// For a kind that has a section.
const KindWords& wordsOf(int kind) {
  return *std::ranges::find(kKindWords, kind, &KindWords::kind);
}

[[noreturn]] void failDamaged(int code = 0) { fail(Message::DamagedFile, kBinarySchemaFile, code); }

// The fields of one record, taken in order.
class Body {
 public:
  explicit Body(std::string_view bytes) : bytes_(bytes) {}

  std::optional<int32_t> number() {
    if (take(1)[0] != kPresent) return std::nullopt;
    return word();
  }
  std::optional<std::string_view> text() {
    const int32_t length = word();
    if (length == -1) return std::nullopt;
    return take(length);
  }
  int32_t word() {
    int32_t value;
    std::memcpy(&value, take(sizeof value).data(), sizeof value);
    return value;
  }

 private:
  std::string_view take(size_t count) {
    if (count > bytes_.size()) failDamaged();
    const std::string_view taken = bytes_.substr(0, count);
    bytes_.remove_prefix(count);
    return taken;
  }

  std::string_view bytes_;
};

struct Range {
  int32_t count = 0;
  uint64_t offset = 0;
};
// By object kind.
using Ranges = std::array<Range, DAMOBJ_TYPE_PKEY + 1>;

Range readRange(Body& body) {
  const int32_t count = body.number().value_or(0);
  const uint32_t offset = body.number().value_or(0);
  if (count < 0) failDamaged();
  return {count, offset};
}

void readObject(Body body, int kind, DamObj& object) {
  for (const ObjectField& field : layoutOf(object.kind)->fields) {
    if (field.isNumber()) {
      const auto number = body.number();
      putField(object, field, number ? FieldValue(*number) : FieldValue());
    } else if (const auto text = body.text()) {
      const size_t room = field.room ? field.room : DAMOBJ_MAX_TEXT + 1;
      if (!field.isNarrowText() && (text->empty() || !platform::isValidUtf8(*text) ||
                                    platform::utf16Length(*text) >= room)) {
        TRACE(TM_ERROR, "%s failed during UTF to WCS conversion", wordsOf(kind).converter);
        failDamaged();
      }
      putField(object, field, std::string(*text).c_str());
    } else {
      putField(object, field, {});
    }
  }
}

// The one name that a search object asks for; nothing if it takes any, or several.
std::optional<std::u16string> wantedName(int kind, const DamObj* search) {
  if (!search || kind == DAMOBJ_TYPE_CATALOG || kind == DAMOBJ_TYPE_SCHEMA) return std::nullopt;
  const char16_t* name = getField(*search, layoutOf(kind)->fields[kNameField]).wide;
  if (!name) return std::nullopt;
  if (isPatternObject(*search) && textOf(name).find_first_of(u"%_\\") != std::u16string::npos)
    return std::nullopt;
  return name;
}

void traceRequest(int kind, const DamObj* search, const std::optional<std::u16string>& name) {
  if (!tracing(TM_INFORMATION)) return;
  const char* noun = wordsOf(kind).noun;
  const auto part = [&](size_t field) {
    return textOf(getField(*search, layoutOf(kind)->fields[field]).wide);
  };
  if (name) {
    TRACE(TM_INFORMATION, "Binary Schema for %s:(%s.%s.%s) is being requested", noun,
          part(kQualifierField), part(kOwnerField), *name);
  } else {
    TRACE(TM_INFORMATION, "Binary Schema for all %ss is being requested", noun);
  }
}

class SchemaFile final : public BinarySchema {
 public:
  SchemaFile(platform::File file, size_t maxCachedTables)
      : file_(std::move(file)),
        tables_{DAMOBJ_TYPE_TABLE, kPartsOfTable, maxCachedTables},
        procedures_{DAMOBJ_TYPE_PROC, kPartsOfProcedure, 1} {
    uint64_t offset = 0;
    for (const int kind : kSections) {
      Body descriptor = nextRecord(offset);
      descriptor.number();  // the first two are the writer's own
      descriptor.number();
      sections_[kind] = readRange(descriptor);
    }
  }

  int addObjects(XmTree& tree, int kind, DamObjList& list, const DamObj* search) override {
    if (!layoutOf(kind)) {
      TRACE(TM_ERROR, "dam_binschema_SearchSchemaRecord() Invalid schema object:%d.", kind);
      return DAM_SUCCESS;
    }
    if (kind == DAMOBJ_TYPE_TABLETYPE) return addTableTypes(tree, list);
    const auto name = wantedName(kind, search);
    traceRequest(kind, search, name);
    if (!name) {
      Range section = sections_[kind];
      return addRange(tree, kind, section, list, search);
    }

    const bool ofProcedure = kind == DAMOBJ_TYPE_PROC || kind == DAMOBJ_TYPE_PROC_COLUMN;
    // A copy: a row that is added may run a query that changes the cache.
    std::vector<Ranges> entries = find(ofProcedure ? procedures_ : tables_, *name);
    // If all of them shared the same parts, a small file could take all memory.
    uint64_t bytesLeft = file_.size();
    for (Ranges& entry : entries) {
      const uint64_t start = entry[kind].offset;
      const int status = addRange(tree, kind, entry[kind], list, search);
      if (status != DAM_SUCCESS) return status;
      const uint64_t size = entry[kind].offset - start;
      if (size > bytesLeft) failDamaged();
      bytesLeft -= size;
    }
    return DAM_SUCCESS;
  }

 private:
  // A section whose records have headers, and the names last found in it, oldest first.
  struct Directory {
    struct Found {
      std::u16string name;
      std::vector<Ranges> entries;
    };
    int kind;
    std::span<const int> parts;
    size_t capacity;
    std::deque<Found> cache;
  };

  std::string_view bytesAt(uint64_t offset, size_t count) {
    if (offset < windowAt_ || offset + count > windowAt_ + window_.size()) {
      std::string bytes(kWindowBytes, '\0');
      try {
        bytes.resize(file_.readAt(offset, bytes.data(), bytes.size()));
      } catch (const std::system_error& error) {
        failDamaged(error.code().value());
      }
      if (count > bytes.size()) failDamaged();
      window_ = std::move(bytes);
      windowAt_ = offset;
    }
    return std::string_view(window_).substr(offset - windowAt_, count);
  }

  // Valid until the next read.
  Body nextRecord(uint64_t& offset) {
    const uint32_t length = Body(bytesAt(offset, sizeof(int32_t))).word();
    if (length > kMaxBodyBytes) failDamaged();
    offset += sizeof length + length;
    return Body(bytesAt(offset - length, length));
  }

  std::vector<Ranges> find(Directory& directory, const std::u16string& name) {
    const char* noun = directory.kind == DAMOBJ_TYPE_TABLE ? "table" : "proc";
    for (const Directory::Found& found : directory.cache) {
      if (!sameName(found.name, name)) continue;
      TRACE(TM_INFORMATION, "Returning previously matched %s info.", noun);
      return found.entries;
    }
    std::vector<Ranges> entries = scanFor(directory, name);
    if (entries.empty()) {
      TRACE(TM_INFORMATION, "No matching %s header found.", noun);
      return entries;
    }
    if (directory.cache.size() == directory.capacity) {
      if (directory.kind == DAMOBJ_TYPE_TABLE) {
        TRACE(
            TM_INFORMATION,
            "dam_binschema_FindMatchingTableHeader() Removing Table schema of Table:%s from cache",
            directory.cache.front().name);
      }
      directory.cache.pop_front();
    }
    directory.cache.push_back({name, entries});
    return entries;
  }

  std::vector<Ranges> scanFor(const Directory& directory, std::u16string_view name) try {
    std::vector<Ranges> entries;
    uint64_t offset = sections_[directory.kind].offset;
    for (int32_t i = 0; i < sections_[directory.kind].count; ++i) {
      Ranges entry;
      entry[directory.kind] = {1, offset};
      Body header = nextRecord(offset);
      header.number();  // the entry's own offset
      for (const int part : directory.parts) entry[part] = readRange(header);

      Body record = nextRecord(offset);
      record.text();  // qualifier
      record.text();  // owner
      const auto found = record.text();
      if (found && sameName(platform::toUtf16(*found), name)) entries.push_back(entry);
    }
    return entries;
  } catch (const Failure&) {
    TRACE(TM_ERROR, "dam_binschema_FindMatching%sHeader(): %s failed",
          directory.kind == DAMOBJ_TYPE_TABLE ? "Table" : "Proc", wordsOf(directory.kind).reader);
    throw;
  }

  // Moves `offset` behind the record.
  OwnedObject readBinarySchemaRecord(XmTree& tree, int kind, uint64_t& offset) try {
    if (kind == DAMOBJ_TYPE_TABLE || kind == DAMOBJ_TYPE_PROC) nextRecord(offset);  // its header
    OwnedObject object(&newObject(tree, layoutOf(kind)->kind));
    readObject(nextRecord(offset), kind, *object);
    return object;
  } catch (const Failure&) {
    TRACE(TM_ERROR, "dam_binschema_ReadSchemaRecord(): %s failed", wordsOf(kind).reader);
    throw;
  }

  // Moves the range's offset to its end.
  int addRange(XmTree& tree, int kind, Range& range, DamObjList& list, const DamObj* search) {
    TRACE(TM_INFORMATION, "Found %d matching records", range.count);
    for (int32_t i = 0; i < range.count; ++i) {
      OwnedObject object = readBinarySchemaRecord(tree, kind, range.offset);
      const int status = addObject(kind, list, search, *object.release());
      if (status != DAM_SUCCESS) return status;
    }
    return DAM_SUCCESS;
  }

  static int addTableTypes(XmTree& tree, DamObjList& list) {
    for (const char16_t* type : {kSystemTableType, kTableType, kViewType}) {
      const int status =
          addObject(tree, DAMOBJ_TYPE_TABLE, list, nullptr,
                    {nullptr, nullptr, nullptr, type, nullptr, nullptr, nullptr, nullptr});
      if (status != DAM_SUCCESS) return status;
    }
    return DAM_SUCCESS;
  }

  platform::File file_;
  std::string window_;  // the bytes read last
  uint64_t windowAt_ = 0;
  Ranges sections_;
  Directory tables_;
  Directory procedures_;
};

}  // namespace

std::shared_ptr<BinarySchema> initialiseBinarySchema(const std::string& folder,
                                                     int maxCachedTables) {
  const std::string path = folder + kBinarySchemaFile;
  if (!platform::isFile(path)) return nullptr;
  platform::File file = platform::tryOpenShared(path);
  if (!file) {
    const int code = errno;
    TRACE(TM_ERROR, "InitSchemaInfo() Error opening schema file:%s", path);
    failToOpen(path, code);
  }
  maxCachedTables = std::max(maxCachedTables, 1);
  TRACE(TM_INFORMATION, "dam_binschema_InitSchemaInfo() SchemaCacheMaxSize=%d", maxCachedTables);
  try {
    return std::make_shared<SchemaFile>(std::move(file), maxCachedTables);
  } catch (const Failure&) {
    TRACE(TM_ERROR, "Error reading Binary Schema file.");
    throw;
  }
}

int damip_binary_schema(DAM_HDBC hdbc, IP_HDBC, XM_TREE tree, int kind, DAM_OBJ_LIST list,
                        DAM_OBJ search) {
  TRACE(TM_CALL, "%s() has been called", __func__);
  return guarded(DAM_FAILURE,
                 [&] { return hdbc->binarySchema->addObjects(*tree, kind, *list, search); });
}

}  // namespace engine
