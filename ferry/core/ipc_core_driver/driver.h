#ifndef FERRY_CORE_IPC_CORE_DRIVER_DRIVER_H_
#define FERRY_CORE_IPC_CORE_DRIVER_DRIVER_H_

#include <stddef.h>

#include <utility>

#include "ipc_core/ipc_core.h"

namespace ferry::core {

// The functions through which the IPC core uses the operating system. The driver handles that they
// take and return stand for the objects of driver_object.h.
extern const ipc_core::IpcCoreDriver kIpcCoreDriver;

// Returns whether the core has provided enough room for a serialized object. `*count` is the number
// of bytes or handles for which there is room, and is replaced by `needed`. If `count` is null,
// there is no room.
inline bool RequestRoom(size_t* count, size_t needed) {
  return (count ? std::exchange(*count, needed) : 0) >= needed;
}

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_DRIVER_H_
