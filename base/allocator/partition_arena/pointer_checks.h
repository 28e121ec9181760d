#ifndef BASE_ALLOCATOR_PARTITION_ARENA_POINTER_CHECKS_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_POINTER_CHECKS_H_

#include <stddef.h>
#include <stdint.h>

// What the heap can tell about any pointer. The functions are thread-safe. This file must stay
// small, since nearly every file of the project includes it.
namespace partition_arena {

// Returns whether the `length` bytes at `pointer` reach beyond the usable end of the slot that
// contains `pointer`. Returns false if `length` is 0 or the memory doesn't belong to the heap.
bool IsOutsideAllocation(const void* pointer, size_t length) noexcept;

// The start of the BRP pool, an address range of the heap. For each allocation in this pool, the
// heap counts the `raw_ptr`s that point to it. All bits of this variable are 1 until the pool has
// been created.
extern uintptr_t g_brp_pool_base;

// Returns whether `address` lies in the BRP pool.
inline bool IsInBrpPool(uintptr_t address) {
  constexpr uintptr_t kBaseMask = ~uintptr_t{0} << 34;
  return (address & kBaseMask) == __atomic_load_n(&g_brp_pool_base, __ATOMIC_RELAXED);
}

// Counts the `raw_ptr`s to each slot in the BRP pool. A slot is the memory of one allocation. If
// the program frees a slot to which a `raw_ptr` still points, the heap fills the slot with 0xEF,
// and doesn't reuse it until the last `raw_ptr` is gone.
//
// `address` may lie anywhere in a slot. Addresses outside the BRP pool are ignored.
class SlotRefCount {
 public:
  // Ends the process if the slot is free and has no references, or if it already has the largest
  // possible number of references.
  [[gnu::cold]] static void Acquire(uintptr_t address) noexcept;
  [[gnu::cold]] static void Release(uintptr_t address) noexcept;
};

// Checks pointer arithmetic from `address`, which must be in the BRP pool, to `new_address`. If
// `address` is in a slot, `new_address` must be in the usable part of the same slot or directly
// behind that part. Otherwise the process ends.
[[gnu::cold]] void CheckSameAllocation(uintptr_t address, uintptr_t new_address) noexcept;

// Called before a callback uses a pointer to an object that it doesn't own. This is the place to
// check that the object still exists, but no program has this check switched on.
inline void CheckUnretainedPointeeAlive(uintptr_t address) {}

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_POINTER_CHECKS_H_
