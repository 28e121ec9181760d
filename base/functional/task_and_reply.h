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

// Turns a task with a result and a reply that takes it into two closures, to be run one after the
// other, on different sequences if need be. The result belongs to the reply: it is destroyed with
// it, run or not. So the reply has to outlive the run of the task. Running a null task or reply, or
// the reply without the task, ends the process.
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
