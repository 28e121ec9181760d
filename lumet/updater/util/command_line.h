#ifndef LUMET_UPDATER_UTIL_COMMAND_LINE_H_
#define LUMET_UPDATER_UTIL_COMMAND_LINE_H_

#include <string_view>

#include "base/diagnostics/command_line.h"
#include "base/files/file_path.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// The switches of the roles that people, the launcher, the hourly job or other versions ask for.
// They never change. Those with which a process only starts its own helpers stand with who does
// that.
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

// The command line as it may be logged, kept and reported. The tag of an installation can carry the
// token with which a machine enrols with its organisation, so nothing of it is shown.
base::CommandLine WithoutSecrets(const base::CommandLine& command_line);

// What starts the updater at `program` in the role of `role_switch`, for this scope.
base::CommandLine MakeUpdaterCommandLine(const base::FilePath& program,
                                         std::string_view role_switch, UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_COMMAND_LINE_H_
