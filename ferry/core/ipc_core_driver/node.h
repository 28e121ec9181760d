#ifndef FERRY_CORE_IPC_CORE_DRIVER_NODE_H_
#define FERRY_CORE_IPC_CORE_DRIVER_NODE_H_

#include <string_view>

#include "ferry/api/types.h"
#include "ipc_core/ipc_core.h"

// What this process has once: the IPC core's table, its node, and who hears of bad messages.
namespace ferry::core {

struct NodeConfiguration {
  bool is_broker = false;
  // Otherwise the node's broker does it.
  bool allocates_shared_memory = false;
  bool enables_local_id_allocation = false;
};

// Once, before all else here and before other threads use the node.
[[nodiscard]] bool InitializeIpcCoreNode(const NodeConfiguration& configuration);

const ipc_core::IpcCoreApi& GetIpcCoreApi();
ipc_core::Handle GetIpcCoreNode();
const NodeConfiguration& GetNodeConfiguration();

// The two have the same numbers.
inline FerryResult ToFerryResult(ipc_core::Result result) {
  return static_cast<FerryResult>(result);
}

// Does nothing for no handle.
void CloseHandle(ipc_core::Handle handle);

struct PortalPair {
  // A new one.
  PortalPair();

  ipc_core::Handle first, second;
};

// Null for none.
void SetDefaultProcessErrorHandler(DefaultProcessErrorHandler handler);
void ReportToDefaultProcessErrorHandler(std::string_view text);

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_NODE_H_
