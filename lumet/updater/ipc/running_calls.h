#ifndef LUMET_UPDATER_IPC_RUNNING_CALLS_H_
#define LUMET_UPDATER_IPC_RUNNING_CALLS_H_

#include <deque>
#include <memory>
#include <utility>

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/memory/weak_ptr.h"
#include "components/named_ferry_ipc_server/message_pipe_server.h"

namespace updater {

// The calls that a stub has taken and not finished. Each costs the server memory and work, and goes
// on when its caller has left. So strangers get only as many as they get connections, counted by
// user over all connections that he has or had.
//
// What takes long is done in turns: a stranger's begins when no other stranger's is under way, and
// no call at all of root or the server's own user. So these never wait for more than one.
//
// Belongs to one sequence.
class RunningCalls {
 public:
  // May outlive the `RunningCalls`.
  class Call : public base::RefCounted<Call> {
   public:
    // Runs `work` in the caller's turn, which is now unless he is a stranger.
    void Begin(base::OnceClosure work);
    // Whether a server that retires may drop this although it has begun. At first it may not.
    void SetDroppable(bool is_droppable);
    // To be called once.
    void End();
    // A completion that does it after the reply.
    base::OnceClosure EndAfter(base::OnceClosure reply);

   private:
    friend class RunningCalls;
    friend class base::RefCounted<Call>;
    using Place = std::unique_ptr<ferry::StrangerAdmission::Place>;

    Call(base::WeakPtr<RunningCalls> calls, base::RepeatingClosure task_ended, Place place);
    ~Call() = default;

    const base::WeakPtr<RunningCalls> calls_;
    const base::RepeatingClosure task_ended_;
    Place place_;  // Null unless the caller is a stranger.
    bool is_droppable_ = false;
  };

  // The listeners of update_service_stub.h.
  RunningCalls(base::RepeatingClosure task_started, base::RepeatingClosure task_ended);
  ~RunningCalls();

  // Null when the caller has no room for it, and then no listener hears of it.
  base::scoped_refptr<Call> Start(const ferry::PeerConnectionInfo& caller);

  // From now on no stranger gets his turn. `done` runs later, when only strangers' calls are left
  // and none of them must be finished. It is to delete this.
  void Retire(base::OnceClosure done);

 private:
  // Gives a stranger his turn, or ends the retirement, if it is time for that.
  void GoOn();
  void FinishRetirement();

  const base::RepeatingClosure task_started_;
  const base::RepeatingClosure task_ended_;
  const base::scoped_refptr<ferry::StrangerAdmission> of_strangers_;
  int calls_of_others_ = 0;  // Of root and the server's own user.
  base::scoped_refptr<Call> stranger_in_turn_;
  std::deque<std::pair<base::scoped_refptr<Call>, base::OnceClosure>> waiting_strangers_;
  base::OnceClosure on_retired_;
  base::WeakPtrFactory<RunningCalls> weak_factory_{this};
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_RUNNING_CALLS_H_
