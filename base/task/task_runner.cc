/*
 * Builds the call with a reply on top of plain `PostTask`, and deletes a runner once its last
 * reference is gone.
 */
#include "base/task/task_runner.h"

#include "base/task/sequenced_task_runner.h"
#include "base/task/task_with_reply.h"

namespace base {

void TaskRunnerTraits::Destruct(const TaskRunner* runner) { runner->OnDestruct(); }

void TaskRunner::OnDestruct() const { delete this; }

bool TaskRunner::PostTaskAndReply(const Location& from_here, OnceClosure task, OnceClosure reply) {
  const bool posted =
      PostTask(from_here, BindTaskWithReply(from_here, {std::move(task), std::move(reply)}));
  // A refused task never replies, so the missing default runner only matters after acceptance.
  CHECK(!posted || SequencedTaskRunner::HasCurrentDefault());
  return posted;
}

}  // namespace base
