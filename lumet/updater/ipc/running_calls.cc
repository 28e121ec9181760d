/*
 * Admits calls, holds back the queued work of untrusted peers while trusted callers are busy, and
 * decides when a retiring process may finish. `Start` hands out a `Call`, whose work goes through
 * `RunOrQueue` and whose `End` gives back what `Start` took. Both lead to `GoOn`, which takes at
 * most one item from the queue and, after `Retire`, posts `FinishRetirement`. A `Call` refers back
 * through a weak pointer, so `End` still works once the `RunningCalls` is gone.
 */
#include "lumet/updater/ipc/running_calls.h"

#include "base/functional/bind.h"
#include "base/task/sequenced_task_runner.h"

namespace updater {
namespace {

base::scoped_refptr<ferry::UntrustedPeerAdmission> Limit(const char* what, int per_user) {
  return base::MakeRefCounted<ferry::UntrustedPeerAdmission>(what, per_user, 8 * per_user);
}

}  // namespace

RunningCalls::Call::Call(base::WeakPtr<RunningCalls> calls, base::RepeatingClosure task_ended,
                         bool is_untrusted, Place place)
    : calls_(std::move(calls)),
      task_ended_(std::move(task_ended)),
      is_untrusted_(is_untrusted),
      place_(std::move(place)) {}

// For an untrusted peer, the `RunningCalls` must still exist. `GoOn` may run `work` before this
// function returns.
void RunningCalls::Call::RunOrQueue(base::OnceClosure work) {
  if (!is_untrusted_) return std::move(work).Run();
  calls_->waiting_untrusted_calls_.emplace_back(this, std::move(work));
  calls_->GoOn();
}

void RunningCalls::Call::SetDroppable(bool is_droppable) {
  // A retirement may be waiting for just this change, so `GoOn` has to check again.
  if (std::exchange(is_droppable_, is_droppable) != is_droppable && calls_) calls_->GoOn();
}

void RunningCalls::Call::End() {
  place_ = nullptr;
  task_ended_.Run();
  if (!calls_) return;
  if (!is_untrusted_) --calls_->trusted_calls_;
  // This can release a reference to this call, and `calls_` is read afterwards. So the caller of
  // `End` must hold its own reference, as the closure from `EndAfter` does.
  if (calls_->running_untrusted_call_ == this) calls_->running_untrusted_call_ = nullptr;
  calls_->GoOn();
}

base::OnceClosure RunningCalls::Call::EndAfter(base::OnceClosure reply) {
  const auto complete = [](base::scoped_refptr<Call> call, base::OnceClosure reply) {
    std::move(reply).Run();
    call->End();
  };
  return base::BindOnce(complete, base::scoped_refptr<Call>(this), std::move(reply));
}

RunningCalls::RunningCalls(base::RepeatingClosure task_started, base::RepeatingClosure task_ended)
    : task_started_(std::move(task_started)),
      task_ended_(std::move(task_ended)),
      questions_(Limit("unanswered questions", 256)),
      operations_(Limit("unfinished operations", 64)) {}

RunningCalls::~RunningCalls() = default;

base::scoped_refptr<RunningCalls::Call> RunningCalls::Start(const ferry::PeerConnectionInfo& caller,
                                                            CallKind kind) {
  const uid_t user = caller.audit_token.effective_uid();
  const bool is_untrusted = ferry::IsUntrustedUser(user);
  Call::Place place;
  if (is_untrusted && kind != CallKind::kCheap) {
    // Comes before the counter and `task_started_`, so that a refused call leaves nothing to undo.
    place = (kind == CallKind::kQuestion ? questions_ : operations_)->Admit(user);
    if (!place) return nullptr;
  }
  if (!is_untrusted) ++trusted_calls_;
  task_started_.Run();
  return base::scoped_refptr<Call>(
      new Call(weak_factory_.GetWeakPtr(), task_ended_, is_untrusted, std::move(place)));
}

void RunningCalls::Retire(Retirement how, base::OnceClosure done) {
  on_retired_ = std::move(done);
  retirement_ = how;
  calls_left_to_start_ = how == Retirement::kSoon ? 0 : waiting_untrusted_calls_.size();
  GoOn();
}

void RunningCalls::GoOn() {
  if (on_retired_) {
    // `on_retired_` deletes the stub, but the caller of this function may still use the stub. So
    // `on_retired_` runs in a task of its own.
    base::SequencedTaskRunner::GetCurrentDefault()->PostTask(
        FROM_HERE, base::BindOnce(&RunningCalls::FinishRetirement, weak_factory_.GetWeakPtr()));
    if (calls_left_to_start_ == 0) return;
  }
  if (trusted_calls_ > 0 || running_untrusted_call_ || waiting_untrusted_calls_.empty()) return;
  // If 2 calls wait at `Retire` and a third is queued later, the count goes from 2 to 0 and the
  // third stays in the queue.
  if (on_retired_) --calls_left_to_start_;
  auto [call, work] = std::move(waiting_untrusted_calls_.front());
  waiting_untrusted_calls_.pop_front();
  // Must be set before `work` runs: `work` may call `End` immediately, which clears this field and
  // enters `GoOn` again.
  running_untrusted_call_ = std::move(call);
  std::move(work).Run();
}

void RunningCalls::FinishRetirement() {
  // There is no need to check `calls_left_to_start_`. As long as it isn't 0, some call is still
  // unfinished, so `on_retired_` doesn't run yet.
  const bool must_finish_untrusted_call =
      running_untrusted_call_ &&
      (retirement_ == Retirement::kAfterWaitingCalls || !running_untrusted_call_->is_droppable_);
  // Several of these tasks can be pending. The first that passes uses up `on_retired_`, so `done`
  // runs once.
  if (trusted_calls_ == 0 && !must_finish_untrusted_call && on_retired_)
    std::move(on_retired_).Run();
}

}  // namespace updater
