/*
 * Reserves, protects and releases memory through the kernel's mapping calls. Reservations start at
 * random addresses and are retried until the result is aligned, with a larger mapping that is
 * trimmed as the last resort. A failed mapping returns 0 and leaves its error in an atomic that
 * all threads share. Decommitting drops the contents of pages but keeps their address range
 * reserved, and recommitting must be told the same `KeepAccess` as the decommit before it.
 */
#include "base/allocator/partition_arena/pages.h"

#include <errno.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>

#include "base/allocator/partition_arena/layout.h"
#include "base/allocator/partition_arena/random.h"
#include "base/allocator/partition_arena/reports.h"

namespace partition_arena {
namespace {

constexpr int kAnonymous = MAP_PRIVATE | MAP_ANONYMOUS;
constexpr int kTriesAtRandomAddresses = 3;

// Written only on failure and never reset, so after a success it still holds an older error,
// perhaps from another thread.
constinit std::atomic<int> g_last_mapping_error = 0;

int ProtectionFor(PageAccess access) {
  switch (access) {
    case PageAccess::kNone:
      return PROT_NONE;
    case PageAccess::kRead:
      return PROT_READ;
    case PageAccess::kReadWrite:
      return PROT_READ | PROT_WRITE;
    case PageAccess::kReadExecute:
      return PROT_READ | PROT_EXEC;
    case PageAccess::kReadWriteExecute:
      return PROT_READ | PROT_WRITE | PROT_EXEC;
  }
  __builtin_trap();
}

bool TrySetPagesAccess(uintptr_t address, size_t length, PageAccess access) {
  // Repeats the call if a signal interrupts it. On failure, `errno` is left for `SetPagesAccess`
  // to read.
  return TEMP_FAILURE_RETRY(mprotect(PointerTo(address), length, ProtectionFor(access))) == 0;
}

// Returns the first address at or after `address` that lies `offset` bytes after a multiple of
// `alignment`.
uintptr_t NextAligned(uintptr_t address, size_t alignment, size_t offset) {
  // `alignment` must be a power of two. The subtraction may wrap around, which the mask makes
  // harmless: for address 0x6000, alignment 0x4000 and offset 0x1000, it adds 0x3000 and returns
  // 0x9000.
  return address + ((offset - address) & (alignment - 1));
}

// Maps more than `length` bytes, so that they contain an aligned range of `length` bytes. Unmaps
// the bytes before and after this range.
uintptr_t ReserveWithSlack(size_t length, size_t alignment, PageAccess access, size_t offset) {
  size_t padded_length;
  // The mapping starts at a system page, so at most `alignment` minus one page is skipped before
  // the aligned start.
  Require(!__builtin_add_overflow(length, alignment - SystemPageSize(), &padded_length));
  const uintptr_t mapped = TryMapPagesOnce(RandomPageBase(), padded_length, access);
  if (!mapped) return 0;
  const uintptr_t start = NextAligned(mapped, alignment, offset);
  const size_t before = start - mapped, after = padded_length - before - length;
  // `munmap` fails for a length of 0, so empty ends are skipped.
  if (before) UnmapPages(mapped, before);
  if (after) UnmapPages(start + length, after);
  return start;
}

}  // namespace

uintptr_t MapPages(uintptr_t hint, size_t length, PageAccess access) {
  // Without `MAP_FIXED`, the hint is only a wish. The kernel may choose another address, so
  // callers that need alignment must check the result.
  void* const mapped = mmap(PointerTo(hint), length, ProtectionFor(access), kAnonymous, -1, 0);
  if (mapped != MAP_FAILED) return AddressOf(mapped);
  g_last_mapping_error = errno;
  return 0;
}

uintptr_t TryMapPagesOnce(uintptr_t hint, size_t length, PageAccess access) {
  const uintptr_t mapped = MapPages(hint, length, access);
  return mapped ? mapped : MapPages(hint, length, access);
}

int LastMappingError() { return g_last_mapping_error; }

uintptr_t ReservePagesAligned(size_t length, size_t alignment, PageAccess access, size_t offset,
                              uintptr_t preferred) {
  uintptr_t hint = preferred ? preferred : RoundDown(RandomPageBase(), alignment) + offset;
  for (int i = 0; i < kTriesAtRandomAddresses; ++i) {
    const uintptr_t mapped = TryMapPagesOnce(hint, length, access);
    // A failed mapping ends the search at once, since another address is unlikely to help. An
    // aligned result is accepted even if it isn't at the hint.
    if (!mapped || mapped == NextAligned(mapped, alignment, offset)) return mapped;
    UnmapPages(mapped, length);
    hint = NextAligned(RandomPageBase(), alignment, offset);
  }
  return ReserveWithSlack(length, alignment, access, offset);
}

void UnmapPages(uintptr_t address, size_t length) {
  if (munmap(PointerTo(address), length) != 0) ReportSystemCallFailure(errno);
}

void SetPagesAccess(uintptr_t address, size_t length, PageAccess access) {
  if (TrySetPagesAccess(address, length, access)) return;
  // Passes on the length only if the pages were to become writable, and 0 otherwise.
  if (errno == ENOMEM) TerminateOutOfMemory(ProtectionFor(access) & PROT_WRITE ? length : 0);
  ReportSystemCallFailure(errno);
}

void DecommitPages(uintptr_t address, size_t length, KeepAccess keep_access) {
  // The next access to these private anonymous pages finds zeros.
  if (madvise(PointerTo(address), length, MADV_DONTNEED) != 0) ReportSystemCallFailure(errno);
  if (keep_access == KeepAccess::kNo) SetPagesAccess(address, length, PageAccess::kNone);
}

bool DecommitAndRemapInaccessible(uintptr_t address, size_t length) {
  // `MAP_FIXED` replaces the old pages in a single step, so no other thread can map something into
  // the range in between.
  void* const mapped = mmap(PointerTo(address), length, PROT_NONE, kAnonymous | MAP_FIXED, -1, 0);
  if (mapped == MAP_FAILED && errno == ENOMEM) return false;
  if (mapped != PointerTo(address)) ReportSystemCallFailure(errno);
  return true;
}

void DiscardPages(uintptr_t address, size_t length) {
  // Callers don't expect `errno` to change, but a failed remap sets it even when the fallback
  // succeeds.
  const int saved_errno = errno;
  // The fallback keeps the access, because changing it could also fail with `ENOMEM`, which
  // `SetPagesAccess` treats as fatal. So the pages may still be accessible afterwards.
  if (!DecommitAndRemapInaccessible(address, length))
    DecommitPages(address, length, KeepAccess::kYes);
  errno = saved_errno;
}

bool TryRecommitPages(uintptr_t address, size_t length, PageAccess access, KeepAccess keep_access) {
  // If the access was kept, there is nothing to do, as the kernel provides memory at the next
  // touch.
  return keep_access == KeepAccess::kYes || TrySetPagesAccess(address, length, access);
}

void RecommitPages(uintptr_t address, size_t length, PageAccess access, KeepAccess keep_access) {
  if (keep_access == KeepAccess::kNo) SetPagesAccess(address, length, access);
}

uintptr_t RandomPageBase() {
  // The results lie from 1 TiB up to, but not including, 1.25 TiB. Rounding down can't go below
  // the lower limit, which is itself a multiple of the page size.
  constexpr uintptr_t kLowest = uintptr_t{1} << 40, kRange = uintptr_t{1} << 38;
  const uint64_t bits = uint64_t{PartitionRandom::Next()} << 32 | PartitionRandom::Next();
  return RoundDown(kLowest + bits % kRange, SystemPageSize());
}

}  // namespace partition_arena
