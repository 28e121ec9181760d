#include "base/system/vm_region.h"

#include <errno.h>
#include <sys/mman.h>

#include <algorithm>

#include "base/system/sys_info.h"

namespace base {

VMRegionTopInfo GetVMRegionTopInfo(uintptr_t address, size_t size) {
  if (size > UINTPTR_MAX - address) return {VMRegionResult::kError};
  if (size == 0) return {VMRegionResult::kSuccess};
  const size_t page_size = GetPageSize();
  const size_t end_page = (address + size - 1) / page_size + 1;

  size_t resident_pages = 0;
  unsigned char states[1024];
  for (size_t page = address / page_size; page < end_page; page += std::size(states)) {
    const size_t count = std::min(end_page - page, std::size(states));
    if (mincore(reinterpret_cast<void*>(page * page_size), count * page_size, states) != 0)
      return {errno == ENOMEM ? VMRegionResult::kNoRegion : VMRegionResult::kError};
    resident_pages += std::count_if(states, states + count, [](int state) { return state & 1; });
  }
  return {VMRegionResult::kSuccess, resident_pages};
}

}  // namespace base
