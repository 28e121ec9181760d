#ifndef BASE_FUNCTIONAL_TASK_AND_REPLY_H_
#define BASE_FUNCTIONAL_TASK_AND_REPLY_H_

#include <memory>
#include <optional>
#include <utility>

#include "base/functional/bind.h"
#include "base/functional/callback.h"

namespace base {

struct TaskAndReply {
  OnceClosure task;
  OnceClosure reply;
};

// Connects a task that returns a result with a reply that takes this result. Returns both as
// closures. Run `task` first and then `reply`; they may run on different sequences.
//
// The result belongs to `reply` and is destroyed with it, even if `reply` never runs. So `reply`
// must not be destroyed before `task` has run. Running a null task or a null reply ends the
// process, and so does running `reply` without `task`.
template <typename Result, typename ReplyArgument>
TaskAndReply RelayResult(OnceCallback<Result()> task, OnceCallback<void(ReplyArgument)> reply) {
  auto result = std::make_unique<std::optional<Result>>();
  auto run_task = [](OnceCallback<Result()> task, std::optional<Result>* result) {
    result->emplace(std::move(task).Run());
  };
  auto run_reply = [](OnceCallback<void(ReplyArgument)> reply, std::optional<Result>* result) {
    CHECK(result->has_value());
    std::move(reply).Run(*std::move(*result));
  };
  OnceClosure task_closure = BindOnce(run_task, std::move(task), result.get());
  return {std::move(task_closure), BindOnce(run_reply, std::move(reply), Owned(std::move(result)))};
}

}  // namespace base

#endif  // BASE_FUNCTIONAL_TASK_AND_REPLY_H_
