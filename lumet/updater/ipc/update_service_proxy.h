#ifndef LUMET_UPDATER_IPC_UPDATE_SERVICE_PROXY_H_
#define LUMET_UPDATER_IPC_UPDATE_SERVICE_PROXY_H_

#include "base/core/time_delta.h"
#include "lumet/updater/service/update_service.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// The `UpdateService` of a scope's active updater, for use in another process. Whoever makes a
// browser begins here: update_service.h has all calls, and docs/deploying.md tells what to link.
// This program prints what the machine's updater keeps up to date:
//
//   #include <iostream>
//   #include "base/functional/bind.h"
//   #include "base/message_loop/run_loop.h"
//   #include "base/scheduler/executor/single_thread_task_executor.h"
//   #include "ferry/public/system/ipc_support.h"
//   #include "lumet/updater/app/thread_pool.h"
//   #include "lumet/updater/ipc/update_service_proxy.h"
//
//   int main() {
//     const updater::ScopedThreadPool thread_pool("browser");
//     const ferry::IpcSupportThread ipc_thread;
//     const base::SingleThreadTaskExecutor main_thread_tasks;
//     base::RunLoop loop;
//     const auto print = [&loop](const std::vector<updater::AppState>& apps) {
//       for (const auto& app : apps) std::cout << app.app_id << " " << app.version << std::endl;
//       loop.Quit();
//     };
//     updater::UpdateServiceProxyFerryImpl::Create(updater::UpdaterScope::kSystem)
//         ->GetAppStates(base::BindOnce(print));
//     loop.Run();
//   }
//
// Every process needs the first two objects for as long as it has a proxy, and then a thread that
// runs tasks. Beside a main loop of the browser's own that is a `base::Thread`.
//
// 1. The first call connects, and has the launcher start a server if none runs. Further calls wait
//    for the same connection, and leave in their order.
// 2. The server carries the call out. Unless this process's effective user is the server's, it
//    refuses `RegisterApp`, `Install` and `RunInstaller` with kPermissionDenied, and ignores
//    `CancelInstalls`; and while that user has 64 unfinished operations, it answers further ones
//    with kRetryLater.
// 3. A call that got no connection, or lost it before its result, is made again, three times in
//    all. So it may be carried out more than once, and its states may begin anew.
// 4. After that the answer is an invalid version, an empty list, text or record, or else
//    kIPCConnectionFailed. Where no updater is installed this takes no time.
//
// A page that tells users about their browser
//
// - shares one proxy for each scope with all windows: a user has 16 connections to root's server.
// - takes an invalid version for "nobody answers". An empty list of applications may mean that too.
//   Whether an updater is installed, the file at `GetCurrentLauncherPath` tells (util/paths.h). A
//   browser that may gain no rights can't start the machine's server, only reach a running one.
// - makes one call for all windows, and has a clock of its own: no state comes before the call has
//   its turn, which can take as long as another application's download.
// - compares its own version with that in `GetAppStates`: "no update" is about what is installed.
//   A browser that was updated while it ran only needs to be restarted.
//
// Belongs to the sequence that made it, where callbacks run, never within the call. The caller may
// drop the proxy while calls are under way.
class UpdateServiceProxyFerryImpl : public UpdateService {
 public:
  // An attempt to connect lasts for `timeout` at most, and never for more than three minutes. Calls
  // themselves have no limit.
  static base::scoped_refptr<UpdateService> Create(
      UpdaterScope scope, base::TimeDelta timeout = base::TimeDelta::Max());
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_UPDATE_SERVICE_PROXY_H_
