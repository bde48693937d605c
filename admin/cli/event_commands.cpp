// Listing and exporting an event trace. Both take their words in any order:
//
//   el Local count=20 session details
//   ee file=Local.trc offset=begin count=+all query='${ErrorCode} > 0' rxml errors.xml
//
// A service may be called like a category. No new one may be called like a switch or a format, so a
// new word of those also goes into svclayer/config/service_names.h.
#include <algorithm>

#include "admin/cli/commands.h"
#include "admin/cli/displays.h"
#include "admin/management/attributes.h"
#include "admin/management/event_window.h"
#include "platform/text.h"
#include "svclayer/events/export.h"
#include "svclayer/events/filter.h"

namespace admin {

const EventCategory kEventCategories[] = {{"service", "srvc", {11, 12, 22}},
                                          {"session", "sess", {13, 14, 24, 25, 26, 23}},
                                          {"statement", "stmt", {15, 16, 17, 18}},
                                          {"transaction", "trans", {19, 20, 21}},
                                          {"network", "net", {8, 9}},
                                          {"error", "err", {5, 6, 7}},
                                          {"other", "oth", {1, 2, 3, 4, 10}}};

namespace {

using platform::equalsIgnoreCase;

constexpr struct ExportFormat {
  const char* name;
  const char* abbreviation;
  BREVLOG_ExportFormat number;
} kExportFormats[] = {{"delimited_txt", "deltxt", kBREVLOG_EXPORT_CSV},
                      {"raw_xml", "rxml", kBREVLOG_EXPORT_XML},
                      {"validated_xml", "vxml", kBREVLOG_EXPORT_VALID_XML}};

// ---- The words ----

uint32_t numberOf(const ClaContext& context, const std::string& key, std::string_view digits) {
  if (digits.empty() || !isAllDigits(digits)) throw context.failure(Message::kBadValue, {key});
  if (const std::optional<int32_t> number = parseDigits(digits)) return *number;
  throw context.failure(Message::kNumberTooLarge, {std::string(digits)});
}

// False when the key is none of the window's. `goesForward` is set by a count with a sign.
bool readKey(const ClaContext& context, const std::string& key, const std::string& value,
             EventWindow& window, std::optional<bool>& goesForward) {
  const bool isPlus = value.starts_with('+'), hasSign = isPlus || value.starts_with('-');
  const std::string_view magnitude = std::string_view(value).substr(hasSign);
  if (key == "file" || key == "remotefile") {
    window.source =
        key == "file" ? EventWindow::Source::kLocalFile : EventWindow::Source::kRemoteFile;
    window.file = value;
  } else if (key == "query") {
    window.query = value;
  } else if (key == "count") {
    goesForward = hasSign ? std::optional(isPlus) : std::nullopt;
    window.count.reset();
    if (!equalsIgnoreCase(magnitude, "all")) window.count = numberOf(context, key, magnitude);
  } else if (key != "offset") {
    return false;
  } else if (equalsIgnoreCase(value, "begin") || equalsIgnoreCase(value, "end")) {
    window.startsAtOldest = window.goesForward = equalsIgnoreCase(value, "begin");
    window.offset = 0;
  } else {
    window.startsAtOldest = isPlus;
    window.offset = numberOf(context, key, magnitude);
  }
  return true;
}

using NamedCategory = std::pair<std::string, const EventCategory*>;

// The filter for events that are of one of the categories, if any are given, and pass the query.
std::string buildQuery(const std::vector<NamedCategory>& categories, const std::string& query) {
  requireValidFilter(query);
  if (categories.empty()) return query;
  std::string text;
  for (const auto& [word, category] : categories)
    for (const int32_t event : category->events)
      text += (text.empty() ? "( " : " OR ") + ("${EventId} = " + std::to_string(event));
  return text + " )" + (query.empty() ? "" : " AND ( " + query + " )");
}

// `isOwnWord` takes the command's own words, which may stand anywhere. `others` gets those that are
// left behind the service.
EventWindow readWindow(ClaContext& context,
                       const std::function<bool(const std::string&)>& isOwnWord,
                       std::vector<std::string>& others) {
  EventWindow window;
  std::optional<bool> goesForward;
  std::vector<NamedCategory> categories;
  const auto needsService = [&] {
    return window.source == EventWindow::Source::kService && window.service.name.empty();
  };
  for (const Word& each : readAllWords(context, kLongestPath)) {
    const std::string& word = each.text;
    if (needsService() && isQuotedService(context, each)) {
      window.service.name = word;
      continue;
    }
    const auto pair = splitAssignment(word);
    if (pair && readKey(context, platform::toLower(pair->first), pair->second, window, goesForward))
      continue;
    if (isOwnWord(word)) continue;
    if (const EventCategory* category = findByName(kEventCategories, word))
      categories.emplace_back(word, category);
    else if (!needsService())
      others.push_back(word);
    else if (pair)
      throw context.failure(Message::kUnexpectedWord, {word});
    else
      window.service.name = word;
  }
  window.goesForward = goesForward.value_or(window.goesForward);
  // "el Network" means the service of that name, and "el Network Local" a category of the other's.
  const auto service = std::ranges::find_if(categories, [&](const NamedCategory& each) {
    return needsService() && isService(context, each.first);
  });
  if (service != categories.end()) {
    window.service.name = service->first;
    categories.erase(service);
  }
  if (needsService()) window.service = readService(context);
  window.query = buildQuery(categories, window.query);
  return window;
}

// ---- The listing ----

void printUse(Output& output, const TraceListing& trace, bool withBar) {
  constexpr size_t kColumnWidth = 30;
  constexpr uint64_t kFullBar = 50;
  const uint64_t used = trace.fileSize - std::min(trace.freeSpace, trace.fileSize);
  const std::pair<const char*, std::string> lines[] = {
      {"Total size (bytes): ", std::to_string(trace.fileSize)},
      {"Total used space (bytes): ", std::to_string(used)},
      {"Total free space (bytes): ", std::to_string(trace.freeSpace)},
      {"Total number of events: ", std::to_string(trace.eventCount)},
      {"Multiple service content: ", trace.isOfOneService ? "no" : "yes"}};
  for (const auto& [label, value] : lines)
    output.line(leftAligned(label, kColumnWidth) + rightAligned(value, kColumnWidth), 1);
  if (!withBar) return;
  const uint64_t length = trace.fileSize == 0 ? 0 : used * kFullBar / trace.fileSize;
  output.line();
  output.line(std::string(std::max<uint64_t>(length, 1), '*'), 1);
  output.line("|----+----+----+----+----+----+----+----+----+----|", 1);
  output.line("0    10   20   30   40   50   60   70   80   90   100 %", 1);
}

void printDetails(ClaContext& context, const BREV_Event& event, const std::string& origin) {
  context.output.line("Event ID: " + std::to_string(event.id), 1);
  context.output.line(
      "Generated by: " + platform::escapeControls(event.name.empty() ? origin : event.name), 1);
  context.output.line("Description: " + MAM_Event_GetDescription(context.mam.messages, event.id),
                      1);
  if (event.attributes.empty()) return;
  context.output.line("Attributes:", 1);
  printAttributes(context, event.attributes, 2);
}

}  // namespace

void requireValidFilter(const std::string& filter) {
  const auto errors = svclayer::makeErrorStack();
  EventFilter* compiled;
  if (EventFilter_Create(filter.c_str(), &compiled, errors.get()) != 0)
    throw Failure(takeErrors(errors.get()));
  EventFilter_Destroy(compiled);
}

Handler listEvents(ClaContext& context) {
  std::set<std::string> switches;
  const auto isSwitch = [&](const std::string& word) {
    for (const char* name : {"details", "withbar"})
      if (equalsIgnoreCase(word, name)) return switches.insert(name), true;
    return false;
  };
  std::vector<std::string> others;
  const EventWindow window = readWindow(context, isSwitch, others);
  if (!others.empty()) throw context.failure(Message::kUnexpectedWord, {others[0]});
  return [=, &context] {
    const TraceListing trace = MAM_EventTrace_List(context.mam, window);
    printHeading(context.output, context.text(Message::kTraceHeading, {trace.origin[0]}));
    printUse(context.output, trace, switches.contains("withbar"));
    printRule(context.output);
    std::string origin = trace.origin[0].empty() ? window.service.name : trace.origin[0];
    if (origin.empty()) origin = "xxx";
    for (const BREV_Event& event : trace.events) {
      context.output.line(timeText(event.number) + ' ' +
                          MAM_Event_GetName(context.mam.messages, event.id));
      if (switches.contains("details")) printDetails(context, event, origin);
    }
  };
}

// The word behind the format is the file, even if it could mean something else.
Handler exportEvents(ClaContext& context) {
  const ExportFormat* format = nullptr;
  std::vector<std::string> files, others;
  const auto isFormatOrFile = [&](const std::string& word) {
    if (format && files.empty()) return files.push_back(word), true;
    return !format && (format = findByName(kExportFormats, word));
  };
  const EventWindow window = readWindow(context, isFormatOrFile, others);
  files.insert(files.end(), others.begin(), others.end());
  if (!format) {
    const std::string word =
        files.empty() ? readArgument(context, {Message::kExportFormat}) : files[0];
    if (!(format = findByName(kExportFormats, word)))
      throw context.failure(Message::kUnexpectedWord, {word});
  }
  if (files.empty()) files.push_back(readArgument(context, {Message::kExportFile, kLongestPath}));
  if (files.size() > 1) throw context.failure(Message::kUnexpectedWord, {files[1]});
  return [=, &context] { MAM_EventTrace_Export(context.mam, files[0], format->number, window); };
}

}  // namespace admin
