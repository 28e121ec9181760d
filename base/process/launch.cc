#include "base/process/launch.h"

#include <errno.h>
#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <optional>

#include "base/core/check.h"
#include "base/core/scoped_blocking_call.h"
#include "base/core/scoped_fd.h"
#include "base/core/trace_event.h"
#include "base/files/file.h"
#include "base/threading/platform_thread.h"

namespace base {
namespace {

// What the C library changes in a new child process before the program starts there.
class ChildSetup {
 public:
  explicit ChildSetup(const LaunchOptions& options) {
    CHECK(posix_spawnattr_init(&attributes_) == 0 && posix_spawn_file_actions_init(&actions_) == 0);
    SetAttributes(options.new_process_group);
    SetDescriptors(options.fds_to_remap);
    const std::string& directory = options.working_directory.value();
    if (!directory.empty())
      Require(posix_spawn_file_actions_addchdir_np(&actions_, directory.c_str()));
  }
  ChildSetup(const ChildSetup&) = delete;
  ChildSetup& operator=(const ChildSetup&) = delete;
  ~ChildSetup() {
    posix_spawn_file_actions_destroy(&actions_);
    posix_spawnattr_destroy(&attributes_);
  }

  // Returns the process id of the new child, or 0 with the reason in errno.
  pid_t Spawn(const std::string& program, const std::vector<std::string>& argv,
              const std::vector<std::string>& environment) const {
    const std::vector<char*> words = ToPointers(argv), variables = ToPointers(environment);
    pid_t pid = 0;
    int error = error_;
    // ETXTBSY means that the program's file is still open for writing somewhere. That can happen
    // for a moment if this process has just written the file: if another thread was starting a
    // child at that time, the child has a copy of the descriptor until it runs its own program.
    for (int attempt = 0; error_ == 0 && attempt < 1000; ++attempt) {
      error = posix_spawnp(&pid, program.c_str(), &actions_, &attributes_, words.data(),
                           variables.data());
      if (error != ETXTBSY) break;
      PlatformThread::Sleep(Milliseconds(1));
    }
    errno = error;
    return error == 0 ? pid : 0;
  }

 private:
  // Returns pointers into `texts` and a null pointer at the end, which is the format of system
  // calls.
  static std::vector<char*> ToPointers(const std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (const std::string& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
  }

  void Require(int error) { error_ = error_ ? error_ : error; }

  void SetAttributes(bool new_process_group) {
    // Gives SIGPIPE its default effect in the child. Otherwise the child would ignore the signal if
    // this process does.
    sigset_t broken_pipe;
    sigemptyset(&broken_pipe);
    sigaddset(&broken_pipe, SIGPIPE);
    posix_spawnattr_setsigdefault(&attributes_, &broken_pipe);
    // Unblocks all signals in the child. Otherwise the child would block the same signals as this
    // thread.
    sigset_t none;
    sigemptyset(&none);
    posix_spawnattr_setsigmask(&attributes_, &none);
    const int group = new_process_group ? POSIX_SPAWN_SETPGROUP : 0;
    posix_spawnattr_setflags(
        &attributes_, static_cast<short>(POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK | group));
  }

  void SetDescriptors(const std::vector<std::pair<int, int>>& fds_to_remap) {
    // Maps each descriptor number in the child to the descriptor of this process that it will be a
    // copy of. std::nullopt stands for /dev/null.
    std::map<int, std::optional<int>> sources = {{STDIN_FILENO, std::nullopt}};
    for (const int fd : {STDOUT_FILENO, STDERR_FILENO})
      sources[fd] = fcntl(fd, F_GETFD) < 0 ? std::nullopt : std::optional(fd);
    for (const auto& [source, target] : fds_to_remap) sources[target] = source;

    // The child's descriptors are set one after the other. For example, when descriptor 1 is set,
    // the file that had this number before is closed, although it may still be needed as descriptor
    // 2. So all files are first copied to numbers that are higher than any number in the child.
    const int end = sources.rbegin()->first + 1;
    int next = 0;
    for (const auto& [target, source] : sources) {
      while (next < target) Require(posix_spawn_file_actions_addclose(&actions_, next++));
      next = target + 1;
      if (source) {
        copies_.emplace_back(fcntl(*source, F_DUPFD_CLOEXEC, end));
        Require(posix_spawn_file_actions_adddup2(&actions_, copies_.back().get(), target));
      } else {
        Require(posix_spawn_file_actions_addopen(&actions_, target, "/dev/null", O_RDWR, 0));
      }
    }
    Require(posix_spawn_file_actions_addclosefrom_np(&actions_, end));
  }

  posix_spawnattr_t attributes_;
  posix_spawn_file_actions_t actions_;
  std::vector<ScopedFD> copies_;
  // The first error of the functions above, or 0. After an error no child can be started.
  int error_ = 0;
};

std::vector<std::string> MakeEnvironment(const LaunchOptions& options) {
  if (options.exact_environment) return *options.exact_environment;
  std::map<std::string, std::string> changes = options.environment_changes;
  SetPeerValidationPolicyForChild(&changes);
  std::vector<std::string> variables;
  for (char** next = environ; !options.clear_environment && next && *next; ++next) {
    std::string variable = *next;
    if (!changes.contains(variable.substr(0, variable.find('='))))
      variables.push_back(std::move(variable));
  }
  for (const auto& [name, value] : changes)
    if (!value.empty()) variables.push_back(name + "=" + value);
  return variables;
}

// Returns the process id of the new child, or 0 with the reason in errno.
pid_t SpawnHere(const std::vector<std::string>& argv, const LaunchOptions& options) {
  const ChildSetup setup(options);
  const std::vector<std::string> environment = MakeEnvironment(options);
  const std::string& program =
      options.executable_path.empty() ? argv.front() : options.executable_path.value();
  const pid_t pid = setup.Spawn(program, argv, environment);
  if (pid != 0 || errno != ENOEXEC) return pid;

  // The program is a script without a line "#!". With this command, the shell searches PATH for the
  // script as `posix_spawnp` does, and then runs it.
  std::vector<std::string> shell = {"/bin/sh", "-c", "exec \"$0\" \"$@\"", program};
  shell.insert(shell.end(), argv.begin() + 1, argv.end());
  return setup.Spawn(shell.front(), shell, environment);
}

// Starts a child from a new thread that has turned off speculative execution. The child inherits
// this setting from the thread that starts it. The calling thread can't be used for that, because
// it could never turn speculative execution on again.
class MitigatedSpawner final : public PlatformThread::Delegate {
 public:
  MitigatedSpawner(const std::vector<std::string>& argv, const LaunchOptions& options)
      : argv_(argv), options_(options) {}

  pid_t Spawn() {
    PlatformThreadHandle thread;
    if (PlatformThread::CreateWithType(0, this, &thread, PlatformThread::GetCurrentThreadType()))
      PlatformThread::Join(thread);
    return pid_;
  }

 private:
  void ThreadMain() override {
    // `prctl` fails if the processor doesn't need this protection, or if a boot option of the
    // kernel decides for all processes. The child can be started in both cases.
    for (const unsigned long shortcut : {PR_SPEC_STORE_BYPASS, PR_SPEC_INDIRECT_BRANCH})
      prctl(PR_SET_SPECULATION_CTRL, shortcut, PR_SPEC_FORCE_DISABLE, 0L, 0L);
    pid_ = SpawnHere(argv_, options_);
  }

  const std::vector<std::string>& argv_;
  const LaunchOptions& options_;
  pid_t pid_ = 0;
};

pid_t Spawn(const std::vector<std::string>& argv, const LaunchOptions& options) {
  return options.enable_cpu_security_mitigations ? MitigatedSpawner(argv, options).Spawn()
                                                 : SpawnHere(argv, options);
}

pid_t SpawnWithPorts(const std::vector<std::string>& argv, LaunchOptions& options) {
  MachPortRendezvousServer& server = MachPortRendezvousServer::GetInstance();
  const AutoLock hold(server.lock());
  const pid_t pid = Spawn(argv, options);
  if (pid != 0) server.RegisterPortsForPid(pid, std::move(options.rendezvous_ports));
  return pid;
}

// If this process ignores SIGCHLD, which it can have inherited from its parent, the kernel discards
// the exit codes of its children. A failure would then look like a success.
void KeepExitCodes() {
  struct sigaction action;
  if (sigaction(SIGCHLD, nullptr, &action) == 0 && action.sa_handler == SIG_IGN)
    signal(SIGCHLD, SIG_DFL);
}

// Returns true if the child was started, its whole output was read, and the child has ended.
bool CollectOutput(const std::vector<std::string>& argv, bool with_errors, std::string* output,
                   int* exit_code) {
  const ScopedTraceSlice trace_slice("base", "GetAppOutput");
  const ScopedBlockingCall blocking(FROM_HERE, BlockingType::kWillBlock);
  *exit_code = 0;
  Pipe pipe;
  if (!pipe.read_end.is_valid()) return false;
  File out(std::move(pipe.read_end));
  LaunchOptions options;
  options.fds_to_remap = {{pipe.write_end.get(), STDOUT_FILENO}};
  if (with_errors) options.fds_to_remap.emplace_back(pipe.write_end.get(), STDERR_FILENO);
  const Process child = LaunchProcess(argv, std::move(options));
  if (!child.IsValid()) return false;
  pipe.write_end.reset();

  output->clear();
  char chunk[16 << 10];
  int size;
  while ((size = out.ReadAtCurrentPos(chunk, sizeof(chunk))) > 0)
    output->append(chunk, static_cast<size_t>(size));
  // If reading has failed, the child may still be writing. It would block for ever as soon as the
  // pipe is full. After the pipe has been closed, the child gets an error instead.
  out.Close();
  return child.WaitForExit(exit_code) && size == 0;
}

}  // namespace

Process LaunchProcess(const std::vector<std::string>& argv, LaunchOptions options) {
  const ScopedTraceSlice trace_slice("base", "LaunchProcess");
  CHECK(!argv.empty());
  KeepExitCodes();
  Process child(options.rendezvous_ports.empty() ? Spawn(argv, options)
                                                 : SpawnWithPorts(argv, options));
  if (child.IsValid() && options.wait_for_exit) child.WaitForExit(nullptr);
  return child;
}

Process LaunchProcess(const CommandLine& command_line, LaunchOptions options) {
  return LaunchProcess(command_line.argv(), std::move(options));
}

bool GetAppOutput(const std::vector<std::string>& argv, std::string* output) {
  int exit_code;
  return CollectOutput(argv, /*with_errors=*/false, output, &exit_code) && exit_code == 0;
}

bool GetAppOutput(const CommandLine& command_line, std::string* output) {
  return GetAppOutput(command_line.argv(), output);
}

bool GetAppOutputAndError(const std::vector<std::string>& argv, std::string* output) {
  int exit_code;
  return CollectOutput(argv, /*with_errors=*/true, output, &exit_code) && exit_code == 0;
}

bool GetAppOutputWithExitCode(const CommandLine& command_line, std::string* output,
                              int* exit_code) {
  return CollectOutput(command_line.argv(), /*with_errors=*/false, output, exit_code);
}

}  // namespace base
