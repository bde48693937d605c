// The provider that serves a folder of system data files, read-only, a table for each. These are
// the calls that the engine makes; docs/sql-on-data-files.md says what a user sees.
#include <climits>
#include <cstring>
#include <map>

#include "casebook/reading_monitor.h"
#include "errtexts/error_text.h"
#include "hostlayer/converters.h"
#include "providers/datafiles/open_files.h"
#include "providers/datafiles/scan.h"
#include "providers/datafiles/schema.h"

using namespace datafiles;

namespace {

struct Connection {
  Connection(std::string path, std::string oldEncoding)
      : folder(std::move(path), std::move(oldEncoding)) {}

  Folder folder;
  OpenFiles files{folder};
  std::map<DAM_HSTMT, Scan> scans;  // of the tables that are being read
};

Connection& connectionOf(IP_HDBC self) { return *static_cast<Connection*>(self); }

// Runs an entry's work with texts in UTF-8, whatever the application has for its own data files,
// and so that nothing is printed and no exception leaves.
template <typename Work>
int guarded(DAM_HDBC hdbc, DAM_HSTMT hstmt, Work work) {
  const QuietErrors quiet;
  const ThreadEncoding utf8("UTF-8");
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

// From the properties, as in "a=1;FileEncoding=windows-1250".
std::string oldEncodingIn(std::string_view properties) {
  constexpr std::string_view kName = "FileEncoding=";
  std::string encoding = "windows-1252";
  while (!properties.empty()) {
    const std::string_view item = properties.substr(0, properties.find(';'));
    if (strncasecmp(item.data(), kName.data(), kName.size()) == 0)
      encoding = item.substr(kName.size());
    properties.remove_prefix(std::min(item.size() + 1, properties.size()));
  }
  const std::unique_ptr<void, decltype(&DORVMBConverterDelete_8)> known(
      DORVMBConverterNew_8(encoding.c_str()), DORVMBConverterDelete_8);
  if (!known) throw Refusal{"HY000", "FileEncoding names no known encoding: \"" + encoding + "\"."};
  return encoding;
}

int readRows(Connection& connection, DAM_HSTMT hstmt, int type) {
  if (!connection.scans.contains(hstmt))
    connection.scans.try_emplace(hstmt, hstmt, connection.files.fileOf(hstmt),
                                 connection.files.wantedOf(hstmt));
  Scan& scan = connection.scans.at(hstmt);
  if (type != DAM_FETCH) scan.start();
  if (scan.addBlock()) return DAM_RESULT_PENDING;
  // An inner table may be read again.
  if (smallInfo(hstmt, DAM_INFO_TABLE_PROCESS_ORDER) == 0) connection.scans.erase(hstmt);
  return DAM_SUCCESS;
}

}  // namespace

int LFIP_init(int, XM_TREE, IP_HENV*) { return DAM_SUCCESS; }
int LFIP_exit(IP_HENV) { return DAM_SUCCESS; }
int LFIP_startTransaction(DAM_HDBC, IP_HDBC) { return DAM_SUCCESS; }
int LFIP_endTransaction(DAM_HDBC, IP_HDBC, int) { return DAM_SUCCESS; }

int LFIP_connect(DAM_HDBC hdbc, IP_HENV, XM_TREE, const char*, const char*, const char*,
                 const char*, const char*, const char* properties, IP_HDBC* self) {
  return guarded(hdbc, nullptr, [&] {
    char path[PATH_MAX] = "";
    check(dam_getInfo(hdbc, nullptr, DAM_INFO_SCHEMA_PATH, path, sizeof path, nullptr));
    std::string_view folder = path;
    if (folder.size() > 1 && folder.ends_with('/')) folder.remove_suffix(1);
    auto connection = std::make_unique<Connection>(std::string(folder),
                                                   oldEncodingIn(properties ? properties : ""));
    connection->folder.list([](const char16_t*) { return false; });  // it must be readable
    // As the built-in store computes.
    check(dam_setOption(DAM_CONN_OPTION, hdbc, DAM_CONN_OPTION_NUMERIC_RESULT, DAM_NR_ROUND_ALL));
    check(dam_setOption(DAM_CONN_OPTION, hdbc, DAM_CONN_OPTION_NEGATIVE_ZERO_RESULT,
                        DAM_NZR_CONVERT_ALL));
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
            question == IP_SUPPORT_BLOCK_JOIN || question == IP_TABLE_SUPPORT_START_QUERY ||
            question == IP_TABLE_SUPPORT_END_QUERY || question == IP_SUPPORT_SIZES_IN_BYTES ||
            question == IP_SUPPORT_VALIDATE_SCHEMA_OBJECTS;  // of wide files, a few columns
  return DAM_SUCCESS;
}

int LFIP_getInfo(IP_HENV, IP_HDBC, void*, int item, void* buffer, int, int*) {
  if (item == IP_INFO_READ_ONLY) return std::strcpy(static_cast<char*>(buffer), "Y"), DAM_SUCCESS;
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
    // A dictionary can take long to read. The engine then says why it ended.
    const ReadingMonitor monitor([hdbc] {
      std::int16_t isAskedToStop = 0;
      check(dam_getInfo(hdbc, nullptr, DAM_INFO_CANCEL_PENDING, &isAskedToStop,
                        sizeof isAskedToStop, nullptr));
      if (isAskedToStop) throw CallbackFailed();
    });
    std::int32_t preparation = 0;
    check(dam_getInfo(hdbc, nullptr, DAM_INFO_PREPARATION, &preparation, sizeof preparation,
                      nullptr));
    answer({tree, kind, list, search, preparation}, connectionOf(self).folder);
    return DAM_SUCCESS;
  });
}

int LFIP_execute(IP_HDBC self, DAM_HSTMT hstmt, int type, DAM_HCOL, int64_t*) {
  Connection& connection = connectionOf(self);
  const QuietErrors quiet;
  const int status = guarded(nullptr, hstmt, [&]() -> int {
    // Between two cases a file can hold any amount of filling. The engine then says why it ended.
    const ReadingMonitor monitor([hstmt] {
      if (smallInfo(hstmt, DAM_INFO_CANCEL_PENDING)) throw CallbackFailed();
    });
    switch (type) {
      case DAM_START_QUERY: connection.files.begin(hstmt); return DAM_SUCCESS;
      case DAM_CLOSE: return DAM_SUCCESS;  // the end follows
      case DAM_END_QUERY:
        connection.scans.erase(hstmt);
        connection.files.end(hstmt);
        return DAM_SUCCESS;
      default: return readRows(connection, hstmt, type);
    }
  });
  if (status == DAM_FAILURE) connection.scans.erase(hstmt);
  return status;
}
