#include "lumet/updater/ipc/running_calls.h"

#include "base/functional/bind.h"
#include "base/task/sequenced_task_runner.h"

namespace updater {
namespace {

base::scoped_refptr<ferry::StrangerAdmission> Limit(const char* what, int per_user) {
  return base::MakeRefCounted<ferry::StrangerAdmission>(what, per_user, 8 * per_user);
}

}  // namespace

RunningCalls::Call::Call(base::WeakPtr<RunningCalls> calls, base::RepeatingClosure task_ended,
                         bool is_strangers, Place place)
    : calls_(std::move(calls)),
      task_ended_(std::move(task_ended)),
      is_strangers_(is_strangers),
      place_(std::move(place)) {}

void RunningCalls::Call::Begin(base::OnceClosure work) {
  if (!is_strangers_) return std::move(work).Run();
  calls_->waiting_strangers_.emplace_back(this, std::move(work));
  calls_->GoOn();
}

void RunningCalls::Call::SetDroppable(bool is_droppable) {
  if (std::exchange(is_droppable_, is_droppable) != is_droppable && calls_) calls_->GoOn();
}

void RunningCalls::Call::End() {
  place_ = nullptr;
  task_ended_.Run();
  if (!calls_) return;
  if (!is_strangers_) --calls_->calls_of_others_;
  if (calls_->stranger_in_turn_ == this) calls_->stranger_in_turn_ = nullptr;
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
  const bool is_strangers = ferry::IsStranger(user);
  Call::Place place;
  if (is_strangers && kind != CallKind::kTrifle) {
    place = (kind == CallKind::kQuestion ? questions_ : operations_)->Admit(user);
    if (!place) return nullptr;
  }
  if (!is_strangers) ++calls_of_others_;
  task_started_.Run();
  return base::scoped_refptr<Call>(
      new Call(weak_factory_.GetWeakPtr(), task_ended_, is_strangers, std::move(place)));
}

void RunningCalls::Retire(Retirement how, base::OnceClosure done) {
  on_retired_ = std::move(done);
  retirement_ = how;
  turns_left_ = how == Retirement::kSoon ? 0 : waiting_strangers_.size();
  GoOn();
}

void RunningCalls::GoOn() {
  if (on_retired_) {
    // In a task of its own, since whoever has ended a call may not expect that the stub goes.
    base::SequencedTaskRunner::GetCurrentDefault()->PostTask(
        FROM_HERE, base::BindOnce(&RunningCalls::FinishRetirement, weak_factory_.GetWeakPtr()));
    if (turns_left_ == 0) return;
  }
  if (calls_of_others_ > 0 || stranger_in_turn_ || waiting_strangers_.empty()) return;
  if (on_retired_) --turns_left_;
  auto [call, work] = std::move(waiting_strangers_.front());
  waiting_strangers_.pop_front();
  stranger_in_turn_ = std::move(call);
  std::move(work).Run();
}

void RunningCalls::FinishRetirement() {
  // While there are turns left, one of them is always under way.
  const bool must_finish_stranger =
      stranger_in_turn_ &&
      (retirement_ == Retirement::kAfterWaitingCalls || !stranger_in_turn_->is_droppable_);
  if (calls_of_others_ == 0 && !must_finish_stranger && on_retired_) std::move(on_retired_).Run();
}

}  // namespace updater
