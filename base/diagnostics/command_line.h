#ifndef BASE_DIAGNOSTICS_COMMAND_LINE_H_
#define BASE_DIAGNOSTICS_COMMAND_LINE_H_

#include <stddef.h>

#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace base {

// The program, switches and plain arguments of a process, this one or one to be started.
//
// A switch begins with "--" or "-" and may have a value after "=". After an argument "--" there
// are only plain arguments. Names are asked for without prefix and in lower case: a name with an
// upper-case letter ends the process. A switch that was given as "--Foo" can't be asked for.
class CommandLine {
 public:
  using SwitchMap = std::map<std::string, std::string, std::less<>>;

  // Surrounding whitespace is dropped, here and from all that `InitFromArgv` reads.
  explicit CommandLine(std::string_view program = {});
  CommandLine(int argc, const char* const* argv);

  // Replaces everything. The first entry is the program.
  void InitFromArgv(std::span<const std::string> argv);

  // The command line of this process. `Init` makes it, once, before other threads run; later calls
  // return false and change nothing. Before that it is null.
  static bool Init(int argc, const char* const* argv);
  static CommandLine* ForCurrentProcess();
  static bool InitializedForCurrentProcess() { return ForCurrentProcess() != nullptr; }

  // Program, switches, plain arguments, in this order.
  const std::vector<std::string>& argv() const { return argv_; }
  const std::string& program() const { return argv_.front(); }
  // By name, without prefix. A switch given several times has its last value.
  const SwitchMap& switches() const { return switches_; }
  std::span<const std::string> arguments() const {
    return std::span(argv_).subspan(argument_start_);
  }

  bool HasSwitch(std::string_view name) const;

  // The value, empty when there is none or no such switch. The ASCII and UTF-8 forms are empty
  // also for values that aren't such text.
  std::string GetSwitchValueNative(std::string_view name) const;
  std::string GetSwitchValueASCII(std::string_view name) const;
  std::string GetSwitchValueUTF8(std::string_view name) const;

  // Add a switch after the others. `name` gets a "--" unless it has a prefix.
  void AppendSwitch(std::string_view name) { AppendSwitchNative(name, {}); }
  void AppendSwitchASCII(std::string_view name, std::string_view value) {
    AppendSwitchNative(name, value);
  }
  void AppendSwitchNative(std::string_view name, std::string_view value);

  // Adds a plain argument at the end, unchanged.
  void AppendArg(std::string_view argument) { argv_.emplace_back(argument); }

  // Removes every occurrence, if there is one.
  void RemoveSwitch(std::string_view name);

  // Puts the words of `wrapper` before the program, so that the first of them is started instead.
  // A quoted part stays one word, with its quotes.
  void PrependWrapper(std::string_view wrapper);

  // For people to read. Nothing is quoted, so it must never reach a shell.
  std::string GetArgumentsString() const;
  std::string GetCommandLineString() const;

 private:
  void AppendSwitchesAndArguments(std::span<const std::string> arguments);

  // The program, then `argument_start_` - 1 switches as they were written, then plain arguments.
  std::vector<std::string> argv_ = {""};
  SwitchMap switches_;
  size_t argument_start_ = 1;
};

}  // namespace base

#endif  // BASE_DIAGNOSTICS_COMMAND_LINE_H_
