/*
 * Runs closures at the end of a scope or after a countdown. The closure from `BarrierClosure` owns
 * its counter, which lives until the last copy is gone.
 */
#include "base/functional/callback_helpers.h"

#include <stdint.h>

#include <atomic>
#include <memory>

namespace base {
namespace {

class Barrier {
 public:
  Barrier(int32_t count, OnceClosure done) : remaining_(count), done_(std::move(done)) {}

  void Pass() {
    // `fetch_sub` returns the old value: with a count of 3, the runs see 3, 2 and 1, and the third
    // calls `done_`. The memory order lets `done_` see what earlier runs wrote.
    if (remaining_.fetch_sub(1, std::memory_order_acq_rel) == 1) std::move(done_).Run();
  }

 private:
  std::atomic<int32_t> remaining_;
  OnceClosure done_;
};

}  // namespace

ScopedClosureRunner& ScopedClosureRunner::operator=(ScopedClosureRunner&& other) {
  if (this != &other) {
    RunAndReset();
    closure_ = std::move(other.closure_);
  }
  return *this;
}

void ScopedClosureRunner::RunAndReset() {
  if (closure_) std::move(closure_).Run();
}

RepeatingClosure BarrierClosure(size_t count, OnceClosure done) {
  CHECK(count <= INT32_MAX);
  if (count == 0) {
    std::move(done).Run();
    return BindRepeating([] { NOTREACHED(); });
  }
  return BindRepeating(&Barrier::Pass,
                       std::make_unique<Barrier>(static_cast<int32_t>(count), std::move(done)));
}

}  // namespace base
