#ifndef LUMET_UPDATER_IPC_DIALER_H_
#define LUMET_UPDATER_IPC_DIALER_H_

#include "base/core/time_delta.h"
#include "base/functional/callback.h"
#include "ferry/public/system/message_pipe.h"
#include "lumet/updater/ipc/server_address.h"

namespace updater {

// Connects to a server of the updater, and has its launcher start one if none runs.
//
// `done` runs later on the calling sequence. Its pipe is invalid when `timeout` or the constants'
// own limit is up, and without waiting for that when no server can come: the launcher is missing or
// fails, or it would start the updater of the other scope.
void DialUpdater(ServerAddress address, base::TimeDelta timeout,
                 base::OnceCallback<void(ferry::ScopedMessagePipeHandle)> done);

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_DIALER_H_
