// These tests replace `systemctl` with a script that records its arguments, and look at the unit
// files. lumet/updater/setup/wake_job_test.cc tests how the real systemd runs an hourly job.

#include "platform/launch_jobs/launch_jobs.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include <map>
#include <set>

#include "base/files/places.h"
#include "testing/flush_watcher.h"
#include "testing/scoped_dir.h"

namespace platform {
namespace {

namespace fs = std::filesystem;
using testing::ReadFile;
using testing::WriteFile;

class LaunchJobsTest : public testing::Test {
 protected:
  LaunchJobsTest() {
    base::SetMachineRootForTests(base::FilePath(root_.path().string()));
    WriteFile(root_ / "bin/systemctl", "#!/bin/sh\necho \"$*\" $XDG_RUNTIME_DIR >> '" +
                                           root_ / "calls" + "'\n[ ! -e '" + root_ / "broken" +
                                           "' ]\n");
    fs::permissions(root_ / "bin/systemctl", fs::perms(0755));
    setenv("PATH", (root_ / "bin").c_str(), /*overwrite=*/1);
    unsetenv("XDG_RUNTIME_DIR");
  }

  std::string TakeCalls() {
    const std::string calls = ReadFile(root_ / "calls");
    fs::remove(root_ / "calls");
    return calls;
  }

  const testing::ScopedDir root_;
  const fs::path units_ = root_ / "etc/systemd/system";
};

TEST_F(LaunchJobsTest, WritesUnitsOnceAndLeavesAnAbsentSystemdAlone) {
  ASSERT_TRUE(InstallHourlyJob(JobDomain::kSystem, "job", {"/a b/'\"\\%h$HOME\n", "--wake-all"}));
  EXPECT_TRUE(ReadFile(units_ / "job.service")
                  .ends_with("Type=oneshot\nKillMode=process\n"
                             "SuccessExitStatus=SIGTERM\n"
                             R"(ExecStart=/usr/bin/env "/a b/'\"\\%%h$$HOME\x0a" --wake-all)"
                             "\n"))
      << ReadFile(units_ / "job.service");
  EXPECT_EQ(fs::status(units_ / "job.service").permissions(), fs::perms(0644));

  const std::string timer = ReadFile(units_ / "job.timer");
  EXPECT_NE(timer.find("\nOnCalendar=*:"), std::string::npos);
  for (int i = 0; i < 5; ++i) ASSERT_TRUE(InstallHourlyJob(JobDomain::kSystem, "job", {"/other"}));
  EXPECT_EQ(ReadFile(units_ / "timers.target.wants/job.timer"), timer);
  EXPECT_TRUE(ReadFile(units_ / "job.service").ends_with("\"/other\"\n"));

  // This path contains a user's name in Latin-1, which isn't valid UTF-8.
  ASSERT_TRUE(InstallHourlyJob(JobDomain::kSystem, "job", {"/j\xF6rg"}));
  EXPECT_TRUE(ReadFile(units_ / "job.service").ends_with("\"/j\\xf6rg\"\n"));

  // "env" can't start a program with "=" in its path: it would take the path for the setting of a
  // variable. So the unit uses "nice" instead.
  ASSERT_TRUE(InstallHourlyJob(JobDomain::kSystem, "job", {"/a=b"}));
  EXPECT_TRUE(ReadFile(units_ / "job.service").ends_with("=/usr/bin/nice -n 0 \"/a=b\"\n"));

  WriteFile(units_ / ".job.timer.draft", "left by a killed process");
  const fs::path stamps = root_ / "var/lib/systemd/timers";
  WriteFile(stamps / "stamp-job.timer", "");
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(RemoveJob(JobDomain::kSystem, "job", JobTrigger::kTimer));
  for (const auto& entry : fs::recursive_directory_iterator(units_))
    EXPECT_EQ(entry.path().filename(), "timers.target.wants");
  EXPECT_TRUE(fs::is_empty(stamps));
  EXPECT_EQ(TakeCalls(), "");
}

TEST_F(LaunchJobsTest, ReportsNothingThatALossOfPowerTakesBack) {
  const fs::path link = units_ / "timers.target.wants/job.timer";
  // Contains the flushed paths, and whether `link` existed when each of them was flushed.
  std::map<std::string, bool> flushed;
  const testing::FlushWatcher watcher([&](const std::string& path) {
    flushed[fs::path(path).lexically_relative(units_)] = fs::is_symlink(link);
    // If the process is killed at this moment, the job must not look as if somebody had disabled
    // it.
    EXPECT_TRUE(fs::is_symlink(link) || !fs::exists(units_ / "job.timer")) << path;
    return true;
  });
  const std::vector<std::string> command = {"/program"};
  for (const bool is_repeated : {false, true}) {
    flushed.clear();
    ASSERT_TRUE(InstallHourlyJob(JobDomain::kSystem, "job", command));
    EXPECT_TRUE(flushed["."] && flushed["timers.target.wants"]) << is_repeated;
    // The first call of `InstallHourlyJob` must flush the temporary files before it renames them.
    // The second call writes no files, because the units haven't changed.
    for (const char* const draft : {".job.service.draft", ".job.timer.draft"})
      EXPECT_NE(flushed.contains(draft), is_repeated) << draft;
  }
  flushed = {{".", true}, {"timers.target.wants", true}};
  ASSERT_TRUE(RemoveJob(JobDomain::kSystem, "job", JobTrigger::kTimer));
  EXPECT_FALSE(flushed["."] || flushed["timers.target.wants"]);
}

TEST_F(LaunchJobsTest, MissesAJobThatIsLostButNotOneThatIsDisabled) {
  const std::vector<std::string> command = {"/old home/program", "--wake"};
  const auto has_job = [&] { return HasHourlyJob(JobDomain::kSystem, "job", command); };
  EXPECT_FALSE(has_job());
  ASSERT_TRUE(InstallHourlyJob(JobDomain::kSystem, "job", command));
  EXPECT_TRUE(has_job());
  EXPECT_FALSE(HasHourlyJob(JobDomain::kSystem, "job", {"/new home/program", "--wake"}));
  fs::remove(units_ / "timers.target.wants/job.timer");
  EXPECT_TRUE(has_job());
  const std::string timer = ReadFile(units_ / "job.timer");
  const size_t value = timer.find("*:");
  for (const std::string& text : {std::string(), std::string(200, '\0'), timer.substr(0, value),
                                  timer.substr(0, value + 2)}) {
    WriteFile(units_ / "job.timer", text);
    EXPECT_FALSE(has_job()) << text;
    ASSERT_TRUE(InstallHourlyJob(JobDomain::kSystem, "job", command));
    EXPECT_TRUE(has_job());
  }
  fs::remove(units_ / "job.timer");
  EXPECT_FALSE(has_job());

  // A folder in place of the symbolic link keeps `InstallHourlyJob` from enabling the job. So the
  // function fails before it writes the timer.
  WriteFile(units_ / "timers.target.wants/job.timer/file", "");
  EXPECT_FALSE(InstallHourlyJob(JobDomain::kSystem, "job", command));
  EXPECT_FALSE(has_job());
}

TEST_F(LaunchJobsTest, LeavesAJobDisabledAlsoWhenItsUnitsAreWrittenAnew) {
  fs::create_directories(root_ / "run/systemd/system");
  const fs::path timer = units_ / "job.timer", link = units_ / "timers.target.wants/job.timer";
  const auto install = [&](const char* program) {
    EXPECT_TRUE(InstallHourlyJob(JobDomain::kSystem, "job", {program}));
    EXPECT_TRUE(HasHourlyJob(JobDomain::kSystem, "job", {program}));
    return TakeCalls();
  };
  EXPECT_EQ(install("/old"), "--system daemon-reload\n--system start job.timer\n");
  fs::remove(link);
  EXPECT_EQ(install("/new"), "--system daemon-reload\n");
  EXPECT_FALSE(fs::exists(link));

  fs::remove(timer);
  fs::create_symlink("/dev/null", timer);
  fs::create_symlink("../job.timer", link);
  EXPECT_EQ(install("/newer"), "--system daemon-reload\n");
  EXPECT_TRUE(fs::is_symlink(timer));
}

TEST_F(LaunchJobsTest, DrawsTheMinuteAnewOnACopyOfTheMachine) {
  const std::vector<std::string> command = {"/program"};
  const auto set_id = [&](const std::string& id) { WriteFile(root_ / "etc/machine-id", id); };
  const auto has_job = [&] { return HasHourlyJob(JobDomain::kSystem, "job", command); };
  const auto install = [&] {
    EXPECT_TRUE(InstallHourlyJob(JobDomain::kSystem, "job", command) && has_job());
    return ReadFile(units_ / "job.timer");
  };
  const auto minute_of = [](const std::string& unit) {
    return unit.substr(unit.find("OnCalendar="), 15);
  };
  // These are possible ids of a machine whose disk is copied to other machines. The original may
  // have no id yet, or a real one. In both cases, each copy gets an id of its own.
  const std::string kIds[] = {"", "uninitialized\n", std::string(32, 'a') + "\n",
                              std::string(32, 'b') + "\n"};
  for (const std::string& image : kIds) {
    set_id(image);
    std::set<std::string> minutes;
    for (int copy = 0; copy < 5; ++copy) {
      set_id(image);
      const std::string unit = install();
      EXPECT_EQ(install(), unit);
      EXPECT_EQ(unit.find(std::string(32, 'a')), std::string::npos);
      set_id(std::string(31, 'c') + static_cast<char>('a' + copy));
      EXPECT_FALSE(has_job());
      minutes.insert(minute_of(install()));
    }
    EXPECT_GT(minutes.size(), 1u) << image;
  }

  // `HasHourlyJob` also accepts a unit that somebody has written by hand.
  WriteFile(units_ / "job.timer", "[Timer]\nOnCalendar=daily\n");
  EXPECT_TRUE(has_job());
  WriteFile(units_ / "job.timer", "[Timer]\nOnBootSec = 5min");
  EXPECT_TRUE(has_job());
}

TEST_F(LaunchJobsTest, StartsAndStopsTheTriggerButNeverTheService) {
  const std::string session = root_ / ("run/user/" + std::to_string(geteuid()));
  WriteFile(session + "/systemd/private", "");
  ASSERT_TRUE(InstallHourlyJob(JobDomain::kUser, "job", {"/program"}));
  EXPECT_TRUE(fs::exists(base::GetHomeDir().Append(".config/systemd/user/job.timer").value()));
  EXPECT_EQ(TakeCalls(),
            "--user daemon-reload " + session + "\n--user start job.timer " + session + "\n");

  fs::create_directories(root_ / "run/systemd/system");
  for (const char* const name : {"job.socket", "job.service", "sockets.target.wants/job.socket"})
    WriteFile(units_ / name, "");
  EXPECT_TRUE(RemoveJob(JobDomain::kSystem, "job", JobTrigger::kSocket));
  EXPECT_EQ(TakeCalls(), "--system stop job.socket\n--system daemon-reload\n");
  EXPECT_TRUE(fs::is_empty(units_ / "sockets.target.wants"));
}

TEST_F(LaunchJobsTest, FailsWhenSystemdDoesAndStillRemovesTheFiles) {
  fs::create_directories(root_ / "run/systemd/system");
  WriteFile(root_ / "broken", "");
  EXPECT_FALSE(InstallHourlyJob(JobDomain::kSystem, "job", {"/program"}));
  EXPECT_FALSE(RemoveJob(JobDomain::kSystem, "job", JobTrigger::kTimer));
  EXPECT_FALSE(fs::exists(units_ / "job.timer"));
}

TEST_F(LaunchJobsTest, TakesAMachineForGoingDownAlsoIfSystemdIsSilent) {
  // `timeout` exits with 124 if the command has timed out.
  constexpr std::pair<const char*, bool> kCases[] = {{"echo stopping; exit 1", true},
                                                     {"exit 124", true},
                                                     {"echo degraded; exit 1", false},
                                                     {"exit 1", false}};
  fs::create_directories(root_ / "run/systemd/system");
  fs::create_symlink("/usr/bin/timeout", root_ / "bin/timeout");
  for (const auto& [answer, is_going_down] : kCases) {
    WriteFile(root_ / "bin/systemctl", std::string("#!/bin/sh\n") + answer + "\n");
    EXPECT_EQ(IsMachineGoingDown(), is_going_down) << answer;
  }
}

}  // namespace
}  // namespace platform
