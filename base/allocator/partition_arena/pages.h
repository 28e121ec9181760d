#ifndef BASE_ALLOCATOR_PARTITION_ARENA_PAGES_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_PAGES_H_

#include <stddef.h>
#include <stdint.h>

// Gets memory from the kernel and gives it back. To reserve pages means to take only their
// addresses. To commit them means to make them usable, and to decommit them means to give their
// memory back while the addresses stay reserved.
//
// Addresses and lengths are multiples of the system page size. All functions are thread-safe and
// don't allocate. The functions that can't return an error end the process when they fail.
namespace partition_arena {

enum class PageAccess { kNone, kRead, kReadWrite, kReadExecute, kReadWriteExecute };

// Whether decommitted pages stay accessible. If they do, the kernel provides new memory when a page
// is next accessed.
enum class KeepAccess : bool { kNo, kYes };

// Maps new private memory, at the address `hint` if that is free. Returns 0 on failure.
uintptr_t MapPages(uintptr_t hint, size_t length, PageAccess access);
// Calls `MapPages`, and calls it a second time if the first call fails.
uintptr_t TryMapPagesOnce(uintptr_t hint, size_t length, PageAccess access);
// Returns the `errno` of the last mapping that failed.
int LastMappingError();

// Maps memory whose address lies `offset` bytes after a multiple of `alignment`. Tries `preferred`
// first if it isn't 0, then random addresses. Returns 0 on failure.
uintptr_t ReservePagesAligned(size_t length, size_t alignment, PageAccess access, size_t offset = 0,
                              uintptr_t preferred = 0);

void UnmapPages(uintptr_t address, size_t length);
void SetPagesAccess(uintptr_t address, size_t length, PageAccess access);

// Gives the memory of the pages back to the kernel, and keeps their addresses reserved.
void DecommitPages(uintptr_t address, size_t length, KeepAccess keep_access);
// Decommits the pages by mapping new, inaccessible pages in their place. Returns false if the
// process already has as many mappings as the kernel allows.
[[nodiscard]] bool DecommitAndRemapInaccessible(uintptr_t address, size_t length);
// Calls `DecommitAndRemapInaccessible`, or `DecommitPages` if that fails. In both cases the pages
// contain only zeros when they are next committed. Leaves `errno` unchanged.
void DiscardPages(uintptr_t address, size_t length);

// Makes pages usable that are reserved or decommitted. `keep_access` is the value that was passed
// when the pages were decommitted; for reserved pages it is `kNo`.
[[nodiscard]] bool TryRecommitPages(uintptr_t address, size_t length, PageAccess access,
                                    KeepAccess keep_access);
void RecommitPages(uintptr_t address, size_t length, PageAccess access, KeepAccess keep_access);

// Returns the address of a random page between 1 TiB and 1.25 TiB. The kernel places the program,
// its libraries and the stacks far away from there.
uintptr_t RandomPageBase();

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_PAGES_H_
