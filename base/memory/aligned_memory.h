#ifndef BASE_MEMORY_ALIGNED_MEMORY_H_
#define BASE_MEMORY_ALIGNED_MEMORY_H_

#include <stdlib.h>

#include "base/core/check.h"

namespace base {

// Allocates memory whose address is a multiple of `alignment`. `alignment` must be a power of two,
// and at least the size of a pointer. Release the memory with `free`. Ends the process on failure.
inline void* AlignedAlloc(size_t size, size_t alignment) {
  void* memory = nullptr;
  CHECK(posix_memalign(&memory, alignment, size) == 0 && memory);
  return memory;
}

}  // namespace base

#endif  // BASE_MEMORY_ALIGNED_MEMORY_H_
