// Runs the updater's program, in a directory that stands in for "/".

#include <fcntl.h>
#include <gmock/gmock.h>
#include <pwd.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>
#include <string_view>
#include <vector>

#include "base/files/file_enumerator.h"
#include "base/values/json_reader.h"
#include "testing/child.h"
#include "testing/file_fixture.h"
#include "testing/output.h"

namespace {

// This user needs an entry in the password database, because `RunAs` takes the home directory from
// there.
constexpr uid_t kNobody = 65534;

using testing::AllOf;
using testing::Contains;
using testing::EndsWith;
using testing::HasSubstr;
using testing::LinesOf;
using testing::Not;

// Gives each test its own copy of the program and an empty "tree" that serves as its "/". `RunAs`
// settles the user and the place of the installed files, and `Run` uses both. Logs and history
// stay in the tree between runs of one test, so `Run` picks out the lines of its own process by
// their process ID.
class UpdaterProgramTest : public testing::FileFixture {
 protected:
  // What a process has returned and written.
  struct Outcome {
    // Negative if a signal has ended the process: the signal's number with a minus sign.
    int exit_code = 0;
    std::vector<std::string> log;
    std::vector<base::Value::Dict> history;
  };

  UpdaterProgramTest() {
    // A crash handler outlives the process that has started it. This call makes the kernel give it
    // to this process as a child, so that `waitpid` waits for it.
    prctl(PR_SET_CHILD_SUBREAPER, 1);
    EXPECT_TRUE(base::CopyFile(base::FilePath(TEST_UPDATER), Path("updater")));
    // The path is put into the JSON without escaping, so it must not contain quotes or
    // backslashes.
    Write("test_settings.json", "{\"root\": \"" + Path("tree").value() + "\"}");
    EXPECT_TRUE(base::CreateDirectory(Path("tree")));
    // The empty name is the test's directory itself. Another user, such as `kNobody`, must be able
    // to pass through it and to read and run what is inside.
    for (const char* const name : {"", "tree", "updater", "test_settings.json"})
      EXPECT_TRUE(base::SetPosixFilePermissions(Path(name), 0755));
    RunAs(geteuid());
  }

  // Chooses the user who runs the updater, and with it the scope: root runs the updater of the
  // System scope, and other users run that of the User scope.
  void RunAs(uid_t uid) {
    uid_ = uid;
    files_ = "tree";
    if (uid != 0) {
      // The home directory starts with a slash, so "/home/tester" gives "tree/home/tester". Root's
      // files are directly below "tree".
      files_ += getpwuid(uid)->pw_dir;
      ASSERT_TRUE(base::CreateReadableDirectory(Path(files_)));
      // The directory was made by this process. Without the new owner, the updater couldn't create
      // its own directories in there.
      ASSERT_EQ(chown(Path(files_).value().c_str(), uid, static_cast<gid_t>(-1)), 0);
    }
    files_ += "/Library/Application Support/Tarvel/TarvelBrowserUpdater/";
  }

  std::string ReadInstalled(std::string_view name) { return Read(files_ + std::string(name)); }

  Outcome Run(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), Path("updater").value());
    if (uid_ == 0) arguments.push_back("--system");
    const base::ScopedFD no_input(open("/dev/null", O_RDONLY | O_CLOEXEC));
    testing::Child::Options options = {.fds = {{no_input.get(), STDIN_FILENO}}};
    if (uid_ != geteuid()) options.uid = uid_;
    testing::Child child("Exec", arguments, options);
    // The ID is also the key to the log and the history, so the program must run under the child's
    // own ID.
    const std::string pid = std::to_string(child.pid());
    Outcome outcome;
    // Has to come before the loop below, which reaps any child and would swallow the exit code.
    // After the loop, the crash handler has ended too, and the files no longer change.
    outcome.exit_code = child.Wait();
    while (waitpid(-1, nullptr, 0) > 0) continue;

    // The colon ends the number: process 12 must not get the lines of "[123:".
    for (std::string& line : LinesOf(ReadInstalled("updater.log")))
      if (line.starts_with("[" + pid + ":")) outcome.log.push_back(std::move(line));
    for (const std::string& line : LinesOf(ReadInstalled("updater_history.jsonl"))) {
      auto record = base::JSONReader::ReadDict(line, base::kJsonParseStrict);
      EXPECT_TRUE(record) << line;
      if (record && std::to_string(*record->FindInt("pid")) == pid)
        outcome.history.push_back(std::move(*record));
    }
    EXPECT_FALSE(outcome.log.empty());
    return outcome;
  }

  uid_t uid_ = 0;
  std::string files_;
};

TEST_F(UpdaterProgramTest, EndsWithTheExitCodeOfTheChosenRole) {
  // Where several switches are given, the log names the role, while a test switch may decide the
  // exit code. "--test" wins over "--test-exit=45" and gives 0, and "--crash-handler" ignores
  // "--test-exit" altogether.
  const struct {
    std::vector<std::string> arguments;
    int exit_code;
    std::string last_line;
  } kCases[] = {
      {{}, 9, "UpdaterMain (--) returned 9."},
      {{"--healthcheck"}, 9, "UpdaterMain (--healthcheck) returned 9."},
      {{"--test-exit=45"}, 45, "UpdaterMain (--test-exit) returned 45."},
      {{"--test-exit=45", "--handoff=secret"}, 45, "UpdaterMain (--handoff) returned 45."},
      {{"--test", "--test-exit=45", "--install=secret"}, 0, "UpdaterMain (--install) returned 0."},
      {{"--crash-handler", "--test-exit=45"}, 0, "UpdaterMain (--crash-handler) returned 0."},
  };
  for (const auto& expected : kCases) {
    SCOPED_TRACE(expected.last_line);
    const Outcome outcome = Run(expected.arguments);
    EXPECT_EQ(outcome.exit_code, expected.exit_code);
    ASSERT_FALSE(outcome.log.empty());
    EXPECT_THAT(outcome.log.back(), EndsWith("] " + expected.last_line));
    const auto unknown = Contains(EndsWith("] Unknown command line switch."));
    // In this table, 9 stands only for command lines that name no known role.
    if (expected.exit_code == 9) {
      EXPECT_THAT(outcome.log, unknown);
    } else {
      EXPECT_THAT(outcome.log, Not(unknown));
    }

    // A run that ends normally leaves a pair of records, tied together by the same "eventId".
    ASSERT_EQ(outcome.history.size(), 2u);
    const base::Value::Dict& start = outcome.history[0];
    const base::Value::Dict& end = outcome.history[1];
    EXPECT_EQ(*start.FindString("bound"), "START");
    EXPECT_EQ(*end.FindString("bound"), "END");
    EXPECT_EQ(*start.FindString("eventId"), *end.FindString("eventId"));
    EXPECT_EQ(end.FindInt("exitCode"), expected.exit_code);
  }
  // Checked after the loop, because both files then hold the lines of all cases. The values of
  // switches must not get into them.
  EXPECT_THAT(ReadInstalled("updater.log"), Not(HasSubstr("secret")));
  EXPECT_THAT(ReadInstalled("updater_history.jsonl"), Not(HasSubstr("secret")));
}

TEST_F(UpdaterProgramTest, KeepsOneReportOfACrash) {
  // This makes the test cover the User scope even when root runs it.
  if (geteuid() == 0) RunAs(kNobody);
  const Outcome outcome = Run({"--test-crash", "--install=secret"});
  EXPECT_EQ(outcome.exit_code, -testing::kFailedCheckSignal);
  constexpr char kCheck[] = "Check failed: works. as asked for";
  ASSERT_FALSE(outcome.log.empty());
  EXPECT_THAT(outcome.log.back(), AllOf(HasSubstr("FATAL"), EndsWith(kCheck)));
  // Only the START record is there, since the process died before it could write the END.
  EXPECT_EQ(outcome.history.size(), 1u);

  base::FileEnumerator reports(Path(files_ + "crash_reports"), /*recursive=*/false,
                               base::FileEnumerator::FILES);
  std::string report;
  EXPECT_TRUE(base::ReadFileToString(reports.Next(), &report));
  // The second call finds nothing, so there is exactly one report.
  EXPECT_EQ(reports.Next(), base::FilePath());
  EXPECT_THAT(LinesOf(report), Contains(AllOf(HasSubstr("LOG_FATAL"), EndsWith(kCheck))));
  // The newline right after the switch shows that no value follows it. The last line "end" shows
  // that the report wasn't cut short.
  EXPECT_THAT(report, AllOf(HasSubstr("key switch --test-crash\n"), Not(HasSubstr("secret")),
                            EndsWith("\nend\n")));
}

TEST_F(UpdaterProgramTest, LogsItsHistogramsAtExitWhenAsked) {
  constexpr char kFeatures[] = "Histogram: Variations.FeatureAccess recorded ";
  Run({"--test-exit"});
  EXPECT_THAT(ReadInstalled("updater.log"), Not(HasSubstr(kFeatures)));

  Run({"--test-exit", "--vmodule=statistics_recorder=1"});
  // Reads the whole log instead of the outcome, because `Run` drops lines that don't start with
  // the process ID, and a histogram takes up several lines.
  const std::string log = ReadInstalled("updater.log");
  const size_t start = log.find(kFeatures);
  ASSERT_NE(start, std::string::npos) << log;
  const auto lines = LinesOf(log.substr(start));
  ASSERT_GT(lines.size(), 1u);
  EXPECT_THAT(lines[1], HasSubstr(" (1 = "));
}

TEST_F(UpdaterProgramTest, CrashHandlerKeepsTheHistogramsOfItsLastTwoRuns) {
  Run({"--test-exit"});
  // One run isn't enough: the test expects a file under each of the two names.
  Run({"--test-exit"});
  int mode = 0;
  EXPECT_TRUE(base::GetPosixFilePermissions(Path(files_ + "crash_metrics"), &mode));
  EXPECT_EQ(mode, 0700);
  for (const char* const name : {"CrashKitMetrics.pma", "CrashKitMetrics-active.pma"}) {
    const std::string file = ReadInstalled(std::string("crash_metrics/") + name);
    // 1 << 20 is 1048576 bytes. The files have this full size however little has been recorded.
    EXPECT_EQ(file.size(), 1u << 20);
    EXPECT_NE(file.find("UMA.PersistentAllocator.CrashKitMetrics.UsedPct"), std::string::npos);
  }
}

#ifndef TARVEL_SANITIZE  // With a sanitizer, the programs use another heap.
// When the heap notices the double free, it ends the process while it holds the heap's lock. If the
// crash reporter allocated memory before the report is sent, it would wait for this lock for ever,
// and the test would hang.
TEST_F(UpdaterProgramTest, ReportsADoubleFreeWithWhatTheHeapKnows) {
  EXPECT_EQ(Run({"--test-double-free"}).exit_code, -testing::kFailedCheckSignal);
  base::FileEnumerator reports(Path(files_ + "crash_reports"), /*recursive=*/false,
                               base::FileEnumerator::FILES);
  std::string report;
  EXPECT_TRUE(base::ReadFileToString(reports.Next(), &report));
  EXPECT_THAT(report, AllOf(HasSubstr("key heap-slotsize 20480\nkey heap-entrypos 0\n"),
                            EndsWith("\nend\n")));
  // At least five frames, so that a stack with only the topmost calls fails.
  EXPECT_THAT(LinesOf(report), Contains(testing::StartsWith("frame ")).Times(testing::Gt(4)));
}
#endif

TEST_F(UpdaterProgramTest, BeginsANewLogOnceTheOldOneIsFull) {
  // The first run creates the directory that the big file is then written to.
  Run({"--test"});
  // 0x100000 is 1048576 characters, which is enough for the next run to move the log aside.
  const std::string full(0x100000, 'x');
  Write(files_ + "updater.log", full);
  Run({"--test"});
  // Compares with == so that a failure doesn't print a megabyte of text.
  EXPECT_TRUE(ReadInstalled("updater.log.old") == full);
}

TEST_F(UpdaterProgramTest, StartsAndStopsWithoutHanging) {
  // Repeated because a hang may occur only now and then. `Run` also waits for the crash handler,
  // so a handler that doesn't end would stall the test as well.
  for (int i = 0; i < 10; ++i) EXPECT_EQ(Run({"--test-exit"}).exit_code, 0);
}

}  // namespace
