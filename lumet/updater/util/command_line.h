#ifndef LUMET_UPDATER_UTIL_COMMAND_LINE_H_
#define LUMET_UPDATER_UTIL_COMMAND_LINE_H_

#include <string_view>

#include "base/diagnostics/command_line.h"
#include "base/files/file_path.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// The command line switches with which users, the launcher, the hourly job and other versions of
// the updater start this program. Other versions rely on these names, so they must never change.
// Switches for the updater's own worker processes are defined beside the code that starts those
// processes.
inline constexpr char kBrowserVersionSwitch[] = "browser-version";
inline constexpr char kForceInstallSwitch[] = "force-install";
inline constexpr char kHandoffSwitch[] = "handoff";
inline constexpr char kInstallSwitch[] = "install";
inline constexpr char kRecoverSwitch[] = "recover";
inline constexpr char kServerSwitch[] = "server";
inline constexpr char kTestSwitch[] = "test";
inline constexpr char kUninstallIfUnusedSwitch[] = "uninstall-if-unused";
inline constexpr char kUninstallSelfSwitch[] = "uninstall-self";
inline constexpr char kUninstallSwitch[] = "uninstall";
inline constexpr char kUpdateAppsSwitch[] = "update-apps";
inline constexpr char kUpdateSwitch[] = "update";
inline constexpr char kWakeAllSwitch[] = "wake-all";
inline constexpr char kWakeSwitch[] = "wake";

// Returns a copy of `command_line` that may be logged and reported. The tag of an installation
// ("--install=TAG") can contain an enrollment token, which is a secret, so the whole tag is
// replaced by "(hidden)".
base::CommandLine WithoutSecrets(const base::CommandLine& command_line);

// Returns the command line that starts the updater program at `program` with `role_switch`, such as
// "--server", for `scope`.
base::CommandLine MakeUpdaterCommandLine(const base::FilePath& program,
                                         std::string_view role_switch, UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_COMMAND_LINE_H_
