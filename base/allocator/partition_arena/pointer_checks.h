#ifndef BASE_ALLOCATOR_PARTITION_ARENA_POINTER_CHECKS_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_POINTER_CHECKS_H_

#include <stddef.h>
#include <stdint.h>

// What the heap can tell about any pointer. Any thread may ask, and no lock is taken. Nearly every
// file includes this one: it stays small.
namespace partition_arena {

// Whether `length` bytes from `pointer` on reach beyond the usable end of the slot that holds
// `pointer`. False for memory that isn't the heap's, and for no bytes.
bool IsOutsideAllocation(const void* pointer, size_t length) noexcept;

// All ones until the pools exist.
extern uintptr_t g_brp_pool_base;

// Whether `address` lies in the pool whose slots count references.
inline bool IsInBrpPool(uintptr_t address) {
  constexpr uintptr_t kBaseMask = ~uintptr_t{0} << 34;
  return (address & kBaseMask) == __atomic_load_n(&g_brp_pool_base, __ATOMIC_RELAXED);
}

// The references to the slots of a partition that counts them. A slot that is freed while it has
// some is filled with 0xEF, and is reused only after the last one has gone. Addresses anywhere in
// a slot will do, and those outside the pool are ignored.
class SlotRefCount {
 public:
  // Ends the process if the slot is neither allocated nor referenced, or has too many references.
  [[gnu::cold]] static void Acquire(uintptr_t address) noexcept;
  [[gnu::cold]] static void Release(uintptr_t address) noexcept;
};

// Ends the process if `address`, of that pool, lies in a slot, and `new_address` neither in the
// usable part of the same nor at its end.
[[gnu::cold]] void CheckSameAllocation(uintptr_t address, uintptr_t new_address) noexcept;

// Where a callback is about to use a pointer that it doesn't own. Does nothing: the check for
// dangling pointers is off in every program.
inline void CheckUnretainedPointeeAlive(uintptr_t address) {}

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_POINTER_CHECKS_H_
