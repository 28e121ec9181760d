#ifndef LUMET_UPDATER_IPC_RUNNING_CALLS_H_
#define LUMET_UPDATER_IPC_RUNNING_CALLS_H_

#include "base/functional/callback.h"
#include "components/named_ferry_ipc_server/message_pipe_server.h"

namespace updater {

// The calls that a stub has taken and not finished. Each costs the server memory and work, and goes
// on when its caller has left. So strangers get only as many as they get connections, counted by
// user over all connections that he has or had.
class RunningCalls {
 public:
  // The listeners of update_service_stub.h.
  RunningCalls(base::RepeatingClosure task_started, base::RepeatingClosure task_ended);

  // Returns what ends the call, which may outlive this object. Null when the caller has no room for
  // it, and then no listener hears of it.
  base::OnceClosure Start(const ferry::PeerConnectionInfo& caller);

 private:
  const base::RepeatingClosure task_started_;
  const base::RepeatingClosure task_ended_;
  const base::scoped_refptr<ferry::StrangerAdmission> of_strangers_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_RUNNING_CALLS_H_
