#ifndef FERRY_PUBLIC_SYSTEM_WRAPPED_HANDLES_H_
#define FERRY_PUBLIC_SYSTEM_WRAPPED_HANDLES_H_

#include "base/shared_memory/shared_memory.h"
#include "ferry/platform/platform_handle.h"
#include "ferry/public/system/handle.h"

// Functions that turn file descriptors, port rights and shared memory regions into Ferry handles,
// which messages can carry, and back.
//
// If the argument is invalid, the result is invalid as well. If a Ferry handle isn't of the kind
// that the function expects, the function closes the handle and returns an invalid result.
namespace ferry {

ScopedHandle WrapPlatformHandle(PlatformHandle handle);
PlatformHandle UnwrapPlatformHandle(ScopedHandle handle);

ScopedSharedBufferHandle WrapSharedMemoryRegion(base::PlatformSharedMemoryRegion region);
base::PlatformSharedMemoryRegion UnwrapSharedMemoryRegion(ScopedSharedBufferHandle buffer);

}  // namespace ferry

#endif  // FERRY_PUBLIC_SYSTEM_WRAPPED_HANDLES_H_
