/*
 * Packs a task and its reply into one callback, which runs the task on the target sequence and
 * then travels back as the reply to the sequence that bound it.
 */
#include "base/task/task_with_reply.h"

#include "base/task/destroyed_on_sequence.h"

namespace base {
namespace {

using Callbacks = DestroyedOnSequence<TaskAndReply>;

void RunReply(Callbacks callbacks) { std::move(callbacks->reply).Run(); }

void RunTaskAndPostReply(Callbacks callbacks) {
  std::move(callbacks->task).Run();
  // The location and the runner are copied first, because `callbacks` is moved into the reply
  // while the call still needs both.
  const Location from_here = callbacks.from_here();
  const scoped_refptr<SequencedTaskRunner> reply_runner = callbacks.runner();
  reply_runner->PostTask(from_here, BindOnce(&RunReply, std::move(callbacks)));
}

}  // namespace

OnceClosure BindTaskWithReply(const Location& from_here, TaskAndReply callbacks) {
  scoped_refptr<SequencedTaskRunner> reply_runner;
  if (SequencedTaskRunner::HasCurrentDefault())
    reply_runner = SequencedTaskRunner::GetCurrentDefault();
  return BindOnce(&RunTaskAndPostReply,
                  Callbacks(from_here, std::move(reply_runner), std::move(callbacks)));
}

}  // namespace base
