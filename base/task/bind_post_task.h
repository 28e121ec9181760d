#ifndef BASE_TASK_BIND_POST_TASK_H_
#define BASE_TASK_BIND_POST_TASK_H_

#include <memory>
#include <utility>

#include "base/functional/bind.h"
#include "base/task/sequenced_task_runner.h"

namespace base {

// Posts `task` to `runner`. `task` is only destroyed on the sequence of `runner`, even if it is
// refused or never runs.
void PostTaskThatEndsThere(const Location& from_here,
                           const scoped_refptr<SequencedTaskRunner>& runner, OnceClosure task);

template <typename... Args>
class PostTaskTrampoline {
 public:
  using Callback = OnceCallback<void(Args...)>;

  PostTaskTrampoline(scoped_refptr<SequencedTaskRunner> runner, Callback callback,
                     const Location& from_here)
      : runner_(std::move(runner)), callback_(std::move(callback)), from_here_(from_here) {}
  ~PostTaskTrampoline() {
    if (callback_)
      runner_->DeleteSoon(from_here_, std::make_unique<Callback>(std::move(callback_)));
  }

  void Run(Args... args) {
    PostTaskThatEndsThere(from_here_, runner_,
                          BindOnce(std::move(callback_), std::forward<Args>(args)...));
  }

 private:
  const scoped_refptr<SequencedTaskRunner> runner_;
  Callback callback_;
  const Location from_here_;
};

// Returns a callback that posts `callback` to `runner`. The arguments of the returned callback are
// passed on to `callback`. The returned callback may be run or destroyed on any thread. `callback`
// itself, which must not be null, is only used and destroyed on the sequence of `runner`. If
// `callback` is cancelled, the posted task counts as cancelled, too.
template <typename... Args>
OnceCallback<void(Args...)> BindPostTask(scoped_refptr<SequencedTaskRunner> runner,
                                         OnceCallback<void(Args...)> callback,
                                         const Location& from_here = Location::Current()) {
  CHECK(callback);
  return BindOnce(&PostTaskTrampoline<Args...>::Run,
                  std::make_unique<PostTaskTrampoline<Args...>>(std::move(runner),
                                                                std::move(callback), from_here));
}

// Returns a callback that posts `callback` to the sequence that has called this function (see
// `BindPostTask`).
template <typename... Args>
OnceCallback<void(Args...)> BindPostTaskToCurrentDefault(
    OnceCallback<void(Args...)> callback, const Location& from_here = Location::Current()) {
  return BindPostTask(SequencedTaskRunner::GetCurrentDefault(), std::move(callback), from_here);
}

}  // namespace base

#endif  // BASE_TASK_BIND_POST_TASK_H_
