#ifndef IPC_CORE_TESTING_TEST_API_H_
#define IPC_CORE_TESTING_TEST_API_H_

#include <stdint.h>

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "ipc_core/ipc_core.h"

// Short forms of the API's entries. Those without a result fail the test unless they succeed.
namespace ipc_core {

const IpcCoreApi& Api();

void Close(Handle handle);
void CloseAll(const std::vector<Handle>& handles);

std::pair<Handle, Handle> OpenPortals(Handle node);
Handle BoxDriverObject(Handle node, DriverHandle object);
DriverHandle UnboxDriverObject(Handle box);

Result Put(Handle portal, std::string_view data, const std::vector<Handle>& handles = {});

struct Received {
  std::string data;
  // The caller's.
  std::vector<Handle> handles;
};

// The next parcel of a portal, or what a parcel holds. Nothing if there is none.
std::optional<Received> Get(Handle source);
// Only its bytes, or "(nothing)". Attachments are closed.
std::string GetText(Handle source);

bool IsPeerClosed(Handle portal);

}  // namespace ipc_core

#endif  // IPC_CORE_TESTING_TEST_API_H_
