#ifndef LUMET_UPDATER_NET_WORKER_TRANSFER_H_
#define LUMET_UPDATER_NET_WORKER_TRANSFER_H_

#include <memory>

#include "lumet/updater/util/scope.h"
#include "platform/http/http_transfer.h"

namespace updater {

inline constexpr char kNetWorkerSwitch[] = "net-worker";

// Starts an HTTP request like `platform::StartHttpTransfer`, but in a child process without
// privileges. The request must be a POST request, or have a destination file. Needs the thread pool
// and IPC.
//
// Ends with `kErrorTransportLost` if the child process can't be started, exits too early, stops
// responding, or reports its progress in an impossible order. Ends with `kHttpErrorMalformedUrl` if
// the URL is longer than `ferry::kMaxUrlChars`.
std::unique_ptr<platform::HttpTransfer> StartWorkerTransfer(UpdaterScope scope,
                                                            platform::HttpRequest request,
                                                            platform::HttpCallbacks callbacks);

}  // namespace updater

#endif  // LUMET_UPDATER_NET_WORKER_TRANSFER_H_
