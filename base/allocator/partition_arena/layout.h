#ifndef BASE_ALLOCATOR_PARTITION_ARENA_LAYOUT_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_LAYOUT_H_

#include <stddef.h>
#include <stdint.h>
#include <unistd.h>

#include <bit>

// The units in which the heap measures address space. All are powers of two:
//
//   system page      the kernel's page: 4 or 16 KiB
//   partition page   4 system pages. Memory for small requests is reserved in units of this size
//   super page       2 MiB. Its first and last partition page are guards: nobody can access them
//   pool             16 GiB
namespace partition_arena {

#if defined(__x86_64__)
constexpr int SystemPageShift() { return 12; }
#else
inline int SystemPageShift() { return std::countr_zero(static_cast<unsigned>(getpagesize())); }
#endif
inline size_t SystemPageSize() { return size_t{1} << SystemPageShift(); }

constexpr size_t kSystemPagesPerPartitionPage = 4;
inline int PartitionPageShift() { return SystemPageShift() + 2; }
inline size_t PartitionPageSize() { return size_t{1} << PartitionPageShift(); }

constexpr int kSuperPageShift = 21;
constexpr size_t kSuperPageSize = size_t{1} << kSuperPageShift;

constexpr size_t kPoolSize = size_t{16} << 30;
constexpr size_t kSuperPagesPerPool = kPoolSize / kSuperPageSize;

// The address of every slot is a multiple of this.
constexpr size_t kSlotAlignment = 16;
constexpr size_t kMaxAlignment = kSuperPageSize / 2;
// A request for more bytes than this gets one or more super pages of its own (a direct map).
// Smaller requests share a super page.
constexpr size_t kMaxBucketedSize = 0xF0000;
// Requests for more bytes than this fail.
constexpr size_t kMaxDirectMappedSize = 0x7FE00000;

constexpr uintptr_t RoundDown(uintptr_t value, size_t unit) { return value & ~(unit - 1); }
constexpr uintptr_t RoundUp(uintptr_t value, size_t unit) {
  return RoundDown(value + unit - 1, unit);
}

inline uintptr_t AddressOf(const void* pointer) { return reinterpret_cast<uintptr_t>(pointer); }
template <typename T = void>
T* PointerTo(uintptr_t address) {
  return reinterpret_cast<T*>(address);
}

// Ends the process unless `condition` is true. The heap can't use `CHECK` of `base/core`, which is
// built on top of the heap.
[[gnu::always_inline]] inline void Require(bool condition) {
  if (!condition) [[unlikely]]
    __builtin_trap();
}

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_LAYOUT_H_
