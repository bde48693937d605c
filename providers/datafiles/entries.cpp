// The provider that serves a folder of system data files, read-only, a table for each. These are
// the calls that the engine makes; docs/sql-on-data-files.md says what a user sees.
#include <climits>
#include <cstring>
#include <map>

#include "casebook/reading_monitor.h"
#include "errtexts/error_text.h"
#include "hostlayer/converters.h"
#include "providers/datafiles/folder.h"
#include "providers/datafiles/scan.h"
#include "providers/datafiles/schema.h"

using namespace datafiles;

namespace {

struct Connection {
  Folder folder;
  std::map<DAM_HSTMT, Scan> scans;  // those that have their file open

  // Reading a wide dictionary takes longer than most scans, so the files of past ones wait here. A
  // correlated subquery runs once for each outer row, from within the outer table's call, and until
  // that returns its file stays open.
  std::multimap<std::string, std::unique_ptr<DataFile>> spareFiles;  // by path
  int callsUnderWay = 0;

  std::unique_ptr<DataFile> openFileOf(DAM_HSTMT hstmt) {
    char16_t name[DAM_NAME_SIZE];
    dam_describeTableW(hstmt, nullptr, nullptr, name, nullptr, nullptr);
    const std::optional<Table> table = folder.find(name);
    if (!table) throw Refusal{"42S02", "The file of the table " + narrow(name) + " is gone."};
    const std::string path = folder.pathOf(*table);
    const auto spare = spareFiles.extract(path);
    if (spare && spare.mapped()->wake()) return std::move(spare.mapped());
    return std::make_unique<DataFile>(path);
  }

  // Once nobody reads: keeps the dictionaries that can still be told from later ones.
  void letFilesRest() {
    constexpr std::size_t kMostVariables = 20'000;
    std::size_t variables = 0;
    std::string_view last;
    for (auto file = spareFiles.begin(); file != spareFiles.end();) {
      variables += file->second->source().ColumnCount();
      const bool keep = file->first != last && variables <= kMostVariables && file->second->rest();
      if (keep) last = file->first;
      file = keep ? std::next(file) : spareFiles.erase(file);
    }
  }

  void endScan(DAM_HSTMT hstmt) {
    auto scan = scans.extract(hstmt);
    if (!scan) return;
    std::unique_ptr<DataFile> file = scan.mapped().takeFile();
    const std::string& path = file->path();
    spareFiles.emplace(path, std::move(file));
  }
};

Connection& connectionOf(IP_HDBC self) { return *static_cast<Connection*>(self); }

// Runs an entry's work, so that nothing is printed and no exception leaves.
template <typename Work>
int guarded(DAM_HDBC hdbc, DAM_HSTMT hstmt, Work work) {
  const QuietErrors quiet;
  try {
    return work();
  } catch (const Refusal& refusal) {
    dam_addErrorEx(hdbc, hstmt, refusal.sqlState, refusal.number, refusal.text.c_str());
  } catch (const ErrorText& error) {
    dam_addErrorEx(hdbc, hstmt, "HY000", error._number, error._text.c_str());
  } catch (const CallbackFailed&) {
  } catch (const std::bad_alloc&) {
    dam_addErrorEx(hdbc, hstmt, "HY001", 0, "There is not enough memory to read the data file.");
  } catch (const std::exception& error) {
    dam_addErrorEx(hdbc, hstmt, "HY000", 0, error.what());
  }
  return DAM_FAILURE;
}

int readRows(Connection& connection, DAM_HSTMT hstmt, int type) {
  // Between two cases a file can hold any amount of filling. The engine then says why it ended.
  const ReadingMonitor monitor([hstmt] {
    if (smallInfo(hstmt, DAM_INFO_CANCEL_PENDING)) throw CallbackFailed();
  });
  if (!connection.scans.contains(hstmt))
    connection.scans.try_emplace(hstmt, hstmt, connection.openFileOf(hstmt));
  Scan& scan = connection.scans.at(hstmt);
  if (type != DAM_FETCH) scan.start();
  if (scan.addBlock()) return DAM_RESULT_PENDING;
  // An inner table stays open to the query's end, so that every outer row meets the same file.
  if (smallInfo(hstmt, DAM_INFO_TABLE_PROCESS_ORDER) == 0) connection.endScan(hstmt);
  return DAM_SUCCESS;
}

}  // namespace

int LFIP_init(int, XM_TREE, IP_HENV*) {
  // Once only: another service of the process may be opening a file at this moment.
  [[maybe_unused]] static const int mode = SetUTF8mode(1);
  return DAM_SUCCESS;
}

int LFIP_exit(IP_HENV) { return DAM_SUCCESS; }
int LFIP_startTransaction(DAM_HDBC, IP_HDBC) { return DAM_SUCCESS; }
int LFIP_endTransaction(DAM_HDBC, IP_HDBC, int) { return DAM_SUCCESS; }

int LFIP_connect(DAM_HDBC hdbc, IP_HENV, XM_TREE, const char*, const char*, const char*,
                 const char*, const char*, const char*, IP_HDBC* self) {
  return guarded(hdbc, nullptr, [&] {
    char path[PATH_MAX] = "";
    check(dam_getInfo(hdbc, nullptr, DAM_INFO_SCHEMA_PATH, path, sizeof path, nullptr));
    std::string_view folder = path;
    if (folder.size() > 1 && folder.ends_with('/')) folder.remove_suffix(1);
    auto connection = std::make_unique<Connection>(Folder(std::string(folder)));
    connection->folder.list([](const char16_t*) { return false; });  // it must be readable
    *self = connection.release();
    return DAM_SUCCESS;
  });
}

int LFIP_disconnect(DAM_HDBC, IP_HDBC self) {
  const QuietErrors quiet;
  delete &connectionOf(self);
  return DAM_SUCCESS;
}

// Who joins in blocks, by any condition, and looks nothing up is asked for an inner table's rows
// once, and not for each outer row.
int LFIP_getSupport(IP_HDBC, int question, int* answer) {
  *answer = question == IP_TABLE_SUPPORT_SELECT || question == IP_SUPPORT_DYNAMIC_SCHEMA ||
            question == IP_SUPPORT_BLOCK_JOIN || question == IP_TABLE_SUPPORT_END_QUERY ||
            question == IP_SUPPORT_VALIDATE_SCHEMA_OBJECTS;  // of wide files, a few columns
  return DAM_SUCCESS;
}

int LFIP_getInfo(IP_HENV, IP_HDBC, void*, int item, void* buffer, int, int*) {
  if (item != IP_INFO_SUPPORT_SCHEMA_SEARCH_PATTERN &&
      item != IP_INFO_ALLOW_BLOCK_JOIN_ON_NON_EQUAL_COND)
    return DAM_NOT_AVAILABLE;
  const std::int16_t yes = 1;
  std::memcpy(buffer, &yes, sizeof yes);
  return DAM_SUCCESS;
}

int LFIP_schemaW(DAM_HDBC hdbc, IP_HDBC self, XM_TREE tree, int kind, DAM_OBJ_LIST list,
                 DAM_OBJ search) {
  return guarded(hdbc, nullptr, [&] {
    answer({tree, kind, list, search}, connectionOf(self).folder);
    return DAM_SUCCESS;
  });
}

int LFIP_execute(IP_HDBC self, DAM_HSTMT hstmt, int type, DAM_HCOL, int64_t*) {
  Connection& connection = connectionOf(self);
  const QuietErrors quiet;
  ++connection.callsUnderWay;
  const int status = guarded(nullptr, hstmt, [&]() -> int {
    if (type != DAM_CLOSE && type != DAM_END_QUERY) return readRows(connection, hstmt, type);
    connection.endScan(hstmt);
    return DAM_SUCCESS;
  });
  if (status == DAM_FAILURE) connection.scans.erase(hstmt);
  if (--connection.callsUnderWay == 0) connection.letFilesRest();
  return status;
}
