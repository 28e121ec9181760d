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

// How much work a call can cause in the background process.
enum class CallKind {
  kCheap,      // Not more work than refusing the call.
  kQuestion,   // Only reads something.
  kOperation,  // Everything else. Can take hours.
};

// When a background process has to exit so that another one can take its place, it first finishes
// some calls of untrusted peers. This type chooses which calls.
enum class Retirement {
  kSoon,               // Only the running call, if it must not be interrupted.
  kAfterWaitingCalls,  // The running call, and all that `RunOrQueue` has already queued.
};

// Keeps track of the unfinished calls that a stub has accepted, and limits those of untrusted
// peers. (An untrusted peer is a caller whose user is neither root nor the user of this process.)
//
// A call uses memory and processor time, even after its caller has disconnected. So each untrusted
// user can have at most 64 unfinished operations (`kOperation`) and 256 unfinished questions
// (`kQuestion`), over all connections together.
//
// `Call::RunOrQueue` runs the operations of untrusted peers one after another, and only starts one
// while root and this process's own user have no unfinished calls. So calls of root never wait for
// more than one of these operations.
//
// Use this object on one sequence.
class RunningCalls {
 public:
  // One accepted call. May outlive the `RunningCalls`.
  class Call : public base::RefCounted<Call> {
   public:
    // Runs `work` immediately if root or this process's own user is calling. For an untrusted peer,
    // puts `work` into a queue. Then `work` runs when no other operation of an untrusted peer is
    // running, and neither root nor this process's own user has unfinished calls.
    void RunOrQueue(base::OnceClosure work);
    // Sets whether a process that retires with `Retirement::kSoon` may exit without finishing this
    // call. Initially it may not.
    void SetDroppable(bool is_droppable);
    // Must be called exactly once, when the call has finished.
    void End();
    // Returns a closure that first runs `reply` and then calls `End`.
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

  // `task_started` runs when a call is accepted. `task_ended` runs when the call has finished, even
  // if its caller has disconnected.
  RunningCalls(base::RepeatingClosure task_started, base::RepeatingClosure task_ended);
  ~RunningCalls();

  // Registers a new call and runs `task_started`. If the caller has reached its limit, does nothing
  // and returns null. There is no limit for `kCheap` calls.
  base::scoped_refptr<Call> Start(const ferry::PeerConnectionInfo& caller, CallKind kind);

  // Prepares for the end of this process. Operations of untrusted peers that `RunOrQueue` queues
  // from now on are never started. Those that are already waiting are only started if `how` is
  // `kAfterWaitingCalls`. When all calls that must be finished have ended, `done` runs in a task of
  // its own. `done` must delete this object.
  void Retire(Retirement how, base::OnceClosure done);

 private:
  // Starts the next waiting operation of an untrusted peer if it may run now. After `Retire`, also
  // posts a task that checks whether this process can exit.
  void GoOn();
  void FinishRetirement();

  const base::RepeatingClosure task_started_;
  const base::RepeatingClosure task_ended_;
  const base::scoped_refptr<ferry::UntrustedPeerAdmission> questions_;
  const base::scoped_refptr<ferry::UntrustedPeerAdmission> operations_;
  int trusted_calls_ = 0;  // The number of unfinished calls of root and of this process's own user.
  base::scoped_refptr<Call> running_untrusted_call_;
  std::deque<std::pair<base::scoped_refptr<Call>, base::OnceClosure>> waiting_untrusted_calls_;
  base::OnceClosure on_retired_;
  // Only used after `Retire`: its parameter `how`, and the number of waiting operations that will
  // still be started.
  Retirement retirement_ = Retirement::kSoon;
  size_t calls_left_to_start_ = 0;
  base::WeakPtrFactory<RunningCalls> weak_factory_{this};
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_RUNNING_CALLS_H_
