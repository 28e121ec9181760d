/*
 * Runs real updater processes inside a temporary directory and reads back what they leave there.
 * MakeBundle writes the settings gathered by the constructor into each bundle, together with a
 * version. Programs go through Start and Finish, with their output in numbered files below "work".
 * An updater's processes can outlive the command that started them, so Processes() finds them by
 * searching /proc for programs below the root. RunUpdater waits until this search finds nothing,
 * and the destructor kills until then.
 */
#include "lumet/updater/testing/scratch_machine.h"

#include <fcntl.h>
#include <pwd.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <utility>

#include "base/diagnostics/check_error.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/process/launch.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/values/json_reader.h"
#include "base/values/json_writer.h"
#include "base/values/version.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/paths.h"
#include "testing/eventually.h"

namespace updater {
namespace {

#ifdef MAKE_TEST_BUNDLE
constexpr std::string_view kMakeTestBundle = MAKE_TEST_BUNDLE;
#else
constexpr std::string_view kMakeTestBundle;
#endif

// This timeout is only meant for programs that hang. It is long, since tests can take many times
// longer on a busy machine.
constexpr base::TimeDelta kPatience = base::Minutes(5);

using base::FileEnumerator;

// Errors are ignored, so a file that doesn't exist reads as an empty string. AppVersion, Prefs and
// Log rely on this.
std::string Read(const base::FilePath& path) {
  std::string content;
  base::ReadFileToString(path, &content);
  return content;
}

// Returns the target of a symbolic link, or an empty string if `path` isn't one.
std::string ReadLink(const base::FilePath& path) {
  // With an error code as argument, read_symlink returns an empty path on failure instead of
  // throwing an exception.
  std::error_code ignored;
  return std::filesystem::read_symlink(path.value(), ignored);
}

// The separate chmod sets the exact mode, whatever the umask is. The group -1 leaves the group
// unchanged. Without root, the owner must be the current user, since chown would fail for another
// one.
void MakeDirectory(const base::FilePath& path, mode_t mode, uid_t owner) {
  const char* const name = path.value().c_str();
  CHECK_LOGGED(base::CreateReadableDirectory(path) && chmod(name, mode) == 0 &&
               chown(name, owner, static_cast<gid_t>(-1)) == 0)
      << path;
}

base::ScopedFD CreateFile(const base::FilePath& path) {
  base::ScopedFD file(open(path.value().c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644));
  CHECK_LOGGED(file.is_valid()) << path;
  return file;
}

}  // namespace

bool ScratchMachine::CanServe(UpdaterScope scope) {
  return !kMakeTestBundle.empty() && access(SIGNER, R_OK) == 0 &&
         (scope == UpdaterScope::kUser || geteuid() == 0);
}

// If root creates a machine for the User scope, `user_` is 65534; for the System scope, it is 0.
// If user 1000 creates one for the User scope, `user_` is 1000. The System scope without root
// fails the CHECK.
ScratchMachine::ScratchMachine(UpdaterScope scope)
    : scope_(scope), user_(scope == UpdaterScope::kUser && geteuid() == 0 ? kNobody : geteuid()) {
  CHECK(CanServe(scope));
  const uid_t self = geteuid();
  // For root, the directory must be in a place where no other user can write: the launcher of the
  // System scope doesn't start an updater if another user could change one of the directories on
  // its path.
  const base::FilePath parent = base::MakeAbsoluteFilePath(
      base::FilePath(self == 0 ? "/var/lib" : std::filesystem::temp_directory_path().string()));
  // The parent is made absolute because Processes() compares the root with the absolute paths that
  // the kernel reports.
  CHECK_LOGGED(root_.CreateUniqueTempDirUnderPath(parent, "tarvel-test-")) << parent;
  // The root itself is included because "nobody" must be able to pass through it to its home and
  // to the bundles. Only the user of this process can create files in these directories.
  for (const base::FilePath& path : {root(), Path("run"), Path("work")})
    MakeDirectory(path, 0755, self);
  // The sticky bit lets every user create files here, but not delete those of others, as in the
  // real "/tmp". SanitizerReports() searches this directory.
  MakeDirectory(Path("tmp"), 01777, self);
  MakeDirectory(Home(self), 0755, self);
  if (self == 0) MakeDirectory(Home(kNobody), 0755, kNobody);
  // In the User scope, this is below the home directory of `user_`, which therefore has to be
  // created first, with its proper owner.
  MakeDirectory(ScopeRoot().Append("Applications"), 0755, user_);

  settings_ = server_.SettingsForTestUpdater();
  settings_.Set("root", root().value());
  settings_.Set("startup_delay_ms", 0);
  settings_.Set("task_completion_delay_ms", 300);
  settings_.Set("idle_timeout_ms", 5000);
  settings_.Set("connection_timeout_ms", 20000);
}

// The processes must be gone before the members are destroyed. That happens in reverse order of
// declaration: first the server goes away, then `root_` with the directory.
ScratchMachine::~ScratchMachine() { KillAll(); }

base::FilePath ScratchMachine::Home(uid_t user) const {
  const passwd* const entry = getpwuid(user);
  CHECK_LOGGED(entry && entry->pw_dir[0] == '/') << user;
  // Skips the leading slash, since Append needs a relative path: "/root" becomes "root" below the
  // machine's root. The CHECK above guarantees that there is a slash to skip.
  return Path(entry->pw_dir + 1);
}

base::FilePath ScratchMachine::ScopeRoot() const {
  return scope_ == UpdaterScope::kSystem ? root() : Home(user_);
}

// Stripping matters when `relative` is empty: InstallPath() passes a path that ends with a slash,
// and gets the directory's path without it.
base::FilePath ScratchMachine::LibraryPath(std::string_view relative) const {
  return ScopeRoot().Append("Library").Append(relative).StripTrailingSeparators();
}

base::FilePath ScratchMachine::InstallPath(std::string_view relative) const {
  return LibraryPath(base::StrCat({"Application Support/Tarvel/TarvelBrowserUpdater/", relative}));
}

// With an empty suffix, the result isn't a unit, but its DirName() is the directory of the units.
// Leftovers() uses it that way.
base::FilePath ScratchMachine::WakeUnit(std::string_view suffix) const {
  return ScopeRoot().Append(base::StrCat(
      {scope_ == UpdaterScope::kSystem ? "etc/systemd/system/com.tarvel.BrowserUpdater.wake.system"
                                       : ".config/systemd/user/com.tarvel.BrowserUpdater.wake",
       suffix}));
}

// The counter is shared by all prefixes. On a new machine, the first MakeBundle creates settings-1
// and bundle-2, and the program that it runs writes to output-3 and errors-4.
base::FilePath ScratchMachine::NewName(std::string_view prefix) {
  return Path("work").Append(base::StrCat({prefix, "-", base::NumberToString(++names_)}));
}

base::FilePath ScratchMachine::MakeBundle(const std::string& version) {
  base::Value::Dict settings = settings_.Clone();
  settings.Set("version", version);
  const base::FilePath file = NewName("settings");
  CHECK(base::WriteFile(file, base::WriteJson(settings).value()));
  const base::FilePath directory = NewName("bundle");
  // Runs as the user of this process instead of `user_`: "work" isn't writable for "nobody", and
  // CanServe has checked the access to the signer's key for this process.
  const Outcome made =
      Run({std::string(kMakeTestBundle), file.value(), directory.value()}, geteuid());
  CHECK_LOGGED(made.exit_code == 0) << made.errors;
  return directory;
}

void ScratchMachine::PublishUpdater(const std::string& version) {
  server_.Publish(kUpdaterAppId, version, testing::MakePackage(MakeBundle(version)));
  server_.Publish(kQualificationAppId, "0.2",
                  testing::MakePackage({{".install", "#!/bin/sh\nexit 0\n", 0755}}));
}

void ScratchMachine::PublishApp(const std::string& app_id, const std::string& version,
                                const std::string& then) {
  // With `set -e`, the commands `then` run only if the version was installed. The rename replaces
  // the old version in one step, so a reader doesn't see half a file. `printf %s` adds no newline,
  // so AppVersion returns exactly `version`. The path and the version are in single quotes, and so
  // mustn't contain one.
  const std::string script =
      base::StrCat({"#!/bin/sh\nset -e\napp='", AppPath(app_id).value(), "'\nmkdir -p \"$app\"\n",
                    "printf %s '", version, "' > \"$app/version.new\"\n",
                    "mv \"$app/version.new\" \"$app/version\"\n", then, "\n"});
  server_.Publish(app_id, version, testing::MakePackage({{".install", script, 0755}}));
}

base::FilePath ScratchMachine::AppPath(const std::string& app_id) const {
  return ScopeRoot().Append("Applications").Append(app_id);
}

std::string ScratchMachine::AppVersion(const std::string& app_id) const {
  return Read(AppPath(app_id).Append("version"));
}

ScratchMachine::Running ScratchMachine::Start(const std::vector<std::string>& argv,
                                              std::optional<uid_t> as) {
  const uid_t user = as.value_or(user_);
  std::vector<std::string> words;
  // Only a change of user needs setpriv, and that takes root. setpriv replaces itself by the
  // program, so the process ID in `running` is the program's own. `--clear-groups` drops root's
  // supplementary groups, which the program would otherwise keep.
  if (user != geteuid()) {
    const std::string id = base::NumberToString(user);
    words = {"/usr/bin/setpriv", "--reuid=" + id, "--regid=" + id, "--clear-groups"};
  }
  words.insert(words.end(), argv.begin(), argv.end());

  // This process creates both files before the launch. The program inherits them already open, so
  // it can write to them even as "nobody", who can't create files in "work".
  Running running = {.output = NewName("output"), .errors = NewName("errors")};
  const base::ScopedFD output = CreateFile(running.output);
  const base::ScopedFD errors = CreateFile(running.errors);
  base::LaunchOptions options;
  options.fds_to_remap = {{output.get(), STDOUT_FILENO}, {errors.get(), STDERR_FILENO}};
  options.working_directory = root();
  options.exact_environment = {
      {"PATH=/usr/bin:/bin:/usr/sbin:/sbin", "HOME=" + Home(user).value()}};
  // The environment is replaced as a whole, so the sanitizers' options have to be copied by hand
  // to reach the program. Variables that aren't set are left out.
  for (const char* const name : {"ASAN_OPTIONS", "UBSAN_OPTIONS", "TSAN_OPTIONS"})
    if (const char* const value = getenv(name))
      options.exact_environment->push_back(base::StrCat({name, "=", value}));
  running.process = base::LaunchProcess(words, std::move(options));
  return running;
}

ScratchMachine::Outcome ScratchMachine::Finish(const Running& running) {
  // Stays 127 if the launch failed and there is no process to wait for.
  int exit_code = 127;  // Shells return this code if a program doesn't exist.
  if (running.process.IsValid() && !running.process.WaitForExitWithTimeout(kPatience, &exit_code)) {
    kill(running.process.Pid(), SIGKILL);
    // Collects the killed process, so that it has really ended before its output is read.
    running.process.WaitForExit(nullptr);
    exit_code = kTimedOut;
  }
  return {exit_code, Read(running.output), Read(running.errors)};
}

ScratchMachine::Outcome ScratchMachine::Run(const std::vector<std::string>& argv,
                                            std::optional<uid_t> as) {
  return Finish(Start(argv, as));
}

std::vector<std::string> ScratchMachine::UpdaterCommand(const base::FilePath& bundle,
                                                        std::vector<std::string> switches) const {
  switches.insert(switches.begin(), bundle.Append(GetExecutableRelativePath()).value());
  if (scope_ == UpdaterScope::kSystem) switches.push_back("--system");
  return switches;
}

ScratchMachine::Outcome ScratchMachine::RunUpdater(const base::FilePath& bundle,
                                                   std::vector<std::string> switches) {
  Outcome outcome = Run(UpdaterCommand(bundle, std::move(switches)));
  // This replaces even an exit code of 0: the command may have succeeded while a background
  // process hangs.
  if (!WaitUntilQuiet()) outcome.exit_code = kTimedOut;
  return outcome;
}

ScratchMachine::Outcome ScratchMachine::Wake() {
  MakeCheckDue();
  return RunUpdater(Current(), {"--wake-all"});
}

std::vector<pid_t> ScratchMachine::Processes() const {
  std::vector<pid_t> processes;
  // The slash at the end keeps machines apart whose names begin alike: a root ending in "-ab" must
  // not match a program below one ending in "-abc".
  const std::string below_root = root().value() + "/";
  FileEnumerator(base::FilePath("/proc"), /*recursive=*/false, FileEnumerator::NAMES_ONLY, "[0-9]*")
      .ForEach([&](const base::FilePath& entry) {
        int pid = 0;
        // The pattern only asks for a digit at the start, so entries that aren't entirely a number
        // are dropped here.
        if (!base::StringToInt(entry.BaseName().value(), &pid)) return;
        // If the program's file was deleted, the kernel appends " (deleted)" to the target, which
        // leaves the start of the path intact. A process that exits during the search gives an
        // empty string and is skipped. A script below the root isn't found by its own path, since
        // its program is the shell.
        std::string program = ReadProcessLink(pid, "exe");
        // In a container, root can't read the link of a set-user-id program that "nobody" has
        // started. The updater's launcher is such a program. But everybody can read its command
        // line, which begins with the program's path.
        if (program.empty()) program = Read(entry.Append("cmdline")).c_str();
        if (program.starts_with(below_root)) processes.push_back(pid);
      });
  return processes;
}

std::string ScratchMachine::ReadProcessLink(pid_t process, const std::string& name) {
  const std::string link = "/proc/" + std::to_string(process) + "/" + name;
  std::error_code error;
  std::string target = std::filesystem::read_symlink(link, error);
  // Other errors, such as a process that has exited, are final. Only root can take on another
  // user's ID, so the second attempt is for root alone.
  if (error != std::errc::permission_denied || geteuid() != 0) return target;
  // Reading the links of another user's process needs the capability CAP_SYS_PTRACE, which root
  // usually doesn't have in a container. So this thread reads the link again with the user id and
  // the group id of "nobody".
  setfsgid(kNobody);
  // These IDs apply to the calling thread and to its file accesses only, so other threads go on as
  // root. They must be set back right after the read, or this thread's later file accesses would
  // be those of "nobody".
  setfsuid(kNobody);
  target = std::filesystem::read_symlink(link, error);
  setfsuid(0);
  setfsgid(0);
  return target;
}

bool ScratchMachine::WaitUntilQuiet() const {
  // A single search can miss a process: if a process starts another one and exits during the
  // search, the search may find neither of them.
  return testing::Eventually([this] { return Processes().empty() && Processes().empty(); });
}

void ScratchMachine::KillAll() const {
  // Returns true only if the search found nothing to kill. A round that kills two processes
  // returns false, and a later round has to confirm that they are gone. Two empty rounds in a row
  // are needed because a process can start another one during the search.
  const auto kill_those_left = [this] {
    const std::vector<pid_t> processes = Processes();
    for (const pid_t process : processes) kill(process, SIGKILL);
    return processes.empty();
  };
  CHECK(testing::Eventually([&] { return kill_those_left() && kill_those_left(); }));
}

void ScratchMachine::LetDaysPass(int days) const {
  // A later call replaces the number instead of adding to it: after 3 and then 5, the date is 5
  // days ahead. The mode lets an updater that runs as "nobody" read the file.
  const base::FilePath file = Path("days_passed");
  CHECK(base::WriteFile(file, base::NumberToString(days)) &&
        base::SetPosixFilePermissions(file, 0644));
}

base::Value::Dict ScratchMachine::Prefs() const {
  // A missing file and invalid JSON both give an empty dictionary.
  return base::JSONReader::ReadDict(Read(InstallPath("prefs.json")), base::kJsonParseStrict)
      .value_or(base::Value::Dict());
}

void ScratchMachine::MakeCheckDue() const {
  base::Value::Dict prefs = Prefs();
  // Writes only if there was an entry to remove. So no prefs file appears on a machine without an
  // updater, where Leftovers() would report it.
  if (prefs.Remove("last_checked"))
    CHECK(base::WriteFile(InstallPath("prefs.json"), base::WriteJson(prefs).value()));
}

// "Current" is a symbolic link, and its target is returned as it is, without a check that it
// exists.
std::string ScratchMachine::CurrentVersion() const { return ReadLink(Current()); }

std::vector<std::string> ScratchMachine::InstalledVersions() const {
  std::vector<std::string> versions;
  FileEnumerator(InstallPath(), /*recursive=*/false, FileEnumerator::DIRECTORIES)
      .ForEach([&](const base::FilePath& directory) {
        const std::string name = directory.BaseName().value();
        // Drops directories whose names aren't versions. The sorting below compares text, so
        // "10.0" comes before "9.0".
        if (base::Version(name).IsValid()) versions.push_back(name);
      });
  std::ranges::sort(versions);
  return versions;
}

std::string ScratchMachine::Log() const { return Read(InstallPath("updater.log")); }

std::string ScratchMachine::SanitizerReports() const {
  std::string reports;
  FileEnumerator(Path("tmp"), /*recursive=*/false, FileEnumerator::FILES, "sanitizer_report.*")
      .ForEach([&](const base::FilePath& report) { reports += Read(report); });
  return reports;
}

std::vector<std::string> ScratchMachine::Leftovers() const {
  std::vector<std::string> files;
  // The search below returns files and links but no directories, so an empty install directory
  // would go unnoticed without this line.
  if (base::PathExists(InstallPath())) files.push_back(InstallPath().value());
  for (const base::FilePath& top :
       {LibraryPath(""), WakeUnit("").DirName(), Home(user_).Append("Library")}) {
    // In the User scope, the first and the last directory are the same, so a file there is listed
    // twice.
    FileEnumerator(top, /*recursive=*/true, FileEnumerator::FILES | FileEnumerator::SHOW_SYM_LINKS)
        .ForEach([&](const base::FilePath& file) {
          // Skips only what is directly in "tarvel-ports"; files in a directory below it are still
          // reported.
          if (file.DirName() != LibraryPath("tarvel-ports")) files.push_back(file.value());
        });
  }
  return files;
}

}  // namespace updater
