// The store's procedure entry, a sample for authors of providers. It prints every call. Only
// UPDATE_EMP does more: in the file that its user data names, it gives the employee whose number is
// its first parameter a new name and salary, and returns that number.
#include <filesystem>

#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "engine/csv/connection.h"
#include "engine/provider/table_run.h"
#include "engine/storage/file_changes.h"
#include "engine/types/conversion.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace engine {
namespace {

// Positions count from zero. In changeEmployee() the fields other than name and salary are carried
// over from the old record.
constexpr size_t kEmployeeFields = 7, kNumberField = 0, kEmployeeNameField = 1, kSalaryField = 4;
// Handed back as the row count of any call that succeeds, whatever the procedure changed.
constexpr int kReportedCount = 99;

struct Employee {
  std::string number, name, salary;
};

// The ODBC codes from 1, SQL_CHAR, to 8, SQL_DOUBLE, take in the decimal, integer and floating
// types, so one range covers them.
bool canPrint(XoType type) {
  return type == SQL_BIGINT || (type >= SQL_CHAR && type <= SQL_DOUBLE) || type == SQL_TIMESTAMP ||
         type == SQL_VARCHAR;
}

// Prints and collects in one pass. The number is taken by position, the name and salary by
// parameter name. A parameter that is null or missing leaves its text empty.
Employee printParameters(const SqlStmtNode& call) {
  Employee employee;
  printProgress("[CSV IP]");
  for (int i = 0; i < call.setRow.size(); ++i) {
    const SqlColNode& parameter = *call.setRow[i]->column;
    const Value& value = call.run->inputRows().front()[i];
    if (canPrint(parameter.type.code)) {
      printProgress("Param %s, #%d = <%s> ", parameter.name, i + 1, displayText(value));
    } else {
      printProgress("Invalid XO type: %d ", parameter.type.code);
    }
    if (value.isNull()) continue;
    if (i == 0) employee.number = displayText(value);
    if (sameName(parameter.name, u"ENAME")) employee.name = displayText(value);
    if (sameName(parameter.name, u"SAL")) employee.salary = displayText(value);
  }
  printProgress("\n");
  return employee;
}

void changeEmployee(RecordEditor& file, const Employee& employee) {
  RecordFields fields(kEmployeeFields);
  char buffer[kMaxRecordBytes];
  for (std::string_view line; file.next(line);) {
    fields.start(line);
    // Must come before the fields are dereferenced below, since a damaged record may lack one of
    // them.
    if (!fields.isComplete()) file.file().failToRead();
    // The numbers are compared as texts, so a stored 007 isn't employee 7.
    if (fields.find(kNumberField)->unquoted(buffer) != employee.number) continue;
    RecordBuilder record;
    for (size_t i = 0; i < kEmployeeFields; ++i) {
      record.add(i == kEmployeeNameField ? employee.name
                 : i == kSalaryField     ? employee.salary
                                         : fields.find(i)->unquoted(buffer));
    }
    // The new record is built from the old one's fields, so the old one goes only now. Returning
    // ends the pass: a second record with the same number stays as it is.
    file.remove();
    return file.append(record.line());
  }
}

// A statement without the column NEWNO gets no row, which isn't an error. If the engine refuses
// the row, the exception leaves runProcedure() before its commit.
void addNumberToResult(SqlStmtNode& call, int32_t number) {
  DAM_HCOL column = dam_getCol(&call, "NEWNO");
  if (!column) return;
  DAM_HROW row = dam_allocRow(&call);
  if (!row ||
      dam_addValToRow(&call, row, column, SQL_INTEGER, &number, sizeof number) != DAM_SUCCESS ||
      dam_addRowToTable(&call, row) != DAM_SUCCESS) {
    throw Failure{};
  }
}

// The path as the folder's other files have it. One that leads elsewhere begins with "..".
std::string inFolder(const std::string& folder, const std::string& path) {
  using std::filesystem::absolute;
  // With the folder "/data/", "/data/emp.csv" gives "emp.csv" and "/other/emp.csv" gives
  // "../other/emp.csv". A relative path starts at the working directory of the process, not at the
  // folder.
  return absolute(path).lexically_relative(absolute(folder + ".").lexically_normal());
}

void runProcedure(SqlStmtNode& call) {
  const SqlProcCall& procedure = *call.procedure;
  printProgress("[CSV IP]Executing stored procedure: <%s>.<%s>.<%s>\n", procedure.qualifier,
                procedure.owner, procedure.name);
  printProgress("[CSV IP]                 User data: %s\n", procedure.userData);
  // Comes before the name is tested, so that calls of other procedures print their parameters too.
  const Employee employee = printParameters(call);
  if (!sameName(procedure.name, kSampleProcedure)) return;

  const std::string& folder = call.hstmt->connection.schemaPath;
  const RecordFile file{.path = folder + inFolder(folder, platform::toUtf8(procedure.userData)),
                        .fieldCount = kEmployeeFields,
                        .folder = folder};
  if (!platform::isFile(file.path)) file.failToOpen();
  // A step below that throws skips the commit at the end.
  FileChanges changes(std::string(platform::folderOf(file.path)), call.hstmt);
  changeEmployee(changes.edit(file), employee);
  // The number goes back even if no record had it.
  addNumberToResult(call, lfwcstol(platform::toUtf16(employee.number).c_str(), nullptr, 10));
  changes.commit();
}

}  // namespace

// The count is set after the procedure has run, so a call that throws doesn't reach it.
int csv_ip_procedure(IP_HDBC, DAM_HSTMT hstmt, int, int64_t* rows) {
  return guarded(DAM_FAILURE, [&] {
    runProcedure(*hstmt);
    setOut(rows, kReportedCount);
    return DAM_SUCCESS;
  });
}

}  // namespace engine
