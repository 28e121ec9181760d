/*
 * Wraps calls to the API table so that tests get plain return values. `Api` fetches the table
 * once, and the other functions go through it. The wrappers that use `EXPECT_EQ` record a failure
 * and carry on, so a test doesn't stop at the failed call.
 */
#include "ipc_core/testing/test_api.h"

#include <gtest/gtest.h>

#include "base/core/check.h"

namespace ipc_core {

const IpcCoreApi& Api() {
  static const IpcCoreApi api = [] {
    IpcCoreApi table;
    // The other helpers can't work without the table, so a failure ends the process here.
    CHECK(IpcCoreGetApi(&table) == Result::kOk);
    return table;
  }();
  return api;
}

void Close(Handle handle) { EXPECT_EQ(Api().Close(handle, 0, nullptr), Result::kOk); }

void CloseAll(const std::vector<Handle>& handles) {
  for (const Handle handle : handles) Close(handle);
}

std::pair<Handle, Handle> OpenPortals(Handle node) {
  std::pair<Handle, Handle> portals;
  EXPECT_EQ(Api().OpenPortals(node, 0, nullptr, &portals.first, &portals.second), Result::kOk);
  return portals;
}

Handle BoxDriverObject(Handle node, DriverHandle object) {
  const BoxContents contents{.type = BoxType::kDriverObject, .object = object};
  Handle box = kInvalidHandle;
  EXPECT_EQ(Api().Box(node, &contents, 0, nullptr, &box), Result::kOk);
  return box;
}

DriverHandle UnboxDriverObject(Handle box) {
  BoxContents contents;
  EXPECT_EQ(Api().Unbox(box, 0, nullptr, &contents), Result::kOk);
  EXPECT_EQ(contents.type, BoxType::kDriverObject);
  return contents.object;
}

Result Put(Handle portal, std::string_view data, const std::vector<Handle>& handles) {
  // The result goes to the caller unchecked, so that a test can also expect a failure.
  return Api().Put(portal, data.data(), data.size(), handles.data(), handles.size(), 0, nullptr);
}

std::optional<Received> Get(Handle source) {
  Received received;
  size_t num_bytes = 0;
  size_t num_handles = 0;
  Result result;
  // The first pass offers no room. On `kResourceExhausted` the loop relies on the sizes that the
  // call stored: for a parcel with 5 bytes and 1 handle, the second pass offers exactly 5 and 1.
  do {
    received.data.resize(num_bytes);
    received.handles.resize(num_handles);
    result = Api().Get(source, 0, nullptr, received.data.data(), &num_bytes,
                       received.handles.data(), &num_handles, nullptr);
  } while (result == Result::kResourceExhausted);
  if (result != Result::kOk) return std::nullopt;
  return received;
}

std::string GetText(Handle source) {
  const std::optional<Received> received = Get(source);
  if (!received) return "(nothing)";
  CloseAll(received->handles);
  return received->data;
}

bool IsPeerClosed(Handle portal) {
  PortalStatus status;
  EXPECT_EQ(Api().QueryPortalStatus(portal, 0, nullptr, &status), Result::kOk);
  return (status.flags & kPortalStatusPeerClosed) != 0;
}

}  // namespace ipc_core
