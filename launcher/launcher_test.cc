// Runs the real launcher. `reporting_updater` stands in for the updater, and reports how the
// launcher has started it.

#include <fcntl.h>
#include <gmock/gmock.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <linux/sched.h>
#include <sched.h>
#include <sys/inotify.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sysexits.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <list>

#include "base/core/scoped_fd.h"
#include "platform/signatures/signer.h"
#include "testing/child.h"
#include "testing/eventually.h"
#include "testing/output.h"
#include "testing/scoped_dir.h"
#include "testing/silent_disk.h"

namespace {

namespace fs = std::filesystem;
using testing::Child;
using testing::Eventually;
using testing::HasSubstr;
using testing::Not;
using testing::ReadAll;
using testing::ReadFile;
using testing::WriteFile;

constexpr uid_t kNobody = 65534;

const fs::path kRoot = SCRATCH_ROOT;
const fs::path kBundleInRoot =
    "Library/Application Support/Tarvel/TarvelBrowserUpdater/" VERSION "/TarvelBrowserUpdater.app";

constexpr char kCommonReport[] =
    "environment PWD=/\n"
    "environment PATH=/usr/bin:/bin:/usr/sbin:/sbin\n"
    "descriptor 0 /dev/null\n"
    "descriptor 1 /dev/null\n"
    "descriptor 2 /dev/null\n"
    "directory /\n"
    "session own\n"
    "Umask:\t0022\n";

// Installs a bundle below `root`, with `reporting_updater` in the place of the updater.
void Install(const fs::path& root, const fs::path& launcher) {
  const fs::path contents = root / kBundleInRoot / "Contents";
  fs::remove_all(root / "Library");
  fs::create_directories(contents / "MacOS");
  fs::create_directories(contents / "Helpers");
  fs::copy_file(REPORTING_UPDATER, contents / "MacOS/TarvelBrowserUpdater");
  fs::copy_file(launcher, contents / "Helpers/launcher");
}

platform::SigningIdentity Signer() { return {ReadFile(SIGNER), ReadFile(SIGNER)}; }

// Chooses bad limits, priorities, signals and so on for this process, and then runs the launcher,
// which inherits them. The arguments are the launcher's path and an argument for the launcher.
TEST_CHILD(UnfriendlyCaller) {
  umask(0);
  setpriority(PRIO_PROCESS, 0, 15);
  const sched_param no_priority = {};
  sched_setscheduler(0, SCHED_IDLE, &no_priority);
  syscall(SYS_ioprio_set, 1, 0, 3 << 13);
  cpu_set_t one_cpu;
  sched_getaffinity(0, sizeof(one_cpu), &one_cpu);
  for (int cpu = 0; CPU_COUNT(&one_cpu) > 1; ++cpu) CPU_CLR(cpu, &one_cpu);
  sched_setaffinity(0, sizeof(one_cpu), &one_cpu);
  prctl(PR_SET_THP_DISABLE, 1, 0, 0, 0);
  WriteFile("/proc/self/oom_score_adj", "700");
  WriteFile("/proc/self/loginuid", std::to_string(getuid()));
  syscall(SYS_keyctl, /*KEYCTL_JOIN_SESSION_KEYRING*/ 1, nullptr);
  constexpr struct {
    __rlimit_resource resource;
    rlimit limit;
  } kLimits[] = {{RLIMIT_CPU, {5000, 6000}},
                 {RLIMIT_FSIZE, {5000, 6'000'000'000}},
                 {RLIMIT_STACK, {9'000'000, 10'000'000}},
                 {RLIMIT_NPROC, {3000, 4000}},
                 {RLIMIT_NOFILE, {20, 300}},
                 {RLIMIT_SIGPENDING, {0, 600}},
                 {RLIMIT_MSGQUEUE, {0, 700}},
                 {RLIMIT_RTTIME, {8000, 9000}}};
  for (const auto& [resource, limit] : kLimits) setrlimit(resource, &limit);
  sigset_t all;
  sigfillset(&all);
  sigprocmask(SIG_SETMASK, &all, nullptr);
  signal(SIGTERM, SIG_IGN);
  signal(SIGCHLD, SIG_IGN);
  dup2(0, 17);
  putenv(const_cast<char*>("HOME=/nonexistent"));
  putenv(const_cast<char*>("OPENSSL_CONF=/nonexistent"));
  execl(argv[0].c_str(), "another name", argv.size() > 1 ? argv[1].c_str() : nullptr, "--test",
        nullptr);
  return 127;
}

TEST_CHILD(CallerWithoutResourceRights) {
  prctl(PR_CAPBSET_DROP, CAP_SYS_RESOURCE);
  return TestChildUnfriendlyCaller(argv);
}

TEST_CHILD(CallerWithHardLimit) {
  prctl(PR_CAPBSET_DROP, CAP_SYS_RESOURCE);
  const rlim_t most = std::stoul(argv[2]);
  const rlimit limit = {most, most};
  setrlimit(static_cast<__rlimit_resource>(std::stoi(argv[1])), &limit);
  execl(argv[0].c_str(), argv[0].c_str(), nullptr);
  return 127;
}

TEST_CHILD(CallerWithOtherGroups) {
  constexpr gid_t kGroups[] = {1234};
  if (setgroups(1, kGroups) != 0) return 127;
  execl(argv[0].c_str(), argv[0].c_str(), nullptr);
  return 127;
}

// Runs the launcher in the control group whose directory is the second argument. If there is a
// third argument, it is the path of a file that the launcher inherits as an open file. If this file
// lies on a `SilentDisk`, the launcher blocks forever when it closes the file.
TEST_CHILD(CallerInGroup) {
  WriteFile(argv[1] + "/cgroup.procs", "0");
  if (argv.size() > 2 && dup2(open(argv[2].c_str(), O_RDONLY), 17) < 0) return 127;
  execl(argv[0].c_str(), argv[0].c_str(), nullptr);
  return 127;
}

// Runs the launcher with the first argument as its root directory. This must be an ordinary
// directory: the launcher notices a call of `chroot` only if the new root directory isn't a mount
// point.
//
// The launcher needs /usr and /proc, which are therefore mounted below the new root directory. Only
// this process and the launcher see these mounts. So when the test deletes the new root directory,
// it can't delete the real /usr.
TEST_CHILD(CallerWithChangedRoot) {
  const fs::path root = argv[0];
  if (unshare(CLONE_NEWNS) != 0 || mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) != 0)
    return 127;
  for (const fs::path shared : {"/usr", "/proc"}) {
    const fs::path here = root / shared.filename();
    if (mount(shared.c_str(), here.c_str(), "", MS_BIND, nullptr) != 0) return 127;
  }
  if (chroot(root.c_str()) != 0 || chdir("/") != 0) return 127;
  execl("/launcher", "/launcher", nullptr);
  return 127;
}

// Starts the launcher in a child that shares this process's I/O context. Succeeds if the launcher
// doesn't change this process's I/O priority.
TEST_CHILD(CallerAtTheSameDisk) {
  constexpr int kLow = 3 << 13;
  syscall(SYS_ioprio_set, 1, 0, kLow);
  const auto launcher = static_cast<pid_t>(syscall(SYS_clone, CLONE_IO | SIGCHLD, 0, 0, 0, 0));
  if (launcher == 0) execl(argv[0].c_str(), argv[0].c_str(), nullptr);
  int status;
  if (waitpid(launcher, &status, 0) != launcher || status != 0) return 127;
  return syscall(SYS_ioprio_get, 1, 0) == kLow ? 0 : 1;
}

// Hides /run, and with it systemd, from the launcher.
TEST_CHILD(CallerWithEmptyRun) {
  if (unshare(CLONE_NEWNS) != 0 || mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) != 0 ||
      mount("tmpfs", "/run", "tmpfs", 0, nullptr) != 0) {
    return 127;
  }
  execl(argv[0].c_str(), argv[0].c_str(), nullptr);
  return 127;
}

// Runs the launcher as the user whose id is the second argument. The third argument is a program
// that takes the place of systemd-run. If there is a fourth argument, the launcher starts in that
// control group.
TEST_CHILD(CallerOfOtherSystemd) {
  if (argv.size() > 3) WriteFile(argv[3] + "/cgroup.procs", "0");
  const auto user = static_cast<uid_t>(std::stoul(argv[1]));
  if (unshare(CLONE_NEWNS) != 0 || mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) != 0 ||
      mount(argv[2].c_str(), "/usr/bin/systemd-run", "", MS_BIND, nullptr) != 0 ||
      setresuid(user, user, user) != 0) {
    return 127;
  }
  execl(argv[0].c_str(), argv[0].c_str(), nullptr);
  return 127;
}

TEST_CHILD(CallerWithFixedMemory) {
  if (prctl(/*PR_SET_MDWE*/ 65, /*PR_MDWE_REFUSE_EXEC_GAIN*/ 1, 0, 0, 0) != 0) return 127;
  execl(argv[0].c_str(), argv[0].c_str(), nullptr);
  return 127;
}

// Runs the launcher with made-up AppArmor profiles. The launcher sees the directory `argv[1]` as
// /proc/self/attr, and the directory `argv[2]` as /proc/1/attr.
TEST_CHILD(CallerWithProfile) {
  if (unshare(CLONE_NEWNS) != 0 || mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) != 0 ||
      mount(argv[1].c_str(), "/proc/self/attr", "", MS_BIND, nullptr) != 0 ||
      mount(argv[2].c_str(), "/proc/1/attr", "", MS_BIND, nullptr) != 0) {
    return 127;
  }
  execl(argv[0].c_str(), argv[0].c_str(), nullptr);
  return 127;
}

// Runs the launcher as the user "nobody" in a new PID namespace. The second argument is the real
// user id of process 1 in this namespace, or "itself" if the launcher is to be process 1. If the
// third argument is "shown", /proc shows the processes of the new namespace. Otherwise it shows
// those of the outer namespace.
//
// Unless the launcher is process 1, this function gives it the same process id in the new namespace
// as in the outer one. This makes the test harder: the launcher can't tell by its process id which
// namespace /proc shows.
TEST_CHILD(CallerInSandbox) {
  // Ends this process with the exit code of `child`. Calls `_exit`, because `exit` would run the
  // leak check of the address sanitizer. The leak check starts a thread and looks for this process
  // in /proc. Both can fail here: a process can't start threads after it has called `unshare` for a
  // new PID namespace, and /proc may show another namespace.
  const auto end_like = [](pid_t child) {
    int status = -1;
    _exit(waitpid(child, &status, 0) == child && WIFEXITED(status) ? WEXITSTATUS(status) : 127);
  };
  const pid_t free_id = fork();
  if (free_id == 0) _exit(0);
  if (waitpid(free_id, nullptr, 0) != free_id || unshare(CLONE_NEWPID | CLONE_NEWNS) != 0)
    return 127;
  if (const pid_t first = fork()) end_like(first);
  if (argv[2] == "shown" && (mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) != 0 ||
                             mount("proc", "/proc", "proc", 0, "hidepid=2") != 0)) {
    return 127;
  }
  if (argv[1] != "itself") {
    if (setresuid(static_cast<uid_t>(std::stoul(argv[1])), 0, 0) != 0) return 127;
    const pid_t ids[] = {free_id, free_id};
    clone_args options = {};
    options.exit_signal = SIGCHLD;
    options.set_tid = reinterpret_cast<uintptr_t>(ids);
    options.set_tid_size = std::size(ids);
    const auto launcher = static_cast<pid_t>(syscall(SYS_clone3, &options, sizeof(options)));
    if (launcher != 0) end_like(launcher);
  }
  if (setresgid(kNobody, kNobody, kNobody) != 0 || setresuid(kNobody, kNobody, kNobody) != 0)
    return 127;
  execl(argv[0].c_str(), argv[0].c_str(), nullptr);
  return 127;
}

// Runs the launcher in a new PID namespace, as `CallerInSandbox` does, but without the capability
// CAP_SYS_PTRACE. In many containers, root doesn't have this capability either.
TEST_CHILD(CallerInContainer) {
  prctl(PR_CAPBSET_DROP, CAP_SYS_PTRACE);
  return Child("CallerInSandbox", argv).Wait();
}

struct Outcome {
  int status;
  std::string line;
};

Outcome Call(const char* caller, const std::vector<std::string>& arguments, uid_t user = 0,
             const std::vector<std::string>& environment = {}) {
  base::Pipe errors;
  Child::Options options{.fds = {{errors.write_end.get(), 2}}, .environment = environment};
  if (user != geteuid()) options.uid = user;
  Child child(caller, arguments, options);
  errors.write_end.reset();
  const int status = child.Wait();
  return {status, ReadAll(errors.read_end.get())};
}

// Follows the first child of each process, beginning with `child`, down to a process without
// children. Returns the folder of this last process in /proc.
fs::path LastDescendantOf(const Child& child) {
  fs::path last = "/proc/" + std::to_string(child.pid());
  for (std::string children;
       !(children = ReadFile(last / "task" / last.filename() / "children")).empty();)
    last = "/proc/" + children.substr(0, children.find(' '));
  return last;
}

// Waits until the launcher, or a process that it has started, is blocked by a lock. Sets `*waiting`
// to the folder of the blocked process in /proc.
bool WaitsForLock(const Child& launcher, fs::path* waiting) {
  return Eventually([&] {
    *waiting = LastDescendantOf(launcher);
    return ReadFile(*waiting / "syscall").starts_with(std::to_string(SYS_fcntl) + " ");
  });
}

// Creates the named pipe in `root` to which `reporting_updater` writes. Returns a descriptor for
// reading from it.
base::ScopedFD ListenIn(const fs::path& root) {
  const std::string pipe = root / "report";
  fs::remove(pipe);
  EXPECT_EQ(mkfifo(pipe.c_str(), 0600) | chmod(pipe.c_str(), 0666), 0);
  return base::ScopedFD(open(pipe.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
}

class SystemLauncherTest : public testing::Test {
 protected:
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "only root can install the system-wide launcher";
    umask(022);
    fs::remove_all(kRoot);
    fs::create_directory(kRoot);
    Install();
  }
  void TearDown() override {
    if (geteuid() == 0) fs::remove_all(kRoot);
  }

  static void Install(const char* identifier = "com.tarvel.BrowserUpdater",
                      const platform::SigningIdentity& signer = Signer()) {
    ::Install(kRoot, SCRATCH_LAUNCHER);
    ASSERT_TRUE(platform::SignCode(kBundle, identifier, signer));
    ASSERT_EQ(chmod(kLauncher.c_str(), 04755), 0);
  }

  static inline const fs::path kBundle = kRoot / kBundleInRoot;
  static inline const fs::path kExecutable = kBundle / "Contents/MacOS/TarvelBrowserUpdater";
  static inline const fs::path kLauncher = kBundle / "Contents/Helpers/launcher";
};

TEST_F(SystemLauncherTest, StartsTheSameServerForEveryCaller) {
  constexpr struct {
    const char* argument;
    const char* expected;
  } kCases[] = {
      {"--test", "--test\nargument --service=update"},
      {"--internal", "--server\nargument --service=update-internal"},
      {"--other", "--server\nargument --service=update"},
  };
  for (const auto& [argument, expected] : kCases) {
    const base::ScopedFD report = ListenIn(kRoot);
    const Outcome outcome = Call("UnfriendlyCaller", {kLauncher, argument}, kNobody);
    EXPECT_EQ(outcome.status, 0) << outcome.line;
    EXPECT_EQ(outcome.line, "");
    const std::string start = std::string("argument TarvelBrowserUpdater\nargument ") + expected +
                              "\nargument --system\n" + kCommonReport +
                              "Uid:\t0\t0\t0\t0\nGid:\t0\t0\t0\t0\n";
    EXPECT_THAT(ReadAll(report.get()), testing::StartsWith(start));
  }
}

TEST_F(SystemLauncherTest, TakesBackWhatTheCallerChose) {
  if (prctl(PR_CAPBSET_READ, CAP_SYS_NICE) != 1)
    GTEST_SKIP() << "root may not raise priorities here";
  const base::ScopedFD report = ListenIn(kRoot);
  const Outcome outcome = Call("UnfriendlyCaller", {kLauncher}, kNobody);
  ASSERT_EQ(outcome.status, 0) << outcome.line;
  const std::string text = ReadAll(report.get());
  // Finds out how many processors the updater should be able to use. This test may itself have been
  // started with fewer, so it first asks for all of them.
  cpu_set_t cpus;
  memset(&cpus, 0xff, sizeof(cpus));
  sched_setaffinity(0, sizeof(cpus), &cpus);
  sched_getaffinity(0, sizeof(cpus), &cpus);
  for (const std::string& line :
       {std::string("SigBlk:\t0000000000000000"), "processors " + std::to_string(CPU_COUNT(&cpus)),
        std::string("nice 0"), std::string("scheduling 0"), std::string("disk priority 0"),
        std::string("small pages only 0"), std::string("oom_score_adj 0")}) {
    EXPECT_THAT(text, HasSubstr("\n" + line + "\n"));
  }
  if (prctl(PR_CAPBSET_READ, CAP_AUDIT_CONTROL) == 1) {
    EXPECT_THAT(text, HasSubstr("\nloginuid 4294967295\n"));
  }
  EXPECT_THAT(text, Not(HasSubstr("\nsession keyring keyring;" + std::to_string(kNobody))));
  // The C library uses two signals for its threads. They may be ignored in a process that
  // `posix_spawn` has started. No other signal may be ignored.
  EXPECT_THAT(text, testing::ContainsRegex("\nSigIgn:\t0000000(00|18)0000000\n"));
}

// Here, the launcher shares an I/O context with its caller, and therefore the I/O priority too. The
// launcher must not simply raise this shared priority: the caller could lower it again just before
// the updater starts and inherits it. So the launcher goes on in a child that has an I/O context of
// its own.
TEST_F(SystemLauncherTest, ChangesNoPriorityThatTheCallerShares) {
  const Outcome outcome = Call("CallerAtTheSameDisk", {kLauncher}, kNobody);
  EXPECT_EQ(outcome.status, 0) << outcome.line;
}

TEST_F(SystemLauncherTest, RefusesWhatItCannotTakeBack) {
  if (prctl(/*PR_GET_MDWE*/ 66, 0, 0, 0, 0) >= 0) {
    EXPECT_EQ(Call("CallerWithFixedMemory", {kLauncher}, kNobody).status, EX_CONFIG);
  }
  if (prctl(PR_CAPBSET_READ, CAP_SYS_ADMIN) != 1)
    GTEST_SKIP() << "root may not mount here, so no profile can be shown";
  constexpr struct {
    const char* own;
    const char* first;  // The profile of process 1. Null if it can't be read.
    int status;
  } kCases[] = {{"unconfined", "unconfined", 0},
                {"/usr/bin/man (enforce)", "unconfined", EX_CONFIG},
                {"/usr/bin/man (complain)", "unconfined", EX_CONFIG},
                {"browser (unconfined)", "unconfined", 0},
                {"container (enforce)", "container (enforce)", 0},
                {"/usr/bin/man (enforce)", "container (enforce)", EX_CONFIG},
                {"unconfined", nullptr, EX_CONFIG}};
  for (const auto& [own, first, status] : kCases) {
    const fs::path attributes = kRoot / "attributes";
    fs::remove_all(attributes);
    for (const char* process : {"own", "first"})
      fs::create_directories(attributes / process / "apparmor");
    WriteFile(attributes / "own/apparmor/current", own + std::string("\n"));
    if (first) WriteFile(attributes / "first/apparmor/current", first + std::string("\n"));
    const Outcome outcome =
        Call("CallerWithProfile", {kLauncher, attributes / "own", attributes / "first"});
    EXPECT_EQ(outcome.status, status) << own << " beside " << (first ? first : "nothing");
    if (status != 0) {
      EXPECT_EQ(outcome.line,
                "launcher: started under a profile of AppArmor: " + std::string(own) + "\n");
    }
  }
}

TEST_F(SystemLauncherTest, ServesNobodyFromASandboxOfTheirOwn) {
  if (prctl(PR_CAPBSET_READ, CAP_SYS_ADMIN) != 1)
    GTEST_SKIP() << "root may not make process tables here";
  constexpr struct {
    const char* caller;
    const char* first_process;
    const char* table;
    int status;
  } kCases[] = {
      {"CallerInSandbox", "0", "hidden", EX_CONFIG},
      {"CallerInSandbox", "1234", "shown", EX_CONFIG},  // One person can have several user ids.
      {"CallerInSandbox", "itself", "shown", EX_CONFIG},
      {"CallerInContainer", "0", "shown", 0}};
  for (const auto& [caller, first_process, table, status] : kCases) {
    const Outcome outcome = Call(caller, {kLauncher, first_process, table});
    EXPECT_EQ(outcome.status, status) << first_process << " " << table;
    EXPECT_EQ(outcome.line, status == 0 ? ""
                                        : "launcher: started in a sandbox, or a container, whose "
                                          "first process isn't root's\n");
  }
}

TEST_F(SystemLauncherTest, RaisesLimitsAsFarAsRootMay) {
  constexpr struct {
    const char* caller;
    bool may_raise;
  } kCases[] = {{"UnfriendlyCaller", true}, {"CallerWithoutResourceRights", false}};
  for (const auto& [caller, may_raise] : kCases) {
    const base::ScopedFD report = ListenIn(kRoot);
    const Outcome outcome = Call(caller, {kLauncher});
    ASSERT_EQ(outcome.status, 0) << outcome.line;
    const std::string text = ReadAll(report.get());
    const bool raised = may_raise && prctl(PR_CAPBSET_READ, CAP_SYS_RESOURCE) == 1;
    const auto expect = [&](int resource, const char* wanted, const char* possible) {
      EXPECT_THAT(text, HasSubstr("\nlimit " + std::to_string(resource) + " " +
                                  (raised ? wanted : possible) + "\n"));
    };
    expect(RLIMIT_CPU, "-1 -1", "6000 6000");
    expect(RLIMIT_FSIZE, "-1 -1", "6000000000 6000000000");
    expect(RLIMIT_STACK, "9000000 67092480", "9000000 10000000");
    const long threads = std::stol(ReadFile("/proc/sys/kernel/threads-max"));
    const std::string processes = std::to_string(threads / 2) + " " + std::to_string(threads);
    expect(RLIMIT_NPROC, processes.c_str(), "4000 4000");
    expect(RLIMIT_NOFILE, "256 10240", "256 300");
    expect(RLIMIT_SIGPENDING, "-1 -1", "600 600");
    expect(RLIMIT_MSGQUEUE, "819200 819200", "700 700");
    expect(RLIMIT_RTTIME, "-1 -1", "9000 9000");
  }
}

TEST_F(SystemLauncherTest, StartsNoUpdaterThatCouldNotWork) {
  constexpr std::pair<int, int> kTooLow[] = {
      {RLIMIT_FSIZE, 1 << 20}, {RLIMIT_NOFILE, 8}, {RLIMIT_CPU, 10}, {RLIMIT_SIGPENDING, 0}};
  for (const auto& [resource, most] : kTooLow) {
    const std::string number = std::to_string(resource);
    const Outcome outcome = Call("CallerWithHardLimit", {kLauncher, number, std::to_string(most)});
    EXPECT_EQ(outcome.status, EX_OSERR);
    EXPECT_EQ(outcome.line, "launcher: rlimit " + number + " is too low\n");
  }
}

TEST_F(SystemLauncherTest, TellsWhyTheUpdaterDoesNotStart) {
  WriteFile(kExecutable, "#!/nonexistent\n");
  ASSERT_TRUE(platform::SignCode(kBundle, "com.tarvel.BrowserUpdater", Signer()));
  const Outcome outcome = Call("UnfriendlyCaller", {kLauncher}, kNobody);
  EXPECT_EQ(outcome.status, EX_UNAVAILABLE);
  EXPECT_EQ(outcome.line, "launcher: posix_spawn failed: No such file or directory\n");
}

// If systemd doesn't start the updater, the launcher must not start it either: the updater would
// inherit all restrictions of the caller.
TEST_F(SystemLauncherTest, TellsWhySystemdDoesNotStartTheUpdater) {
  if (prctl(PR_CAPBSET_READ, CAP_SYS_ADMIN) != 1) GTEST_SKIP() << "root may not mount here";
  WriteFile(kRoot / "systemd", "");  // This file makes the launcher believe that systemd runs.
  const Outcome outcome = Call("CallerWithEmptyRun", {kLauncher});
  EXPECT_EQ(outcome.status, EX_UNAVAILABLE);
  EXPECT_THAT(outcome.line, testing::MatchesRegex("launcher: [^\n]*systemd[^\n]*\n"));
}

// If hundreds of launchers talked to systemd at the same time, systemd would keep root's own
// requests waiting.
TEST_F(SystemLauncherTest, UsersWaitForEachOtherBeforeTheyAskSystemd) {
  if (prctl(PR_CAPBSET_READ, CAP_SYS_ADMIN) != 1) GTEST_SKIP() << "root may not mount here";
  const fs::path systemd = kRoot / "systemd", log = kRoot / "log", gate = kRoot / "gate";
  fs::create_directory(kRoot / "run");
  // Stands in for systemd-run. Writes the process id of its launcher to the log, waits until the
  // file `gate` exists, and then writes an empty line.
  //
  // If an earlier run of this test was killed, its launchers may still run the script of that run.
  // Each script therefore exits when it finds that `systemd` is now another file.
  const std::string exit_if_old = "[ $0 -ef " + systemd.native() + " ] || exit\n";
  WriteFile(systemd, "#!/bin/sh\n" + exit_if_old + "echo $PPID >>" + log.native() +
                         "\nuntil [ -e " + gate.native() + " ]; do sleep 0.01; " + exit_if_old +
                         "done\necho >>" + log.native());
  fs::permissions(systemd, fs::perms(0755));
  constexpr uid_t kUser = 8000;
  constexpr uid_t kNeighbour = kUser + 8;  // Shares the second lock with `kUser`.
  const auto arguments = [&](uid_t user) {
    return std::vector<std::string>{kLauncher, std::to_string(user), systemd};
  };
  const auto has_lines = [&](int count) {
    return Eventually([&] { return std::ranges::count(ReadFile(log), '\n') == count; });
  };
  Child first("CallerOfOtherSystemd", arguments(kUser));
  ASSERT_TRUE(has_lines(1));
  fs::path waiting;
  std::list<Child> next;
  for (int i = 0; i < 5; ++i) {
    next.emplace_back("CallerOfOtherSystemd", arguments(kUser));
    ASSERT_TRUE(WaitsForLock(next.back(), &waiting));
  }
  // A user can end a waiting launcher, for example with Ctrl-C. But the user can't end the
  // launcher's child, which runs as root in a session of its own. So the child has to end together
  // with the launcher.
  next.back().Kill();
  EXPECT_TRUE(Eventually([&] { return !fs::exists(waiting); }));
  Child neighbour("CallerOfOtherSystemd", arguments(kNeighbour));
  ASSERT_TRUE(WaitsForLock(neighbour, &waiting));
  const std::string id_of_neighbour = std::to_string(neighbour.pid());
  Child of_root("CallerOfOtherSystemd", arguments(0));
  Child other("CallerOfOtherSystemd", arguments(kNobody));
  ASSERT_TRUE(has_lines(3));

  // Only root may open the lock file. Otherwise a process of any user could lock it forever, and no
  // launcher could continue.
  EXPECT_EQ(fs::status(kRoot / "run/tarvel/updater/launcher.lock").permissions(), fs::perms(0600));

  // When a launcher is killed, its systemd-run continues, and keeps the locks until it ends.
  first.Kill();
  WriteFile(gate, "");
  for (Child* const child : {&of_root, &other, &neighbour}) EXPECT_EQ(child->Wait(), 0);
  EXPECT_TRUE(has_lines(16));
  // `neighbour` shares a lock with `kUser`, and began to wait last. But only one launcher of
  // `kUser` at a time waits for this lock: the others wait for that one. So `neighbour` must get
  // the lock before the last launcher of `kUser`, and its process id isn't the last one in the log.
  EXPECT_FALSE(ReadFile(log).ends_with("\n" + id_of_neighbour + "\n\n"));

  // A launcher that has waited for the locks checks the owners and modes of the updater's files
  // again.
  fs::remove(gate);
  Child third("CallerOfOtherSystemd", arguments(kUser));
  ASSERT_TRUE(has_lines(17));
  Child last("CallerOfOtherSystemd", arguments(kUser));
  ASSERT_TRUE(WaitsForLock(last, &waiting));
  fs::permissions(kBundle, fs::perms(0777));
  WriteFile(gate, "");
  EXPECT_EQ(third.Wait(), 0);
  EXPECT_EQ(last.Wait(), EX_OSFILE);
}

TEST_F(SystemLauncherTest, DropsTheCallersGroups) {
  const base::ScopedFD report = ListenIn(kRoot);
  ASSERT_EQ(Call("CallerWithOtherGroups", {kLauncher}).status, 0);
  const std::string text = ReadAll(report.get());
  EXPECT_THAT(text, HasSubstr("\nGroups:\t0 "));
  EXPECT_THAT(text, Not(testing::ContainsRegex("Groups:[\t0-9 ]*1234")));
}

// The C library opens the file that the variable TZ names when a program compares dates. The
// launcher compares the dates of certificates, so it has to clear the caller's environment first.
TEST_F(SystemLauncherTest, OpensNothingThatTheEnvironmentNames) {
  const fs::path bait = kRoot / "zone";
  WriteFile(bait, "");
  const base::ScopedFD openings(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
  ASSERT_GE(inotify_add_watch(openings.get(), bait.c_str(), IN_OPEN), 0);
  ASSERT_EQ(Call("Exec", {kLauncher}, 0, {"TZ=:" + bait.native()}).status, 0);
  char event[256];
  EXPECT_EQ(read(openings.get(), event, sizeof(event)), -1);
}

TEST_F(SystemLauncherTest, RefusesOtherSignersOfTheSameAuthority) {
  const platform::SigningIdentity authority = {ReadFile(AUTHORITY_KEY), ReadFile(AUTHORITY)};
  if (authority.private_key.empty()) GTEST_SKIP() << "the authority is not this build's own";
  constexpr char kMarker[] = "1.2.840.113635.100.6.1.13";
  const struct {
    platform::CertificateRequest signer;
    int status;
  } kCases[] = {{{"TRVL", {kMarker}, 0, 4'000'000'000}, 0},
                {{"ELSE", {kMarker}, 0, 4'000'000'000}, EX_CONFIG},
                {{"TRVL", {}, 0, 4'000'000'000}, EX_CONFIG}};
  for (const auto& [signer, status] : kCases) {
    Install("com.tarvel.BrowserUpdater", platform::IssueCertificate(signer, &authority));
    EXPECT_EQ(Call("Exec", {kLauncher}, kNobody).status, status) << signer.organizational_unit;
  }
}

class LauncherInGroupTest : public SystemLauncherTest {
 protected:
  void SetUp() override {
    SystemLauncherTest::SetUp();
    if (IsSkipped()) return;
    std::error_code error;
    if (!fs::create_directory(group_, error))
      GTEST_SKIP() << "no control group can be made here (" << error.message() << ")";
  }
  void TearDown() override {
    std::error_code error;
    const auto is_gone = [&] { return !fs::exists(group_) || fs::remove(group_, error); };
    EXPECT_TRUE(Eventually(is_gone)) << error.message();
    SystemLauncherTest::TearDown();
  }

  static inline const fs::path kGroups = "/sys/fs/cgroup";
  const fs::path group_ =
      kGroups / (fs::exists(kGroups / "cgroup.procs") ? "" : "pids") / kRoot.filename();
};

TEST_F(LauncherInGroupTest, TheServerLeavesTheCallersGroup) {
  const base::ScopedFD report = ListenIn(kRoot);
  const Outcome outcome = Call("CallerInGroup", {kLauncher, group_});
  EXPECT_EQ(outcome.status, 0) << outcome.line;
  EXPECT_THAT(ReadAll(report.get()), Not(HasSubstr(group_.filename())));
}

// A launcher must leave its caller's control group before it waits for a lock. Otherwise the caller
// could freeze the group as soon as the launcher has the lock, and all users who need this lock
// would wait forever.
TEST_F(LauncherInGroupTest, UsersWaitOutsideOfTheirGroup) {
  if (prctl(PR_CAPBSET_READ, CAP_SYS_ADMIN) != 1) GTEST_SKIP() << "root may not mount here";
  WriteFile(kRoot / "systemd", "");
  fs::create_directories(kRoot / "run/tarvel/updater");
  const base::ScopedFD file(
      open((kRoot / "run/tarvel/updater/launcher.lock").c_str(), O_RDWR | O_CREAT, 0600));
  struct flock all = {};
  all.l_type = F_WRLCK;
  ASSERT_EQ(fcntl(file.get(), F_OFD_SETLK, &all), 0);
  const Child child("CallerOfOtherSystemd",
                    {kLauncher, std::to_string(kNobody), "/bin/true", group_});
  fs::path waiting;
  ASSERT_TRUE(WaitsForLock(child, &waiting));
  EXPECT_THAT(ReadFile(waiting / "cgroup"), Not(HasSubstr(group_.filename())));
}

// Closing a file that the launcher has inherited can block forever. If that happened outside of the
// caller's control group, users could exceed their limits, and fill the machine with waiting
// processes that run as root.
TEST_F(LauncherInGroupTest, WhateverWaitsForTheCallersFilesStaysInTheirGroup) {
  fs::create_directory(kRoot / "disk");
  const testing::SilentDisk disk(base::FilePath((kRoot / "disk").native()),
                                 testing::SilentDisk::Requests::kAllButClosing);
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  const Child child("CallerInGroup", {kLauncher, group_, kRoot / "disk/file"});
  fs::path last;
  const auto is_closing = [&] {
    last = LastDescendantOf(child);
    return ReadFile(last / "syscall").starts_with(std::to_string(SYS_close_range) + " ");
  };
  EXPECT_TRUE(Eventually(is_closing));
  EXPECT_THAT(ReadFile(last / "cgroup"), HasSubstr(group_.filename()));
  // The blocked process has a session of its own, so the caller's terminal can't stop it.
  const pid_t waiting = std::stoi(last.filename());
  EXPECT_EQ(getsid(waiting), waiting);
}

// Checking the signature takes time. If that happened outside of the caller's control group, users
// could slow down the machine in spite of their own limits.
TEST_F(SystemLauncherTest, ChecksTheUpdaterAtTheCallersExpense) {
  if (prctl(PR_CAPBSET_READ, CAP_SYS_PTRACE) != 1)
    GTEST_SKIP() << "root may not see the system calls of other processes here";
  WriteFile(kExecutable, "changed");
  base::Pipe full;
  fcntl(full.write_end.get(), F_SETFL, O_NONBLOCK);
  while (write(full.write_end.get(), "x", 1) == 1) continue;
  fcntl(full.write_end.get(), F_SETFL, 0);
  Child child("UnfriendlyCaller", {kLauncher},
              {.fds = {{full.write_end.get(), 2}}, .uid = kNobody});
  // The launcher prints its error message to a pipe that is full, and blocks. So it still runs when
  // the test looks at its priority.
  const std::string calls = "/proc/" + std::to_string(child.pid()) + "/syscall";
  const std::string writes = std::to_string(SYS_write) + " 0x2 ";
  EXPECT_TRUE(Eventually([&] { return ReadFile(calls).starts_with(writes); }));
  EXPECT_EQ(getpriority(PRIO_PROCESS, child.pid()), 15);
  full.read_end.reset();
  EXPECT_EQ(child.Wait(), EX_CONFIG);
}

TEST_F(SystemLauncherTest, RefusesAWayThatOthersCanChange) {
  const struct {
    int status;
    // The texts before and after the path in the launcher's error message.
    std::string before;
    std::string after;
    std::function<void(const fs::path&)> spoil;
  } kCases[] = {
      {EX_CONFIG, "non-root user 65534 owns ", "",
       [](auto& path) { ASSERT_EQ(lchown(path.c_str(), kNobody, 0), 0); }},
      {EX_OSFILE, "loose permissions (0775) on ", "",
       [](auto& path) { ASSERT_EQ(chmod(path.c_str(), 0775), 0); }},
      {EX_OSFILE, "loose permissions (01757) on ", "",
       [](auto& path) { ASSERT_EQ(chmod(path.c_str(), 01757), 0); }},
      {EX_OSFILE, "", " is a symlink",
       [](auto& path) {
         fs::rename(path, path.native() + ".moved");
         fs::create_symlink(path.native() + ".moved", path);
       }},
      {EX_NOPERM, "can't stat ", ": No such file or directory",
       [](auto& path) { fs::rename(path, path.native() + ".moved"); }},
  };
  const fs::path launcher = kRoot / "launcher";
  fs::copy_file(SCRATCH_LAUNCHER, launcher);
  for (const auto& [status, before, after, spoil] : kCases) {
    for (fs::path path = kExecutable; path != kRoot; path = path.parent_path()) {
      spoil(path);
      const Outcome outcome = Call("Exec", {launcher});
      EXPECT_EQ(outcome.status, status) << path;
      EXPECT_EQ(outcome.line, "launcher: " + before + path.native() + after + "\n");
      fs::remove_all(path.native() + ".moved");
      Install();
    }
  }
}

TEST_F(SystemLauncherTest, BelievesNoDiskThatAUserServes) {
  const fs::path launcher = kRoot / "launcher", disk = kRoot / "Library";
  fs::copy_file(kLauncher, launcher);
  ASSERT_EQ(chmod(launcher.c_str(), 04755), 0);
  const testing::SilentDisk served(base::FilePath(disk.native()),
                                   testing::SilentDisk::Requests::kAllButClosing);
  if (!served.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  EXPECT_EQ(Call("Exec", {launcher}, kNobody).line,
            "launcher: " + disk.native() + " is a user's disk\n");
  // The launcher doesn't refuse every FUSE file system:
  // - If root calls the launcher, it accepts even this disk, because the program that serves the
  //   disk may be root's own.
  // - Without the option "nosuid", it accepts the disk from every caller, because only root can
  //   mount a disk without this option.
  //
  // In both cases, the launcher goes on to the next check, and refuses the mode of the files.
  EXPECT_THAT(Call("Exec", {launcher}).line, HasSubstr("loose permissions (0666) on "));
  ASSERT_EQ(mount("", disk.c_str(), "", MS_REMOUNT | MS_BIND, nullptr), 0);
  EXPECT_THAT(Call("Exec", {launcher}, kNobody).line, HasSubstr("loose permissions (0666) on "));
}

TEST_F(SystemLauncherTest, RefusesAnUpdaterThatIsNotTheMakers) {
  const platform::SigningIdentity other_authority =
      platform::IssueCertificate({"TRVL", {}, 0, 4'000'000'000});
  const struct {
    const char* line;
    std::function<void()> spoil;
  } kCases[] = {
      {"subprocess verification failed: 5", [] { WriteFile(kExecutable, "changed"); }},
      {"bundle verification failed: 5", [] { WriteFile(kBundle / "Contents/new", "added"); }},
      {"subprocess verification failed: 2", [] { fs::remove(kBundle / "Contents/Code.seal"); }},
      {"subprocess verification failed: 6", [] { Install("com.tarvel.Other"); }},
      {"subprocess verification failed: 4",
       [&] {
         Install("com.tarvel.BrowserUpdater",
                 platform::IssueCertificate({"TRVL", {}, 0, 4'000'000'000}, &other_authority));
       }},
  };
  for (const auto& [line, spoil] : kCases) {
    Install();
    spoil();
    const Outcome outcome = Call("Exec", {kLauncher}, kNobody);
    EXPECT_EQ(outcome.status, EX_CONFIG);
    EXPECT_EQ(outcome.line, std::string("launcher: ") + line + "\n");
  }
}

TEST_F(SystemLauncherTest, RefusesAChangedRootDirectory) {
  if (prctl(PR_CAPBSET_READ, CAP_SYS_ADMIN) != 1)
    GTEST_SKIP() << "root may not mount here, so no other root directory can be furnished";
  const fs::path other_root = kRoot / "other";
  for (const char* shown : {"usr", "proc"}) fs::create_directories(other_root / shown);
  for (const fs::path library : {"lib", "lib64"})
    fs::create_symlink("usr" / library, other_root / library);
  fs::copy_file(SCRATCH_LAUNCHER, other_root / "launcher");
  const Outcome outcome = Call("CallerWithChangedRoot", {other_root});
  EXPECT_EQ(outcome.status, EX_CONFIG);
  EXPECT_EQ(outcome.line, "launcher: chrooted: Operation not permitted\n");
}

class UserLauncherTest : public testing::Test {
 protected:
  UserLauncherTest() {
    fs::permissions(home_, fs::perms(0755));
    ::Install(home_, LAUNCHER);
  }

  Outcome Launch(const std::string& home, const std::string& argument = "") {
    return Call("Exec", {launcher_, argument}, user_, {"HOME=" + home});
  }

  const testing::ScopedDir dir_;
  const fs::path home_ = dir_.path();
  const fs::path launcher_ = home_ / kBundleInRoot / "Contents/Helpers/launcher";
  const uid_t user_ = geteuid() == 0 ? kNobody : geteuid();
};

TEST_F(UserLauncherTest, StartsTheUpdaterInTheHomeDirectory) {
  const base::ScopedFD report = ListenIn(home_);
  const Outcome outcome = Launch(home_, "--internal");
  EXPECT_EQ(outcome.status, 0) << outcome.line;
  EXPECT_THAT(ReadAll(report.get()),
              testing::StartsWith(std::string("argument TarvelBrowserUpdater\nargument --server\n"
                                              "argument --service=update-internal\n") +
                                  kCommonReport));
}

TEST_F(UserLauncherTest, TellsWhyThereIsNothingToStart) {
  const size_t rest = ("/" / kBundleInRoot / "Contents/MacOS/TarvelBrowserUpdater").native().size();
  const auto home_of_length = [&](size_t length) {
    return home_.native() + std::string(length - home_.native().size(), '/');
  };
  const struct {
    std::string home;
    int status;
    std::string line;
  } kCases[] = {
      {home_of_length(1023 - rest), 0, ""},
      {home_of_length(1024 - rest), EX_OSERR,
       "launcher: path to updater executable is too long: File name too long\n"},
      {home_of_length(1024), EX_OSERR,
       "launcher: path to homedir is too long: File name too long\n"},
      {home_ / "other", EX_UNAVAILABLE,
       "launcher: posix_spawn failed: No such file or directory\n"},
  };
  for (const auto& [home, status, line] : kCases) {
    const Outcome outcome = Launch(home);
    EXPECT_EQ(outcome.status, status);
    EXPECT_EQ(outcome.line, line);
  }
  // Without HOME, the launcher looks for the updater in the home directory that the user database
  // names. There is no updater in that directory.
  EXPECT_EQ(Call("Exec", {"/usr/bin/env", "--unset=HOME", launcher_}, user_).line, kCases[3].line);
}

TEST(LauncherFileTest, NamesNoPlacesToLookForLibraries) {
  FILE* const listing = popen("readelf -d '" LAUNCHER "'", "r");
  const std::string text = ReadAll(fileno(listing));
  EXPECT_EQ(pclose(listing), 0);
  EXPECT_THAT(text, HasSubstr("libcrypto"));
  EXPECT_THAT(text, Not(HasSubstr("PATH)")));
}

}  // namespace
