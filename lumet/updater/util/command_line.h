#ifndef LUMET_UPDATER_UTIL_COMMAND_LINE_H_
#define LUMET_UPDATER_UTIL_COMMAND_LINE_H_

#include "base/diagnostics/command_line.h"

namespace updater {

// The command line as it may be logged, kept and reported. The tag of an installation can carry the
// token with which a machine enrols with its organisation, so nothing of it is shown.
base::CommandLine WithoutSecrets(const base::CommandLine& command_line);

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_COMMAND_LINE_H_
