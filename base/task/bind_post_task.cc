#include "base/task/bind_post_task.h"

#include "base/task/destroyed_on_sequence.h"

namespace base {
namespace {

// A callback that runs `task`, and counts as cancelled if `task` was cancelled. `BindOnce` can't
// make such a callback: the result wouldn't notice that one of its arguments is a cancelled
// callback.
class TravellingTask final : public BindStateBase {
 public:
  explicit TravellingTask(DestroyedOnSequence<OnceClosure> task)
      : BindStateBase(reinterpret_cast<InvokeFunction>(&Run), &Destroy, &QueryTask),
        task_(std::move(task)) {}

 private:
  static void Run(BindStateBase* state) {
    std::move(*static_cast<TravellingTask*>(state)->task_).Run();
  }
  static void Destroy(BindStateBase* state) { delete static_cast<TravellingTask*>(state); }
  static bool QueryTask(const BindStateBase* state, CancellationQuery query) {
    return static_cast<const TravellingTask*>(state)->task_->Query(query);
  }

  mutable DestroyedOnSequence<OnceClosure> task_;
};

}  // namespace

void PostTaskThatEndsThere(const Location& from_here,
                           const scoped_refptr<SequencedTaskRunner>& runner, OnceClosure task) {
  auto* const state = new TravellingTask({from_here, runner, std::move(task)});
  runner->PostTask(from_here, OnceClosure(scoped_refptr<BindStateBase>::Adopt(state)));
}

}  // namespace base
