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

// Starting programs. All of this may be called on any thread.
//
// The program is the first word of the command line; without a slash in its name it is looked for
// in this process's PATH. A script that doesn't say who reads it is run by the shell.
namespace base {

// What a child gets that differs from this process. Unless something else is said here, it reads
// nothing from its standard input and shares the standard output, the standard error, the
// environment, the directory and the process group.
struct LaunchOptions {
  // Pairs of a descriptor of this process and its number in the child, which may be given in any
  // order and overlap. No other descriptors reach the child, except for the standard ones.
  std::vector<std::pair<int, int>> fds_to_remap;

  // Variables by name. An empty value removes the variable.
  std::map<std::string, std::string> environment_changes;
  // The child has no other variables than those above.
  bool clear_environment = false;
  // In place of both: exactly these "NAME=value" settings, also empty ones, and none of those that
  // are passed on to children of this program's own kind.
  std::optional<std::vector<std::string>> exact_environment;

  // Port rights that the child can take by key, see `MachPortRendezvousClient`. They are released
  // when it doesn't, and when there is no child.
  MachPortsForRendezvous rendezvous_ports;

  // Empty for that of this process.
  FilePath working_directory;
  // The file to run if it isn't the first word of the command line, which the child gets in any
  // case.
  FilePath executable_path;
  // Makes the child the leader of a new process group.
  bool new_process_group = false;
  // Returns only when the child has ended. Its exit code is lost.
  bool wait_for_exit = false;
  // The child and all that it starts run without the processor's speculative shortcuts, as far as
  // the kernel leaves that choice to processes.
  bool enable_cpu_security_mitigations = false;
};

// Starts a child. The result is invalid when that failed. Somebody should wait for the child, or it
// stays a zombie until this process ends.
Process LaunchProcess(const std::vector<std::string>& argv, LaunchOptions options = {});
Process LaunchProcess(const CommandLine& command_line, LaunchOptions options = {});

// These start a child, collect what it writes to its standard output, in the last case also to its
// standard error, and wait until it has ended. True when all of that worked and the exit code is 0.
// `*output` holds what there is otherwise, too.
bool GetAppOutput(const std::vector<std::string>& argv, std::string* output);
bool GetAppOutput(const CommandLine& command_line, std::string* output);
bool GetAppOutputAndError(const std::vector<std::string>& argv, std::string* output);

// The same, but true whatever the exit code, which is 0 when the child never ran.
bool GetAppOutputWithExitCode(const CommandLine& command_line, std::string* output, int* exit_code);

}  // namespace base

#endif  // BASE_PROCESS_LAUNCH_H_
