/*
 * Appends each callback under a lock to a vector on the heap that no destructor ever frees.
 */
#include "base/task/keep_forever.h"

#include <vector>

#include "base/core/lock.h"

namespace base {
namespace {

constinit Lock g_lock;

}  // namespace

void KeepForever(OnceClosure callback) {
  const AutoLock hold(g_lock);
  static auto& kept = *new std::vector<OnceClosure>;
  kept.push_back(std::move(callback));
}

}  // namespace base
