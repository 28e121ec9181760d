#ifndef IPC_CORE_TESTING_TEST_API_H_
#define IPC_CORE_TESTING_TEST_API_H_

#include <stdint.h>

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "ipc_core/ipc_core.h"

// Short forms of the functions in `IpcCoreApi`. A function here that doesn't return a `Result`
// makes the test fail if the call fails.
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
  // The caller owns these handles, and must close them.
  std::vector<Handle> handles;
};

// Takes the next parcel from the portal `source`. If `source` is the handle of a parcel, reads the
// contents of that parcel. Returns std::nullopt if there is no parcel.
std::optional<Received> Get(Handle source);
// Takes the next parcel and returns only its bytes, or "(nothing)" if there is none. Closes the
// attached objects.
std::string GetText(Handle source);

bool IsPeerClosed(Handle portal);

}  // namespace ipc_core

#endif  // IPC_CORE_TESTING_TEST_API_H_
