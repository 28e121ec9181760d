#ifndef LUMET_UPDATER_IPC_DIALER_H_
#define LUMET_UPDATER_IPC_DIALER_H_

#include "base/core/time_delta.h"
#include "base/functional/callback.h"
#include "ferry/public/system/message_pipe.h"
#include "lumet/updater/ipc/server_address.h"

namespace updater {

// Connects to a background process of the updater. If none is running, starts one through the
// launcher.
//
// `done` runs later on the calling sequence, with one end of a pipe to the background process. The
// pipe is invalid if connecting takes longer than `timeout` or
// `ExternalConstants::connection_timeout`. If no background process can be started, `done` gets an
// invalid pipe without waiting for the timeout. This happens if the launcher is missing or fails,
// or if it would start the updater of the other scope.
void DialUpdater(ServerAddress address, base::TimeDelta timeout,
                 base::OnceCallback<void(ferry::ScopedMessagePipeHandle)> done);

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_DIALER_H_
