#ifndef BASE_SYSTEM_VM_REGION_H_
#define BASE_SYSTEM_VM_REGION_H_

#include <stddef.h>
#include <stdint.h>

namespace base {

enum class VMRegionResult { kSuccess, kNoRegion, kError };

struct VMRegionTopInfo {
  VMRegionResult result;
  // The number of pages that are in physical memory, both private and shared pages. The number is 0
  // unless `result` is `kSuccess`.
  size_t resident_pages = 0;
};

// Examines the pages that contain the given bytes of this process's memory. The result is
// `kNoRegion` unless all of them are mapped.
VMRegionTopInfo GetVMRegionTopInfo(uintptr_t address, size_t size);

}  // namespace base

#endif  // BASE_SYSTEM_VM_REGION_H_
