/*
 * Holds a command line twice: as ordered words in `argv_`, and as the map `switches_`, which
 * answers lookups by name. `argument_start_` is the index in `argv_` where the arguments begin, so
 * code that inserts or removes words before it must move it. Parsing trims each word, classes it
 * as a switch or an argument, and adds it through the same functions that callers use later. Thus
 * a switch given after an argument still ends up before it in `argv_`.
 */
#include "base/diagnostics/command_line.h"

#include <algorithm>
#include <utility>

#include "base/core/check.h"
#include "base/strings/string_util.h"
#include "base/strings/utf_string_conversions.h"

namespace base {
namespace {

constexpr std::string_view kEndOfSwitches = "--";

CommandLine* g_for_current_process = nullptr;

void CheckName(std::string_view name) {
  CHECK(name.data() && std::none_of(name.begin(), name.end(), IsAsciiUpper));
}

size_t PrefixLength(std::string_view text) {
  return text.starts_with("--") ? 2 : text.starts_with('-') ? 1 : 0;
}

// The size check makes a bare "-" or "--" an argument, since no name would be left after the
// prefix.
bool IsSwitch(std::string_view text) {
  const size_t prefix = PrefixLength(text);
  return prefix > 0 && text.size() > prefix;
}

struct Switch {
  std::string_view prefixed_name;
  std::string_view value;

  std::string_view name() const { return prefixed_name.substr(PrefixLength(prefixed_name)); }
};

// Splits at the first "=" only: "--k=v=w" gives "--k" and "v=w". Both parts are views into `text`,
// which must outlive them.
Switch ParseSwitch(std::string_view text) {
  const size_t separator = text.find('=');
  if (separator == std::string_view::npos) return {text, {}};
  return {text.substr(0, separator), text.substr(separator + 1)};
}

std::string FormatSwitch(std::string_view prefixed_name, std::string_view value) {
  return StrCat({prefixed_name, value.empty() ? "" : "=", value});
}

// Splits `text` at spaces, except within quotes. A quoted part ends at the next quote of the same
// kind that has no backslash before it.
std::vector<std::string> SplitWords(std::string_view text) {
  std::vector<std::string> words;
  std::string word;
  char quote = 0;
  bool escaped = false;
  for (const char c : text) {
    if (!quote && c == ' ') {
      if (!word.empty()) words.push_back(std::exchange(word, {}));
      continue;
    }
    word += c;
    // An escape covers one character. Two backslashes before a quote thus cancel out, and the
    // quote ends the quoted part.
    if (escaped) {
      escaped = false;
    } else if (quote) {
      escaped = c == '\\';
      if (c == quote) quote = 0;
    } else if (c == '\'' || c == '"') {
      quote = c;
    }
  }
  // An unclosed quote runs to the end of the text, so its spaces stay in this last word.
  if (!word.empty()) words.push_back(word);
  return words;
}

}  // namespace

CommandLine::CommandLine(std::string_view program)
    : argv_{std::string(TrimWhitespaceASCII(program))} {}

CommandLine::CommandLine(int argc, const char* const* argv) {
  InitFromArgv(std::vector<std::string>(argv, argv + std::max(argc, 0)));
}

// Assigning a new object clears the old switches and arguments. `argv` must not refer to this
// object's own words, because they are gone before the rest is read.
void CommandLine::InitFromArgv(std::span<const std::string> argv) {
  *this = CommandLine(argv.empty() ? std::string_view() : argv.front());
  if (!argv.empty()) AppendSwitchesAndArguments(argv.subspan(1));
}

bool CommandLine::Init(int argc, const char* const* argv) {
  if (g_for_current_process) return false;
  g_for_current_process = new CommandLine(argc, argv);
  return true;
}

CommandLine* CommandLine::ForCurrentProcess() { return g_for_current_process; }

bool CommandLine::HasSwitch(std::string_view name) const {
  CheckName(name);
  return switches_.contains(name);
}

std::string CommandLine::GetSwitchValueNative(std::string_view name) const {
  CheckName(name);
  const auto found = switches_.find(name);
  return found == switches_.end() ? std::string() : found->second;
}

std::string CommandLine::GetSwitchValueASCII(std::string_view name) const {
  std::string value = GetSwitchValueNative(name);
  return IsStringASCII(value) ? value : std::string();
}

std::string CommandLine::GetSwitchValueUTF8(std::string_view name) const {
  std::string value = GetSwitchValueNative(name);
  return IsStringUTF8(value) ? value : std::string();
}

void CommandLine::AppendSwitchNative(std::string_view name, std::string_view value) {
  const size_t prefix = PrefixLength(name);
  switches_.insert_or_assign(std::string(name.substr(prefix)), std::string(value));
  // Inserts at the old border and moves it by one: in {"prog", "--a=1", "x"} the border is 2, so
  // "--b" lands at index 2 and "x" moves to 3.
  argv_.insert(argv_.begin() + static_cast<ptrdiff_t>(argument_start_++),
               StrCat({prefix == 0 ? "--" : "", FormatSwitch(name, value)}));
}

void CommandLine::RemoveSwitch(std::string_view name) {
  CheckName(name);
  const auto found = switches_.find(name);
  if (found == switches_.end()) return;
  switches_.erase(found);

  const auto begin = argv_.begin() + 1;
  const auto end = argv_.begin() + static_cast<ptrdiff_t>(argument_start_);
  // Compares names without prefix or value, so "--a=1" and "-a=2" both go for "a". Arguments lie
  // outside the range, so an "--a" after "--" stays.
  const auto kept_end = std::remove_if(begin, end, [name](const std::string& entry) {
    return IsSwitch(entry) && ParseSwitch(entry).name() == name;
  });
  CHECK(kept_end != end);
  // Must come before `erase`, which invalidates both iterators.
  argument_start_ -= static_cast<size_t>(end - kept_end);
  argv_.erase(kept_end, end);
}

void CommandLine::PrependWrapper(std::string_view wrapper) {
  const std::vector<std::string> words = SplitWords(wrapper);
  // `switches_` stays as it is, so `HasSwitch` doesn't see the wrapper's own switches. The border
  // moves by the number of words, which is 3 for "nice -n 5".
  argv_.insert(argv_.begin(), words.begin(), words.end());
  argument_start_ += words.size();
}

std::string CommandLine::GetArgumentsString() const {
  std::string text;
  bool reading_switches = true;
  for (const std::string& entry : std::span(argv_).subspan(1)) {
    if (!text.empty()) text += ' ';
    if (entry == kEndOfSwitches) reading_switches = false;
    const auto [name, value] = ParseSwitch(entry);
    text += reading_switches && IsSwitch(entry) ? FormatSwitch(name, value) : entry;
  }
  return text;
}

std::string CommandLine::GetCommandLineString() const {
  const std::string arguments = GetArgumentsString();
  return arguments.empty() ? program() : StrCat({program(), " ", arguments});
}

void CommandLine::AppendSwitchesAndArguments(std::span<const std::string> arguments) {
  bool reading_switches = true;
  for (const std::string_view untrimmed : arguments) {
    const std::string_view argument = TrimWhitespaceASCII(untrimmed);
    if (argument == kEndOfSwitches) reading_switches = false;
    if (reading_switches && IsSwitch(argument)) {
      const auto [name, value] = ParseSwitch(argument);
      AppendSwitchNative(name, value);
    } else {
      // The "--" itself also comes here, so `arguments()` includes it.
      AppendArg(argument);
    }
  }
}

}  // namespace base
