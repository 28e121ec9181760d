// The functions of `IpcCoreApi`. Each function checks its arguments, and then calls the node,
// portal, box or parcel that the handle identifies.

#include "ipc_core/ipc_core.h"

#include <span>

#include "ipc_core/node/node.h"
#include "ipc_core/node/untrusted_peer_budget.h"
#include "ipc_core/objects/api_object.h"
#include "ipc_core/objects/box.h"
#include "ipc_core/objects/parcel_object.h"
#include "ipc_core/route/router.h"
#include "ipc_core/route/trap_list.h"

namespace ipc_core {
namespace {

// Reads `size` only after the null test. Larger sizes pass as well, so a caller may use a longer
// struct: for the 40 bytes of `BoxContents`, 40 and 48 pass, but 39 fails. Output structs need
// their `size` set before the call too.
template <typename Record>
bool IsWhole(const Record* record) {
  return record && record->size >= sizeof(Record);
}

// For optional structs. Null passes, so the code that receives the pointer has to handle null
// itself.
template <typename Record>
bool IsAbsentOrWhole(const Record* record) {
  return !record || IsWhole(record);
}

// Call this only after `IsWhole` has accepted the table. In a shorter table, the last entries
// would be read from beyond its end.
bool HasAllEntries(const IpcCoreDriver& driver) {
  return driver.Close && driver.Serialize && driver.Deserialize && driver.CreateTransports &&
         driver.ActivateTransport && driver.DeactivateTransport && driver.Transmit &&
         driver.ReportBadTransportActivity && driver.AllocateSharedMemory &&
         driver.GetSharedMemoryInfo && driver.DuplicateSharedMemory && driver.MapSharedMemory &&
         driver.GenerateRandomBytes;
}

Result Close(Handle handle, uint32_t flags, const void* options) {
  if (handle == kInvalidHandle) return Result::kInvalidArgument;
  // Declared before `object` and therefore destroyed after it, so the handle's reference is
  // released while this scope is still open.
  WithinApiCall within;
  const base::scoped_refptr<APIObject> object = APIObject::TakeFromHandle(handle);
  return object->Close();
}

Result CreateNode(const IpcCoreDriver* driver, uint32_t flags, const CreateNodeOptions* options,
                  Handle* node) {
  // The order matters: `||` stops at the first failure, so `*driver` is only dereferenced once the
  // pointer and the size are known to be good.
  if (!node || !IsWhole(driver) || !HasAllEntries(*driver) || !IsAbsentOrWhole(options))
    return Result::kInvalidArgument;
  WithinApiCall within;
  const NodeType type = flags & kCreateNodeAsBroker ? NodeType::kBroker : NodeType::kNonBroker;
  *node = APIObject::ReleaseAsHandle(base::MakeRefCounted<Node>(type, *driver, options));
  return Result::kOk;
}

Result ConnectNode(Handle node_handle, DriverHandle transport, size_t num_initial_portals,
                   uint32_t flags, const void* options, Handle* initial_portals) {
  Node* node = ObjectAs<Node>(node_handle);
  // Up to the call of `node->ConnectNode`, each return leaves `transport` with the caller. A new
  // check of the arguments belongs before that call, because the node consumes the transport.
  if (!node || transport == kInvalidDriverHandle || num_initial_portals == 0 || !initial_portals)
    return Result::kInvalidArgument;
  // 12 portals pass and 13 give `kOutOfRange`, while 0 has already given `kInvalidArgument` above.
  if (num_initial_portals > kMaxInitialPortals) return Result::kOutOfRange;
  const auto* connect_options = static_cast<const ConnectNodeOptions*>(options);
  if (!IsAbsentOrWhole(connect_options)) return Result::kInvalidArgument;
  WithinApiCall within;
  return node->ConnectNode(transport, flags, connect_options,
                           {initial_portals, num_initial_portals});
}

Result OpenPortals(Handle node, uint32_t flags, const void* options, Handle* portal0,
                   Handle* portal1) {
  // The node is only checked and not passed on: `OpenPair` connects the two routers without it.
  if (!ObjectAs<Node>(node) || !portal0 || !portal1) return Result::kInvalidArgument;
  WithinApiCall within;
  auto [first, second] = Router::OpenPair();
  *portal0 = APIObject::ReleaseAsHandle(std::move(first));
  *portal1 = APIObject::ReleaseAsHandle(std::move(second));
  return Result::kOk;
}

Result MergePortals(Handle first, Handle second, uint32_t flags, const void* options) {
  Router* first_router = ObjectAs<Router>(first);
  Router* second_router = ObjectAs<Router>(second);
  if (!first_router || !second_router) return Result::kInvalidArgument;
  WithinApiCall within;
  const Result result = first_router->Merge(*second_router);
  if (result != Result::kOk) return result;
  // The handles are taken only after the merge has succeeded, so after a failure the caller still
  // owns both portals. The returned references are dropped at once, which releases what the
  // handles held.
  APIObject::TakeFromHandle(first);
  APIObject::TakeFromHandle(second);
  return Result::kOk;
}

// The assignment replaces the entire struct, including the `size` that the caller has set.
Result QueryPortalStatus(Handle portal, uint32_t flags, const void* options, PortalStatus* status) {
  Router* router = ObjectAs<Router>(portal);
  if (!router || !IsWhole(status)) return Result::kInvalidArgument;
  *status = router->QueryStatus();
  return Result::kOk;
}

Result Put(Handle portal, const void* data, size_t num_bytes, const Handle* handles,
           size_t num_handles, uint32_t flags, const void* options) {
  Router* router = ObjectAs<Router>(portal);
  // A null pointer is fine if its count is 0. An empty parcel without handles thus passes, even
  // with null for both `data` and `handles`.
  if (!router || (num_bytes && !data) || (num_handles && !handles)) return Result::kInvalidArgument;
  WithinApiCall within;
  return router->Put({static_cast<const uint8_t*>(data), num_bytes}, {handles, num_handles});
}

Result BeginPut(Handle portal, uint32_t flags, const void* options, void** data, size_t* num_bytes,
                Transaction* transaction) {
  Router* router = ObjectAs<Router>(portal);
  // Without `transaction`, the caller would have no means to end the put.
  if (!router || !transaction) return Result::kInvalidArgument;
  WithinApiCall within;
  return router->BeginPut(flags, data, num_bytes, transaction);
}

Result EndPut(Handle portal, Transaction transaction, size_t num_bytes_produced,
              const Handle* handles, size_t num_handles, uint32_t flags, const void* options) {
  Router* router = ObjectAs<Router>(portal);
  // 0 never counts as a transaction here. The reserved size isn't known in this function, so
  // `num_bytes_produced` goes to the router unchecked.
  if (!router || !transaction || (num_handles && !handles)) return Result::kInvalidArgument;
  WithinApiCall within;
  return router->EndPut(transaction, num_bytes_produced, {handles, num_handles}, flags);
}

Result Get(Handle source, uint32_t flags, const void* options, void* data, size_t* num_bytes,
           Handle* handles, size_t* num_handles, Handle* parcel) {
  WithinApiCall within;
  // `ObjectAs` yields null if the object has another type, so the source is tried as a portal
  // first and then as a parcel. Nodes and boxes match neither and reach the last return.
  if (Router* router = ObjectAs<Router>(source))
    return router->Get(flags, data, num_bytes, handles, num_handles, parcel);
  if (ParcelObject* object = ObjectAs<ParcelObject>(source))
    return object->Get(flags, data, num_bytes, handles, num_handles, parcel);
  return Result::kInvalidArgument;
}

Result BeginGet(Handle source, uint32_t flags, const void* options, const void** data,
                size_t* num_bytes, Handle* handles, size_t* num_handles, Transaction* transaction) {
  // Checked before anything begins: a get that the caller can't end would keep blocking later gets
  // on the source.
  if (!transaction) return Result::kInvalidArgument;
  WithinApiCall within;
  if (Router* router = ObjectAs<Router>(source))
    return router->BeginGet(flags, data, num_bytes, handles, num_handles, transaction);
  if (ParcelObject* object = ObjectAs<ParcelObject>(source))
    return object->BeginGet(flags, data, num_bytes, handles, num_handles, transaction);
  return Result::kInvalidArgument;
}

Result EndGet(Handle source, Transaction transaction, uint32_t flags, const void* options,
              Handle* parcel) {
  WithinApiCall within;
  if (Router* router = ObjectAs<Router>(source)) return router->EndGet(transaction, flags, parcel);
  // The parcel object gets no `flags`, so `kEndGetAbort` makes a difference only for portals.
  if (ParcelObject* object = ObjectAs<ParcelObject>(source))
    return object->EndGet(transaction, parcel);
  return Result::kInvalidArgument;
}

Result Trap(Handle portal, const TrapConditions* conditions, TrapEventHandler handler,
            uint64_t context, uint32_t flags, const void* options, uint32_t* satisfied_flags,
            PortalStatus* status) {
  Router* router = ObjectAs<Router>(portal);
  if (!router || !IsWhole(conditions) || !handler || !IsAbsentOrWhole(status))
    return Result::kInvalidArgument;
  // `handler` and `context` together identify the trap to remove. `conditions` must be whole in
  // this case too, although its values aren't used.
  if (flags & kTakeTrapBack) return router->TakeTrapBack(handler, context);
  return router->AddTrap(*conditions, handler, context, satisfied_flags, status);
}

Result Reject(Handle parcel, uint64_t context, uint32_t flags, const void* options) {
  // The handle is only looked up and not taken, so the caller still has to close the parcel
  // afterwards.
  ParcelObject* object = ObjectAs<ParcelObject>(parcel);
  if (!object) return Result::kInvalidArgument;
  WithinApiCall within;
  return object->Reject(context);
}

Result MakeBox(Handle node_handle, const BoxContents* contents, uint32_t flags, const void* options,
               Handle* box) {
  const Node* node = ObjectAs<Node>(node_handle);
  if (!node || !IsWhole(contents) || !box) return Result::kInvalidArgument;
  switch (contents->type) {
    case BoxType::kDriverObject:
      // A driver object needs a real handle, and is paired with the node's driver table, whose
      // functions work on it. For an application object, the value means nothing to the core, so 0
      // is accepted there.
      if (contents->object == kInvalidDriverHandle) return Result::kInvalidArgument;
      *box = APIObject::ReleaseAsHandle(
          base::MakeRefCounted<Box>(DriverObject(node->driver(), contents->object)));
      return Result::kOk;
    case BoxType::kApplicationObject:
      *box = APIObject::ReleaseAsHandle(base::MakeRefCounted<Box>(
          ApplicationObject(contents->object, contents->serializer, contents->destructor)));
      return Result::kOk;
    // `kSubparcel` ends up here, as do numbers outside the enum. No box is made, so the caller
    // keeps the object.
    default:
      return Result::kUnimplemented;
  }
}

Result Unbox(Handle box_handle, uint32_t flags, const void* options, BoxContents* contents) {
  Box* box = ObjectAs<Box>(box_handle);
  if (!box || !IsWhole(contents)) return Result::kInvalidArgument;
  // Peeking has to return before the handle is taken, since the box must stay usable through it.
  if (flags & kUnboxPeek) return box->Peek(*contents);
  // From here on the handle is used up, even if `Unbox` then fails because the box is empty.
  // `consumed` holds the reference that keeps the raw pointer `box` valid until the function
  // returns.
  const base::scoped_refptr<APIObject> consumed = APIObject::TakeFromHandle(box_handle);
  return box->Unbox(*contents);
}

// `size` isn't listed and so keeps its default, the size of the table. Designated initializers
// must follow the order of the declaration. A function that is added to `IpcCoreApi` but not here
// would be a null pointer in the table.
constexpr IpcCoreApi kApi = {
    .Close = Close,
    .CreateNode = CreateNode,
    .ConnectNode = ConnectNode,
    .OpenPortals = OpenPortals,
    .MergePortals = MergePortals,
    .QueryPortalStatus = QueryPortalStatus,
    .Put = Put,
    .BeginPut = BeginPut,
    .EndPut = EndPut,
    .Get = Get,
    .BeginGet = BeginGet,
    .EndGet = EndGet,
    .Trap = Trap,
    .Reject = Reject,
    .Box = MakeBox,
    .Unbox = Unbox,
};

}  // namespace

// Copying the table also overwrites `api->size`, which tells the caller how much was filled. For
// example, a caller that passes 144 gets 136 back, and the bytes after that stay untouched. With
// 128, nothing is written.
Result IpcCoreGetApi(IpcCoreApi* api) {
  if (!IsWhole(api)) return Result::kInvalidArgument;
  *api = kApi;
  return Result::kOk;
}

// Takes no handle, because the answer covers the entire process, and routers can go on forwarding
// after their handles are gone.
bool HasUnfinishedRoutes() { return Router::IsAnyGivenUp(); }

}  // namespace ipc_core
