// The trace file with its filters and exports, also when writers are killed and bytes are damaged.
#include "svclayer/events/event_log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <map>
#include <optional>
#include <random>

#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "svclayer/events/export.h"
#include "svclayer/events/filter.h"
#include "svclayer/runtime/owned.h"

namespace svclayer {
namespace {

using enum protocol::EventLogVerb;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Its text repeats one letter, whose choice and count follow from its numbers.
BREV_Event numbered(int32_t serial, int32_t writer = 0) {
  // The serial stands in the time field, so filters on ${Timestamp} pick events by serial.
  BREV_Event event{kBREV_STATEMENT_EXECUTED, "Local", serial, {}};
  // Serial 30 of writer 0 gives 30 times 'e', since 30 % 26 is 4; serials 0 and 90 give an empty
  // text. A reader can thus work out the text that belongs to the numbers it finds.
  event.attributes.add(kBREM_EVATTRIB_SESSIONID, writer)
      .add(kBREM_EVATTRIB_STATEMENT, std::string(serial % 90, 'a' + (serial + writer) % 26));
  return event;
}

struct Trace {
  // With a size, for writing.
  explicit Trace(const std::string& path, uint32_t size = 0) {
    const BREVLOG_Layout layout{"Local", false, size};
    // When this fails the cursor stays null and the reason waits in `errors` for takeError().
    if (BREVLOG_Create(&log, path.c_str(), size ? &layout : nullptr, errors.get()) == 0)
      BREVLOG_Cursor_Create(log, &cursor, errors.get());
  }
  ~Trace() {
    // The cursor goes first, as its trace must outlive it. The file is kept, so that a later Trace
    // on the same path finds it.
    BREVLOG_Cursor_Destroy(cursor, nullptr);
    BREVLOG_Close(log, true, nullptr);
  }

  void append(int32_t first, int32_t last, int32_t writer = 0) {
    for (int32_t serial = first; serial <= last; ++serial) {
      const BREV_Event event = numbered(serial, writer);
      ASSERT_EQ(BREVLOG_Append(log, {&event, 1}, nullptr), 0);
    }
  }
  BREVLOG_Record ask(protocol::EventLogVerb subVerb, uint32_t count = 0, std::string filter = "") {
    BREVLOG_Record record{subVerb, count, filter};
    if (cursor) BREVLOG_Cursor_Execute(cursor, &record, errors.get());
    return record;
  }
  std::vector<int32_t> serials(protocol::EventLogVerb subVerb, uint32_t count,
                               std::string filter = "") {
    std::vector<int32_t> numbers;
    for (const BREV_Event& event : ask(subVerb, count, filter).events)
      numbers.push_back(event.number);
    return numbers;
  }
  uint32_t takeError() {
    const auto error = takeFirstError(errors.get());
    return error ? error->Id : 0;
  }

  Owned<ERRLIB_ErrorStack> errors = makeErrorStack();
  BREVLOG_Log* log = nullptr;
  BREVLOG_Cursor* cursor = nullptr;
};

struct EventLog : testing::Test {
  platform::TemporaryFolder folder;
  const std::string path = folder.pathOf("Local.trc");
};

// "yes", "no", or the error's number and parameter.
std::string verdictOf(const std::string& text) {
  // The verdicts below rest on these values: session 9, statement "SELECT 10", 1015 as -3, and no
  // DbmsUser.
  BREV_Event event{17, "Local", 1000, {}};
  event.attributes.add(1002, 9).add(1010, "SELECT 10").add(1015, -3);
  const auto errors = makeErrorStack();
  EventFilter* filter;
  if (EventFilter_Create(text.c_str(), &filter, errors.get()) != 0) {
    const auto error = takeFirstError(errors.get());
    return std::to_string(error->Id) + ' ' + error->Params;
  }
  const bool accepts = EventFilter_Accepts(filter, event);
  EventFilter_Destroy(filter);
  return accepts ? "yes" : "no";
}

TEST(Filter, ComparesAndCombines) {
  // A level is 30 characters long, ends in a parenthesis and has the value of its inside. 100
  // levels are accepted; with 101 the error's place, 3030, is 101 * 30, the last opening
  // parenthesis.
  const auto nested = [](size_t depth) {
    std::string text;
    for (size_t level = 0; level < depth; ++level) text += "1 = 0 or 1 = 0 xor 1 = 1 and (";
    return text + "1 = 1" + std::string(depth, ')');
  };
  // "and" binds tighter than "xor", and "xor" tighter than "or": 1 = 1 or 1 = 1 xor 1 = 1 is true
  // or (true xor true), while from left to right it would be false. A row of "nor" does go from
  // left to right. Quotes ask for a comparison of texts, in which "9" comes after "10". A
  // comparison with a missing attribute is false even with !=, and "not" turns that into true.
  const std::pair<std::string, const char*> cases[] = {
      {" ", "yes"},
      {"${eventid} EQUALS 17 AND ${ServiceName} = \"Local\" and ${Timestamp} >= 1000", "yes"},
      {"${SessionId} < 10", "yes"},
      {"${SessionId} < \"10\"", "no"},
      {"${1015} nbigger -3 and ${1015} nsmaller -3 and ${1015} bigger -4", "yes"},
      {"${Statement} contains 10 and not ${Statement} contains \"select\"", "yes"},
      {"${DbmsUser} != \"x\"", "no"},
      {"not ${DbmsUser} = \"x\"", "yes"},
      {"${Attributes} = -3 and ${Event} contains \"LECT\"", "yes"},
      {"1 = 1 or 1 = 1 and 1 = 0", "yes"},
      {"1 = 1 or 1 = 1 xor 1 = 1", "yes"},
      {"1 = 1 xor 1 = 1 and 1 = 0", "yes"},
      {"1 = 0 nor 1 = 0 nor 1 = 1", "no"},
      {"not not (1 = 1 nand 1 = 1) nxor 1 = 0", "yes"},
      {nested(100), "yes"},
      {nested(101), "65 3030"},
      {"${Nothing} = 1", "60 ${Nothing}"},
      {"${EventId}=1", "65 1"},
      {"1 = 1 and", "65 10"},
      {"1 = \"open", "65 5"},
      {"(1 = 1))", "65 8"},
  };
  for (const auto& [text, verdict] : cases) EXPECT_EQ(verdictOf(text), verdict) << text;

  const char* const words[] = {"(", ")", "not ", "and ", "1 = 1 ", "${Event} ", "\"", ",", "< "};
  std::mt19937 random(1);
  for (int round = 0; round < 5000; ++round) {
    std::string text;
    while (random() % 8) text += words[random() % std::size(words)];
    EXPECT_THAT(verdictOf(text), testing::AnyOf("yes", "no", testing::StartsWith("65 "))) << text;
  }
}

TEST_F(EventLog, ACursorLiesBetweenEventsAndGoesOnAtTheOldestWhenOvertaken) {
  EXPECT_EQ(Trace(path).takeError(), kBREMDM_ERR_NO_TRACE);
  Trace writer(path, 2000), reader(path);
  EXPECT_THAT(reader.serials(GetLast, 5), IsEmpty());
  writer.append(1, 6);
  EXPECT_THAT(reader.serials(GetFirst, 2), ElementsAre(1, 2));
  EXPECT_THAT(reader.serials(GetPrevious, 5), ElementsAre(2, 1));
  // From before event 1 this passes 1 and 3 and steps over 2 uncounted, so the next one is 4.
  EXPECT_EQ(reader.ask(MoveForward, 2, "${Timestamp} != 2").count, 2);
  EXPECT_THAT(reader.serials(GetNext, 9), ElementsAre(4, 5, 6));
  EXPECT_THAT(reader.serials(GetLast, 2, "${Timestamp} < 5"), ElementsAre(4, 3));
  EXPECT_EQ(reader.ask(GetEventCount).count, 6);
  EXPECT_EQ(reader.ask(GetSize).count, 2156);
  EXPECT_EQ(reader.ask(GetService).origin[0], "Local");

  // The cursor was left before event 3, which is now overwritten. With 15 events left, say, they
  // are 186 to 200, and the oldest is 201 - 15.
  writer.append(7, 200);
  const int32_t count = reader.ask(GetEventCount).count;
  EXPECT_LT(reader.ask(GetFreeSpace).count, 200);
  EXPECT_THAT(reader.serials(GetNext, 1), ElementsAre(201 - count));
  EXPECT_EQ(reader.serials(GetLast, 999).size(), count);
  EXPECT_EQ(reader.takeError(), 0);
}

TEST_F(EventLog, TheSingleCallsWalkAndMeasureAsTheRecordsDo) {
  Trace trace(path, 2000);
  trace.append(1, 6);
  uint32_t back = 3, forth = 1, count, size, room;
  std::vector<BREV_Event> events;
  BREVLOG_Cursor_Reset(trace.cursor, nullptr);
  // From the end back over 6, 4 and 3, with 5 not counted; then forward over 3, so that 3, 2 and 1
  // lie behind the cursor.
  BREVLOG_Cursor_SkipPrev(trace.cursor, &back, "${Timestamp} != 5", nullptr);
  BREVLOG_Cursor_SkipNext(trace.cursor, &forth, nullptr, nullptr);
  BREVLOG_Cursor_FetchPrev(trace.cursor, &events, 9, nullptr, nullptr);
  EXPECT_THAT(events, ElementsAre(testing::Field(&BREV_Event::number, 3), testing::_, testing::_));

  BREVLOG_GetEventCount(trace.log, &count, nullptr);
  BREVLOG_GetFileSize(trace.log, &size, nullptr);
  BREVLOG_GetFreeSpace(trace.log, &room, nullptr);
  EXPECT_EQ(std::tuple(count, size, room), std::tuple(6, 2156, trace.ask(GetFreeSpace).count));
}

TEST_F(EventLog, WritersThatAreKilledLeaveNoTornEvent) {
  const Trace maker(path, 20000);
  std::vector<pid_t> writers(8);
  int32_t started = 0;
  const auto startWriter = [&](pid_t& process) {
    // Each process gets a new writer number, since a replacement starts again at serial 0 and
    // would otherwise look like events out of order.
    ++started;
    if ((process = fork()) != 0) return;
    Trace(path, 20000).append(0, 5'000'000, started);
    _exit(0);
  };
  const auto killWriter = [](pid_t process) {
    // SIGKILL cannot be caught, so it may strike in the middle of an append. waitpid makes sure
    // that the writer is gone before its successor starts.
    kill(process, SIGKILL);
    waitpid(process, nullptr, 0);
  };
  std::ranges::for_each(writers, startWriter);

  Trace reader(path);
  std::map<int32_t, int32_t> lastOfWriter;
  for (size_t seen = 0, kills = 0; kills < 40 && !HasFailure();) {
    for (const BREV_Event& event : reader.ask(GetNext, 50).events) {
      const int32_t writer = event.attributes.integer(kBREM_EVATTRIB_SESSIONID);
      EXPECT_STREQ(event.attributes.text(1010),
                   numbered(event.number, writer).attributes.text(1010));
      // Serials of one writer must rise, though gaps are allowed, as the ring may overtake the
      // reader. The map holds the last serial plus 1, so its initial 0 lets serial 0 pass: 0 < 1.
      // After serial 4 it holds 5, and a second 4 fails with 5 < 5.
      EXPECT_LT(std::exchange(lastOfWriter[writer], event.number + 1), event.number + 1);
      if (++seen % 250 != 0) continue;
      killWriter(writers[++kills % writers.size()]);
      startWriter(writers[kills % writers.size()]);
    }
    reader.ask(GetEventCount);
    EXPECT_EQ(reader.takeError(), 0);
  }
  std::ranges::for_each(writers, killWriter);
  EXPECT_EQ(reader.serials(GetLast, 99999).size(), reader.ask(GetEventCount).count);
  // A writer that took a half-finished append for damage would have renamed the trace.
  EXPECT_FALSE(platform::pathExists(path + ".damaged"));
}

TEST_F(EventLog, DamageIsAnErrorToAReaderAndANewStartToAWriter) {
  Trace(path, 1024).append(1, 30);
  const std::string sound = platform::readFile(path);
  const uint32_t oldest = Trace(path).ask(GetNumber).count;
  size_t noticed = 0;
  for (size_t place = 0; place < sound.size(); ++place) {
    std::string damaged = sound;
    damaged[place] ^= 0x84;
    platform::removeFile(path);
    platform::removeFile(path + ".damaged");
    platform::writeFile(path, damaged);
    Trace reader(path);
    for (auto subVerb : {GetFirst, GetLast, GetEventCount, GetService})
      reader.ask(subVerb, 99, "${Attributes} != 5");
    // Where the numbers have a gap, this must not look for its event for ever.
    reader.ask(MoveToNumber, oldest + 5);
    const uint32_t error = reader.takeError();
    // A change may go unnoticed, but if it is noticed the first error must say that the trace is
    // corrupt.
    ASSERT_THAT(error, testing::AnyOf(0, kBREMDM_ERR_TRACE_CORRUPT));
    noticed += error != 0;
    Trace(path, 1024).append(31, 60);
    ASSERT_THAT(Trace(path).serials(GetLast, 1), ElementsAre(60)) << place;
  }
  // The file has 156 + 1024 = 1180 bytes, so more than 236 places must be noticed.
  EXPECT_GT(noticed, sound.size() / 5);

  // Cut short under the feet of both. The new one is for the same accounts.
  Trace writer(path, 1024), reader(path);
  chmod(path.c_str(), 0640);
  platform::writeFile(path, "");
  reader.ask(GetFirst, 1);
  EXPECT_EQ(reader.takeError(), kBREMDM_ERR_TRACE_CORRUPT);
  // The writer finds the emptied file, renames it and makes another, to which it gives the old
  // mode.
  writer.append(7, 7);
  EXPECT_THAT(Trace(path).serials(GetFirst, 9), ElementsAre(7));
  EXPECT_EQ(platform::readFile(path + ".damaged"), "");
  EXPECT_EQ(platform::FileStatus::of(path).st_mode & ACCESSPERMS, 0640u);
}

// The log tells a failure once a day, so its text must be the same in each process.
TEST_F(EventLog, FailsInAMissingFolderByItsOwnName) {
  // A size other than 0 asks for writing, so the failure is that of making the file. A temporary
  // name in the text would fail the comparison.
  Trace trace("/missing/Local.trc", 1 << 16);
  const auto error = takeFirstError(trace.errors.get());
  ASSERT_TRUE(error);
  EXPECT_STREQ(error->Params, "/missing/Local.trc: No such file or directory");
}

TEST_F(EventLog, OneThatIsMovedAwayStaysAsItIs) {
  Trace writer(path, 1024);
  writer.append(1, 2);
  // The writer still has the renamed file open; it must notice that the path no longer leads there
  // and make a new trace.
  std::filesystem::rename(path, path + ".old");
  writer.append(3, 4);
  EXPECT_THAT(Trace(path).serials(GetFirst, 9), ElementsAre(3, 4));
  EXPECT_THAT(Trace(path + ".old").serials(GetFirst, 9), ElementsAre(1, 2));
}

TEST_F(EventLog, ExportsAreWellFormedWhateverTheValuesHold) {
  BREV_Event events[] = {{17, "A&B", 86400, {}}, {11, "Local", 0, {}}};
  // The value has quotes, a comma, a line break, a control character and a byte that is not UTF-8.
  // That byte is replaced in both formats; the control character stays in the CSV but not in the
  // XML, since XML 1.0 forbids it.
  events[0].attributes.add(1002, 4).add(1010, "a<\"b\",\n\x01\xFF");
  const auto exported = [&](int32_t format, bool isMultiService, const std::string& target) {
    BREVLOG_Export* to;
    // An empty name stands for an unknown number, which is then written itself, as 11 and 1002 are
    // below.
    const auto nameOf = [](int32_t id) { return id == 17 ? "Executed" : id == 1010 ? "SQL" : ""; };
    EXPECT_EQ(BREVLOG_Export_Open(&to, target.c_str(), format, nameOf, nameOf,
                                  {{"Agent", "pluto"}, isMultiService, 60}, nullptr),
              0);
    EXPECT_EQ(BREVLOG_Export_Events(to, events, true, nullptr), 0);
    return BREVLOG_Export_Close(to, nullptr) == 0 ? platform::readFile(target) : "failed";
  };
  EXPECT_EQ(exported(7, true, path),
            "Event Id,Time,Attributes\n11,1970-01-01T00:00:00Z,1001=Local\n"
            "Executed,1970-01-02T00:00:00Z,\"1001=A&B; 1002=4; SQL=a<\"\"b\"\",\n\x01�\"\n");
  EXPECT_EQ(exported(kBREVLOG_EXPORT_VALID_XML, false, path),
            R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE EventTrace SYSTEM "EventTrace.dtd">
<EventTrace service="Agent" host="pluto" saved="1970-01-01T00:01:00Z">
  <Event id="11" name="11" time="1970-01-01T00:00:00Z" source="Local">
  </Event>
  <Event id="17" name="Executed" time="1970-01-02T00:00:00Z" source="A&amp;B">
    <Attribute id="1002" name="1002">4</Attribute>
    <Attribute id="1010" name="SQL">a&lt;&quot;b&quot;,&#10;��</Attribute>
  </Event>
</EventTrace>
)");
  EXPECT_THAT(platform::readFile(folder.pathOf("EventTrace.dtd")), HasSubstr("<!ELEMENT Event "));
  // /dev/full refuses writes for lack of space. The calls before still succeed, so the failure has
  // to come out of the close.
  EXPECT_EQ(exported(kBREVLOG_EXPORT_XML, false, "/dev/full"), "failed");

  platform::File output = platform::File::open(path, O_RDWR | O_TRUNC);
  output.write("what a script has said\n");
  // The export must go on behind what the descriptor's file already holds. The DTD then goes into
  // the document itself instead of a file beside it.
  const std::string descriptor = "/dev/fd/" + std::to_string(output.descriptor());
  EXPECT_THAT(exported(7, false, descriptor),
              testing::StartsWith("what a script has said\nEvent Id,"));
  EXPECT_THAT(exported(kBREVLOG_EXPORT_VALID_XML, false, descriptor),
              HasSubstr("<!DOCTYPE EventTrace [\n<!ELEMENT EventTrace "));
}

TEST_F(EventLog, AnExportGoesToNoPipeOfOursByAStrangersLink) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can give links away.";
  const std::string pipe = folder.pathOf("private/pipe"), link = folder.pathOf("link");
  platform::createFolders(folder.pathOf("private"));
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  // Opened for both directions, which on Linux does not wait for a partner; with this reader
  // present, opening the pipe for writing does not wait either.
  const platform::File reader = platform::File::open(pipe, O_RDWR);
  ASSERT_EQ(symlink(pipe.c_str(), link.c_str()), 0);
  const auto opens = [&] {
    BREVLOG_Export* to;
    const int result = BREVLOG_Export_Open(&to, link.c_str(), 7, {}, {}, {}, nullptr);
    if (to) BREVLOG_Export_Abandon(to);
    return result == 0;
  };
  EXPECT_TRUE(opens());
  ASSERT_EQ(lchown(link.c_str(), 4711, 4711), 0);
  EXPECT_FALSE(opens());
}

// As when a program has used the driver, closes all files and becomes a daemon.
TEST_F(EventLog, TheNumberOfItsFileMayBeAnotherFilesByNow) {
  std::optional<Trace> trace(std::in_place, path, 20000);
  trace->append(1, 1);
  const platform::File own = platform::File::open(folder.write("own", "mine"));
  std::vector<int> numbers;
  // dup2 closes the trace's own descriptor and puts the other file on its number, so the numbers
  // that the trace remembers now lead to a file that is not its own.
  for (const std::string& name : platform::listFolder("/proc/self/fd"))
    if (platform::FileStatus::of(std::stoi(name)).isSameFile(platform::FileStatus::of(path)))
      numbers.push_back(dup2(own.descriptor(), std::stoi(name)));
  ASSERT_THAT(numbers, testing::SizeIs(2));  // the writer's and the reader's
  // A flock lock belongs to the open file, which the duplicates share: an unlock through one of
  // the old numbers would release it, and the tryLock below would then succeed.
  ASSERT_TRUE(platform::changeFileLock(own.descriptor(), LOCK_EX));  // as on the file of its number

  const pid_t child = fork();
  // The child's exit status is the size of the file behind the number, 4 for "mine", so the number
  // must still lead there after a fork.
  if (child == 0) _exit(platform::FileStatus::of(numbers[0]).st_size);
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(WEXITSTATUS(status), 4);
  trace->append(2, 2);
  EXPECT_FALSE(platform::File::open(own.path()).tryLock(platform::File::Lock::kExclusive));
  // Closing the trace must leave the numbers alone. They still show 4 bytes afterwards, so nothing
  // was appended to the wrong file either.
  trace.reset();
  for (const int number : numbers) {
    EXPECT_EQ(platform::FileStatus::of(number).st_size, 4);
    close(number);
  }
  EXPECT_THAT(Trace(path).serials(GetFirst, 9), ElementsAre(1, 2));
}

}  // namespace
}  // namespace svclayer
