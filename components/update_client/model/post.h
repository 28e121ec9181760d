#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_POST_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_POST_H_

#include <utility>

#include "base/functional/bind.h"
#include "base/task/sequenced_task_runner.h"

namespace update_client {

// Runs the closure on the calling sequence, after the current task. That is how the engine's steps
// follow each other: no completion runs inside the call that asked for it.
inline void Post(base::OnceClosure closure,
                 const base::Location& from_here = base::Location::Current()) {
  base::SequencedTaskRunner::GetCurrentDefault()->PostTask(from_here, std::move(closure));
}

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_POST_H_
