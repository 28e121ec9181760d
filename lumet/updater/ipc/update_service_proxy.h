#ifndef LUMET_UPDATER_IPC_UPDATE_SERVICE_PROXY_H_
#define LUMET_UPDATER_IPC_UPDATE_SERVICE_PROXY_H_

#include "base/core/time_delta.h"
#include "lumet/updater/service/update_service.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// Calls the updater from another process, for example from a browser. A proxy implements
// `UpdateService`: see lumet/updater/service/update_service.h for the functions, the checks that
// they make, and what their results mean. docs/deploying.md explains how to link the libraries.
//
// This program prints the applications that the machine's updater keeps up to date:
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
// The first two objects in `main` must exist for as long as the process has a proxy. The proxy must
// be created and used on a thread that runs tasks. If your main thread has an event loop of its
// own, use a `base::Thread`.
//
// What happens during a call:
//
// 1. The proxy connects to the updater's background process. If that isn't running, the proxy
//    starts it, which can take a few seconds. Calls that are made in the meantime are sent
//    afterwards, in their order.
// 2. The background process checks which user is calling. The machine's updater only lets root call
//    `RegisterApp`, `Install` and `RunInstaller`. For other users, these functions return
//    kPermissionDenied, and `CancelInstalls` does nothing. Such a user can have 64 unfinished
//    operations. Further ones return kRetryLater.
// 3. The background process carries out the call, and the callbacks run in this process.
// 4. If the connection fails, or is lost before the result has arrived, the proxy tries again, up
//    to three times in all. So a call may be carried out more than once, and its states may start
//    again from the beginning.
// 5. If all three attempts fail, the callback gets an invalid version, an empty value, or
//    kIPCConnectionFailed. If no updater is installed, this happens immediately.
//
// Advice for a browser that shows its users how it is kept up to date:
//
// - Use one proxy for each scope, and share it between all windows. The machine's updater accepts
//   at most 16 connections from each user.
// - To find out whether the updater responds, call `GetVersion`: an invalid version means that it
//   doesn't. An empty list from `GetAppStates` can mean that as well.
// - To find out whether an updater is installed, check whether there is a file at the path that
//   `GetCurrentLauncherPath` returns (see lumet/updater/util/paths.h).
// - A process that can't gain privileges (`PR_SET_NO_NEW_PRIVS`), as is usual in a sandbox, can't
//   start the background process of the machine's updater. It can only call one that is already
//   running.
// - If several windows show the progress of an update, call `Update` only once for all of them.
//   Show that something is happening even before the first state arrives: the call may have to wait
//   until another application has been downloaded.
// - The state kNoUpdate means that the installed version is the newest one. The running browser can
//   still be older, if it was updated after it had been started. Compare its own version with the
//   one in `GetAppStates`. If they differ, the browser has to be restarted.
//
// Create, use and release the proxy on one sequence. Callbacks run there, but never before the
// called function has returned. You may release the proxy while calls are running: they continue,
// and their callbacks run.
class UpdateServiceProxyFerryImpl : public UpdateService {
 public:
  // Returns a proxy for the updater of `scope`. An attempt to connect fails after `timeout`, and
  // after three minutes at the latest. Once a call has been sent, there is no timeout.
  static base::scoped_refptr<UpdateService> Create(
      UpdaterScope scope, base::TimeDelta timeout = base::TimeDelta::Max());
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_UPDATE_SERVICE_PROXY_H_
