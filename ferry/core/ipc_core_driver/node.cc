#include "ferry/core/ipc_core_driver/node.h"

#include <atomic>

#include "base/core/check.h"
#include "ferry/core/ipc_core_driver/driver.h"

namespace ferry::core {
namespace {

ipc_core::Handle g_node = ipc_core::kInvalidHandle;
constinit NodeConfiguration g_configuration;
constinit std::atomic<DefaultProcessErrorHandler> g_default_error_handler = nullptr;

}  // namespace

bool InitializeIpcCoreNode(const NodeConfiguration& configuration) {
  g_configuration = configuration;
  const ipc_core::CreateNodeOptions options = {
      .memory_flags = ipc_core::kMemoryFixedParcelCapacity,
      .enabled_features = &ipc_core::kFeatureLocalIdAllocation,
      .num_enabled_features = configuration.enables_local_id_allocation ? 1u : 0u};
  return GetIpcCoreApi().CreateNode(&kIpcCoreDriver,
                                    configuration.is_broker ? ipc_core::kCreateNodeAsBroker : 0,
                                    &options, &g_node) == ipc_core::Result::kOk;
}

const ipc_core::IpcCoreApi& GetIpcCoreApi() {
  static const ipc_core::IpcCoreApi api = [] {
    ipc_core::IpcCoreApi table = {};
    CHECK(ipc_core::IpcCoreGetApi(&table) == ipc_core::Result::kOk);
    return table;
  }();
  return api;
}

ipc_core::Handle GetIpcCoreNode() { return g_node; }

const NodeConfiguration& GetNodeConfiguration() { return g_configuration; }

void CloseHandle(ipc_core::Handle handle) {
  if (handle != ipc_core::kInvalidHandle) GetIpcCoreApi().Close(handle, 0, nullptr);
}

PortalPair::PortalPair() {
  CHECK(GetIpcCoreApi().OpenPortals(g_node, 0, nullptr, &first, &second) == ipc_core::Result::kOk);
}

void SetDefaultProcessErrorHandler(DefaultProcessErrorHandler handler) {
  g_default_error_handler = handler;
}

void ReportToDefaultProcessErrorHandler(std::string_view text) {
  const ProcessErrorDetails details = {.text_length = static_cast<uint32_t>(text.size()),
                                       .text = text.data()};
  if (const DefaultProcessErrorHandler handler = g_default_error_handler) handler(&details);
}

}  // namespace ferry::core
