#ifndef BASE_PROCESS_LAUNCH_H_
#define BASE_PROCESS_LAUNCH_H_

#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/diagnostics/command_line.h"
#include "base/files/file_path.h"
#include "base/process/mach_port_rendezvous.h"
#include "base/process/process.h"

// Starts programs. All functions are thread-safe.
//
// The first word of the command line names the program. If it contains no slash, the program is
// looked up in this process's PATH. The shell runs scripts that have no line "#!".
namespace base {

// How a child differs from this process. By default its standard input is /dev/null, and it shares
// this process's standard output, standard error, environment, working directory and process group.
struct LaunchOptions {
  // Pairs of a file descriptor of this process and its number in the child. For example, {{5, 1},
  // {6, 2}} makes descriptor 5 the child's standard output, and descriptor 6 its standard error.
  // The order doesn't matter, and two numbers can also be exchanged: {{5, 6}, {6, 5}}. The child
  // inherits no other descriptors, except for the standard ones.
  std::vector<std::pair<int, int>> fds_to_remap;

  // New values of environment variables, by name. An empty value removes the variable.
  std::map<std::string, std::string> environment_changes;
  // The child inherits no environment variables. It only gets the new ones above, and one with this
  // process's `PeerValidationPolicy`.
  bool clear_environment = false;
  // If set, the child gets exactly these "NAME=value" variables, also those with an empty value.
  // The two options above are ignored then, and the child isn't told this process's
  // `PeerValidationPolicy`.
  std::optional<std::vector<std::string>> exact_environment;

  // Port rights that the child can take with `MachPortRendezvousClient`, each by its key. When the
  // child ends, the rights that it hasn't taken are released. If the child can't be started, all
  // rights are released at once.
  MachPortsForRendezvous rendezvous_ports;

  // The working directory of the child. If the path is empty, the child has the working directory
  // of this process.
  FilePath working_directory;
  // The program to run. If the path is empty, the first word of the command line names the program.
  // The child gets the whole command line in both cases.
  FilePath executable_path;
  // Makes the child the leader of a new process group.
  bool new_process_group = false;
  // `LaunchProcess` returns only when the child has ended. The exit code is lost.
  bool wait_for_exit = false;
  // Turns off speculative execution in the processor, as far as the kernel allows it, for the child
  // and for all processes that it starts. That makes them slower, but prevents other processes from
  // finding out their data by side-channel attacks (Spectre).
  bool enable_cpu_security_mitigations = false;
};

// Start a child process. The result is invalid if that fails. The caller should later call
// `WaitForExit`. Otherwise the child stays a zombie after its end, as long as this process runs.
Process LaunchProcess(const std::vector<std::string>& argv, LaunchOptions options = {});
Process LaunchProcess(const CommandLine& command_line, LaunchOptions options = {});

// Start a child, collect its standard output and wait until it has ended. `GetAppOutputAndError`
// also collects its standard error. Return true if all of that worked and the exit code is 0.
// `*output` is set even if the exit code isn't 0.
bool GetAppOutput(const std::vector<std::string>& argv, std::string* output);
bool GetAppOutput(const CommandLine& command_line, std::string* output);
bool GetAppOutputAndError(const std::vector<std::string>& argv, std::string* output);

// Collects the output like `GetAppOutput`, but returns true for any exit code. `*exit_code` is 0 if
// the child couldn't be started.
bool GetAppOutputWithExitCode(const CommandLine& command_line, std::string* output, int* exit_code);

}  // namespace base

#endif  // BASE_PROCESS_LAUNCH_H_
