#ifndef LUMET_UPDATER_ROLES_APP_WORKER_H_
#define LUMET_UPDATER_ROLES_APP_WORKER_H_

#include "ferry/platform/platform_channel_endpoint.h"
#include "ferry/public/system/handle.h"
#include "lumet/updater/app/app.h"

namespace updater {

// Makes a worker that root has started the user "nobody", for good: what workers read comes from
// strangers. Returns 0, or 85 if anything of that fails. The process must have a single thread:
// with more, the system may report success and leave some of them as they were.
int DropWorkerPrivileges();

// The role of a child that `WorkerProcess` has started. It ends with 76 if its parent has left it
// no connection.
class AppWorker : public App {
 protected:
  ~AppWorker() override = default;

  // Takes the channel from the parent.
  int Initialize() override;

 private:
  // Serves the parent, and shuts down with 0 once that has closed the pipe or is gone.
  virtual void Serve(ferry::ScopedMessagePipeHandle pipe) = 0;

  void FirstTaskRun() final;

  ferry::PlatformChannelEndpoint channel_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_WORKER_H_
