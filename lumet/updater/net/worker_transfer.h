#ifndef LUMET_UPDATER_NET_WORKER_TRANSFER_H_
#define LUMET_UPDATER_NET_WORKER_TRANSFER_H_

#include <memory>

#include "lumet/updater/util/scope.h"
#include "platform/http/http_transfer.h"

namespace updater {

inline constexpr char kNetWorkerSwitch[] = "net-worker";

// As `platform::StartHttpTransfer`, but in a child of its own, which has no privileges. The request
// is a post or has a destination. A child that can't be started, ends too early, falls silent or
// breaks the order of the callbacks gives `kErrorTransportLost`.
//
// Needs the thread pool and IPC.
std::unique_ptr<platform::HttpTransfer> StartWorkerTransfer(UpdaterScope scope,
                                                            platform::HttpRequest request,
                                                            platform::HttpCallbacks callbacks);

}  // namespace updater

#endif  // LUMET_UPDATER_NET_WORKER_TRANSFER_H_
