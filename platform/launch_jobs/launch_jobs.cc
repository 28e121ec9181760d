#include "platform/launch_jobs/launch_jobs.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/process/launch.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"
#include "base/strings/stringprintf.h"
#include "base/system/random.h"
#include "crypto/secure_hash.h"

namespace platform {
namespace {

constexpr base::TimeDelta kSystemctlTimeout = base::Minutes(2);
constexpr std::string_view kMinuteSetting = "\nOnCalendar=*:";
// A setting of our own, which identifies the machine on which `InstallHourlyJob` has written the
// timer. systemd ignores settings whose names begin with "X-".
constexpr std::string_view kMachineSetting = "\nX-Machine=";

// The systemd instance that manages the jobs of a domain: the machine's instance, or that of this
// process's user. It may not be running (see `IsRunning`).
class Manager {
 public:
  explicit Manager(JobDomain domain) : is_system_(domain == JobDomain::kSystem) {}

  base::FilePath units() const {
    return is_system_ ? base::GetMachineRoot().Append("etc/systemd/system")
                      : base::GetHomeDir().Append(".config/systemd/user");
  }

  // The folder in which systemd records when each timer has last started its job. After a boot,
  // systemd finds out from these records which runs were missed.
  base::FilePath stamps() const {
    return is_system_ ? base::GetMachineRoot().Append("var/lib/systemd/timers")
                      : base::GetHomeDir().Append(".local/share/systemd/timers");
  }

  bool MakeDirectory(const base::FilePath& path) const {
    return is_system_ ? base::CreateReadableDirectory(path) : base::CreateDirectory(path);
  }

  bool IsRunning() const {
    return base::PathExists(is_system_ ? base::GetMachineRoot().Append("run/systemd/system")
                                       : RuntimeDirectory().Append("systemd/private"));
  }

  // Runs `systemctl` with these arguments. Waits until it ends, but kills it after
  // `kSystemctlTimeout`.
  bool Control(std::vector<std::string> words) const {
    base::LaunchOptions options;
    // `systemctl --user` needs XDG_RUNTIME_DIR. This variable is normally set when a user logs in,
    // but the updater's background process doesn't have it.
    if (!is_system_)
      options.environment_changes = {{"XDG_RUNTIME_DIR", RuntimeDirectory().value()}};
    words.insert(words.begin(), {"systemctl", is_system_ ? "--system" : "--user"});
    const base::Process process = base::LaunchProcess(words, std::move(options));
    int exit_code = -1;
    if (process.IsValid() && !process.WaitForExitWithTimeout(kSystemctlTimeout, &exit_code) &&
        kill(process.Pid(), SIGKILL) == 0) {
      process.WaitForExit(nullptr);
    }
    LOG_IF(ERROR, exit_code != 0) << base::JoinString(words, " ") << " ended with " << exit_code;
    return exit_code == 0;
  }

 private:
  static base::FilePath RuntimeDirectory() {
    return base::GetMachineRoot().Append("run/user").Append(base::NumberToString(geteuid()));
  }

  const bool is_system_;
};

struct JobFiles {
  JobFiles(const Manager& manager, std::string_view label, JobTrigger kind) {
    const std::string type = kind == JobTrigger::kTimer ? "timer" : "socket";
    trigger_name = base::StrCat({label, ".", type});
    service = manager.units().Append(base::StrCat({label, ".service"}));
    trigger = manager.units().Append(trigger_name);
    link = manager.units().Append(type + "s.target.wants").Append(trigger_name);
    stamp = manager.stamps().Append("stamp-" + trigger_name);
  }

  std::string trigger_name;
  base::FilePath service;
  base::FilePath trigger;
  base::FilePath link;  // A symbolic link that makes systemd start the trigger at boot.
  base::FilePath stamp;
};

// Quotes one word of a unit's command line. systemd expands "%" and "$" there, and refuses a unit
// that isn't valid UTF-8. A path can contain any bytes, so everything but printable ASCII is
// escaped.
std::string Quote(std::string_view word) {
  std::string quoted = "\"";
  for (const char c : word) {
    if (const auto byte = static_cast<unsigned char>(c); byte < ' ' || byte > '~') {
      quoted += base::StringPrintf("\\x%02x", byte);
      continue;
    }
    if (c == '%' || c == '$') quoted += c;
    if (c == '\\' || c == '"') quoted += '\\';
    quoted += c;
  }
  return quoted + '"';
}

bool IsPlainSwitch(std::string_view word) {
  return word.starts_with("--") &&
         word.find_first_not_of("-abcdefghijklmnopqrstuvwxyz") == std::string_view::npos;
}

std::string CommandSetting(const std::vector<std::string>& command) {
  // systemd refuses a program with a quote or a backslash in its path. So systemd starts "env", and
  // "env" starts the program. But "env" would take a path with "=" for the setting of a variable,
  // so "nice" starts a program with such a path.
  std::string line = "\nExecStart=/usr/bin/env";
  if (command.front().find('=') != std::string::npos) line = "\nExecStart=/usr/bin/nice -n 0";
  for (const std::string& word : command) line += " " + (IsPlainSwitch(word) ? word : Quote(word));
  return line + "\n";
}

std::string ServiceUnit(std::string_view label, const std::vector<std::string>& command) {
  // When a service's command ends, systemd by default kills all processes that the command has
  // started. "KillMode=process" keeps the updater's background processes running.
  //
  // If the machine shuts down while the command is running, systemd ends the command with SIGTERM.
  // "SuccessExitStatus" says that this isn't a failure.
  return base::StrCat({"[Unit]\nDescription=", label,
                       "\n\n[Service]\nType=oneshot\nKillMode=process\nSuccessExitStatus=SIGTERM",
                       CommandSetting(command)});
}

// Returns a text that identifies this machine. The text is written into the timer's unit. If the
// disk is later copied to other machines, the updater notices there that the unit comes from
// another machine.
//
// The text is a keyed hash of the machine's id, because the id is confidential and everybody can
// read the units. If the original machine has no id yet, this works too: each copy gets an id when
// it boots, and its hash then differs from the one in the unit.
std::string MarkOfMachine(std::string_view label) {
  std::string id;
  base::ReadFileToString(base::GetMachineRoot().Append("etc/machine-id"), &id);
  return base::HexEncodeLower(crypto::HmacSha256(base::AsByteSpan(label), base::AsByteSpan(id)));
}

// Returns the value of a setting, or an empty string if the unit doesn't have this setting.
std::string ReadSetting(const std::string& unit, std::string_view setting) {
  const size_t start = unit.find(setting);
  if (start == std::string::npos) return {};
  const size_t value = start + setting.size();
  return unit.substr(value, unit.find('\n', value) - value);
}

bool IsOfAnotherMachine(const std::string& timer, std::string_view label) {
  const std::string mark = ReadSetting(timer, kMachineSetting);
  return !mark.empty() && mark != MarkOfMachine(label);
}

// The file of a masked unit is a link to "/dev/null". systemd also treats a unit with an empty file
// as masked, but this function doesn't: such a file is damaged, and has to be replaced.
bool IsMasked(const base::FilePath& unit) {
  return base::MakeAbsoluteFilePath(unit).value() == "/dev/null";
}

// Returns whether the timer has a setting that starts the job, such as "OnCalendar=daily" or
// "OnBootSec=5min". If the file was cut off by a crash, it may end with "OnCalendar=",
// "OnCalendar=*" or "OnCalendar=*:". Such a setting doesn't count.
bool SaysWhen(const std::string& timer) {
  const std::vector<std::string_view> lines = base::SplitStringToViews(
      timer, "\n", base::WhitespaceHandling::kTrim, base::SplitResult::kNonEmpty);
  return std::ranges::any_of(lines, [](std::string_view line) {
    const auto setting = base::SplitStringOnce(line, "=");
    return setting && setting->first.starts_with("On") &&
           !std::string_view("*:").starts_with(base::TrimWhitespaceASCII(setting->second));
  });
}

int KeepOrDrawMinute(const std::string& timer, std::string_view label) {
  int minute = -1;
  const bool keeps = base::StringToInt(ReadSetting(timer, kMinuteSetting), &minute) &&
                     minute >= 0 && minute < 60 && !IsOfAnotherMachine(timer, label);
  return keeps ? minute : base::RandInt(0, 59);
}

// Returns the content of the timer's unit.
//
// - "OnCalendar" starts the job every hour.
// - "OnActiveSec" starts the job two hours after the timer has started, and "OnUnitActiveSec" two
//   hours after the job's last run. They help if the clock was years ahead and is then corrected:
//   systemd has already computed the next time for "OnCalendar", which is now years away. They
//   can't replace "OnCalendar", because the two hours begin again whenever systemd reloads its
//   units.
// - "Persistent" makes up for missed runs right after a boot or login. "RandomizedDelaySec" delays
//   these runs, so that the network has some time to come up.
std::string TimerUnit(std::string_view label, int minute) {
  return base::StrCat(
      {"[Unit]\nDescription=", label, "\n\n[Timer]", kMinuteSetting,
       base::StringPrintf("%02d", minute), kMachineSetting, MarkOfMachine(label),
       "\nOnActiveSec=2h\nOnUnitActiveSec=2h\nPersistent=yes\nRandomizedDelaySec=5min"
       "\n\n[Install]\nWantedBy=timers.target\n"});
}

// Returns the path of the temporary file to which `WriteUnit` writes, before it renames the file to
// `unit`. The path is always the same. So if a process is killed before the renaming, the next call
// of `WriteUnit` replaces the file. systemd ignores the file, because its name begins with a dot.
base::FilePath DraftOf(const base::FilePath& unit) {
  return unit.DirName().Append("." + unit.BaseName().value() + ".draft");
}

bool Flush(const base::FilePath& path) {
  return base::File(open(path.value().c_str(), O_RDONLY | O_CLOEXEC)).Flush();
}

bool WriteUnit(const base::FilePath& path, const std::string& unit) {
  std::string old;
  if (base::ReadFileToString(path, &old) && old == unit) return true;
  const base::FilePath draft = DraftOf(path);
  // `mknod` creates the file with permissions for this user alone, whatever the umask is. So other
  // users can't open it for writing before its permissions are set.
  return base::DeleteFile(draft) && mknod(draft.value().c_str(), S_IFREG | 0600, 0) == 0 &&
         base::WriteFile(draft, unit) && base::SetPosixFilePermissions(draft, 0644) &&
         Flush(draft) && base::ReplaceFile(draft, path, nullptr);
}

bool Enable(const JobFiles& files) {
  const base::FilePath target = base::FilePath("..").Append(files.trigger_name);
  const bool is_enabled = base::IsLink(files.link) && base::PathExists(files.link);
  return (is_enabled ||
          (base::DeleteFile(files.link) && base::CreateSymbolicLink(target, files.link))) &&
         Flush(files.link.DirName());
}

// Deletes a file and flushes its directory. Also flushes the directory if the file is already gone,
// since an earlier process may have been killed between deleting and flushing.
bool DeleteForGood(const base::FilePath& path) {
  const base::FilePath directory = path.DirName();
  if (base::DeleteFile(path) && (!base::DirectoryExists(directory) || Flush(directory)))
    return true;
  PLOG(ERROR) << "Cannot delete " << path;
  return false;
}

}  // namespace

bool InstallHourlyJob(JobDomain domain, std::string_view label,
                      const std::vector<std::string>& command) {
  const Manager manager(domain);
  const JobFiles files(manager, label, JobTrigger::kTimer);
  std::string timer;
  const bool was_there = base::ReadFileToString(files.trigger, &timer);
  // A symbolic link enables the job. `InstallHourlyJob` creates this link before the timer, and
  // `StopJob` deletes the timer before the link. So if there is a timer without a link, somebody
  // has disabled the job with systemctl.
  const bool is_disabled = was_there && !base::IsLink(files.link);
  const bool is_masked = IsMasked(files.trigger);
  if (!manager.MakeDirectory(files.link.DirName()) ||
      !WriteUnit(files.service, ServiceUnit(label, command)) || !(is_disabled || Enable(files)) ||
      !(is_masked || WriteUnit(files.trigger, TimerUnit(label, KeepOrDrawMinute(timer, label)))) ||
      !Flush(manager.units())) {
    PLOG(ERROR) << "Cannot write the units of " << label << " in " << manager.units();
    return false;
  }
  if (!manager.IsRunning()) {
    LOG(WARNING) << "systemd doesn't run: nothing wakes " << label << " until it does.";
    return true;
  }
  if (!manager.Control({"daemon-reload"})) return false;
  if (!is_disabled && !is_masked) return manager.Control({"start", files.trigger_name});
  LOG(WARNING) << files.trigger_name << " stays disabled: nothing wakes " << label << ".";
  return true;
}

bool HasHourlyJob(JobDomain domain, std::string_view label,
                  const std::vector<std::string>& command) {
  const JobFiles files(Manager(domain), label, JobTrigger::kTimer);
  std::string timer, service;
  return base::ReadFileToString(files.trigger, &timer) &&
         (IsMasked(files.trigger) || SaysWhen(timer)) && !IsOfAnotherMachine(timer, label) &&
         base::ReadFileToString(files.service, &service) &&
         service.find(CommandSetting(command)) != std::string::npos;
}

bool StopJob(JobDomain domain, std::string_view label, JobTrigger trigger) {
  const Manager manager(domain);
  const JobFiles files(manager, label, trigger);
  // `systemctl stop` fails for a unit that systemd doesn't know.
  const bool was_there = base::PathExists(files.trigger);
  bool stopped =
      !manager.IsRunning() || !was_there || manager.Control({"stop", files.trigger_name});
  // Delete the trigger before the symbolic link that enables it. In the reverse order, a process
  // that is killed in between would leave a trigger without a link, and the job would look as if
  // somebody had disabled it.
  for (const base::FilePath& path :
       {files.trigger, files.link, files.stamp, DraftOf(files.trigger)}) {
    stopped &= DeleteForGood(path);
  }
  return stopped;
}

bool RemoveJob(JobDomain domain, std::string_view label, JobTrigger trigger) {
  const Manager manager(domain);
  const JobFiles files(manager, label, trigger);
  bool removed = StopJob(domain, label, trigger);
  for (const base::FilePath& path : {files.service, DraftOf(files.service)})
    removed &= DeleteForGood(path);
  return (!manager.IsRunning() || manager.Control({"daemon-reload"})) && removed;
}

bool IsMachineGoingDown() {
  if (!Manager(JobDomain::kSystem).IsRunning()) return false;
  std::string state;
  int exit_code = 0;
  constexpr const char* kCommand[] = {"timeout", "5", "systemctl", "is-system-running"};
  base::GetAppOutputWithExitCode(base::CommandLine(std::size(kCommand), kCommand), &state,
                                 &exit_code);
  constexpr int kTimedOut = 124;
  return state == "stopping\n" || exit_code == kTimedOut;
}

}  // namespace platform
