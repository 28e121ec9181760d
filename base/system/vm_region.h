#ifndef BASE_SYSTEM_VM_REGION_H_
#define BASE_SYSTEM_VM_REGION_H_

#include <stddef.h>
#include <stdint.h>

namespace base {

enum class VMRegionResult { kSuccess, kNoRegion, kError };

struct VMRegionTopInfo {
  VMRegionResult result;
  // Private and shared ones; 0 without success.
  size_t resident_pages = 0;
};

// About the pages of this process that the bytes lie on. There is no region unless all are mapped.
VMRegionTopInfo GetVMRegionTopInfo(uintptr_t address, size_t size);

}  // namespace base

#endif  // BASE_SYSTEM_VM_REGION_H_
