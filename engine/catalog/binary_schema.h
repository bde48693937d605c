// The reader of "lfschema.bin", an indexed, read-only copy of a schema database. A connection whose
// schema folder has the file uses it as its dynamic schema.
//
// The file is made of records: a 32-bit length and a body of fields, all little-endian. A number is
// the byte '1' and four bytes, or any other byte for NULL; a text is a 32-bit length (-1 for NULL)
// and UTF-8. Nine records at the start give the count and offset of the sections: catalogs,
// schemas, tables, columns, indexes, primary keys, foreign keys, procedures, parameters. Each table
// and each procedure is preceded by a record that says where its part of the other sections lies.
#pragma once

#include <memory>
#include <string>

#include "engine/tree/schema/schema_objects.h"

namespace engine {

inline constexpr char kBinarySchemaFile[] = "lfschema.bin";

// The open file and the tables and the procedure found last. It belongs to one connection.
class BinarySchema {
 public:
  virtual ~BinarySchema() = default;

  // Adds the objects that match `search` (which may be null). Returns what addObject does.
  virtual int addObjects(XmTree& tree, int kind, DamObjList& list, const DamObj* search) = 0;
};

// Null when the folder has no such file. Fails when it has one that can't be read.
std::shared_ptr<BinarySchema> initialiseBinarySchema(const std::string& folder,
                                                     int maxCachedTables);

// A wide schema entry that answers from the connection's `binarySchema`.
int damip_binary_schema(DAM_HDBC hdbc, IP_HDBC ipHdbc, XM_TREE tree, int kind, DAM_OBJ_LIST list,
                        DAM_OBJ search);

}  // namespace engine
