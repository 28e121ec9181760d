#ifndef BASE_MEMORY_ALIGNED_MEMORY_H_
#define BASE_MEMORY_ALIGNED_MEMORY_H_

#include <stdlib.h>

#include "base/core/check.h"

namespace base {

// Memory at a multiple of `alignment`, a power of two no smaller than a pointer. It goes back with
// free(). A failure ends the process.
inline void* AlignedAlloc(size_t size, size_t alignment) {
  void* memory = nullptr;
  CHECK(posix_memalign(&memory, alignment, size) == 0 && memory);
  return memory;
}

}  // namespace base

#endif  // BASE_MEMORY_ALIGNED_MEMORY_H_
