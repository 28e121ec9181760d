#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_POST_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_POST_H_

#include <utility>

#include "base/functional/bind.h"
#include "base/task/sequenced_task_runner.h"

namespace update_client {

// Posts the closure to the calling sequence. The engine reports each completion in this way, so
// that no callback runs during the call that it was passed to.
inline void Post(base::OnceClosure closure,
                 const base::Location& from_here = base::Location::Current()) {
  base::SequencedTaskRunner::GetCurrentDefault()->PostTask(from_here, std::move(closure));
}

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_POST_H_
