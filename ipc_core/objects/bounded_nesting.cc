#include "ipc_core/objects/bounded_nesting.h"

#include <utility>

#include "base/containers/circular_deque.h"

namespace ipc_core {
namespace {

constexpr int kMaxDepth = 16;

struct Nesting {
  int depth = 0;
  base::CircularDeque<base::OnceClosure> postponed;
};

// Points to a local variable of this thread's outermost call of `RunWithBoundedNesting`. Null if
// the thread isn't inside this function.
constinit thread_local Nesting* current_nesting = nullptr;

}  // namespace

void RunWithBoundedNesting(base::OnceClosure step) {
  if (!current_nesting) {
    Nesting nesting;
    current_nesting = &nesting;
    std::move(step).Run();
    while (!nesting.postponed.empty()) nesting.postponed.pop_front().Run();
    current_nesting = nullptr;
  } else if (current_nesting->depth < kMaxDepth) {
    ++current_nesting->depth;
    std::move(step).Run();
    --current_nesting->depth;
  } else {
    current_nesting->postponed.push_back(std::move(step));
  }
}

}  // namespace ipc_core
