#ifndef FERRY_PUBLIC_SYSTEM_WRAPPED_HANDLES_H_
#define FERRY_PUBLIC_SYSTEM_WRAPPED_HANDLES_H_

#include "base/shared_memory/shared_memory.h"
#include "ferry/platform/platform_handle.h"
#include "ferry/public/system/handle.h"

// What the system hands out, as handles that messages can carry, and back. Nothing gives nothing,
// and so does a handle of another kind, which is closed.
namespace ferry {

ScopedHandle WrapPlatformHandle(PlatformHandle handle);
PlatformHandle UnwrapPlatformHandle(ScopedHandle handle);

ScopedSharedBufferHandle WrapSharedMemoryRegion(base::PlatformSharedMemoryRegion region);
base::PlatformSharedMemoryRegion UnwrapSharedMemoryRegion(ScopedSharedBufferHandle buffer);

}  // namespace ferry

#endif  // FERRY_PUBLIC_SYSTEM_WRAPPED_HANDLES_H_
