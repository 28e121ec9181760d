#ifndef LUMET_UPDATER_SERVICE_IMPL_POST_REPLY_H_
#define LUMET_UPDATER_SERVICE_IMPL_POST_REPLY_H_

#include <utility>

#include "base/functional/bind.h"
#include "base/task/sequenced_task_runner.h"

namespace updater {

// Posts a task to the current sequence that runs `callback` with `answer`.
template <typename Callback, typename... Answer>
void PostReply(const base::Location& from_here, Callback callback, Answer&&... answer) {
  base::SequencedTaskRunner::GetCurrentDefault()->PostTask(
      from_here, base::BindOnce(std::move(callback), std::forward<Answer>(answer)...));
}

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_POST_REPLY_H_
