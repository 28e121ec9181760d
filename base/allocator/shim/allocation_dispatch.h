#ifndef BASE_ALLOCATOR_SHIM_ALLOCATION_DISPATCH_H_
#define BASE_ALLOCATOR_SHIM_ALLOCATION_DISPATCH_H_

#include <stddef.h>

// Connects `malloc` and `new` with the heap. If a program links `base_allocator_shim`, all
// allocation functions of C and C++ are replaced in the program and its libraries
// (entry_points.cc). They call the first table of a chain of function tables. The last table calls
// the malloc partition, which is the `Partition` that serves `malloc`.
//
// If the program frees memory that the C library's own heap has allocated, the memory is passed
// back to the C library.
//
// Programs without the shim can call the functions of this file too. Their `malloc` still uses the
// C library's heap.
namespace partition_arena {

class Partition;

// A table of allocation functions. When memory runs out, functions with "unchecked" in their name
// return null, and the others end the process. All of them end the process if an alignment isn't a
// power of two or is above 1 MiB, or if `count` * `size` overflows.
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
  // Returns the usable size of the memory at `pointer`, or 0 if this memory doesn't belong to the
  // heap.
  size_t (*get_size_estimate)(void* pointer);
  size_t (*good_size)(size_t size);
  bool (*claimed_address)(void* pointer);
  unsigned (*batch_allocate)(size_t size, void** results, unsigned count);
  void (*batch_free)(void** pointers, unsigned count);
  void (*try_free_default)(void* pointer);
  void* (*aligned_allocate)(size_t size, size_t alignment);
  void* (*aligned_allocate_unchecked)(size_t size, size_t alignment);
  // For the next two functions, `pointer` must be null or memory of the heap.
  void* (*aligned_reallocate)(void* pointer, size_t size, size_t alignment);
  void* (*aligned_reallocate_unchecked)(void* pointer, size_t size, size_t alignment);
  void (*aligned_free)(void* pointer);
  const AllocationDispatch* next;
};

struct AllocationDispatchChain {
  // The table that is called first. It forwards every call to `default_dispatch`.
  const AllocationDispatch* head;
  const AllocationDispatch* default_dispatch;
};
extern const AllocationDispatchChain kDispatchChain;

// The partition that serves `malloc` and `new`. Created by the first call.
Partition& MallocPartition();

// Makes the process end with a report of the heap whenever memory runs out, also in `malloc`. Must
// be the first call of a main function.
void InterceptSystemAllocations();
// Returns whether `InterceptSystemAllocations` has been called.
bool CallsNewHandlerOnFailure();

// Gives the unused memory in the calling thread's caches and in the empty spans of the malloc
// partition back to the kernel. Call it when a thread has been idle for a while.
void ReturnUnusedMemory();

// These functions are for callers that can continue without the memory. If memory runs out, they
// return null and leave the block at `pointer` as it is.
void* ReallocUnchecked(void* pointer, size_t size);
void* AlignedAllocUnchecked(size_t size, size_t alignment);
void* AlignedReallocUnchecked(void* pointer, size_t size, size_t alignment);
void AlignedFree(void* pointer);

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_SHIM_ALLOCATION_DISPATCH_H_
