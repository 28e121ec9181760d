#ifndef LUMET_UPDATER_IPC_RUNNING_CALLS_H_
#define LUMET_UPDATER_IPC_RUNNING_CALLS_H_

#include <stddef.h>

#include <deque>
#include <memory>
#include <utility>

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/memory/weak_ptr.h"
#include "components/named_ferry_ipc_server/message_pipe_server.h"

namespace updater {

// What a call costs the server.
enum class CallKind {
  kCheap,      // No more than its refusal.
  kQuestion,   // A look at what there is.
  kOperation,  // Anything else, which may take hours.
};

// What a server that is to make room for another still does for untrusted peers.
enum class Retirement {
  kSoon,               // It finishes what must not be interrupted.
  kAfterWaitingCalls,  // It serves whoever has called already.
};

// The calls that a stub has taken and not finished. Each costs the server memory and work, and goes
// on when its caller has left. So untrusted peers get only so many, counted by user over all
// connections that the user has or had: 64 operations, and apart from these 256 questions.
//
// What takes long is done in turns: an untrusted peer's begins when no other untrusted peer's is
// under way, and no call at all of root or the server's own user. So these never wait for more than
// one.
//
// Belongs to one sequence.
class RunningCalls {
 public:
  // May outlive the `RunningCalls`.
  class Call : public base::RefCounted<Call> {
   public:
    // Runs `work` in the caller's turn, which is now unless the caller is an untrusted peer.
    void RunOrQueue(base::OnceClosure work);
    // Whether a server that retires soon may drop this although it has begun. At first it may not.
    void SetDroppable(bool is_droppable);
    // To be called once.
    void End();
    // A completion that does it after the reply.
    base::OnceClosure EndAfter(base::OnceClosure reply);

   private:
    friend class RunningCalls;
    friend class base::RefCounted<Call>;
    using Place = std::unique_ptr<ferry::UntrustedPeerAdmission::Place>;

    Call(base::WeakPtr<RunningCalls> calls, base::RepeatingClosure task_ended, bool is_untrusted,
         Place place);
    ~Call() = default;

    const base::WeakPtr<RunningCalls> calls_;
    const base::RepeatingClosure task_ended_;
    const bool is_untrusted_;
    Place place_;
    bool is_droppable_ = false;
  };

  // The listeners of update_service_stub.h.
  RunningCalls(base::RepeatingClosure task_started, base::RepeatingClosure task_ended);
  ~RunningCalls();

  // Null when the caller has no room for it, and then no listener hears of it. There always is room
  // for a trifle.
  base::scoped_refptr<Call> Start(const ferry::PeerConnectionInfo& caller, CallKind kind);

  // From now on untrusted peers get no turn, but for those who have one left. `done` runs later,
  // when only untrusted peers' calls are left and none of them is to be finished. It is to delete
  // this.
  void Retire(Retirement how, base::OnceClosure done);

 private:
  // Gives an untrusted peer their turn, or ends the retirement, if it is time for that.
  void GoOn();
  void FinishRetirement();

  const base::RepeatingClosure task_started_;
  const base::RepeatingClosure task_ended_;
  const base::scoped_refptr<ferry::UntrustedPeerAdmission> questions_;
  const base::scoped_refptr<ferry::UntrustedPeerAdmission> operations_;
  int trusted_calls_ = 0;  // Of root and the server's own user.
  base::scoped_refptr<Call> running_untrusted_call_;
  std::deque<std::pair<base::scoped_refptr<Call>, base::OnceClosure>> waiting_untrusted_calls_;
  base::OnceClosure on_retired_;
  // While retiring.
  Retirement retirement_ = Retirement::kSoon;
  size_t calls_left_to_start_ = 0;
  base::WeakPtrFactory<RunningCalls> weak_factory_{this};
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_RUNNING_CALLS_H_
