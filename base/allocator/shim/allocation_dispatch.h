#ifndef BASE_ALLOCATOR_SHIM_ALLOCATION_DISPATCH_H_
#define BASE_ALLOCATOR_SHIM_ALLOCATION_DISPATCH_H_

#include <stddef.h>

// How a program's allocations reach the heap. A program that links `base_allocator_shim` has
// `malloc`, `new` and all their kin replaced, also for its libraries (entry_points.cc). They call
// the head of a chain of tables, at whose end is the malloc partition. Memory that is not the
// heap's goes back to the C library.
//
// The functions here work in any program, but only with the shim is the malloc partition what
// `malloc` uses.
namespace partition_arena {

class Partition;

// When memory runs out the "unchecked" operations answer null, and the others end the process. So
// does an alignment that is no power of two or above 1 MiB, and a product that overflows.
struct AllocationDispatch {
  void* (*allocate)(size_t size);
  void* (*allocate_unchecked)(size_t size);
  void* (*allocate_zeroed)(size_t count, size_t size);
  void* (*allocate_zeroed_unchecked)(size_t count, size_t size);
  void* (*allocate_aligned)(size_t alignment, size_t size);
  void* (*reallocate)(void* pointer, size_t size);
  void* (*reallocate_unchecked)(void* pointer, size_t size);
  void (*free)(void* pointer);
  void (*free_with_size)(void* pointer, size_t size);
  void (*free_with_alignment)(void* pointer, size_t alignment);
  void (*free_with_size_and_alignment)(void* pointer, size_t size, size_t alignment);
  // 0 for memory that is not the heap's.
  size_t (*get_size_estimate)(void* pointer);
  size_t (*good_size)(size_t size);
  bool (*claimed_address)(void* pointer);
  unsigned (*batch_allocate)(size_t size, void** results, unsigned count);
  void (*batch_free)(void** pointers, unsigned count);
  void (*try_free_default)(void* pointer);
  void* (*aligned_allocate)(size_t size, size_t alignment);
  void* (*aligned_allocate_unchecked)(size_t size, size_t alignment);
  // These two take only null or what the heap has allocated.
  void* (*aligned_reallocate)(void* pointer, size_t size, size_t alignment);
  void* (*aligned_reallocate_unchecked)(void* pointer, size_t size, size_t alignment);
  void (*aligned_free)(void* pointer);
  const AllocationDispatch* next;
};

struct AllocationDispatchChain {
  // Hands every call on to `default_dispatch`.
  const AllocationDispatch* head;
  const AllocationDispatch* default_dispatch;
};
extern const AllocationDispatchChain kDispatchChain;

Partition& MallocPartition();

// Makes running out of memory end the process with the heap's report wherever it is noticed. The
// first thing that a main function calls.
void InterceptSystemAllocations();
// Whether that has happened, and so a failed `malloc` asks the new-handler.
bool CallsNewHandlerOnFailure();

// For a thread that has been idle for a while: gives back what its caches and the empty spans of
// the malloc partition hold.
void ReturnUnusedMemory();

// For callers that can go on without the memory: these answer null, and leave the old block.
void* ReallocUnchecked(void* pointer, size_t size);
void* AlignedAllocUnchecked(size_t size, size_t alignment);
void* AlignedReallocUnchecked(void* pointer, size_t size, size_t alignment);
void AlignedFree(void* pointer);

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_SHIM_ALLOCATION_DISPATCH_H_
