#ifndef LUMET_UPDATER_APP_LOGGING_H_
#define LUMET_UPDATER_APP_LOGGING_H_

#include "lumet/updater/util/scope.h"

namespace updater {

// Sends log records to standard error, the system log and the file "updater.log" in the scope's
// install directory, which all processes of the scope share. Its predecessor is "updater.log.old".
// May be called again, to go on in the present file after a long time. May block.
void InitLogging(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_APP_LOGGING_H_
