#ifndef FERRY_CORE_IPC_CORE_DRIVER_NODE_H_
#define FERRY_CORE_IPC_CORE_DRIVER_NODE_H_

#include <string_view>

#include "ferry/api/types.h"
#include "ipc_core/ipc_core.h"

// What exists once in this process: the functions of the IPC core, the node, and the default
// handler for bad messages.
namespace ferry::core {

struct NodeConfiguration {
  bool is_broker = false;
  // If this is false, the node's broker allocates its shared memory.
  bool allocates_shared_memory = false;
  bool enables_local_id_allocation = false;
};

// Creates the node. Must be called once, before all other functions in this file, and before other
// threads use the node. Returns false if that fails.
[[nodiscard]] bool InitializeIpcCoreNode(const NodeConfiguration& configuration);

const ipc_core::IpcCoreApi& GetIpcCoreApi();
ipc_core::Handle GetIpcCoreNode();
const NodeConfiguration& GetNodeConfiguration();

// The cast works because both types use the same numbers.
inline FerryResult ToFerryResult(ipc_core::Result result) {
  return static_cast<FerryResult>(result);
}

// Does nothing for kInvalidHandle.
void CloseHandle(ipc_core::Handle handle);

// Two portals that are each other's peers. The caller has to close them.
struct PortalPair {
  PortalPair();

  ipc_core::Handle first, second;
};

// Sets the handler for bad messages from connections without a handler of their own. `handler` may
// be null.
void SetDefaultProcessErrorHandler(DefaultProcessErrorHandler handler);
void ReportToDefaultProcessErrorHandler(std::string_view text);

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_NODE_H_
