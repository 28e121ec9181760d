#ifndef FERRY_CORE_IPC_CORE_DRIVER_DRIVER_H_
#define FERRY_CORE_IPC_CORE_DRIVER_DRIVER_H_

#include <stddef.h>

#include <utility>

#include "ipc_core/ipc_core.h"

namespace ferry::core {

// The functions through which the IPC core uses the operating system. Their handles are those of
// driver_object.h.
extern const ipc_core::IpcCoreDriver kIpcCoreDriver;

// Used by functions that serialize an object for the core. `*count` is the number of bytes or
// handles for which the core has room, and a null pointer stands for no room. Replaces the number
// by `needed`, and returns whether there is enough room.
inline bool RequestRoom(size_t* count, size_t needed) {
  return (count ? std::exchange(*count, needed) : 0) >= needed;
}

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_DRIVER_H_
