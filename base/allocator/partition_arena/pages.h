#ifndef BASE_ALLOCATOR_PARTITION_ARENA_PAGES_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_PAGES_H_

#include <stddef.h>
#include <stdint.h>

// How the heap gets memory from the kernel. Addresses and lengths are multiples of the system
// page. Any thread may call; nothing here allocates. A failure that a function doesn't return ends
// the process.
namespace partition_arena {

enum class PageAccess { kNone, kRead, kReadWrite, kReadExecute, kReadWriteExecute };

// Whether decommitted pages stay accessible, so that they are recommitted by touching them.
enum class KeepAccess : bool { kNo, kYes };

// Fresh private memory, at `hint` if the kernel agrees, or 0.
uintptr_t MapPages(uintptr_t hint, size_t length, PageAccess access);
// The same with a second attempt.
uintptr_t TryMapPagesOnce(uintptr_t hint, size_t length, PageAccess access);
// The `errno` of the last mapping that failed.
int LastMappingError();

// Memory that starts `offset` bytes after a multiple of `alignment`, at a random place unless
// `preferred` is given and free, or 0.
uintptr_t ReservePagesAligned(size_t length, size_t alignment, PageAccess access, size_t offset = 0,
                              uintptr_t preferred = 0);

void UnmapPages(uintptr_t address, size_t length);
void SetPagesAccess(uintptr_t address, size_t length, PageAccess access);

// Gives the memory back and keeps the addresses.
void DecommitPages(uintptr_t address, size_t length, KeepAccess keep_access);
// The same by a new inaccessible mapping. False when the process has too many mappings.
[[nodiscard]] bool DecommitAndRemapInaccessible(uintptr_t address, size_t length);
// One of the two, so that the pages read as zero when they are next committed. Keeps `errno`.
void DiscardPages(uintptr_t address, size_t length);

// Makes reserved or decommitted pages usable. `keep_access` is what they were decommitted with.
[[nodiscard]] bool TryRecommitPages(uintptr_t address, size_t length, PageAccess access,
                                    KeepAccess keep_access);
void RecommitPages(uintptr_t address, size_t length, PageAccess access, KeepAccess keep_access);

// A page in the 256 GiB from 1 TiB on, far from what the loader and the stacks use.
uintptr_t RandomPageBase();

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_PAGES_H_
