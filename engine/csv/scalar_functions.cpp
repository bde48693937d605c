// The four functions that the store adds to SQL, written as any provider would write them.
#include "engine/base/trace.h"
#include "engine/csv/connection.h"

namespace engine {
namespace {

// The test comes first, so that without tracing a call doesn't ask the engine to describe the
// function.
void traceCall(DAM_HVALEXP_LIST arguments) {
  if (!tracing(TM_CALL)) return;
  char name[DAMOBJ_MAX_NAME + 1] = "";
  int count;
  dam_describeScalar(arguments, name, &count);
  TRACE(TM_CALL, "Scalar Function:%s has been called", name);
}

// Serves both conversions: the engine evaluates the argument as kType, and the result is wrapped
// in a new value of that type. A failed evaluation is reported under the name of the SQL function
// and gives a null handle, which is not the same as an SQL null.
template <int kType>
DAM_HVAL argumentAsText(DAM_HSTMT hstmt, XM_TREE tree, DAM_HVALEXP_LIST arguments) {
  traceCall(arguments);
  const void* text = nullptr;
  int length;
  if (dam_getValueOfExp(tree, arguments, dam_getFirstValExp(arguments), kType, &text, &length) ==
      DAM_FAILURE) {
    dam_addError(nullptr, hstmt, static_cast<int>(Message::General), 0,
                 kType == SQL_CHAR ? "Invalid input to scalar function charval()."
                                   : "Invalid input to scalar function wcharval().");
    return nullptr;
  }
  // A null argument leaves no text and becomes an SQL null. Otherwise XO_NTS says that the text
  // runs to its terminator, so the length isn't passed on.
  return dam_createVal(tree, kType, text, text ? XO_NTS : XO_NULL_DATA);
}

DAM_HVAL platformName(DAM_HSTMT, XM_TREE tree, DAM_HVALEXP_LIST arguments) {
  traceCall(arguments);
  // The formatted string lives until the end of this statement, so its pointer must not be kept.
  return dam_createVal(tree, SQL_CHAR, formatted("%s 64-bit", lf_getPlatformName()).c_str(),
                       XO_NTS);
}

DAM_HVAL versionText(DAM_HSTMT, XM_TREE tree, DAM_HVALEXP_LIST arguments) {
  traceCall(arguments);
  return dam_createVal(tree, SQL_CHAR, lf_getVersionText(), XO_NTS);
}

// A new function needs just a row here, since csv_ip_init_scalar() registers what it finds in the
// table.
constexpr struct {
  const char* name;
  int resultType;
  int argumentCount;
  DAM_SCALAR_FUNCTION function;
} kFunctions[] = {{"CHARVAL", SQL_VARCHAR, 1, argumentAsText<SQL_CHAR>},
                  {"WCHARVAL", SQL_WVARCHAR, 1, argumentAsText<SQL_WCHAR>},
                  {"LF_PLATFORM", SQL_VARCHAR, 0, platformName},
                  {"LF_VERSION", SQL_VARCHAR, 0, versionText}};

}  // namespace

int csv_ip_init_scalar(IP_HDBC ipHdbc, XM_TREE tree, DAM_HSCALARLIST functions) {
  TRACE(TM_CALL, "%s(hdbc=0x%lx) called.", __func__, ipHdbc);
  for (const auto& [name, resultType, argumentCount, function] : kFunctions) {
    // The first refusal ends the registration, and the functions after it in the table aren't
    // offered.
    if (dam_add_scalar(tree, functions, name, false, resultType, argumentCount, function) !=
        DAM_SUCCESS)
      return DAM_FAILURE;
  }
  return DAM_SUCCESS;
}

}  // namespace engine
