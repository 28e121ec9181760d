#ifndef BASE_DIAGNOSTICS_COMMAND_LINE_H_
#define BASE_DIAGNOSTICS_COMMAND_LINE_H_

#include <stddef.h>

#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace base {

// The program, the switches and the arguments of a process: of this process, or of one to be
// started.
//
// A switch begins with "--" or "-" and may have a value after "=". After "--", all words are
// arguments. Functions take the name of a switch without dashes and in lower case. A name with an
// upper-case letter ends the process, so a switch that was given as "--Foo" can't be found.
class CommandLine {
 public:
  using SwitchMap = std::map<std::string, std::string, std::less<>>;

  // All constructors, and `InitFromArgv`, remove whitespace around each word.
  explicit CommandLine(std::string_view program = {});
  CommandLine(int argc, const char* const* argv);

  // Replaces the whole command line. The first word is the program.
  void InitFromArgv(std::span<const std::string> argv);

  // `ForCurrentProcess` returns the command line of this process, or null before `Init`. `Init`
  // must be called before other threads run. Only the first call has an effect; later ones return
  // false.
  static bool Init(int argc, const char* const* argv);
  static CommandLine* ForCurrentProcess();
  static bool InitializedForCurrentProcess() { return ForCurrentProcess() != nullptr; }

  // Returns the program, the switches and the arguments, in this order.
  const std::vector<std::string>& argv() const { return argv_; }
  const std::string& program() const { return argv_.front(); }
  // Returns the values of the switches by their names, without dashes. If a switch was given
  // several times, the last value counts.
  const SwitchMap& switches() const { return switches_; }
  std::span<const std::string> arguments() const {
    return std::span(argv_).subspan(argument_start_);
  }

  bool HasSwitch(std::string_view name) const;

  // Return the value of a switch, or an empty string if the switch is missing or has no value. The
  // ASCII and UTF-8 forms also return an empty string if the value isn't valid ASCII or UTF-8.
  std::string GetSwitchValueNative(std::string_view name) const;
  std::string GetSwitchValueASCII(std::string_view name) const;
  std::string GetSwitchValueUTF8(std::string_view name) const;

  // Add a switch after the existing ones. `name` gets a "--" unless it begins with a dash.
  void AppendSwitch(std::string_view name) { AppendSwitchNative(name, {}); }
  void AppendSwitchASCII(std::string_view name, std::string_view value) {
    AppendSwitchNative(name, value);
  }
  void AppendSwitchNative(std::string_view name, std::string_view value);

  // Adds an argument at the end, without changing it.
  void AppendArg(std::string_view argument) { argv_.emplace_back(argument); }

  // Removes all occurrences of the switch.
  void RemoveSwitch(std::string_view name);

  // Puts the words of `wrapper`, such as "nice -n 5", before the program. The first of them is then
  // the program that is started. A part in quotes stays one word and keeps its quotes.
  void PrependWrapper(std::string_view wrapper);

  // Return a text for people to read. Words aren't quoted, so the text must never be passed to a
  // shell.
  std::string GetArgumentsString() const;
  std::string GetCommandLineString() const;

 private:
  void AppendSwitchesAndArguments(std::span<const std::string> arguments);

  // The program, then `argument_start_` - 1 switches as they were written, then the arguments.
  std::vector<std::string> argv_ = {""};
  SwitchMap switches_;
  size_t argument_start_ = 1;
};

}  // namespace base

#endif  // BASE_DIAGNOSTICS_COMMAND_LINE_H_
