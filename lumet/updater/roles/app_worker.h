#ifndef LUMET_UPDATER_ROLES_APP_WORKER_H_
#define LUMET_UPDATER_ROLES_APP_WORKER_H_

#include "ferry/platform/platform_channel_endpoint.h"
#include "ferry/public/system/handle.h"
#include "lumet/updater/app/app.h"

namespace updater {

// The role of a child that `WorkerProcess` has started. It ends with 76 if its parent has left it
// no connection.
class AppWorker : public App {
 protected:
  ~AppWorker() override = default;

  // Takes the channel from the parent, which gives it only to a process of its own user. A worker
  // that changes its user calls `base::MachPortRendezvousClient::GetInstance` before that.
  int Initialize() override;

 private:
  // Serves the parent, and shuts down with 0 once that has closed the pipe or is gone.
  virtual void Serve(ferry::ScopedMessagePipeHandle pipe) = 0;

  void FirstTaskRun() final;

  ferry::PlatformChannelEndpoint channel_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_WORKER_H_
