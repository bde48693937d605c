// Messages, settings and the reading of lines.
#include "admin/cli/context.h"

#include "platform/text.h"

namespace admin {
namespace {

// For what goes wrong before the messages are loaded.
const char* builtInText(Message message) {
  if (message == Message::kNoMemory) return "Memory allocation failure.";
  return message == Message::kUsage ? "Invalid flag %s. Usage: %s"
                                    : "Failed to initialize administrator.";
}

std::string numberOf(const ErrorRecord& record) {
  if (record.module == svclayer::kOperatingSystemModule)
    return MSGMGR_ModuleName_Get(record.module, "");
  int32_t global;
  if (MSGMGR_CVMsgNr_Generate(record.module, record.number, &global, nullptr) == svclayer::kOk)
    return "Lumenforge error " + std::to_string(global);
  return "Lumenforge error <" + std::to_string(record.module) + ':' +
         std::to_string(record.number) + '>';
}

// What can be said of a record without the messages.
std::string fieldsOf(const ErrorRecord& record) {
  return withInserts(
      "Module:%s;Origin:%d;Id:%d;InFunction=%s;Line:%d",
      {{MSGMGR_ModuleName_Get(record.module, ""), std::to_string(record.module),
        std::to_string(record.number), record.function, std::to_string(record.line)}});
}

// In front of what is said of a line of a script.
std::string placeIn(const ClaContext& context) {
  const bool isInScript =
      context.inputMode == ClaContext::InputMode::kScript && context.lineNumber > 0;
  return isInScript ? context.scriptName + ": Line " + std::to_string(context.lineNumber) + ':'
                    : "";
}

}  // namespace

std::optional<bool> parseSwitch(std::string_view word) {
  for (const bool on : {false, true})
    if (platform::equalsIgnoreCase(word, onOrOff(on))) return on;
  return std::nullopt;
}

ClaContext::~ClaContext() {
  if (script) std::fclose(script);
  if (password) wipe(*password);
}

std::string ClaContext::text(Message message, std::initializer_list<std::string> inserts) const {
  return messages ? messages.text(kToolModule, static_cast<int32_t>(message), inserts)
                  : withInserts(builtInText(message), inserts);
}

Failure ClaContext::failure(Message message, std::initializer_list<std::string> inserts) const {
  const ErrorRecord record{kToolModule, static_cast<int32_t>(message), text(message, inserts)};
  odbc::middleware::CQLogMessage("CCLA: ERR", record.text);
  return Failure({record});
}

void ClaContext::report(const Failure& failure) {
  for (const ErrorRecord& record : failure.records) {
    if (!messages && record.text.empty())
      output.diagnose(fieldsOf(record) + '\n');
    else
      output.diagnose(placeIn(*this) + '[' + numberOf(record) + "] " + messages.textOf(record) +
                      '\n');
  }
}

void ClaContext::warn(const std::string& text) {
  output.diagnose(placeIn(*this) + "[Warning] " + text + '\n');
}

void ClaContext::set(Setting setting, const std::string& value) {
  const ClaSetting& row = kSettings[size_t(setting)];
  const std::optional<bool> on = parseSwitch(value);
  if (row.isSwitch && !on) throw failure(Message::kBadValue, {platform::toLower(row.name)});
  if (setting == Setting::kAutoSave) MAM_SetAutoSave(mam, *on);
  settings[size_t(setting)] = row.isSwitch ? onOrOff(*on) : value;
}

std::optional<std::string> ClaContext::ask(std::string_view prompt) {
  output.print(prompt);
  output.flush();
  return readLine(stdin);
}

std::optional<std::string> ClaContext::readLine(FILE* input) {
  std::clearerr(input);  // a terminal goes on after the end of input
  std::string text;
  int next;
  while ((next = getc_unlocked(input)) != EOF && next != '\n') text += static_cast<char>(next);
  if (std::ferror(input))
    throw failure(Message::kCannotOpenFile, {input == script ? scriptName : "standard input"});
  if (next == EOF && text.empty()) return std::nullopt;
  if (text.ends_with('\r')) text.pop_back();
  return text;
}

}  // namespace admin
