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
// By whose machine that was drawn. systemd passes over such a setting.
constexpr std::string_view kMachineSetting = "\nX-Machine=";

// The systemd of a domain, which need not run.
class Manager {
 public:
  explicit Manager(JobDomain domain) : is_system_(domain == JobDomain::kSystem) {}

  base::FilePath units() const {
    return is_system_ ? base::GetMachineRoot().Append("etc/systemd/system")
                      : base::GetHomeDir().Append(".config/systemd/user");
  }

  // Where systemd notes when a timer last came, so that it can make up for what is missed.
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

  // Has `systemctl` do something, and waits for that.
  bool Control(std::vector<std::string> words) const {
    base::LaunchOptions options;
    // A server has nothing of its user's session in its environment.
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
  base::FilePath link;  // Has the trigger started at boot.
  base::FilePath stamp;
};

// One word of a unit's command line, in which "%" and "$" would be expanded. systemd refuses a
// unit that isn't UTF-8, which a path need not be, so only ASCII is written as it is.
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
  // Through env, since systemd refuses a program with a quote or a backslash in its path. Env in
  // turn would take a path with "=" for a setting, so nice hands that one on.
  std::string line = "\nExecStart=/usr/bin/env";
  if (command.front().find('=') != std::string::npos) line = "\nExecStart=/usr/bin/nice -n 0";
  for (const std::string& word : command) line += " " + (IsPlainSwitch(word) ? word : Quote(word));
  return line + "\n";
}

std::string ServiceUnit(std::string_view label, const std::vector<std::string>& command) {
  // Without that KillMode, servers that the command has started would be killed when it ends.
  // SIGTERM comes when the machine goes down meanwhile.
  return base::StrCat({"[Unit]\nDescription=", label,
                       "\n\n[Service]\nType=oneshot\nKillMode=process\nSuccessExitStatus=SIGTERM",
                       CommandSetting(command)});
}

// Tells copies of a machine's image apart. The id itself is confidential, so everybody can read
// only its keyed hash. An image need not have one yet, and then its copies differ from it all the
// same.
std::string MarkOfMachine(std::string_view label) {
  std::string id;
  base::ReadFileToString(base::GetMachineRoot().Append("etc/machine-id"), &id);
  return base::HexEncodeLower(crypto::HmacSha256(base::AsByteSpan(label), base::AsByteSpan(id)));
}

// Empty if the unit hasn't got it.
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

// An empty one is only damaged, though systemd takes it for masked as well.
bool IsMasked(const base::FilePath& unit) {
  return base::MakeAbsoluteFilePath(unit).value() == "/dev/null";
}

// In any of the ways that systemd knows. A damaged timer may end before the value, or within the
// one that it was given here.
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

// By the calendar, because every reload of systemd would start a time span anew. But systemd
// reckons the next hour from the last one, or from the timer's start. If the clock was years ahead
// then, and has been put right, only the spans have the job come before that. The delay is for what
// a boot or a login makes up for: the network comes a while later.
std::string TimerUnit(std::string_view label, int minute) {
  return base::StrCat(
      {"[Unit]\nDescription=", label, "\n\n[Timer]", kMinuteSetting,
       base::StringPrintf("%02d", minute), kMachineSetting, MarkOfMachine(label),
       "\nOnActiveSec=2h\nOnUnitActiveSec=2h\nPersistent=yes\nRandomizedDelaySec=5min"
       "\n\n[Install]\nWantedBy=timers.target\n"});
}

// Where a unit is written before it gets its name. Always the same, so that what a killed process
// has left there is found again. systemd passes over hidden files.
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
  // Whatever the umask, nobody else can open it for writing at any moment.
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

// Also flushes what a killed process had deleted. Where there is no directory there is no job.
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
  // By somebody's will, since the link comes before the trigger, and goes after it.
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
  // To stop a unit that systemd doesn't know is an error.
  const bool was_there = base::PathExists(files.trigger);
  bool stopped =
      !manager.IsRunning() || !was_there || manager.Control({"stop", files.trigger_name});
  // A job that has a trigger, but no link, would pass for disabled.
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
