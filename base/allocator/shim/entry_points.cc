// The allocation functions of C and C++. If a program defines them, they replace those of the C
// library and of the C++ library in the whole process. Even the dynamic loader uses them while it
// starts the program. All of them must be defined here: if one were missing, the process would have
// two heaps.

#include <errno.h>
#include <malloc.h>
#include <pthread.h>
#include <stdlib.h>

#include <bit>
#include <new>

#include "base/allocator/partition_arena/partition.h"
#include "base/allocator/shim/allocation_dispatch.h"

namespace partition_arena {
namespace {

const AllocationDispatch& Head() { return *kDispatchChain.head; }

[[gnu::cold]] void* Refuse(int error) {
  errno = error;
  return nullptr;
}

// Calls the handler that was installed with `std::set_new_handler`. Returns false if there is none.
bool CallNewHandler() {
  const std::new_handler handler = std::get_new_handler();
  if (handler) handler();
  return handler;
}

// Allocates for the C functions. Returns null at once if the size is larger than the heap can ever
// provide: callers of `malloc` may pass a size that comes from untrusted data, and expect null
// then.
template <typename Allocate>
void* AllocateForC(size_t size, Allocate allocate) {
  if (size > kMaxDirectMappedSize) [[unlikely]]
    return Refuse(ENOMEM);
  for (;;) {
    if (void* const memory = allocate()) [[likely]]
      return memory;
    if (!CallsNewHandlerOnFailure() || !CallNewHandler()) return Refuse(ENOMEM);
  }
}

void* AllocateAlignedForC(size_t alignment, size_t size) {
  if (!std::has_single_bit(alignment)) return Refuse(EINVAL);
  if (alignment > kMaxAlignment) return Refuse(ENOMEM);
  return AllocateForC(size, [=] { return Head().allocate_aligned(alignment, size); });
}

template <typename Allocate>
void* AllocateForNew(size_t size, Allocate allocate) {
  for (;;) {
    if (void* const memory = allocate()) [[likely]]
      return memory;
    if (!CallNewHandler()) TerminateOutOfMemory(size);
  }
}

// Runs before the constructors of the program and its libraries, so the heap's fork handlers are
// registered first. `fork` calls them last before the process is copied, and first afterwards. So
// all other fork handlers run while the heap is unlocked, and may allocate.
void RegisterPartitionArenaZone(int, char**, char**) {
  MallocPartition();
  Require(pthread_atfork(&Partition::LockAllForFork, &Partition::UnlockAllAfterFork,
                         &Partition::ResetLocksAfterFork) == 0);
}
[[gnu::used, gnu::section(".preinit_array")]] constinit auto g_register =
    &RegisterPartitionArenaZone;

}  // namespace
}  // namespace partition_arena

using partition_arena::AllocateAlignedForC;
using partition_arena::AllocateForC;
using partition_arena::AllocateForNew;
using partition_arena::Head;
using partition_arena::SystemPageSize;

#pragma GCC visibility push(default)

extern "C" {

void* malloc(size_t size) noexcept {
  return AllocateForC(size, [=] { return Head().allocate(size); });
}

void* calloc(size_t count, size_t size) noexcept {
  size_t total;
  if (__builtin_mul_overflow(count, size, &total)) total = SIZE_MAX;
  return AllocateForC(total, [=] { return Head().allocate_zeroed(count, size); });
}

void* realloc(void* pointer, size_t size) noexcept {
  if (size == 0) return Head().reallocate(pointer, 0);
  return AllocateForC(size, [=] { return Head().reallocate(pointer, size); });
}

void free(void* pointer) noexcept { Head().free(pointer); }

void* memalign(size_t alignment, size_t size) noexcept {
  return AllocateAlignedForC(alignment, size);
}

void* aligned_alloc(size_t alignment, size_t size) noexcept {
  return AllocateAlignedForC(alignment, size);
}

int posix_memalign(void** result, size_t alignment, size_t size) noexcept {
  if (alignment < sizeof(void*)) return EINVAL;
  void* const memory = AllocateAlignedForC(alignment, size);
  if (!memory) return errno;
  *result = memory;
  return 0;
}

void* valloc(size_t size) noexcept { return AllocateAlignedForC(SystemPageSize(), size); }

void* pvalloc(size_t size) noexcept {
  // If `RoundUp` overflows, its result is small. `size` itself is then too large, and the request
  // fails.
  return valloc(std::max(size, partition_arena::RoundUp(size, SystemPageSize())));
}

size_t malloc_usable_size(void* pointer) noexcept { return Head().get_size_estimate(pointer); }

}  // extern "C"

using std::align_val_t;
using std::nothrow_t;

void* operator new(size_t size) {
  return AllocateForNew(size, [=] { return Head().allocate(size); });
}
void* operator new(size_t size, align_val_t alignment) {
  return AllocateForNew(
      size, [=] { return Head().allocate_aligned(static_cast<size_t>(alignment), size); });
}
void* operator new(size_t size, const nothrow_t&) noexcept {
  return Head().allocate_unchecked(size);
}
void* operator new(size_t size, align_val_t alignment, const nothrow_t&) noexcept {
  if (static_cast<size_t>(alignment) > partition_arena::kMaxAlignment) return nullptr;
  return Head().aligned_allocate_unchecked(size, static_cast<size_t>(alignment));
}

void operator delete(void* pointer) noexcept { Head().free(pointer); }
void operator delete(void* pointer, size_t size) noexcept { Head().free_with_size(pointer, size); }
void operator delete(void* pointer, align_val_t alignment) noexcept {
  Head().free_with_alignment(pointer, static_cast<size_t>(alignment));
}
void operator delete(void* pointer, size_t size, align_val_t alignment) noexcept {
  Head().free_with_size_and_alignment(pointer, size, static_cast<size_t>(alignment));
}
void operator delete(void* pointer, const nothrow_t&) noexcept { operator delete(pointer); }
void operator delete(void* pointer, align_val_t alignment, const nothrow_t&) noexcept {
  operator delete(pointer, alignment);
}

// Arrays are allocated in the same way as single objects.
void* operator new[](size_t size) { return operator new(size); }
void* operator new[](size_t size, align_val_t alignment) { return operator new(size, alignment); }
void* operator new[](size_t size, const nothrow_t& tag) noexcept { return operator new(size, tag); }
void* operator new[](size_t size, align_val_t alignment, const nothrow_t& tag) noexcept {
  return operator new(size, alignment, tag);
}
void operator delete[](void* pointer) noexcept { operator delete(pointer); }
void operator delete[](void* pointer, size_t size) noexcept { operator delete(pointer, size); }
void operator delete[](void* pointer, align_val_t alignment) noexcept {
  operator delete(pointer, alignment);
}
void operator delete[](void* pointer, size_t size, align_val_t alignment) noexcept {
  operator delete(pointer, size, alignment);
}
void operator delete[](void* pointer, const nothrow_t&) noexcept { operator delete(pointer); }
void operator delete[](void* pointer, align_val_t alignment, const nothrow_t&) noexcept {
  operator delete(pointer, alignment);
}

#pragma GCC visibility pop
