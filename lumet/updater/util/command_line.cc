#include "lumet/updater/util/command_line.h"

#include <string>
#include <vector>

#include "base/strings/string_util.h"

namespace updater {

base::CommandLine WithoutSecrets(const base::CommandLine& command_line) {
  std::vector<std::string> words = command_line.argv();
  for (std::string& word : words) {
    const size_t separator = word.find('=');
    if (separator == std::string::npos) continue;
    // The tag must also be hidden if a user has mistyped the switch "--install=TAG", because wrong
    // command lines are logged, too:
    //
    //   --Install=TAG    The name of the switch is in the wrong case.
    //   --install TAG    There is a space instead of "=", so the tag is a separate word.
    //   --instal=TAG     The name is misspelt. Tags with secrets contain "&".
    const std::string name = base::ToLowerASCII(word.substr(0, separator));
    if (!name.starts_with('-') || name.ends_with("-install") || name.ends_with("-handoff") ||
        word.find('&') != std::string::npos)
      word.replace(separator + 1, std::string::npos, "(hidden)");
  }
  base::CommandLine shown;
  shown.InitFromArgv(words);
  return shown;
}

base::CommandLine MakeUpdaterCommandLine(const base::FilePath& program,
                                         std::string_view role_switch, UpdaterScope scope) {
  base::CommandLine command_line(program.value());
  command_line.AppendSwitch(role_switch);
  if (scope == UpdaterScope::kSystem) command_line.AppendSwitch(kSystemSwitch);
  return command_line;
}

}  // namespace updater
