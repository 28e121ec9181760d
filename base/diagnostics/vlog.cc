/*
 * Decides how verbose the log is for each source file, from the switches `v` and `vmodule`.
 * `InitVlog` turns them into two globals, a minimum severity, which is the negated `v`, and a list
 * of rules. `GetVlogLevel` returns the level of the first rule that matches the file, or else the
 * default from `v`. The list is published once and never freed, so readers need no lock.
 */
#include "base/diagnostics/vlog.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "base/diagnostics/command_line.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_split.h"

namespace base {
namespace {

struct ModuleRule {
  std::string pattern;
  int level;
  bool for_whole_path;
};
using ModuleRules = std::vector<ModuleRule>;

constinit std::atomic<LogSeverity> g_minimum_level = log_severity::INFO;
// This pointer is null until `InitVlog` has found a switch. Afterwards it never changes.
constinit std::atomic<const ModuleRules*> g_rules = nullptr;

ModuleRules ParseModuleRules(std::string_view text) {
  StringPairs pairs;
  SplitStringIntoKeyValuePairs(text, '=', ',', &pairs);
  ModuleRules rules;
  for (auto& [pattern, level_text] : pairs) {
    int level = 0;
    StringToInt(level_text, &level);
    const bool for_whole_path = pattern.find_first_of("/\\") != std::string::npos;
    rules.push_back({std::move(pattern), level, for_whole_path});
  }
  return rules;
}

// Returns "reader" for "../../net/reader-inl.h".
std::string_view ModuleName(std::string_view file) {
  // Without a slash, `find_last_of` returns `npos`, and adding 1 wraps to 0, so nothing is
  // removed.
  file.remove_prefix(file.find_last_of("/\\") + 1);
  file = file.substr(0, file.rfind('.'));
  if (file.ends_with("-inl")) file.remove_suffix(4);
  return file;
}

bool MatchesCharacter(char text, char pattern) {
  if (pattern == '/' || pattern == '\\') return text == '/' || text == '\\';
  return pattern == '?' || pattern == text;
}

}  // namespace

void InitVlog() {
  const CommandLine* const command_line = CommandLine::ForCurrentProcess();
  if (!command_line || g_rules.load(std::memory_order_acquire)) return;
  if (!command_line->HasSwitch("v") && !command_line->HasSwitch("vmodule")) return;

  auto rules = std::make_unique<const ModuleRules>(
      ParseModuleRules(command_line->GetSwitchValueASCII("vmodule")));
  const ModuleRules* expected = nullptr;
  // If two threads get here, only one stores its list. The other returns, and its `unique_ptr`
  // frees the unused copy.
  if (!g_rules.compare_exchange_strong(expected, rules.get(), std::memory_order_acq_rel)) return;
  rules.release();

  int level;
  // Negated in 64 bits, because -2147483648 has no positive counterpart in an `int`. Large
  // negative values end at FATAL, so fatal records stay enabled.
  if (StringToInt(command_line->GetSwitchValueASCII("v"), &level))
    g_minimum_level = static_cast<LogSeverity>(
        std::clamp<int64_t>(-int64_t{level}, -INT32_MAX, log_severity::FATAL));
}

LogSeverity GetMinimumLogLevel() { return g_minimum_level.load(std::memory_order_relaxed); }

int GetVlogLevel(std::string_view file) {
  const int default_level = -GetMinimumLogLevel();
  const ModuleRules* const rules = g_rules.load(std::memory_order_acquire);
  if (!rules) return std::max(-1, default_level);

  const std::string_view module = ModuleName(file);
  for (const ModuleRule& rule : *rules) {
    if (MatchVlogPattern(rule.for_whole_path ? file : module, rule.pattern)) return rule.level;
  }
  return default_level;
}

bool MatchVlogPattern(std::string_view text, std::string_view pattern) {
  size_t at = 0;
  size_t pattern_at = 0;
  // The positions at which matching starts again if the text doesn't match what follows the last
  // "*". The "*" then stands for one more character.
  size_t retry_pattern = std::string_view::npos;
  size_t retry_text = 0;
  while (at < text.size()) {
    if (pattern_at < pattern.size() && pattern[pattern_at] == '*') {
      retry_pattern = ++pattern_at;
      retry_text = at;
    } else if (pattern_at < pattern.size() && MatchesCharacter(text[at], pattern[pattern_at])) {
      ++at;
      ++pattern_at;
    } else if (retry_pattern != std::string_view::npos) {
      // For "abab" and "*ab", the first "ab" uses up the pattern with text left over. The "*" then
      // takes one character more, twice, until "ab" matches at the end.
      at = ++retry_text;
      pattern_at = retry_pattern;
    } else {
      return false;
    }
  }
  // The text is used up, so the rest of the pattern may only be stars, which also match nothing.
  return pattern.find_first_not_of('*', pattern_at) == std::string_view::npos;
}

}  // namespace base
