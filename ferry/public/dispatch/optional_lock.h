#ifndef FERRY_PUBLIC_DISPATCH_OPTIONAL_LOCK_H_
#define FERRY_PUBLIC_DISPATCH_OPTIONAL_LOCK_H_

#include <optional>

#include "base/core/lock.h"

// `MayAutoLock` and `MayAutoUnlock` work like `AutoLock` and `AutoUnlock`, but do nothing if there
// is no lock. They are for objects that have a lock only if several sequences use them.
namespace ferry {

class [[nodiscard]] MayAutoLock {
 public:
  explicit MayAutoLock(std::optional<base::Lock>& lock) {
    if (lock) scope_.emplace(*lock);
  }

 private:
  std::optional<base::AutoLock> scope_;
};

class [[nodiscard]] MayAutoUnlock {
 public:
  explicit MayAutoUnlock(std::optional<base::Lock>& lock) {
    if (lock) scope_.emplace(*lock);
  }

 private:
  std::optional<base::AutoUnlock> scope_;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_DISPATCH_OPTIONAL_LOCK_H_
