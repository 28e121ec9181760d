/*
 * Tests the history against a real file below a temporary machine root, and AddDetails on its own
 * without a file. The file tests call InitHistoryLogging first, write events and then parse the
 * lines that they find. The history is a single object per process, so each of these tests must
 * open it again to point it at its own directory. Crowded and failing conditions are produced with
 * child processes and a limit on the file size. The last two tests compare the JSON of single
 * events with exact strings.
 */
#include "lumet/updater/history/history.h"

#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>
#include <list>
#include <set>

#include "base/files/places.h"
#include "base/scheduler/thread_pool/thread_pool_impl.h"
#include "base/strings/string_number_conversions.h"
#include "base/values/json_reader.h"
#include "base/values/json_writer.h"
#include "lumet/updater/history/events.h"
#include "lumet/updater/util/paths.h"
#include "testing/child.h"
#include "testing/eventually.h"
#include "testing/file_fixture.h"
#include "testing/output.h"

namespace updater {
namespace {

using base::Value;

// Must equal the limit in history.cc, because a test checks the sizes directly at and above it.
constexpr size_t kMaxSize = 1024 * 1024;
constexpr char kHistory[] =
    "Library/Application Support/Tarvel/TarvelBrowserUpdater/updater_history.jsonl";
constexpr char kOldHistory[] =
    "Library/Application Support/Tarvel/TarvelBrowserUpdater/updater_history.jsonl.old";

class HistoryTest : public testing::FileFixture {
 protected:
  HistoryTest() {
    // Redirects the system scope into the test's directory, so that the real history of the
    // machine isn't touched. The install directory must exist, since opening the history creates
    // only the file.
    base::SetMachineRootForTests(Path(""));
    EXPECT_TRUE(CreateInstallDirectory(UpdaterScope::kSystem));
  }

  // Creates a history of exactly `size` bytes that contains one record.
  void WriteHistoryOfSize(size_t size) {
    // The start has 24 bytes and the end 3, so a size of 1048576 takes 1048549 times 'x'. A size
    // below 27 would make the unsigned subtraction wrap around.
    constexpr std::string_view kStart = R"({"eventId":"first","x":")", kEnd = "\"}\n";
    std::string text(kStart);
    text.append(size - kStart.size() - kEnd.size(), 'x');
    Write(kHistory, text.append(kEnd));
  }
};

// Stands outside the fixture, so Write means updater::Write here and not the fixture's function
// that writes a file.
void WriteInstallEvent(std::string app_id) {
  InstallStartEvent event;
  event.app_id = std::move(app_id);
  Write(event);
}

TEST_F(HistoryTest, TellsWhoWroteARecordAndWhen) {
  InitHistoryLogging(UpdaterScope::kSystem);
  UpdaterProcessStartEvent start;
  start.errors = {{1, 2, 3}, {-4, 0, 0}};
  // Read before the event is written, which makes it a lower bound for the record's
  // "deviceUptime".
  const int64_t before = base::TimeTicks::Now().ToInternalValue();
  // Needs the qualifier, because the fixture's own Write hides the function of the namespace.
  updater::Write(start);
  UpdaterProcessEndEvent end;
  end.event_id = start.event_id;
  updater::Write(end);

  const std::vector<std::string> lines = testing::LinesOf(Read(kHistory));
  ASSERT_EQ(lines.size(), 2u);
  std::optional<Value::Dict> record = base::JSONReader::ReadDict(lines[0], base::kJsonParseStrict);
  ASSERT_TRUE(record);
  // Takes the uptime out of the record, because it differs from run to run. What remains can be
  // compared as one string.
  const std::optional<Value> uptime = record->Extract("deviceUptime");
  EXPECT_GE(base::ValueToInt64(&*uptime), before);
  EXPECT_EQ(GetProcessToken().size(), 24u);
  // The writer puts the keys in alphabetical order, not in the order in which MakeRecord sets
  // them.
  EXPECT_EQ(base::WriteJson(*record),
            R"({"bound":"START","errors":[{"category":1,"code":2,"extracode1":3},)"
            R"({"category":-4,"code":0,"extracode1":0}],"eventId":")" +
                start.event_id + R"(","eventType":"UPDATER_PROCESS","pid":)" +
                base::NumberToString(getpid()) + R"(,"processToken":")" + GetProcessToken() +
                "\"}");
  EXPECT_NE(lines[1].find("\"eventId\":\"" + start.event_id + "\""), std::string::npos);
}

TEST_F(HistoryTest, LeavesOutEventsThatLackSomething) {
  InitHistoryLogging(UpdaterScope::kSystem);
  WriteInstallEvent("");
  // No thread pool is set here. The call works only because WriteAsync gives up on an incomplete
  // event before it posts a task.
  WriteAsync(InstallStartEvent());
  EXPECT_EQ(Read(kHistory), "");
}

TEST_F(HistoryTest, WritesOnTheThreadPoolAsWell) {
  InitHistoryLogging(UpdaterScope::kSystem);
  // The pool isn't started yet, so the task waits in it. That makes it certain that the history is
  // still empty at the first check, and shows that WriteAsync doesn't write on the calling thread.
  base::ThreadPoolInstance::Set(std::make_unique<base::ThreadPoolImpl>("test"));
  WriteAsync(QualifyStartEvent());
  EXPECT_EQ(Read(kHistory), "");
  base::ThreadPoolInstance::Get()->Start(base::ThreadPoolInstance::InitParams(1));
  EXPECT_TRUE(testing::Eventually([&] { return !Read(kHistory).empty(); }));
  // Removes the pool, so that later tests don't find it.
  base::ThreadPoolInstance::Set(nullptr);
  EXPECT_EQ(testing::LinesOf(Read(kHistory)).size(), 1u);
}

TEST_F(HistoryTest, BeginsANewFileWhenTheOldOneIsTooLarge) {
  // The order matters: the first round expects that no old file exists, and the second one creates
  // it.
  for (const bool is_too_large : {false, true}) {
    SCOPED_TRACE(is_too_large);
    // The bool counts as 0 or 1, so the rounds use 1048576 bytes, which is still allowed, and
    // 1048577, which is too large.
    WriteHistoryOfSize(kMaxSize + is_too_large);
    InitHistoryLogging(UpdaterScope::kSystem);
    WriteInstallEvent("app");
    // Without a rotation the file has the first record and the new one; after a rotation it has
    // only the new one.
    EXPECT_EQ(testing::LinesOf(Read(kHistory)).size(), is_too_large ? 1u : 2u);
    EXPECT_EQ(base::PathExists(Path(kOldHistory)), is_too_large);
    int mode = 0;
    EXPECT_TRUE(base::GetPosixFilePermissions(Path(kHistory), &mode));
    EXPECT_EQ(mode, 0644);
  }
}

// Calls `write` while no file can grow beyond `size` bytes. To `write`, this looks like a full
// disk.
template <typename Function>
void WithFullDisk(int64_t size, Function write) {
  rlimit old_limit;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &old_limit), 0);
  // Lowers only the soft limit. An ordinary process couldn't raise the hard limit again
  // afterwards.
  const rlimit limit = {static_cast<rlim_t>(size), old_limit.rlim_max};
  // By default, SIGXFSZ ends a process that writes beyond the limit. Ignored, it lets the write
  // fail with an error instead. It must be ignored before the limit is set, and restored only
  // after the limit is lifted.
  const auto old_handler = signal(SIGXFSZ, SIG_IGN);
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);
  write();
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &old_limit), 0);
  signal(SIGXFSZ, old_handler);
}

// Follows the file through two shortages. "two" leaves 10 bytes without a line break, "three"
// leaves nothing, and "four" sees the unfinished line and starts a new one. "five" is cut in the
// same way, and "six" follows after the file is opened again. That gives five lines, of which the
// second and fourth are fragments.
TEST_F(HistoryTest, LosesOneRecordWhenTheDiskIsFullForAMoment) {
  InitHistoryLogging(UpdaterScope::kSystem);
  WriteInstallEvent("one");
  const int64_t size = *base::GetFileSize(Path(kHistory));
  WithFullDisk(size + 10, [] {
    WriteInstallEvent("two");    // 10 bytes of this record fit into the file.
    WriteInstallEvent("three");  // Nothing of this record fits into the file.
  });
  WriteInstallEvent("four");
  WithFullDisk(*base::GetFileSize(Path(kHistory)) + 10, [] { WriteInstallEvent("five"); });
  // Shows that the unfinished line is recognized from the file's contents, not from something that
  // History remembers about its last write.
  InitHistoryLogging(UpdaterScope::kSystem);  // Opens the file as another process would.
  WriteInstallEvent("six");

  const std::vector<std::string> lines = testing::LinesOf(Read(kHistory));
  ASSERT_EQ(lines.size(), 5u);
  // A null pointer stands for a line that must not parse. "three" has no entry, because none of
  // its bytes reached the file.
  const char* const kApps[] = {"one", nullptr, "four", nullptr, "six"};
  for (size_t i = 0; i < lines.size(); ++i) {
    const auto record = base::JSONReader::ReadDict(lines[i], base::kJsonParseStrict);
    ASSERT_EQ(record.has_value(), kApps[i] != nullptr) << lines[i];
    if (record) {
      EXPECT_EQ(*record->FindString("appId"), kApps[i]);
    }
  }
}

TEST_F(HistoryTest, BeginsANewLineAfterWhatAnotherProcessLeftUnfinished) {
  InitHistoryLogging(UpdaterScope::kSystem);
  // The temporary stream is destroyed at the end of the statement, which flushes the fragment to
  // the file before the event is written.
  std::ofstream(Path(kHistory).value(), std::ios::app) << R"({"cut)";
  WriteInstallEvent("app");
  EXPECT_TRUE(Read(kHistory).starts_with("{\"cut\n{")) << Read(kHistory);
}

// Blocks until the test closes its end of the pipe at descriptor 3. Then opens the history below
// the directory argv[0] and writes argv[1] events.
TEST_CHILD(Writer) {
  int events = 0;
  base::StringToInt(argv[1], &events);
  base::SetMachineRootForTests(base::FilePath(argv[0]));
  char none;
  // Returns 0 only at the end of the stream, when the write end is closed. Data or an error makes
  // the child fail, which the parent sees in its exit code.
  if (read(3, &none, 1) != 0) return 1;
  InitHistoryLogging(UpdaterScope::kSystem);
  // The IDs grow from 1 to `events` characters, so the processes write lines of many different
  // lengths.
  for (int i = 0; i < events; ++i) WriteInstallEvent(std::string(i + 1, 'x'));
  return 0;
}

// Lets eight processes find a file that is one byte too large at about the same moment, so that
// their rotations and writes overlap. Whichever file a process ends up appending to, its records
// must appear whole in the old or the new one. Several rounds give unlucky timings more chances to
// occur.
TEST_F(HistoryTest, KeepsWhatManyProcessesWriteWhileTheyMoveTheOldFileAway) {
  constexpr int kProcesses = 8;
  constexpr int kEvents = 300;
  for (int round = 0; round < 5; ++round) {
    WriteHistoryOfSize(kMaxSize + 1);
    base::Pipe gate;
    std::list<testing::Child> writers;
    testing::Child::Options options;
    // Each child gets the read end as descriptor 3, where Writer expects it.
    options.fds = {{gate.read_end.get(), 3}};
    const std::vector<std::string> arguments = {Path("").value(), base::NumberToString(kEvents)};
    for (int i = 0; i < kProcesses; ++i) writers.emplace_back("Writer", arguments, options);
    // Releases all children together, after the last one has been created. If this end stayed
    // open, they would wait forever, and so would the loop below.
    gate.write_end.reset();
    for (testing::Child& writer : writers) EXPECT_EQ(writer.Wait(), 0);

    std::set<std::pair<std::string, std::string>> records;
    // Reads both files, because a process that opened the history before it was renamed goes on
    // writing to the renamed file.
    for (const std::string& line : testing::LinesOf(Read(kOldHistory) + Read(kHistory))) {
      const auto record = base::JSONReader::ReadDict(line, base::kJsonParseStrict);
      ASSERT_TRUE(record) << line;
      const std::string* const token = record->FindString("processToken");
      // Every process counts its event IDs from 0, so only the pair with the token is unique. The
      // record from WriteHistoryOfSize has no token and is filed under "".
      records.emplace(token ? *token : "", *record->FindString("eventId"));
    }
    EXPECT_TRUE(records.contains({"", "first"}));
    // The set drops duplicates, so the count shows that no record is missing: 1 + 8 * 300 = 2401.
    EXPECT_EQ(records.size(), 1u + kProcesses * kEvents);
  }
}

// Returns the JSON object that `AddDetails` adds to the record of an event that `fill` has filled
// in, or "nothing" if `AddDetails` fails.
template <typename Event>
std::string Details(void (*fill)(Event&)) {
  Event event;
  fill(event);
  Value::Dict record;
  return event.AddDetails(record) ? *base::WriteJson(record) : "nothing";
}

// An odd number above 2^53, which a double can't hold. The test would notice if the time were
// written as a JSON number and lost its last digit.
constexpr base::Time kTime = base::Time::FromInternalValue(13400000000000001);

TEST(HistoryEventsTest, SayWhatTheyAreTold) {
  EXPECT_EQ(Details(+[](UpdaterProcessStartEvent& event) {
              event.command_line = "updater --server";
              event.timestamp = kTime;
              event.updater_version = "1.2.3.4";
              event.scope = UpdaterScope::kSystem;
              event.os_platform = "Mac OS X";
              event.os_version = "13.0";
              event.os_architecture = "arm64";
              event.updater_architecture = "x86_64";
              event.parent_pid = 1;
            }),
            R"({"commandLine":"updater --server","osArchitecture":"arm64",)"
            R"("osPlatform":"Mac OS X","osVersion":"13.0","parentPid":1,"scope":"SYSTEM",)"
            R"("timestamp":"13400000000000001","updaterArchitecture":"x86_64",)"
            R"("updaterVersion":"1.2.3.4"})");
  EXPECT_EQ(Details(+[](UpdaterProcessEndEvent& event) { event.exit_code = 9; }),
            R"({"exitCode":9})");
  EXPECT_EQ(Details(+[](InstallEndEvent& event) { event.version = "1"; }), R"({"version":"1"})");
  EXPECT_EQ(Details(+[](ActivateEndEvent& event) { event.activated = true; }),
            R"({"activated":true})");
  EXPECT_EQ(Details(+[](UninstallStartEvent& event) {
              event.app_id = "app";
              event.version = "1";
              event.reason = UninstallReason::kUserNotAnOwner;
            }),
            R"({"appId":"app","reason":"USER_NOT_AN_OWNER","version":"1"})");
  EXPECT_EQ(Details(+[](PersistedDataEvent& event) {
              event.last_checked = kTime;
              event.last_started = kTime + base::Microseconds(1);
              // The second application has an empty version, which is written as "", and no cohort
              // or brand code, whose keys are left out.
              event.registered_apps = {{"a", "1", "cohort", "BRND"}, {"b", ""}};
            }),
            R"({"eulaRequired":false,"lastChecked":"13400000000000001",)"
            R"("lastStarted":"13400000000000002","registeredApps":[)"
            R"({"appId":"a","brandCode":"BRND","cohort":"cohort","version":"1"},)"
            R"({"appId":"b","version":""}]})");
  EXPECT_EQ(Details(+[](PostRequestStartEvent& event) { event.request = "{}"; }),
            R"({"request":"{}"})");
  // An empty response is still a response: the optional holds a value, so the key appears.
  EXPECT_EQ(Details(+[](PostRequestEndEvent& event) { event.response = ""; }),
            R"({"response":""})");
  EXPECT_EQ(Details(+[](LoadPolicyEndEvent& event) { event.policy_set.Set("a", 1); }),
            R"({"policySet":{"a":1}})");
  EXPECT_EQ(Details(+[](UpdateStartEvent& event) {
              event.app_id = "app";
              event.connection_metered = false;
              event.priority = UpdateService_Priority::kForeground;
            }),
            R"({"appId":"app","connectionMetered":false,"priority":"FOREGROUND"})");
  EXPECT_EQ(Details(+[](UpdateEndEvent& event) {
              event.next_version = "2";
              // These states are the first and last entries of kStates, at the indexes 0 and 10.
              // If an entry between them were missing, the second would come out as "UNKNOWN".
              event.update_states = {
                  {base::TimeTicks::FromInternalValue(5), UpdateState_State::kUnknown},
                  {base::TimeTicks::FromInternalValue(6), UpdateState_State::kPatching}};
              event.result = UpdateService_Result::kFetchPoliciesFailed;
            }),
            R"({"nextVersion":"2","result":"FETCH_POLICIES_FAILED","updateStates":[)"
            R"({"deviceUptime":"5","state":"UNKOWN"},{"deviceUptime":"6","state":"PATCHING"}]})");
}

TEST(HistoryEventsTest, InsistOnWhatTheyRequire) {
  EXPECT_EQ(Details(+[](InstallStartEvent&) {}), "nothing");
  // Leaves out one member per round and sets the other two, so each of the three checks must fail
  // by itself.
  for (const char* const missing : {"app_id", "version", "reason"}) {
    SCOPED_TRACE(missing);
    UninstallStartEvent event;
    // The string_view makes this a comparison of the characters and not of two pointers.
    if (missing != std::string_view("app_id")) event.app_id = "app";
    if (missing != std::string_view("version")) event.version = "1";
    if (missing != std::string_view("reason")) event.reason = UninstallReason::kUninstalled;
    Value::Dict record;
    EXPECT_FALSE(event.AddDetails(record));
  }
  EXPECT_EQ(Details(+[](PostRequestStartEvent&) {}), "nothing");
  EXPECT_EQ(Details(+[](LoadPolicyEndEvent&) {}), "nothing");
  // Nothing is required here, so an event without data succeeds, and neither "updateStates" nor
  // "result" appears.
  EXPECT_EQ(Details(+[](UpdateEndEvent&) {}), "{}");
}

}  // namespace
}  // namespace updater
