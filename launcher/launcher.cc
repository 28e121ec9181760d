// Starts the updater of its own version as a server, in a process of its own that keeps nothing of
// the caller's. For an ordinary user that's the updater in their home directory. With root's
// rights it's the system-wide one, and only when nobody but root can have changed it and its
// signature is the maker's.
//
// The system-wide launcher is set-user-id, so any local user may run it, with any arguments,
// environment, descriptors and limits. That must give them nothing but a running server, which
// lives as if root had started it. Where systemd runs, it starts the server, which inherits nothing
// then. Elsewhere the launcher takes back what a caller can impose on their children. If it can't,
// there is no server until another caller comes.
//
//   launcher [--test | --internal]
//
// Ends with 0 once the updater is started; otherwise with one line on standard error and a status
// of <sysexits.h>.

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

// The build sets the version, and a root directory that is empty in everything that is installed.
#define BUNDLE                                                               \
  "/Library/Application Support/Tarvel/TarvelBrowserUpdater/" TARVEL_VERSION \
  "/TarvelBrowserUpdater.app"
#define EXECUTABLE "/Contents/MacOS/TarvelBrowserUpdater"
constexpr char kSystemBundle[] = TARVEL_ROOT BUNDLE;
constexpr char kExecutableInBundle[] = EXECUTABLE;
constexpr char kExecutableInHome[] = BUNDLE EXECUTABLE;

// The launcher of a test bundle starts the updater beside it, wherever that lies and whichever
// version it plays, and leaves it in the control group of the test.
constexpr bool kIsForTestBundles = TARVEL_LAUNCHER_FOR_TEST_BUNDLES;

// For the updater's environment.
constexpr char kSearchPath[] = "PATH=/usr/bin:/bin:/usr/sbin:/sbin";

constexpr size_t kMaxUserPath = 1023;
constexpr long kMinKernel = 5;

constexpr char kRequirement[] =
    "anchor apple generic and certificate 1[field.1.2.840.113635.100.6.2.6] and "
    "certificate leaf[field.1.2.840.113635.100.6.1.13] and "
    "certificate leaf[subject.OU] = \"TRVL\" and identifier \"com.tarvel.BrowserUpdater\"";

// What the updater gets at least.
struct Limit {
  int resource;
  rlim_t soft;
  rlim_t hard;
  // Where root has to live with less, below which the updater couldn't work.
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
    // The heap reserves 48 GiB of addresses, and uses few of them.
    {RLIMIT_AS, RLIM_INFINITY, RLIM_INFINITY, 50 * kGiB},
    {RLIMIT_MEMLOCK, RLIM_INFINITY, RLIM_INFINITY},
    {RLIMIT_NOFILE, 256, 10240, 256},
    // Without room for signals, setuid succeeds and leaves the rights of root to other threads.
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

// Ends the program unless `error` is 0.
void Require(int error, int status, const char* message) {
  if (error == 0) return;
  errno = error;
  err(status, "%s", message);
}

// Ends with a null pointer.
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

// Empty, with the reason in errno, if it can't be read.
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

// Browsers and others bring sandboxes with root's rights, in which any user can run any program. It
// has a process table of its own there, and ends with that one's first process. The machine may
// look empty as well, without a network and without other users' applications. Such a first process
// keeps its user as the real one, even with root's rights. The caller may come with another id of
// the same person's, so only a first process of root's will do, as a container has it, too.
//
// Called before root becomes the real user: this may be the first process itself.
void CheckProcessTable() {
  if (getuid() == 0) return;
  // One id only: /proc shows this process's own table, and none around it.
  const std::string only_id = "\nNSpid:\t" + std::to_string(getpid()) + "\n";
  if (ReadFile("/proc/self/status").find(only_id) == std::string::npos ||
      ReadFile("/proc/1/status").find("\nUid:\t0\t") == std::string::npos)
    errx(EX_CONFIG, "started in a sandbox, or a container, whose first process isn't root's");
}

// The first process knows best, since the caller may have /run hidden, or have an image furnished
// that is shown the machine's. With few rights nothing of that process can be seen but its name.
bool IsSystemdRunning() {
  struct stat own;
  struct stat first;
  if (stat("/", &own) != 0 || stat("/proc/1/root", &first) != 0)
    return access(TARVEL_SYSTEMD, F_OK) == 0 || ReadLine("/proc/1/comm") == "systemd";
  return own.st_dev == first.st_dev && own.st_ino == first.st_ino &&
         access("/proc/1/root" TARVEL_SYSTEMD, F_OK) == 0;
}

// Takes back what a caller can impose on its children and the limits don't cover, so that nobody
// slows down or holds up everybody's updater, or one of the few connections that systemd has for
// root. Containers forbid some of it, and then do it themselves: failures don't matter.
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
  prctl(PR_SET_TIMERSLACK, 50'000);  // nanoseconds, as the first process has it
  prctl(PR_SET_TSC, PR_TSC_ENABLE);  // Reading the processor's clock would end the program.
  prctl(PR_SET_THP_DISABLE, 0, 0, 0, 0);
  personality(PER_LINUX);
  WriteFile("/proc/self/oom_score_adj", "0");
  WriteFile("/proc/self/loginuid", "4294967295");  // Nobody has logged in.
}

// Ends the program under what can't be taken back. Installers would fail half-way under it.
void RefuseCallersConfinement() {
  // Older kernels don't know the question and answer -1.
  if (prctl(/*PR_GET_MDWE*/ 66, 0, 0, 0, 0) > 0)
    errx(EX_CONFIG, "started by a process that may not make its memory executable");

  const std::string profile = ReadLine("/proc/self/attr/apparmor/current");
  if (profile.empty() && (errno == ENOENT || errno == EINVAL)) return;  // There is no AppArmor.
  // It can't be read from a namespace in which somebody else makes the profiles.
  const std::string usual = ReadLine("/proc/1/attr/apparmor/current");
  const bool is_unconfined = profile == "unconfined" || profile.ends_with(" (unconfined)");
  if (usual.empty() || (profile != usual && !is_unconfined))
    errx(EX_CONFIG, "started under a profile of AppArmor: %s", profile.c_str());
}

// Goes on in a child, and ends with its exit code and, if it fails, what it prints. The caller can
// have this process share its priority at the disk with another one of theirs, which may lower it
// again; children have their own. Nor has the child anything else of the caller's that could hold
// it up later: a terminal that stops it, or files of the caller's making that never close. It waits
// for these here, in the caller's control group, where it counts as the caller's. Later it
// doesn't, so it ends with this process. Otherwise they could kill their group again and again, and
// leave more and more children waiting.
void ContinueInChild() {
  signal(SIGCHLD, SIG_DFL);  // The caller may have it ignored, which loses the exit code.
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
  if (waitpid(child, &status, 0) != child || !WIFEXITED(status)) errx(EX_OSERR, "disturbed");
  // Only systemd-run has this status.
  if (WEXITSTATUS(status) == EXIT_FAILURE)
    errx(EX_UNAVAILABLE, "systemd can't start the updater: %s", FirstLine(text).c_str());
  if (WEXITSTATUS(status) != 0) (void)!write(STDERR_FILENO, text.data(), text.size());
  exit(WEXITSTATUS(status));
}

// How systemd runs the updater.
constexpr const char* kServiceOptions[] = {
    "--description=Tarvel Browser Updater",
    "--service-type=exec",  // It counts as started once the program runs,
    "--collect",            // and is forgotten when that ends.
    "--setenv",
    kSearchPath,
    "--property=StandardOutput=null",
    "--property=SuccessExitStatus=45",    // That nobody called it is no failure.
    "--property=KillMode=process",        // What uninstalls it goes on.
    "--property=OOMPolicy=continue",      // It outlives an installer that needs too much memory.
    "--property=IgnoreSIGPIPE=no",        // Installers would inherit that.
    "--property=DefaultDependencies=no",  // During a shutdown the hourly job needs it.
    "--property=IgnoreOnIsolate=yes",     // An update goes on while root changes the target.
};

// Locks one byte of an open file, as soon as nobody else has locked it.
void LockByte(int file, off_t byte) {
  struct flock range = {};
  range.l_type = F_WRLCK;
  range.l_whence = SEEK_SET;
  range.l_start = byte;
  range.l_len = 1;
  while (fcntl(file, F_OFD_SETLKW, &range) != 0 && errno == EINTR) continue;
}

// Waits until few other users' launchers talk to systemd. Each client that talks to systemd as root
// is told about everything that systemd starts for the others, so hundreds of them at the same time
// would keep systemd busy for minutes.
//
// Takes two locks, which the program that this process becomes keeps until it ends. The first is
// for the launchers of this user. So however many launchers a user starts, only one of them
// competes for the second lock, which users share whose ids leave the same remainder. That one is
// needed because a person can have thousands of user ids.
//
// A service that may not write in /run doesn't wait.
void WaitForOtherLaunchers(uid_t caller) {
  constexpr uid_t kSharedLocks = 8;
  constexpr off_t kFirstSharedLock = off_t{1} << 32;  // User ids are smaller.
  // The caller may have /run hidden.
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

// Becomes the program that has systemd start the updater.
[[noreturn]] void AskSystemd(const Request& request, const std::string& path) {
  prctl(PR_SET_PDEATHSIG, 0);  // Else it could lose its locks before systemd is done.
  // A name of its own, since the last server may be about to end, and another one about to start.
  unsigned number;
  if (getentropy(&number, sizeof(number)) != 0) err(EX_OSERR, "can't draw a name");
  const std::string unit = "--unit=com.tarvel.BrowserUpdater.server." + std::to_string(number);
  std::vector<const char*> words = {"systemd-run", unit.c_str()};
  words.insert(words.end(), std::begin(kServiceOptions), std::end(kServiceOptions));
  words.push_back("--");
  const std::vector<const char*> command = UpdaterCommand(path.c_str(), request);
  words.insert(words.end(), command.begin(), command.end());
  // For a caller that has /run hidden. Only then, since a filter of system calls may forbid it.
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
  // In a container even root may have to live with the hard limit.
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
  // A user's program can serve it, and say that it is root's. Such a disk is always "nosuid". One
  // of root's may be, too, but then only root's own launcher has any rights there.
  if (caller != 0 && disk.f_type == FUSE_SUPER_MAGIC && (disk.f_flags & ST_NOSUID))
    errx(EX_OSFILE, "%s is a user's disk", path.c_str());
  if (S_ISLNK(status.st_mode)) errx(EX_OSFILE, "%s is a symlink", path.c_str());
  // Write rights in an access list show in the group's bits.
  if (status.st_mode & (S_IWGRP | S_IWOTH))
    errx(EX_OSFILE, "loose permissions (0%o) on %s", status.st_mode & 07777, path.c_str());
  if (status.st_uid != 0) errx(EX_CONFIG, "non-root user %u owns %s", status.st_uid, path.c_str());
}

// Checks "/", then each directory down to the file itself.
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
  // Where /proc hides processes, and root has few rights, it takes the group to see the first one.
  if (setgid(0) != 0) err(EX_NOPERM, "can't setgid 0");
  CheckProcessTable();
  if (setuid(0) != 0) err(EX_NOPERM, "can't setuid 0");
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
  // Only now: whoever asks for all that work pays for it.
  ContinueInChild();
  UndoCallersChoices();
  if (asks_systemd) {
    if (request.caller != 0) WaitForOtherLaunchers(request.caller);
    CheckPath(executable, request.caller);  // It may be somebody else's by now.
    AskSystemd(request, executable);
  }
  SpawnUpdater(request, executable.c_str());
}

}  // namespace

int main(int argc, char** argv) {
  // What is printed doesn't come from the caller either.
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
