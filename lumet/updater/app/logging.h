#ifndef LUMET_UPDATER_APP_LOGGING_H_
#define LUMET_UPDATER_APP_LOGGING_H_

#include "lumet/updater/util/scope.h"

namespace updater {

// Sends log records to standard error, to the system log, and to the file "updater.log" in the
// scope's install directory. All processes of the scope write to that file.
//
// If the file is larger than 1 MiB when this function is called, it is renamed to
// "updater.log.old", and a new file begins. If another process has renamed the file, this process
// goes on writing to the old file until it calls this function again. So a process that runs for a
// long time should call it from time to time. May block.
void InitLogging(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_APP_LOGGING_H_
