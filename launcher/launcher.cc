// Starts the updater that has the same version as the launcher, as a background process, and ends.
//
//   launcher [--test | --internal]
//
// For an ordinary user, the launcher starts the updater in that user's home directory.
//
// If it runs with root's rights, it starts the machine's updater. The machine's launcher is
// set-user-id root, so that every local user can start the machine's updater. Such a user may be
// hostile, and chooses the launcher's arguments, environment, open files, limits, control group and
// so on. None of that may influence the background process, which serves all users. So the launcher
// - starts the updater only if nobody but root can have changed it, and if its maker has signed it;
// - lets systemd start the updater if systemd runs, because then the updater inherits nothing from
//   the caller;
// - otherwise resets what the updater would inherit from the caller. If a restriction remains under
//   which the updater couldn't work, the launcher refuses to start it.
//
// The exit code is 0 if the updater was started. Otherwise the launcher prints one line to standard
// error and ends with a status from <sysexits.h>.

#include <err.h>
#include <errno.h>
#include <fcntl.h>
#include <grp.h>
#include <limits.h>
#include <linux/magic.h>
#include <openssl/crypto.h>
#include <pwd.h>
#include <sched.h>
#include <signal.h>
#include <spawn.h>
#include <stdlib.h>
#include <string.h>
#include <sys/personality.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <sys/utsname.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <sysexits.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "base/core/control_group.h"
#include "base/core/scoped_fd.h"
#include "platform/signatures/code_signature.h"

namespace {

// The build sets TARVEL_VERSION and TARVEL_ROOT. TARVEL_ROOT is empty except in tests, which
// install the updater below a directory of their own.
#define BUNDLE                                                               \
  "/Library/Application Support/Tarvel/TarvelBrowserUpdater/" TARVEL_VERSION \
  "/TarvelBrowserUpdater.app"
#define EXECUTABLE "/Contents/MacOS/TarvelBrowserUpdater"
constexpr char kSystemBundle[] = TARVEL_ROOT BUNDLE;
constexpr char kExecutableInBundle[] = EXECUTABLE;
constexpr char kExecutableInHome[] = BUNDLE EXECUTABLE;

// True in the launcher that tests put into their bundles. That launcher starts the updater from its
// own bundle, wherever the bundle lies, and leaves the updater in the test's control group.
constexpr bool kIsForTestBundles = TARVEL_LAUNCHER_FOR_TEST_BUNDLES;

constexpr char kSearchPath[] = "PATH=/usr/bin:/bin:/usr/sbin:/sbin";

constexpr size_t kMaxUserPath = 1023;
constexpr long kMinKernel = 5;

constexpr char kRequirement[] =
    "anchor apple generic and certificate 1[field.1.2.840.113635.100.6.2.6] and "
    "certificate leaf[field.1.2.840.113635.100.6.1.13] and "
    "certificate leaf[subject.OU] = \"TRVL\" and identifier \"com.tarvel.BrowserUpdater\"";

// The lowest values that a resource limit may have when the updater starts. If the caller has set
// lower values, `RaiseLimit` raises them.
struct Limit {
  int resource;
  rlim_t soft;
  rlim_t hard;
  // The lowest hard limit with which the updater can work. In some containers, even root may not
  // raise a hard limit. If the caller's hard limit is lower than `minimum` there, the launcher
  // doesn't start the updater.
  rlim_t minimum = 0;
};
constexpr rlim_t kGiB = 1 << 30;
constexpr Limit kLimits[] = {
    {RLIMIT_CORE, 0, RLIM_INFINITY},
    {RLIMIT_CPU, RLIM_INFINITY, RLIM_INFINITY, 3600},
    {RLIMIT_FSIZE, RLIM_INFINITY, RLIM_INFINITY, 4 * kGiB},
    {RLIMIT_DATA, RLIM_INFINITY, RLIM_INFINITY, kGiB},
    {RLIMIT_STACK, 8 << 20, (64 << 20) - (16 << 10), 1 << 20},
    {RLIMIT_RSS, RLIM_INFINITY, RLIM_INFINITY},
    // The updater's heap reserves 48 GiB of address space, but uses little of it.
    {RLIMIT_AS, RLIM_INFINITY, RLIM_INFINITY, 50 * kGiB},
    {RLIMIT_MEMLOCK, RLIM_INFINITY, RLIM_INFINITY},
    {RLIMIT_NOFILE, 256, 10240, 256},
    // Installers inherit this limit. If the caller had set it to 0, an installer with several
    // threads couldn't drop root's rights: `setuid` sends a signal to each thread, and reports
    // success even if no signal can be queued.
    {RLIMIT_SIGPENDING, RLIM_INFINITY, RLIM_INFINITY, 512},
    {RLIMIT_MSGQUEUE, 819'200, 819'200},
    {RLIMIT_RTTIME, RLIM_INFINITY, RLIM_INFINITY},
};

struct Request {
  uid_t caller = 0;
  bool system = false;
  bool test = false;
  bool internal = false;
};

// Ends the program with `status` if `error`, an errno value, isn't 0.
void Require(int error, int status, const char* message) {
  if (error == 0) return;
  errno = error;
  err(status, "%s", message);
}

// Returns the command line of the updater, with a null pointer at its end.
std::vector<const char*> UpdaterCommand(const char* program, const Request& request) {
  std::vector<const char*> words = {
      program, request.test ? "--test" : "--server",
      request.internal ? "--service=update-internal" : "--service=update"};
  if (request.system) words.push_back("--system");
  words.push_back(nullptr);
  return words;
}

void SpawnUpdater(const Request& request, const char* path) {
  alarm(0);

  sigset_t all;
  sigset_t none;
  sigfillset(&all);
  sigemptyset(&none);
  posix_spawnattr_t attributes;
  posix_spawn_file_actions_t files;
  Require(posix_spawnattr_init(&attributes), EX_UNAVAILABLE, "can't init spawn attrs");
  Require(posix_spawnattr_setflags(
              &attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSID),
          EX_OSERR, "can't set spawn flags");
  Require(posix_spawnattr_setsigdefault(&attributes, &all), EX_OSERR,
          "can't set default signal handlers");
  Require(posix_spawnattr_setsigmask(&attributes, &none), EX_OSERR, "can't clear signal mask");
  Require(posix_spawn_file_actions_init(&files), EX_UNAVAILABLE, "can't init file actions");
  Require(posix_spawn_file_actions_addopen(&files, 0, "/dev/null", O_RDONLY, 0), EX_OSERR,
          "can't point /dev/null to stdin");
  Require(posix_spawn_file_actions_addopen(&files, 1, "/dev/null", O_WRONLY, 0), EX_OSERR,
          "can't point stdout to /dev/null");
  Require(posix_spawn_file_actions_adddup2(&files, 1, 2), EX_OSERR,
          "can't point stderr to /dev/null (as dup2 of stdout)");
  Require(posix_spawn_file_actions_addclosefrom_np(&files, 3), EX_OSERR,
          "can't close other descriptors");

  const std::vector<const char*> arguments = UpdaterCommand("TarvelBrowserUpdater", request);
  const char* const environment[] = {"PWD=/", kSearchPath, nullptr};
  Require(posix_spawn(nullptr, path, &files, &attributes, const_cast<char**>(arguments.data()),
                      const_cast<char**>(environment)),
          EX_UNAVAILABLE, "posix_spawn failed");
  posix_spawn_file_actions_destroy(&files);
  posix_spawnattr_destroy(&attributes);
}

std::string OwnBundle() {
  char program[PATH_MAX];
  if (!realpath("/proc/self/exe", program)) err(EX_OSERR, "can't find own program");
  constexpr std::string_view kPlace = "/Contents/Helpers/launcher";
  const std::string_view path = program;
  if (!path.ends_with(kPlace)) errx(EX_CONFIG, "not in a bundle");
  return std::string(path.substr(0, path.size() - kPlace.size()));
}

void LaunchUserUpdater(const Request& request) {
  if (kIsForTestBundles) return SpawnUpdater(request, (OwnBundle() + kExecutableInBundle).c_str());
  const char* home = getenv("HOME");
  if (!home) {
    const passwd* const user = getpwuid(geteuid());
    if (!user || !user->pw_dir) err(EX_OSERR, "unable to find user homedir");
    home = user->pw_dir;
  }
  std::string path = home;
  errno = ENAMETOOLONG;
  if (path.size() > kMaxUserPath) err(EX_OSERR, "path to homedir is too long");
  path += kExecutableInHome;
  if (path.size() > kMaxUserPath) err(EX_OSERR, "path to updater executable is too long");
  SpawnUpdater(request, path.c_str());
}

void CheckRootDirectory() {
  struct statx root;
  if (statx(AT_FDCWD, "/", 0, 0, &root) != 0) err(EX_OSERR, "statx");
  errno = EPERM;
  if (!(root.stx_attributes & STATX_ATTR_MOUNT_ROOT)) err(EX_CONFIG, "chrooted");
}

void CheckKernel() {
  utsname system;
  if (uname(&system) != 0) err(EX_OSERR, "can't get uname");
  char* end = nullptr;
  const long major = strtol(system.release, &end, 10);
  if (end == system.release) errx(EX_OSERR, "empty uname.release");
  if (*end != '.') errx(EX_PROTOCOL, "malformed uname.release (%s)", system.release);
  if (major < kMinKernel) errx(EX_UNAVAILABLE, "launcher requires Linux %ld or later", kMinKernel);
}

std::string ReadAll(const base::ScopedFD& file) {
  std::string text;
  char part[4096];
  for (ssize_t size; (size = read(file.get(), part, sizeof(part))) > 0;) text.append(part, size);
  return text;
}

// Returns the content of a file. If the file can't be read, returns an empty string and sets errno.
std::string ReadFile(const char* path) {
  const base::ScopedFD file(open(path, O_RDONLY | O_CLOEXEC));
  return file.is_valid() ? ReadAll(file) : std::string();
}

std::string FirstLine(const std::string& text) { return text.substr(0, text.find('\n')); }

std::string ReadLine(const char* path) { return FirstLine(ReadFile(path)); }

void WriteFile(const char* path, const char* text) {
  const base::ScopedFD file(open(path, O_WRONLY | O_CLOEXEC));
  if (file.is_valid()) (void)!write(file.get(), text, strlen(text));
}

// Ends the program if an ordinary user runs it in a sandbox.
//
// Browsers and other programs come with set-user-id helpers that create a sandbox, and any user can
// run the launcher in there. The machine's updater would then run in this sandbox, but has to serve
// all users. It might see neither the network nor the other users' applications. And it would be
// killed as soon as the user ends the first process of the sandbox's PID namespace.
//
// So the launcher requires that process 1 has root's real user id, as it has in a container. In a
// sandbox, process 1 has the real user id of the user who called the helper. The launcher refuses
// every id but root's, and not only the caller's, because one person can have several user ids.
//
// Must be called before this process takes root's real user id, because the launcher itself may be
// process 1 of the sandbox.
void CheckProcessTable() {
  if (getuid() == 0) return;
  // A sandbox may still have the /proc of the machine. Then /proc/1 is the machine's process 1 and
  // not that of the sandbox. In this case, the line "NSpid" in /proc/self/status lists several ids
  // of this process: one for each PID namespace, from that of /proc down to its own.
  const std::string only_id = "\nNSpid:\t" + std::to_string(getpid()) + "\n";
  if (ReadFile("/proc/self/status").find(only_id) == std::string::npos ||
      ReadFile("/proc/1/status").find("\nUid:\t0\t") == std::string::npos)
    errx(EX_CONFIG, "started in a sandbox, or a container, whose first process isn't root's");
}

// Returns whether systemd runs as process 1, and has the same root directory as this process. If
// systemd had another root directory, it would start the updater that is installed there.
//
// The caller's own /run doesn't show reliably whether systemd runs. It may be hidden although
// systemd runs. Or the caller may have another root directory, such as a disk image, in which the
// machine's /run is mounted. So this function looks for systemd's folder in the root directory of
// process 1. In some containers, root may not access this directory. Then the caller's /run or the
// name of process 1 has to show that systemd runs.
bool IsSystemdRunning() {
  struct stat own;
  struct stat first;
  if (stat("/", &own) != 0 || stat("/proc/1/root", &first) != 0)
    return access(TARVEL_SYSTEMD, F_OK) == 0 || ReadLine("/proc/1/comm") == "systemd";
  return own.st_dev == first.st_dev && own.st_ino == first.st_ino &&
         access("/proc/1/root" TARVEL_SYSTEMD, F_OK) == 0;
}

// Resets the control group, the priorities and other settings that this process has inherited from
// the caller. The updater or systemd-run would inherit them from this process. `RaiseLimit` has
// already reset the limits.
//
// Otherwise a user could slow down the updater, which serves all users. Or the user could slow down
// systemd-run, and launchers of other users may have to wait until it ends.
//
// In some containers, even root may not raise a priority or leave a control group. These failures
// are ignored, because the updater works nevertheless, only more slowly.
void UndoCallersChoices() {
  if (!kIsForTestBundles) base::JoinTopmostControlGroup();
  cpu_set_t every_cpu;
  memset(&every_cpu, 0xFF, sizeof(every_cpu));
  sched_setaffinity(0, sizeof(every_cpu), &every_cpu);
  const sched_param no_priority = {};
  sched_setscheduler(0, SCHED_OTHER, &no_priority);
  setpriority(PRIO_PROCESS, 0, 0);
  syscall(SYS_ioprio_set, /*IOPRIO_WHO_PROCESS*/ 1, 0, 0);
  syscall(SYS_set_mempolicy, /*MPOL_DEFAULT*/ 0, nullptr, 0);
  syscall(SYS_keyctl, /*KEYCTL_JOIN_SESSION_KEYRING*/ 1, nullptr);
  prctl(PR_SET_TIMERSLACK, 50'000);  // In nanoseconds. This is the value of process 1.
  prctl(PR_SET_THP_DISABLE, 0, 0, 0, 0);
  personality(PER_LINUX);
  WriteFile("/proc/self/oom_score_adj", "0");
  WriteFile("/proc/self/loginuid", "4294967295");  // This value means that nobody has logged in.
}

// Ends the program if the caller is confined in a way that can't be reset and that would make
// installers fail half-way.
void RefuseCallersConfinement() {
  // Kernels that don't know PR_GET_MDWE return -1.
  if (prctl(/*PR_GET_MDWE*/ 66, 0, 0, 0, 0) > 0)
    errx(EX_CONFIG, "started by a process that may not make its memory executable");

  const std::string profile = ReadLine("/proc/self/attr/apparmor/current");
  if (profile.empty() && (errno == ENOENT || errno == EINVAL)) return;  // AppArmor isn't active.
  // If the profile of process 1 can't be read, this process runs in an AppArmor namespace. The
  // creator of such a namespace defines its profiles, so even a profile with the name "unconfined"
  // may restrict the updater. `usual` is empty then, and the launcher refuses to start the updater.
  const std::string usual = ReadLine("/proc/1/attr/apparmor/current");
  const bool is_unconfined = profile == "unconfined" || profile.ends_with(" (unconfined)");
  if (usual.empty() || (profile != usual && !is_unconfined))
    errx(EX_CONFIG, "started under a profile of AppArmor: %s", profile.c_str());
}

// Forks. The child returns from this function and does the rest of the work. The parent waits for
// the child and ends with the same exit code. If the child fails, the parent prints the child's
// error message.
//
// The caller can slow down or stop the parent, but not the child:
// - The parent may share an I/O context with another process of the caller (CLONE_IO). That process
//   can lower the I/O priority of both processes at any time. The child has an I/O context of its
//   own.
// - The caller's terminal can stop the parent. The child has a session of its own, without a
//   terminal.
//
// The child closes all files that it has inherited, while it is still in the caller's control
// group. If a program of the caller serves the file system of such a file (FUSE), closing the file
// can block forever. In the control group, the blocked child counts towards the caller's limits.
// Outside of the group, the caller could fill the machine with blocked processes that run as root.
//
// The child is killed when the parent ends. Otherwise a user could start launchers and end them
// with Ctrl-C again and again. Their children would go on waiting in `WaitForOtherLaunchers`,
// outside of the user's control group, and there would be more and more of them.
void ContinueInChild() {
  // If the caller ignores SIGCHLD, this process inherits the setting. The kernel would then discard
  // the child's exit code, and `waitpid` couldn't return it.
  signal(SIGCHLD, SIG_DFL);
  base::Pipe errors;
  if (!errors.write_end.is_valid()) err(EX_OSERR, "can't make a pipe");
  const pid_t parent = getpid();
  const pid_t child = fork();
  if (child < 0) err(EX_OSERR, "can't fork");
  if (child == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != parent) _exit(EX_OSERR);
    setsid();
    for (const int fd : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
      dup2(errors.write_end.get(), fd);
    errors.read_end.reset();
    errors.write_end.reset();
    closefrom(STDERR_FILENO + 1);
    return;
  }
  errors.write_end.reset();
  const std::string text = ReadAll(errors.read_end);
  int status;
  if (waitpid(child, &status, 0) != child || !WIFEXITED(status))
    errx(EX_OSERR, "the launcher's child process was killed");
  // Only systemd-run ends with EXIT_FAILURE. The launcher itself uses the codes of <sysexits.h>.
  if (WEXITSTATUS(status) == EXIT_FAILURE)
    errx(EX_UNAVAILABLE, "systemd can't start the updater: %s", FirstLine(text).c_str());
  if (WEXITSTATUS(status) != 0) (void)!write(STDERR_FILENO, text.data(), text.size());
  exit(WEXITSTATUS(status));
}

// The options with which systemd-run starts the updater as a service.
constexpr const char* kServiceOptions[] = {
    "--description=Tarvel Browser Updater",
    "--service-type=exec",  // systemd-run ends once the updater's program runs.
    "--collect",            // systemd forgets the service when it ends, even after a failure.
    "--setenv",
    kSearchPath,
    "--property=StandardOutput=null",
    "--property=SuccessExitStatus=45",  // The updater ends with 45 if no client has called it.
    "--property=KillMode=process",      // The uninstaller that the updater starts outlives it.
    // If the kernel kills an installer for lack of memory, systemd doesn't stop the updater.
    "--property=OOMPolicy=continue",
    "--property=DefaultDependencies=no",  // The hourly job may need the updater during a shutdown.
    // If root switches to another systemd target (`systemctl isolate`), the updater goes on.
    "--property=IgnoreOnIsolate=yes",
};

// Waits until no other process has locked the byte at the offset `byte` of an open file, and locks
// it.
void LockByte(int file, off_t byte) {
  struct flock range = {};
  range.l_type = F_WRLCK;
  range.l_whence = SEEK_SET;
  range.l_start = byte;
  range.l_len = 1;
  while (fcntl(file, F_OFD_SETLKW, &range) != 0 && errno == EINTR) continue;
}

// Waits until this launcher may talk to systemd. Only eight launchers of ordinary users may do this
// at the same time. The reason is that systemd sends a message about everything that it starts to
// each client that is connected as root. With hundreds of such clients, systemd would be busy for
// minutes.
//
// The launcher takes two locks. Both stay locked until systemd-run, which takes the place of this
// process, has ended:
// 1. Each user has a lock. So only one of a user's launchers at a time competes with the launchers
//    of other users.
// 2. All users together have eight more locks, and the user id decides which one a launcher takes.
//    So even a person with thousands of user ids can't keep systemd busy.
//
// If this function can't open the file with the locks, it returns at once.
void WaitForOtherLaunchers(uid_t caller) {
  constexpr uid_t kSharedLocks = 8;
  constexpr off_t kFirstSharedLock = off_t{1} << 32;  // Greater than any user id.
  // Uses the /run that process 1 sees. Another file system may be mounted at the caller's /run.
  // Then this launcher would lock a file that no other launcher uses, and wouldn't wait for the
  // others.
  std::string place = access("/proc/1/root/run", F_OK) == 0 ? "/proc/1/root" : "";
  place += TARVEL_ROOT "/run/tarvel";
  mkdir(place.c_str(), 0755);
  place += "/updater";
  mkdir(place.c_str(), 0755);
  place += "/launcher.lock";
  const int file = open(place.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW, 0600);
  LockByte(file, caller);
  LockByte(file, kFirstSharedLock + caller % kSharedLocks);
}

// Replaces this process by systemd-run, which asks systemd to start the updater.
[[noreturn]] void AskSystemd(const Request& request, const std::string& path) {
  // From now on, this process goes on even if its parent is killed. Otherwise the locks of
  // `WaitForOtherLaunchers` would be released while systemd still works on this request.
  prctl(PR_SET_PDEATHSIG, 0);
  // Each service has a random name, since the previous one may not have ended yet.
  unsigned number;
  if (getentropy(&number, sizeof(number)) != 0) err(EX_OSERR, "can't draw a name");
  const std::string unit = "--unit=com.tarvel.BrowserUpdater.server." + std::to_string(number);
  std::vector<const char*> words = {"systemd-run", unit.c_str()};
  words.insert(words.end(), std::begin(kServiceOptions), std::end(kServiceOptions));
  words.push_back("--");
  const std::vector<const char*> command = UpdaterCommand(path.c_str(), request);
  words.insert(words.end(), command.begin(), command.end());
  // systemd-run needs /run to reach systemd. If /run is hidden from the caller, this process
  // changes its root directory to that of process 1. Otherwise it doesn't call `chroot`, because
  // the caller may have a system call filter that kills processes for this call.
  if (access(TARVEL_SYSTEMD, F_OK) != 0) (void)!chroot("/proc/1/root");
  execv("/usr/bin/systemd-run", const_cast<char**>(words.data()));
  err(EX_UNAVAILABLE, "can't run systemd-run");
}

void RaiseLimit(const Limit& least) {
  rlimit limit;
  if (getrlimit(least.resource, &limit) != 0) err(EX_OSERR, "can't set rlimit %d", least.resource);
  const rlim_t old_hard = limit.rlim_max;
  limit.rlim_cur = std::max(limit.rlim_cur, least.soft);
  limit.rlim_max = std::max({limit.rlim_max, least.hard, limit.rlim_cur});
  if (setrlimit(least.resource, &limit) == 0) return;
  // In some containers, even root may not raise a hard limit. Then only the soft limit is raised,
  // at most to the hard limit.
  limit = {std::min(limit.rlim_cur, old_hard), old_hard};
  if (errno != EPERM || setrlimit(least.resource, &limit) != 0)
    err(EX_OSERR, "can't set rlimit %d", least.resource);
  if (old_hard < least.minimum) errx(EX_OSERR, "rlimit %d is too low", least.resource);
}

void RaiseProcessLimit() {
  const std::string text = ReadLine("/proc/sys/kernel/threads-max");
  if (text.empty()) err(EX_UNAVAILABLE, "can't get kernel.threads-max");
  const rlim_t most = strtoul(text.c_str(), nullptr, 10);
  RaiseLimit({RLIMIT_NPROC, most / 2, most});
}

void CheckOnlyRootCanChange(const std::string& path, uid_t caller) {
  const base::ScopedFD entry(open(path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  struct stat status;
  struct statfs disk;
  if (!entry.is_valid() || fstat(entry.get(), &status) != 0 || fstatfs(entry.get(), &disk) != 0)
    err(EX_NOPERM, "can't stat %s", path.c_str());
  // An ordinary user's program can serve a file system (FUSE), and claim that everything there
  // belongs to root. Then the owners and modes that are checked below would prove nothing. So the
  // launcher refuses such file systems. They are always mounted with the option "nosuid".
  //
  // A program of root can also serve a file system with "nosuid", and the launcher must accept
  // that. The launcher's set-user-id bit has no effect there, so only root can start the machine's
  // updater from that file system. This is why the check is left out if root is the caller.
  if (caller != 0 && disk.f_type == FUSE_SUPER_MAGIC && (disk.f_flags & ST_NOSUID))
    errx(EX_OSFILE, "%s is a user's disk", path.c_str());
  if (S_ISLNK(status.st_mode)) errx(EX_OSFILE, "%s is a symlink", path.c_str());
  // If an access control list lets another user write, the group's write bit is set as well. So
  // checking the mode is enough.
  if (status.st_mode & (S_IWGRP | S_IWOTH))
    errx(EX_OSFILE, "loose permissions (0%o) on %s", status.st_mode & 07777, path.c_str());
  if (status.st_uid != 0) errx(EX_CONFIG, "non-root user %u owns %s", status.st_uid, path.c_str());
}

// Checks that only root can change a file and each directory on the way to it, beginning with "/".
void CheckPath(const std::string& path, uid_t caller) {
  if (!path.starts_with('/')) errx(EX_SOFTWARE, "path not absolute: %s", path.c_str());
  CheckOnlyRootCanChange("/", caller);
  for (size_t end = 0; end != std::string::npos;) {
    end = path.find('/', end + 1);
    CheckOnlyRootCanChange(path.substr(0, end), caller);
  }
}

void CheckSignature(const char* path, const char* name) {
  using platform::SignatureStatus;
  const auto requirement = platform::Requirement::FromText(kRequirement);
  if (!requirement) errx(EX_UNAVAILABLE, "can't create requirement");
  const SignatureStatus status = platform::CheckCode(path).StatusUnder(*requirement);
  if (status == SignatureStatus::kNoSuchCode)
    errx(EX_UNAVAILABLE, "can't get code signing info for %s: %d", name, static_cast<int>(status));
  if (status != SignatureStatus::kValid)
    errx(EX_CONFIG, "%s verification failed: %d", name, static_cast<int>(status));
}

void LaunchSystemUpdater(const Request& request) {
  clearenv();
  CheckRootDirectory();
  // `CheckProcessTable` reads files of process 1 in /proc. If /proc is mounted with "hidepid", this
  // needs root's group id or the capability CAP_SYS_PTRACE.
  if (setgid(0) != 0) err(EX_NOPERM, "can't setgid 0");
  CheckProcessTable();
  if (setresuid(0, 0, 0) != 0) err(EX_NOPERM, "can't setuid 0");
  CheckKernel();
  for (const Limit& limit : kLimits) RaiseLimit(limit);
  const bool asks_systemd = IsSystemdRunning();
  if (!asks_systemd) {
    RaiseProcessLimit();
    if (initgroups("root", 0) != 0) err(EX_OSERR, "can't initgroups");
    RefuseCallersConfinement();
  }
  const std::string bundle = kIsForTestBundles ? OwnBundle() : kSystemBundle;
  const std::string executable = bundle + kExecutableInBundle;
  CheckPath(executable, request.caller);
  if (TARVEL_LAUNCHER_CHECKS_SIGNATURES) {
    OPENSSL_init_crypto(OPENSSL_INIT_NO_LOAD_CONFIG, nullptr);
    CheckSignature(executable.c_str(), "subprocess");
    CheckSignature(bundle.c_str(), "bundle");
  }
  // The checks above are done in the caller's control group and with the caller's priority. So a
  // user who starts the launcher again and again slows down only themselves.
  ContinueInChild();
  UndoCallersChoices();
  if (asks_systemd) {
    if (request.caller != 0) WaitForOtherLaunchers(request.caller);
    // The owners and modes of the updater's files may have changed while this process waited.
    CheckPath(executable, request.caller);
    AskSystemd(request, executable);
  }
  SpawnUpdater(request, executable.c_str());
}

}  // namespace

int main(int argc, char** argv) {
  // This name is printed before each error message. By default it comes from the caller.
  program_invocation_short_name = const_cast<char*>("launcher");
  signal(SIGPIPE, SIG_IGN);
  if (chdir("/") != 0) err(EX_OSFILE, "can't chdir to /");
  umask(022);
  Request request;
  request.caller = getuid();
  if (argc > 1) {
    request.test = strcmp(argv[1], "--test") == 0;
    request.internal = strcmp(argv[1], "--internal") == 0;
  }
  request.system = geteuid() == 0;
  if (request.system) {
    LaunchSystemUpdater(request);
  } else {
    LaunchUserUpdater(request);
  }
  return 0;
}
