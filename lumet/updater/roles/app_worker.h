#ifndef LUMET_UPDATER_ROLES_APP_WORKER_H_
#define LUMET_UPDATER_ROLES_APP_WORKER_H_

#include "ferry/platform/platform_channel_endpoint.h"
#include "ferry/public/system/handle.h"
#include "lumet/updater/app/app.h"

namespace updater {

// The base class for the roles of worker processes, which `WorkerProcess` starts. A worker ends
// with 76 if it can't connect to its parent.
class AppWorker : public App {
 protected:
  ~AppWorker() override = default;

  // Receives the IPC channel from the parent. The parent gives it only to a process that runs as
  // the parent's user. So a worker that changes its user has to call
  // `base::MachPortRendezvousClient::GetInstance` before that.
  int Initialize() override;

 private:
  // Serves the parent through `pipe`. The role has to end with 0 once the parent has closed the
  // pipe or has ended.
  virtual void Serve(ferry::ScopedMessagePipeHandle pipe) = 0;

  void FirstTaskRun() final;

  ferry::PlatformChannelEndpoint channel_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_WORKER_H_
