// A value may hold any bytes. What isn't UTF-8, and what XML cannot hold, becomes U+FFFD.
#include "svclayer/events/export.h"

#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <ctime>
#include <map>
#include <optional>

#include "platform/file.h"
#include "platform/paths.h"
#include "platform/successor.h"
#include "platform/text.h"
#include "platform/trusted_file.h"

using namespace svclayer;

// They append to the export's `text`.
struct Writers {
  // Called once, after the destination is chosen, because the XML header depends on whether there
  // is a successor.
  void (*header)(BREVLOG_Export& to);
  void (*event)(BREVLOG_Export& to, const BREV_Event& event);
  void (*trailer)(BREVLOG_Export& to);
};

// Asks its source once for each number.
struct BREVLOG_Names {
  // May be empty; nameOf then falls back to the number.
  BREVLOG_NameSource source;
  std::map<int32_t, std::string> known = {};
};

// Open fills this by position, so the order of the first six fields must match its call of
// make_unique. Afterwards either successor or device is in use, and flush and Close choose between
// them by whether successor is set.
struct BREVLOG_Export {
  int32_t format;
  Writers writers;
  BREVLOG_Names eventName, attributeName;
  BREVLOG_ExportHeader header;
  std::string path;
  // The next state of a file, or what isn't one: a terminal, a pipe, or the process's own output.
  std::optional<platform::Successor> successor = {};
  platform::File device = {};
  // What is not written yet.
  std::string text = {};
};

namespace {

// A threshold, not a limit: the text is flushed after the event that reaches 64 KiB, so it can
// grow beyond that by the length of one event.
constexpr size_t kWriteSize = 64 << 10;
// Looked up like the id of a real attribute, so the service's column text gets its label from the
// caller's name source.
constexpr int32_t kServiceNameAttribute = 1001;
constexpr char kDocumentTypeFile[] = "EventTrace.dtd";
// Serves both ways of giving the document type: inside the document, or as a file of its own
// beside it.
constexpr char kDocumentType[] = R"(<!ELEMENT EventTrace (Event*)>
<!ATTLIST EventTrace service CDATA #REQUIRED host CDATA #REQUIRED saved CDATA #REQUIRED>
<!ELEMENT Event (Attribute*)>
<!ATTLIST Event id CDATA #REQUIRED name CDATA #REQUIRED time CDATA #REQUIRED source CDATA #REQUIRED>
<!ELEMENT Attribute (#PCDATA)>
<!ATTLIST Attribute id CDATA #REQUIRED name CDATA #REQUIRED>
)";

// Zero gives "1970-01-01T00:00:00Z". The 20 characters of such a time fit the buffer, and strftime
// returns their number, which becomes the string's length.
std::string timeText(int32_t seconds) {
  const time_t time = seconds;
  tm parts;
  char text[32];
  return {text, strftime(text, sizeof text, "%FT%TZ", gmtime_r(&time, &parts))};
}

// The fallback number is stored too, so a source that answers with nothing isn't asked again. The
// reference stays valid while other names are added, as a std::map doesn't move its elements.
const std::string& nameOf(BREVLOG_Names& names, int32_t id) {
  std::string& name = names.known[id];
  if (name.empty() && names.source) name = names.source(id);
  if (name.empty()) name = std::to_string(id);
  return name;
}

std::string shown(const BREM_Attr* attribute) {
  return attribute->type == kBREM_TYPE_TIME ? timeText(BREM_Attr_GetInteger(attribute))
                                            : valueText(attribute);
}

void appendCharacter(std::string& text, char32_t character) {
  char bytes[platform::kMaxUtf8Bytes];
  text.append(bytes, platform::encodeCharacter(character, bytes));
}

void appendXml(std::string& text, std::string_view value) {
  for (size_t position = 0; position < value.size();) {
    // nextCharacter moves position past what it has read, which is what ends this loop.
    const char32_t each = platform::nextCharacter(value, position);
    switch (each) {
      case '<': text += "&lt;"; break;
      case '>': text += "&gt;"; break;
      case '&': text += "&amp;"; break;
      case '"': text += "&quot;"; break;
      // A parser would turn these into blanks and line feeds.
      case '\t':
      case '\n':
      case '\r': text += "&#" + std::to_string(each) + ';'; break;
      default: {
        // Tab, line feed and carriage return were handled above, so the first test catches just
        // the other control characters, which XML 1.0 forbids even as numeric references. A byte
        // 7, for instance, becomes U+FFFD.
        const bool isForbidden = each < ' ' || each == 0xFFFE || each == 0xFFFF;
        appendCharacter(text, isForbidden ? platform::kReplacementCharacter : each);
      }
    }
  }
}

// Escapes the values but not `start` or the names, which must be fit for XML already. The values
// are views, so temporaries passed in the call live just long enough. The element is left open,
// and the caller writes its end tag.
void appendTag(std::string& text, std::string_view start,
               std::initializer_list<std::pair<const char*, std::string_view>> attributes) {
  text += start;
  for (const auto& [name, value] : attributes) {
    text.append(" ").append(name).append("=\"");
    appendXml(text, value);
    text += '"';
  }
  text += '>';
}

void appendCsvField(std::string& text, std::string_view value) {
  // Most fields are ASCII that needs no quotes.
  const auto isPlain = [](unsigned char each) {
    // The parameter is unsigned because a plain char may be negative for bytes from 0x80 on.
    return each >= ' ' && each < 0x80 && each != ',' && each != '"';
  };
  if (std::ranges::all_of(value, isPlain)) return void(text += value);
  // A field can get here without needing quotes, for example for a tab or an accented letter. It
  // is then only decoded and encoded again, which replaces bytes that aren't UTF-8.
  const bool isQuoted = value.find_first_of(",\"\r\n") != value.npos;
  if (isQuoted) text += '"';
  for (size_t position = 0; position < value.size();) {
    const char32_t each = platform::nextCharacter(value, position);
    // A quote inside a field is doubled: say "hi" becomes "say ""hi""". A field with a quote in it
    // is sure to be quoted as a whole.
    if (each == '"') text += '"';
    appendCharacter(text, each);
  }
  if (isQuoted) text += '"';
}

// For /dev/stdout and its like; else -1.
int ownDescriptor(std::string_view path) {
  if (path == "/dev/stdout") return STDOUT_FILENO;
  if (path == "/dev/stderr") return STDERR_FILENO;
  int descriptor = -1;
  // "/dev/fd/3" gives 3. If no number follows the folder, from_chars leaves the -1 in place.
  for (const std::string_view folder : {"/dev/fd/", "/proc/self/fd/"})
    if (path.starts_with(folder))
      std::from_chars(path.data() + folder.size(), path.data() + path.size(), descriptor);
  return descriptor;
}

void flush(BREVLOG_Export& to) {
  (to.successor ? to.successor->file() : to.device).write(to.text);
  // Reached only if the write didn't throw.
  to.text.clear();
}

// Records the system's reason first, as the message doesn't give it.
template <typename Body>
int writing(ERRLIB_ErrorStack* errors, const char* call, BREMDM_Message message, Body body,
            const char* function = __builtin_FUNCTION()) {
  // Catches the system's error on its way out, pushes its code and text, and throws it on, so that
  // reportingAdminErrors adds `message` after it. The default argument `function` is evaluated at
  // the call, so the records name the exported function and not this helper.
  const auto explained = [&] {
    try {
      body();
    } catch (const std::system_error& error) {
      pushError(errors, kOperatingSystemModule, error.code().value(),
                {.fromFunction = call, .description = error.what()}, function);
      throw;
    }
  };
  return reportingAdminErrors(errors, explained, message, function);
}

void BREVLOG_Export_XmlHeader(BREVLOG_Export& to) {
  to.text += "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";
  if (to.format == kBREVLOG_EXPORT_VALID_XML && !to.successor) {
    // Standard output and a device have no folder for the other file.
    to.text.append("<!DOCTYPE EventTrace [\n").append(kDocumentType).append("]>\n");
  } else if (to.format == kBREVLOG_EXPORT_VALID_XML) {
    const std::string path = platform::joinPath(platform::folderOf(to.path), kDocumentTypeFile);
    // A file of that name that is already there is kept as it is, whatever it contains.
    if (!platform::pathExists(path)) platform::replaceFile(path, kDocumentType);
    to.text.append("<!DOCTYPE EventTrace SYSTEM \"").append(kDocumentTypeFile).append("\">\n");
  }
  appendTag(to.text, "<EventTrace",
            {{"service", to.header.origin[0]},
             {"host", to.header.origin[1]},
             {"saved", timeText(to.header.timeSaved)}});
  to.text += '\n';
}

void BREVLOG_Export_XmlEvent(BREVLOG_Export& to, const BREV_Event& event) {
  // The event's `number` holds its time in seconds, and its `name` the service it came from.
  appendTag(to.text, "  <Event",
            {{"id", std::to_string(event.id)},
             {"name", nameOf(to.eventName, event.id)},
             {"time", timeText(event.number)},
             {"source", event.name}});
  for (const BREM_Attr* attribute : event.attributes) {
    appendTag(
        to.text, "\n    <Attribute",
        {{"id", std::to_string(attribute->id)}, {"name", nameOf(to.attributeName, attribute->id)}});
    // Follows the start tag directly, since a blank or line feed between the tags would become
    // part of the value.
    appendXml(to.text, shown(attribute));
    to.text += "</Attribute>";
  }
  to.text += "\n  </Event>\n";
}

void BREVLOG_Export_XmlTrailer(BREVLOG_Export& to) { to.text += "</EventTrace>\n"; }

void BREVLOG_Export_CsvHeader(BREVLOG_Export& to) { to.text += "Event Id,Time,Attributes\n"; }

void BREVLOG_Export_CsvEvent(BREVLOG_Export& to, const BREV_Event& event) {
  std::string attributes;
  // Joins all attributes into one column, such as "SessionId=4; StatementID=1". Escaping waits
  // until the whole is complete, so one comma in a value puts quotes around the entire column.
  const auto add = [&](int32_t id, const std::string& value) {
    if (!attributes.empty()) attributes += "; ";
    attributes.append(nameOf(to.attributeName, id)).append("=").append(value);
  };
  if (to.header.isMultiService) add(kServiceNameAttribute, event.name);
  for (const BREM_Attr* attribute : event.attributes) add(attribute->id, shown(attribute));
  appendCsvField(to.text, nameOf(to.eventName, event.id));
  // The time goes in unescaped, as it consists of digits, letters, hyphens and colons.
  to.text.append(",").append(timeText(event.number)).append(",");
  appendCsvField(to.text, attributes);
  to.text += '\n';
}

void BREVLOG_Export_CsvTrailer(BREVLOG_Export&) {}

constexpr Writers kXmlWriters{BREVLOG_Export_XmlHeader, BREVLOG_Export_XmlEvent,
                              BREVLOG_Export_XmlTrailer};
constexpr Writers kCsvWriters{BREVLOG_Export_CsvHeader, BREVLOG_Export_CsvEvent,
                              BREVLOG_Export_CsvTrailer};

}  // namespace

int BREVLOG_Export_Open(BREVLOG_Export** to, const char* path, int32_t format,
                        const BREVLOG_NameSource& eventName,
                        const BREVLOG_NameSource& attributeName, const BREVLOG_ExportHeader& header,
                        ERRLIB_ErrorStack* errors) {
  return writing(errors, "fopen", kBREMDM_ERR_EXPORT_OPEN, [&] {
    requireArguments(to && path);
    *to = nullptr;
    // An unknown format isn't an error; it gets the CSV writers.
    const bool isXml = format == kBREVLOG_EXPORT_XML || format == kBREVLOG_EXPORT_VALID_XML;
    auto opened = std::make_unique<BREVLOG_Export>(format, isXml ? kXmlWriters : kCsvWriters,
                                                   BREVLOG_Names{eventName},
                                                   BREVLOG_Names{attributeName}, header, path);
    // By its path, a file behind the output would lose what the script has written before.
    const int output = ownDescriptor(path);
    // Works on a duplicate, so closing the export leaves the process's own descriptor open. If the
    // descriptor cannot be duplicated, the path is tried like any other.
    if (const int copy = output < 0 ? -1 : fcntl(output, F_DUPFD_CLOEXEC, 0); copy >= 0) {
      opened->device = platform::File(copy, path);
    } else if (platform::pathExists(path) && !platform::isFile(path)) {
      // By now, somebody may have laid a link there to a file of ours.
      opened->device = platform::File(platform::openToWrite(path, O_WRONLY), path);
      if (!opened->device) throw std::system_error(errno, std::generic_category(), path);
    } else {
      // For a regular file or a path where nothing exists yet. The new content is kept apart until
      // Close calls takeOver.
      opened->successor.emplace(path);
    }
    // Comes before the handle is given out: if the header fails, `opened` frees everything and the
    // caller keeps a null handle.
    opened->writers.header(*opened);
    *to = opened.release();
  });
}

int BREVLOG_Export_Events(BREVLOG_Export* to, std::span<const BREV_Event> events, bool reverse,
                          ERRLIB_ErrorStack* errors) {
  return writing(errors, "fwrite", kBREMDM_ERR_EXPORT_CLOSE, [&] {
    requireArguments(to);
    for (size_t i = 0; i < events.size(); ++i) {
      // With three events and `reverse`, i = 0, 1, 2 picks the events 2, 1, 0.
      to->writers.event(*to, events[reverse ? events.size() - 1 - i : i]);
      if (to->text.size() >= kWriteSize) flush(*to);
    }
  });
}

int BREVLOG_Export_Close(BREVLOG_Export* to, ERRLIB_ErrorStack* errors) {
  // Takes ownership before anything can fail, so the handle is freed on each way out.
  const std::unique_ptr<BREVLOG_Export> owned(to);
  return writing(errors, "fclose", kBREMDM_ERR_EXPORT_CLOSE, [&] {
    requireArguments(to);
    to->writers.trailer(*to);
    flush(*to);
    // Must come last: if the trailer or the flush throws, takeOver is skipped and the old file
    // stays.
    to->successor ? to->successor->takeOver() : to->device.close();
  });
}

// A successor that hasn't taken over is dropped with its content. What was already flushed to a
// device or pipe stays written.
void BREVLOG_Export_Abandon(BREVLOG_Export* to) { delete to; }
