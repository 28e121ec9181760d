#ifndef FERRY_CORE_IPC_CORE_DRIVER_DRIVER_H_
#define FERRY_CORE_IPC_CORE_DRIVER_DRIVER_H_

#include <stddef.h>

#include <utility>

#include "ipc_core/ipc_core.h"

namespace ferry::core {

// The operating system as the IPC core sees it. Its handles are those of driver_object.h.
extern const ipc_core::IpcCoreDriver kIpcCoreDriver;

// How a serializer answers the core, whose `*count` gives the room that it has, or none if null:
// tells how much is needed, and whether that fits.
inline bool RequestRoom(size_t* count, size_t needed) {
  return (count ? std::exchange(*count, needed) : 0) >= needed;
}

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_DRIVER_H_
