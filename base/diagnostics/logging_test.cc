/*
 * Tests the log's text, destinations and verbose levels, and how a process ends after a fatal
 * record. Log settings belong to the whole process, and a failed check ends it, so many tests run
 * a `TEST_CHILD` function in a child process, wait for its exit status, and then read the files it
 * left in a temporary directory. The tests with the fixture `LogDestinationTest` change the
 * settings of the test program itself instead. Records are mostly compared without the parts that
 * vary between runs.
 */
#include "base/diagnostics/logging.h"

#include <absl/base/internal/raw_logging.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <paths.h>
#include <sched.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <syslog.h>
#include <unistd.h>

#include <barrier>
#include <fstream>
#include <regex>
#include <thread>
#include <vector>

#include "base/core/descriptor_table.h"
#include "base/core/scoped_fd.h"
#include "base/diagnostics/check_error.h"
#include "base/diagnostics/command_line.h"
#include "testing/child.h"
#include "testing/output.h"
#include "testing/scoped_dir.h"

namespace base {
namespace {

using Strings = std::vector<std::string>;
using testing::ElementsAre;

// Returns the severity and the message of a log line that has the updater's format. Puts "BROKEN: "
// before any other line.
std::string WithoutNumbers(const std::string& line) {
  // Compiled once and never destroyed.
  // "[7:7:0102/030405.000006:INFO:base/diagnostics/logging_test.cc:73] Starting 1" becomes "INFO
  // Starting 1".
  static const std::regex& format = *new std::regex(
      "\\[\\d+:\\d+:\\d{4}/\\d{6}\\.\\d{6}:(\\w+):base/diagnostics/logging_test\\.cc:\\d+\\] (.*)");
  std::smatch parts;
  if (!std::regex_match(line, parts, format)) return "BROKEN: " + line;
  return parts.str(1) + " " + parts.str(2);
}

Strings ReadLines(const std::string& path) { return testing::LinesOf(testing::ReadFile(path)); }

Strings ReadRecords(const std::string& path) {
  Strings records;
  for (const std::string& line : ReadLines(path)) records.push_back(WithoutNumbers(line));
  return records;
}

void StartLogging(const std::string& directory, const Strings& switches) {
  std::vector<const char*> argv = {"updater"};
  for (const std::string& entry : switches) argv.push_back(entry.c_str());
  CommandLine::Init(static_cast<int>(argv.size()), argv.data());
  // Keeps test records out of the real system log, although `kLogToSystemLog` is set below.
  g_system_log_function = [](int, std::string_view) {};
  // An ignored SIGPIPE survives `exec`, so the child could have inherited one. With the default
  // action, a write to a broken pipe ends the process unless the logging code prevents it.
  signal(SIGPIPE, SIG_DFL);
  SetLogItems(true, true, true, false);
  CHECK(InitLogging({.destination = kLogToFile | kLogToSystemLog | kLogToStderr,
                     .log_file_path = directory + "/updater.log"}));
}

// Writes log records to the directory argv[0], and then ends by a failed check.
TEST_CHILD(Updater) {
  SetLogItems(true, true, true, false);
  // `InitLogging` hasn't run yet, but the parent expects this record in updater.log too, ahead of
  // the others.
  LOG(WARNING) << "before the file is open";
  // The pattern contains slashes, so it's matched against this file's whole path. Level 2 lets
  // `VLOG(2)` through, but not `VLOG(3)`.
  StartLogging(argv[0], {"--vmodule=*/base/diagnostics/*=2"});
  LOG(INFO) << "Starting " << 1;
  VLOG(2) << "shown";
  VLOG(3) << "hidden";
  // `PLOG` must add this error's text, and the `LOG_IF` after it writes a record only if `PLOG`
  // has changed errno.
  errno = ENOENT;
  PLOG(WARNING) << "No settings";
  LOG_IF(ERROR, errno != ENOENT) << "errno has changed";
  LOG(ERROR) << std::string(5000, 'x');
  // The parent passes one argument, so this compares 1 with 7 and ends the process before the
  // `return`.
  CHECK_EQ(argv.size(), 7) << "Odd start";
  return 0;
}

// `VLOG(3)` and `LOG_IF` have no entry here, so a record from either of them makes the comparison
// fail.
Strings UpdaterRecords() {
  return {"WARNING before the file is open",
          "INFO Starting 1",
          "VERBOSE2 shown",
          "WARNING No settings: No such file or directory (2)",
          "ERROR " + std::string(5000, 'x'),
          "FATAL Check failed: argv.size() == 7 (1 vs. 7). Odd start"};
}

TEST(LoggingTest, WritesTheSameLinesEverywhereAndDiesOfAFailedCheck) {
  const testing::ScopedDir dir;
  const ScopedFD stderr_file(open((dir / "stderr").c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600));
  testing::Child child("Updater", {dir / ""}, {.fds = {{stderr_file.get(), 2}}});
  // A child that was ended by a signal yields the negated signal number, so this can't be confused
  // with the normal exit status 0.
  EXPECT_EQ(child.Wait(), -testing::kFailedCheckSignal);
  EXPECT_EQ(ReadRecords(dir / "updater.log"), UpdaterRecords());
  // Compares whole lines, including the times and numbers that `ReadRecords` drops.
  EXPECT_EQ(ReadLines(dir / "updater.log"), ReadLines(dir / "stderr"));
}

TEST(LoggingTest, CompletesTheFileWhenNobodyReadsStandardError) {
  const testing::ScopedDir dir;
  Pipe pipe;
  // Without a reader, writes to the pipe raise SIGPIPE or fail with EPIPE. The read end must be
  // closed before the child starts, or early writes could succeed.
  pipe.read_end.reset();
  testing::Child child("Updater", {dir / ""}, {.fds = {{pipe.write_end.get(), 2}}});
  EXPECT_EQ(child.Wait(), -testing::kFailedCheckSignal);
  EXPECT_EQ(ReadRecords(dir / "updater.log"), UpdaterRecords());
}

TEST_CHILD(WithoutStandardDescriptors) {
  // `open` returns the lowest free number, so a file opened from now on can become descriptor 2. A
  // logger that blindly wrote errors to descriptor 2 could then write into `data`.
  for (const int fd : {0, 1, 2}) close(fd);
  StartLogging(argv[0], {});
  std::ofstream data(argv[0] + "/data");
  LOG(ERROR) << "not data";
  // `InitLogging` keeps SIGPIPE from ending this process, but the signal must still end child
  // programs.
  const int status = system("kill -PIPE $$");
  // `$$` is the shell itself. If it had inherited an ignored SIGPIPE, it would survive the `kill`
  // and exit normally, and this child would return 1.
  return WIFSIGNALED(status) && WTERMSIG(status) == SIGPIPE ? 0 : 1;
}

TEST(LoggingTest, NeverWritesToAFileThatTookThePlaceOfStandardError) {
  const testing::ScopedDir dir;
  EXPECT_EQ(testing::Child("WithoutStandardDescriptors", {dir / ""}).Wait(), 0);
  EXPECT_EQ(testing::ReadFile(dir / "data"), "");
  EXPECT_THAT(ReadRecords(dir / "updater.log"), ElementsAre("ERROR not data"));
}

TEST_CHILD(FailingThreads) {
  StartLogging(argv[0], {});
  constexpr int kThreads = 8;
  std::barrier start(kThreads);
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&start, i] {
      start.arrive_and_wait();
      for (int n = 0; n < 20; ++n) LOG(INFO) << "thread " << i;
      // Fails in every thread, as `i` is 0 to 7. The barrier makes the threads start together, so
      // that their records and failures overlap.
      CHECK_LOGGED(i < 0) << "thread " << i;
    });
  }
  for (std::thread& thread : threads) thread.join();
  return 0;
}

TEST(LoggingTest, KeepsLinesWholeWhenManyThreadsFailAtOnce) {
  const testing::ScopedDir dir;
  // `O_APPEND` puts each write at the current end of the file, so concurrent writes can't
  // overwrite each other.
  const ScopedFD stderr_file(
      open((dir / "stderr").c_str(), O_CREAT | O_WRONLY | O_APPEND | O_CLOEXEC, 0600));
  testing::Child child("FailingThreads", {dir / ""}, {.fds = {{stderr_file.get(), 2}}});
  EXPECT_EQ(child.Wait(), -testing::kFailedCheckSignal);
  for (const char* const name : {"updater.log", "stderr"}) {
    const Strings records = ReadRecords(dir / name);
    EXPECT_THAT(records, testing::Each(testing::Not(testing::StartsWith("BROKEN"))));
    EXPECT_THAT(records, testing::Contains(testing::StartsWith("FATAL Check failed: i < 0. ")));
  }
  // No thread may add a record to the file after the fatal one. Standard error isn't held to this.
  EXPECT_THAT(ReadRecords(dir / "updater.log").back(), testing::StartsWith("FATAL"));
}

// Differs from 0 and 1, the other results of `WithStuckSystemLog`, so that the parent can tell a
// forbidden mount from a failure.
constexpr int kMayNotMount = 77;

// Writes log records while the system log is stuck. For this, the process replaces the log daemon's
// socket by its own, and reads nothing from this socket until all records are written. Other
// processes still see the real socket.
TEST_CHILD(WithStuckSystemLog) {
  // The order matters. The process first gets its own mount namespace, then stops mounts from
  // spreading to other namespaces, and only then covers /dev. The empty tmpfs leaves the path of
  // the log socket free for `bind`.
  if (unshare(CLONE_NEWNS) != 0 || mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) != 0 ||
      mount("", "/dev", "tmpfs", 0, nullptr) != 0)
    return kMayNotMount;
  const ScopedFD system_log(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  const sockaddr_un address = {AF_UNIX, _PATH_LOG};
  CHECK(bind(system_log.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0);

  InitLogging({.destination = kLogToSystemLog});
  // The socket queues a limited number of datagrams, and its only reader is this thread, after the
  // loop. A logger that waited for room would hang here.
  for (int i = 0; i < 1000; ++i) LOG(WARNING) << "Record " << i;
  char record[200] = "";
  CHECK(read(system_log.get(), record, sizeof(record) - 1) > 0);
  // Priority 12 is the facility LOG_USER (8) plus LOG_WARNING (4). One `read` returns one
  // datagram, the oldest, hence record 0.
  const std::regex format("<12>[^ ]+\\[\\d+\\]: \\[.*WARNING:.*\\] Record 0\n");
  return std::regex_match(record, format) ? 0 : 1;
}

TEST(LoggingTest, GoesOnWhenTheSystemLogIsStuck) {
  const int result = testing::Child("WithStuckSystemLog").Wait();
  if (result == kMayNotMount) GTEST_SKIP() << "mounting is forbidden here";
  EXPECT_EQ(result, 0);
}

// Returns the verbose level of the source file argv[0], plus 100. The other arguments are switches.
TEST_CHILD(VerboseLevel) {
  std::vector<const char*> command_line = {"updater"};
  for (size_t i = 1; i < argv.size(); ++i) command_line.push_back(argv[i].c_str());
  CommandLine::Init(static_cast<int>(command_line.size()), command_line.data());
  InitLogging({});
  // An exit status is a byte from 0 to 255, so the offset carries negative levels: -3 arrives as
  // 97.
  return GetVlogLevel(argv[0]) + 100;
}

TEST(LoggingTest, TakesVerboseLevelsFromTheCommandLine) {
  const char kReader[] = "../../net/reader-inl.h";
  const struct {
    Strings arguments;
    int level;
  } kCases[] = {
      {{kReader}, 0},
      {{kReader, "--v=2"}, 2},
      {{kReader, "--v=x"}, 0},
      {{kReader, "--v=-4"}, -3},
      {{kReader, "--v=-2147483648"}, -3},
      {{kReader, "--vmodule=other=1,reader=2,*=3"}, 2},
      {{kReader, "--vmodule=net/*=1,*\\net/*=3,reader=2"}, 3},
      {{kReader, "--vmodule=reader-inl=1", "--v=4"}, 4},
  };
  for (const auto& [arguments, level] : kCases) {
    EXPECT_EQ(testing::Child("VerboseLevel", arguments).Wait(), level + 100)
        << testing::PrintToString(arguments);
  }
}

TEST(LoggingTest, MatchesVerbosePatterns) {
  constexpr struct {
    const char* text;
    const char* pattern;
    bool matches;
  } kCases[] = {
      {"", "", true},
      {"", "*", true},
      {"", "?", false},
      {"ab", "a", false},
      {"a", "ab", false},
      {"kitten", "k?t*n", true},
      {"abab", "*ab", true},
      {"aXbXc", "a*X?", true},
      {"foobar", "foo?bar", false},
      {"a/b\\c", "a\\b/c", true},
      {"ab", "a/b", false},
      {"abcabd", "*abd*", true},
  };
  for (const auto& [text, pattern, matches] : kCases)
    EXPECT_EQ(MatchVlogPattern(text, pattern), matches) << text << " " << pattern;
}

// Changes the log settings of the test program itself, and restores them.
class LogDestinationTest : public testing::Test {
 protected:
  // System log priorities start at 0, so -1 can stand for "not called".
  static constexpr int kNoRecord = -1;

  // The lambda captures nothing and can't reach the fixture object, which is why
  // `system_log_priority_` is static.
  LogDestinationTest() {
    g_system_log_function = [](int priority, std::string_view) { system_log_priority_ = priority; };
  }
  ~LogDestinationTest() override {
    // Runs before the members are destroyed, so the settings are reset while the directory still
    // exists.
    InitLogging({});
    g_system_log_function = original_system_log_;
  }

  // `ASSERT_TRUE` only leaves this function. The calling test goes on after a failure.
  void Init(uint32_t destination, OldLogFile old_file = OldLogFile::kDelete) {
    ASSERT_TRUE(InitLogging({destination, path_, old_file}));
  }

  static inline int system_log_priority_ = kNoRecord;
  const testing::ScopedDir dir_;
  const std::string path_ = dir_ / "log";

 private:
  // Initialized before the constructor's body replaces the function, so it holds the earlier one.
  const SystemLogFunction original_system_log_ = g_system_log_function;
};

TEST_F(LogDestinationTest, DependsOnSettingsAndSeverity) {
  // Errors reach standard error even without `kLogToStderr`, except in the row where the system
  // log takes them.
  const struct {
    uint32_t destination;
    LogSeverity severity;
    bool file;
    int system_log_priority;
    bool standard_error;
  } kCases[] = {
      {kLogToNone, log_severity::INFO, false, kNoRecord, false},
      {kLogToNone, log_severity::ERROR, false, kNoRecord, true},
      {kLogToFile, log_severity::INFO, true, kNoRecord, false},
      {kLogToFile, log_severity::ERROR, true, kNoRecord, true},
      {kLogToSystemLog, log_severity::ERROR, false, LOG_ERR, false},
      {kLogToSystemLog, log_severity::INFO, false, LOG_INFO, false},
      {kLogToSystemLog, log_severity::WARNING, false, LOG_WARNING, false},
      {kLogToFile | kLogToStderr, log_severity::WARNING, true, kNoRecord, true},
  };
  for (const auto& expected : kCases) {
    SCOPED_TRACE(testing::Message() << expected.destination << " " << expected.severity);
    // Text from an earlier `kLogToFile` row could otherwise be mistaken for output of this one.
    std::filesystem::remove(path_);
    Init(expected.destination);
    system_log_priority_ = kNoRecord;
    const std::string standard_error = testing::StderrOf([&] {
      if (ShouldCreateLogMessage(expected.severity)) LogMessage("a.cc", 1, expected.severity);
    });
    EXPECT_EQ(!standard_error.empty(), expected.standard_error);
    EXPECT_EQ(!testing::ReadFile(path_).empty(), expected.file);
    EXPECT_EQ(system_log_priority_, expected.system_log_priority);
  }
}

TEST_F(LogDestinationTest, DeletesOrContinuesTheOldFile) {
  SetLogItems(false, false, false, false);
  Init(kLogToFile);
  // Severity 5 has no name and -3 is verbose level 3. The leading "../../" is dropped from the
  // path, but "./" stays.
  LogMessage("../../net/a.cc", 1, 5).stream() << "one";
  Init(kLogToFile, OldLogFile::kAppend);
  LogMessage("./b.cc", 2, -3).stream() << "two";
  EXPECT_EQ(testing::ReadFile(path_), "[UNKNOWN:net/a.cc:1] one\n[VERBOSE3:./b.cc:2] two\n");
  Init(kLogToFile, OldLogFile::kDelete);
  EXPECT_EQ(testing::ReadFile(path_), "");
  // The fixture's destructor doesn't call `SetLogItems`, so what is set here stays in force for
  // later tests in this process.
  SetLogItems(false, false, true, false);

  EXPECT_FALSE(InitLogging({kLogToFile, dir_ / "missing/log", OldLogFile::kAppend}));
  EXPECT_DEATH(InitLogging({.destination = kLogToFile}), "FATAL.*no name");
}

TEST_F(LogDestinationTest, IsTheSameForAThreadWithDescriptorsOfItsOwn) {
  Init(kLogToFile);
  const std::string other = dir_ / "other";
  std::thread([&] {
    ASSERT_TRUE(LeaveDescriptorTable());
    // Takes the lowest number that is free in this thread's own table. If the log file has that
    // number elsewhere, a logger that relied on the number alone would write "one" into `other`.
    const ScopedFD first_number(open(other.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
    LOG(WARNING) << "one";
  }).join();
  LOG(WARNING) << "two";
  const std::string log = testing::ReadFile(path_);
  // Also fails if "one" is missing, because `find` then returns `npos`, the largest value. A
  // missing "two" would pass here, so the next line checks for it.
  EXPECT_LT(log.find("one"), log.find("two"));
  EXPECT_NE(log.find("two"), log.npos);
  EXPECT_EQ(testing::ReadFile(other), "");
}

TEST_F(LogDestinationTest, NobodysTextForgesARecordOrFillsTheDisk) {
  SetLogItems(false, false, false, false);
  Init(kLogToFile);
  // The line break must come out as a backslash and an "n", so that the forged text stays inside
  // its own record.
  LogMessage("a.cc", 1, 0).stream() << "No app\n[ERROR:b.cc:2] forged";
  LogMessage("a.cc", 1, 0).stream() << "\x1B[2J\x7F\t\xC3\xA4";
  // C2 9B is the UTF-8 form of a control character, and escaping its second byte is enough to
  // break it. A C2 without such a byte stays.
  LogMessage("a.cc", 1, 0).stream() << "\xC2\x9BK \xC2K";
  // Of these 5242880 bytes, 5226510 are reported as left out. The remaining 16370 and the 14 bytes
  // of "[INFO:a.cc:1] " make 16384.
  LogMessage("a.cc", 1, 0).stream() << std::string(5 << 20, 'x');
  const Strings lines = ReadLines(path_);
  ASSERT_EQ(lines.size(), 4u);
  EXPECT_EQ(lines[0], "[INFO:a.cc:1] No app\\n[ERROR:b.cc:2] forged");
  EXPECT_EQ(lines[1], "[INFO:a.cc:1] \\x1B[2J\\x7F\t\xC3\xA4");
  EXPECT_EQ(lines[2], "[INFO:a.cc:1] \xC2\\x9BK \xC2K");
  EXPECT_LT(lines[3].size(), 17'000u);
  EXPECT_THAT(lines[3], testing::EndsWith("x... (5226510 more bytes)"));
  SetLogItems(false, false, true, false);
}

TEST(LoggingTest, DescribesSystemErrors) {
  // None of the calls below may change errno, not even the failing lookup of 99999.
  errno = EAGAIN;
  EXPECT_EQ(SystemErrorCodeToString(EISDIR), "Is a directory (21)");
  EXPECT_EQ(SafeStrerror(99999), "Error 22 while retrieving error 99999");
  char text[5] = "";
  SafeStrerror(EISDIR, text, 0);
  EXPECT_STREQ(text, "");
  EXPECT_EQ(errno, EAGAIN);
}

TEST(LoggingTest, ReportsFatalErrorsFromOutside) {
  // `EXPECT_DEATH` runs its statement in a child process, so the abort hook below isn't installed
  // in the test program itself.
  EXPECT_DEATH(RawLog(log_severity::FATAL, "out of memory"), "^out of memory\n");
  EXPECT_DEATH(
      {
        InstallRawLogAbortHook();
        ABSL_RAW_LOG(FATAL, "table of %d", 3);
      },
      "FATAL:.*logging_test.cc:[0-9]+\\] NOTREACHED hit. table of 3\n");
}

}  // namespace
}  // namespace base
