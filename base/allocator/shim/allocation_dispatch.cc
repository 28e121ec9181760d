/*
 * Serves allocations through two constant tables of functions. A call enters at the head table,
 * whose functions pass it on to the same slot of the default table, and that one uses the malloc
 * partition. When a block is freed or resized, its address decides who handles it: blocks outside
 * the pools go to the C library. Aligned reallocation makes no such check. The partition is made
 * on first use.
 */
#include "base/allocator/shim/allocation_dispatch.h"

#include <string.h>

#include <algorithm>
#include <atomic>
#include <new>

#include "base/allocator/partition_arena/partition.h"
#include "base/allocator/partition_arena/thread_cache.h"

// `free` and `realloc` of the C library. The shim replaces only the usual names, so these names
// still lead to the C library's heap.
extern "C" void __libc_free(void* pointer);
extern "C" void* __libc_realloc(void* pointer, size_t size);

namespace partition_arena {
namespace {

// Keeps the memory of empty slot spans until a thread calls `ReturnUnusedMemory`, unless there are
// very many. If the heap gave this memory back to the kernel at once, the kernel would have to
// provide it again for the next allocations, which is slow.
constexpr PartitionConfig kMallocConfig = {.empty_ring_size = kMaxEmptyRingSize,
                                           .least_dirty_cap = 16 << 20};

// Initialized at compile time, because allocations can arrive before the constructors of the
// program have run.
constinit LazyPartition g_malloc_partition;
constinit std::atomic<bool> g_call_new_handler_on_failure = false;

// Null lies in no pool, but doesn't count as foreign. So `reallocate` with a null pointer
// allocates from the partition and not from the C library's heap.
bool IsForeign(const void* pointer) { return !PoolSpace::IsOwned(AddressOf(pointer)) && pointer; }

// Ends the process on overflow, also for the unchecked functions. A wrapped product would yield a
// block that is far smaller than the caller believes.
size_t Product(size_t count, size_t size) {
  size_t product;
  Require(!__builtin_mul_overflow(count, size, &product));
  return product;
}

void* PartitionArenaMalloc(size_t size) { return MallocPartition().Alloc(size); }

void PartitionArenaFree(void* pointer) {
  IsForeign(pointer) ? __libc_free(pointer) : Partition::Free(pointer);
}

size_t SizeEstimate(void* pointer) {
  const uintptr_t address = AddressOf(pointer);
  const PoolHandle pool = PoolSpace::HandleOf(address);
  if (pool == PoolHandle::kNone) return 0;
  // The address lies in a pool, but nothing is reserved there, so there is no size to look up. The
  // result 1 still differs from the 0 for memory outside the pools.
  if (PoolSpace::Offsets(pool).EntryOf(address) == ReservationOffsets::kNotReserved) return 1;
  return Partition::UsableSize(pointer);
}

// Mind the order of the arguments: `aligned_allocate` takes the size first, but `allocate_aligned`
// and the partition take the alignment first. Both have the type `size_t`, so the compiler doesn't
// notice if they are swapped.
void* AlignedAllocate(size_t size, size_t alignment) {
  return MallocPartition().AlignedAlloc(alignment, size);
}

void* AlignedAllocateUnchecked(size_t size, size_t alignment) {
  return MallocPartition().AlignedAllocUnchecked(alignment, size);
}

// Always moves the block, even if it would fit where it is. The old block is freed only after the
// new one exists and is filled, so a failed allocation leaves it intact. A size of 0 just frees
// the block and returns null.
template <auto kAllocate>
void* AlignedReallocate(void* pointer, size_t size, size_t alignment) {
  void* moved = nullptr;
  if (size > 0) {
    moved = kAllocate(size, alignment);
    if (!moved) return nullptr;
    // The smaller size limits the copy. When a block with 128 usable bytes grows to 5000, 128
    // bytes are copied; when it shrinks to 50, only 50 are.
    if (pointer) memcpy(moved, pointer, std::min(Partition::UsableSize(pointer), size));
  }
  Partition::Free(pointer);
  return moved;
}

constexpr AllocationDispatch kPartitionArenaDispatch = {
    .allocate = PartitionArenaMalloc,
    .allocate_unchecked = [](size_t size) { return MallocPartition().AllocUnchecked(size); },
    .allocate_zeroed =
        [](size_t count, size_t size) {
          return MallocPartition().AllocZeroed(Product(count, size));
        },
    .allocate_zeroed_unchecked =
        [](size_t count, size_t size) {
          return MallocPartition().AllocZeroedUnchecked(Product(count, size));
        },
    .allocate_aligned = [](size_t alignment,
                           size_t size) { return AlignedAllocate(size, alignment); },
    .reallocate =
        [](void* pointer, size_t size) {
          // A foreign block stays in the C library's heap even when it grows, since only that heap
          // knows its size and can release it.
          return IsForeign(pointer) ? __libc_realloc(pointer, size)
                                    : MallocPartition().Realloc(pointer, size);
        },
    .reallocate_unchecked =
        [](void* pointer, size_t size) {
          return IsForeign(pointer) ? __libc_realloc(pointer, size)
                                    : MallocPartition().ReallocUnchecked(pointer, size);
        },
    .free = PartitionArenaFree,
    .free_with_size =
        [](void* pointer, size_t size) {
          IsForeign(pointer) ? __libc_free(pointer) : Partition::FreeWithSize(pointer, size);
        },
    .free_with_alignment = [](void* pointer, size_t) { PartitionArenaFree(pointer); },
    .free_with_size_and_alignment =
        [](void* pointer, size_t size, size_t alignment) {
          IsForeign(pointer) ? __libc_free(pointer)
                             : Partition::FreeWithSizeAndAlignment(pointer, size, alignment);
        },
    .get_size_estimate = SizeEstimate,
    .good_size = [](size_t size) { return MallocPartition().UsableSizeForRequest(size); },
    .claimed_address = [](void* pointer) { return PoolSpace::IsOwned(AddressOf(pointer)); },
    .batch_allocate =
        [](size_t size, void** results, unsigned count) {
          // The results need no check, because `allocate` ends the process when memory runs out.
          // So the batch is always complete.
          std::generate_n(results, count, [size] { return PartitionArenaMalloc(size); });
          return count;
        },
    .batch_free = [](void** pointers,
                     unsigned count) { std::for_each_n(pointers, count, PartitionArenaFree); },
    // `PartitionArenaFree` can also free memory of the C library's heap. There are no other heaps
    // whose memory could arrive here.
    .try_free_default = PartitionArenaFree,
    .aligned_allocate = AlignedAllocate,
    .aligned_allocate_unchecked = AlignedAllocateUnchecked,
    .aligned_reallocate = AlignedReallocate<AlignedAllocate>,
    .aligned_reallocate_unchecked = AlignedReallocate<AlignedAllocateUnchecked>,
    .aligned_free = PartitionArenaFree,
};

// `kSlot` is a pointer to a member of the table, so each slot gets a plain function of its own.
// `Result` and `Args` are deduced from the type of the slot that the function is assigned to.
template <auto kSlot, typename Result, typename... Args>
Result Forward(Args... args) {
  return (kDispatchChain.default_dispatch->*kSlot)(args...);
}

#define FORWARD(slot) .slot = Forward<&AllocationDispatch::slot>
constexpr AllocationDispatch kForwardingDispatch = {
    FORWARD(allocate),
    FORWARD(allocate_unchecked),
    FORWARD(allocate_zeroed),
    FORWARD(allocate_zeroed_unchecked),
    FORWARD(allocate_aligned),
    FORWARD(reallocate),
    FORWARD(reallocate_unchecked),
    FORWARD(free),
    FORWARD(free_with_size),
    FORWARD(free_with_alignment),
    FORWARD(free_with_size_and_alignment),
    FORWARD(get_size_estimate),
    FORWARD(good_size),
    FORWARD(claimed_address),
    FORWARD(batch_allocate),
    FORWARD(batch_free),
    FORWARD(try_free_default),
    FORWARD(aligned_allocate),
    FORWARD(aligned_allocate_unchecked),
    FORWARD(aligned_reallocate),
    FORWARD(aligned_reallocate_unchecked),
    FORWARD(aligned_free),
};
#undef FORWARD

}  // namespace

// Must be initialized at compile time: a call that came before a run-time initialization would
// read a null `head`.
constinit const AllocationDispatchChain kDispatchChain = {&kForwardingDispatch,
                                                          &kPartitionArenaDispatch};

Partition& MallocPartition() { return g_malloc_partition.Get(kMallocConfig); }

void InterceptSystemAllocations() {
  // The handler is set before the flag. In the reverse order, a `malloc` that fails in between
  // could see the flag but find no handler, and would return null. A new handler isn't told the
  // size of the request, hence the 0.
  std::set_new_handler([] { TerminateOutOfMemory(0); });
  g_call_new_handler_on_failure = true;
}

bool CallsNewHandlerOnFailure() { return g_call_new_handler_on_failure; }

void ReturnUnusedMemory() {
  // The order matters: slots in the thread's cache still occupy their spans. Once they are back in
  // the partition, more spans can be empty, and the next step decommits those too.
  ThreadCache::PurgeCurrentThread();
  // Doesn't create the partition just to find nothing in it.
  if (Partition* const partition = g_malloc_partition.GetIfMade()) partition->DecommitEmptySpans();
}

void* ReallocUnchecked(void* pointer, size_t size) {
  return kDispatchChain.head->reallocate_unchecked(pointer, size);
}

void* AlignedAllocUnchecked(size_t size, size_t alignment) {
  return kDispatchChain.head->aligned_allocate_unchecked(size, alignment);
}

void* AlignedReallocUnchecked(void* pointer, size_t size, size_t alignment) {
  return kDispatchChain.head->aligned_reallocate_unchecked(pointer, size, alignment);
}

void AlignedFree(void* pointer) { kDispatchChain.head->aligned_free(pointer); }

}  // namespace partition_arena
