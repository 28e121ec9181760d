/*
 * Hands out the super pages of each pool from a bitmap with one bit per super page. `Reserve`
 * tries the preferred address before it searches upwards from `hint_`, and `Release` clears the
 * bits again. The pool's lock is held whenever its bitmap is read or changed.
 */
#include "base/allocator/partition_arena/pool_manager.h"

#include <algorithm>

#include "base/allocator/partition_arena/pages.h"

namespace partition_arena {
namespace {

constinit PoolManager::Pool g_pools[3];

}  // namespace

void PoolManager::Pool::Init(uintptr_t base, size_t length) {
  const ScopedLock hold(lock_);
  Require(!base_ && base && (base | length) % kSuperPageSize == 0 && length <= kPoolSize);
  base_ = base;
  total_ = length >> kSuperPageShift;
}

bool PoolManager::Pool::TryReserveAt(uintptr_t address, size_t length) {
  const ScopedLock hold(lock_);
  // An address below `base_` wraps around to a huge index, so the next check rejects it too.
  const size_t first = (address - base_) >> kSuperPageShift, count = length >> kSuperPageShift;
  if (first + count > total_) return false;
  for (size_t i = first; i < first + count; ++i)
    if (reserved_[i]) return false;
  Mark(first, count, true);
  return true;
}

uintptr_t PoolManager::Pool::ReserveFirstFit(size_t length) {
  const ScopedLock hold(lock_);
  const size_t count = length >> kSuperPageShift;
  size_t first = hint_;
  // `first` jumps behind each reserved super page. With `count` 2, `hint_` 0 and only 0 and 2
  // reserved, it moves to 1 and then 3, but `hint_` stops at 1, which is still free.
  for (size_t i = first; i < first + count; ++i) {
    if (first + count > total_) return 0;
    if (!reserved_[i]) continue;
    first = i + 1;
    if (hint_ == i) ++hint_;
  }
  Mark(first, count, true);
  if (hint_ == first) hint_ += count;
  return base_ + (first << kSuperPageShift);
}

void PoolManager::Pool::Release(uintptr_t address, size_t length) {
  const ScopedLock hold(lock_);
  const size_t first = (address - base_) >> kSuperPageShift;
  Mark(first, length >> kSuperPageShift, false);
  hint_ = std::min(hint_, first);
}

void PoolManager::Pool::Mark(size_t first, size_t count, bool reserved) {
  Require(first + count <= total_);
  for (size_t i = first; i < first + count; ++i) reserved_[i] = reserved;
}

PoolManager::Pool& PoolManager::Get(PoolHandle pool) {
  // `kNone` wraps around to the largest `size_t` and fails the check.
  const size_t index = static_cast<size_t>(pool) - 1;
  Require(index < std::size(g_pools));
  return g_pools[index];
}

uintptr_t PoolManager::Reserve(PoolHandle pool, uintptr_t preferred, size_t length) {
  if (preferred && Get(pool).TryReserveAt(preferred, length)) return preferred;
  return Get(pool).ReserveFirstFit(length);
}

void PoolManager::Release(PoolHandle pool, uintptr_t address, size_t length) {
  // Must come first: once the range is released, another thread can reserve it and would lose its
  // data.
  DiscardPages(address, length);
  Get(pool).Release(address, length);
}

}  // namespace partition_arena
