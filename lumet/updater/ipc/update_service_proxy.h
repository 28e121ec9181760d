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
//     const base::TimeDelta timeout = base::Seconds(10);
//     updater::UpdateServiceProxyFerryImpl::Create(updater::UpdaterScope::kSystem, timeout)
//         ->GetAppStates(base::BindOnce(print));
//     loop.Run();
//   }
//
// `thread_pool` and `ipc_thread` must exist for as long as the process has a proxy. The thread that
// creates and uses the proxy must run tasks, as `main_thread_tasks` and `loop` do here. If your
// main thread has an event loop of its own, start a `base::Thread` for the proxy.
//
// What happens during a call:
//
// 1. The proxy connects to the updater's background process. If that process isn't running, the
//    proxy starts it, which can take a few seconds. Calls that you make in the meantime are sent
//    afterwards, in their order.
// 2. The background process checks which user is calling. A user's updater can only be called by
//    that user. The machine's updater can be called by all users, but only root may call
//    `RegisterApp`, `Install` and `RunInstaller`. For other users, these functions return
//    kPermissionDenied, and `CancelInstalls` does nothing. Each of these users can have 64
//    unfinished checks and updates at a time. All further ones return kRetryLater.
// 3. The background process carries out the call, and the callbacks run in your process.
// 4. If the connection fails, or is lost before the result has arrived, the proxy tries again. It
//    makes up to three attempts. So a call may be carried out more than once, and its states may
//    start again from the beginning.
// 5. If all three attempts fail, the callback gets kIPCConnectionFailed, an invalid version or an
//    empty value, depending on the function. If no updater is installed, this happens immediately.
//
// Advice for a browser that shows its users how it is kept up to date:
//
// - The browser is kept up to date either by the machine's updater or by the user's updater. To
//   find out which, call `GetAppStates` of both. The right updater returns the browser's
//   application ID with the browser's own path as `existence_checker_path`.
// - Use one proxy for each of the two updaters, and share it between all windows. The machine's
//   updater accepts at most 16 connections from each user, and 128 from all users together.
// - To find out whether the updater responds, call `GetVersion`, and start a timer of your own: if
//   the background process hangs, no callback runs. An invalid version means that the updater can't
//   be reached, or that this user has too many connections. An empty list from `GetAppStates` can
//   mean the same.
// - To find out whether an updater is installed, check whether there is a file at the path that
//   `GetCurrentLauncherPath` returns (see lumet/updater/util/paths.h).
// - A process that can't gain privileges (`PR_SET_NO_NEW_PRIVS`), as is usual in a sandbox, can't
//   start the background process of the machine's updater. It can only call a background process
//   that is already running. A process in a user namespace, such as a rootless container, can't
//   call the machine's updater at all.
// - If several windows show the progress of an update, call `Update` only once for all of them.
//   Show that something is happening even before the first state arrives: the call may have to wait
//   until another application has been downloaded.
// - The state kNoUpdate means that the update server has no newer version for this machine. But if
//   the browser was updated while it was running, the old version is still running. So compare the
//   version of the running browser with the version in `GetAppStates`. If they differ, the browser
//   has to be restarted.
// - To report that the browser is in use, create the file that lumet/updater/state/activity.h
//   describes, when the browser starts and then once a day. If its folder is missing, create that
//   first.
//
// Create, use and release the proxy on one sequence. Callbacks run there, but never before the
// called function has returned. You may release the proxy while calls are running: they continue,
// and their callbacks run.
class UpdateServiceProxyFerryImpl : public UpdateService {
 public:
  // Returns a proxy for the updater of `scope`. Each attempt to connect takes at most `timeout`,
  // and never more than three minutes. Once a call has been sent, there is no timeout.
  //
  // The destructor of the thread pool waits for a running attempt. So without a `timeout`, the
  // process of a closed browser can live on for three minutes.
  static base::scoped_refptr<UpdateService> Create(
      UpdaterScope scope, base::TimeDelta timeout = base::TimeDelta::Max());
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_UPDATE_SERVICE_PROXY_H_
