#ifndef LUMET_UPDATER_INSTALLER_INSTALL_SCRIPT_H_
#define LUMET_UPDATER_INSTALLER_INSTALL_SCRIPT_H_

#include <stdint.h>

#include <string>
#include <vector>

#include "base/core/time_ticks.h"
#include "base/files/file_path.h"

namespace updater {

// Runs one script for `RunApplicationInstaller`. `environment` contains all variables that the
// script gets, each in the form "NAME=value". `lock` is the descriptor of the application lock that
// the script inherits, or -1. Returns the script's exit code or an `InstallFailure`.
int32_t RunInstallScript(const std::vector<std::string>& argv, std::vector<std::string> environment,
                         const base::FilePath& directory, int lock, base::TimeTicks deadline);

}  // namespace updater

#endif  // LUMET_UPDATER_INSTALLER_INSTALL_SCRIPT_H_
