#ifndef IPC_CORE_IPC_CORE_H_
#define IPC_CORE_IPC_CORE_H_

#include <stddef.h>
#include <stdint.h>

// The IPC core passes messages between processes. An application opens a pair of connected portals.
// What it puts on one portal can be taken from the other, even if the other portal is in another
// process.
//
//   node       One process's part in the IPC core.
//   node link  Connects two nodes over a transport.
//   route      Connects two portals, over as many node links as needed.
//   portal     One end of a route. The portal at the other end is its peer.
//   parcel     One message: bytes and attached handles, which are portals and boxes.
//   box        Contains an object that isn't a portal, so that a parcel can carry the object.
//   trap       Calls a function of the application once when a portal changes.
//   broker     A node that names other nodes and introduces them to each other.
//   driver     The functions through which the core uses the operating system.
//
// A portal that is attached to a parcel moves to the node that receives the parcel. Parcels that
// are on their way to the portal at this moment still arrive, exactly once and in order.
//
// 1. `IpcCoreGetApi` fills the table of functions that are used for everything else.
// 2. `CreateNode` creates the process's node, with an `IpcCoreDriver` that provides transports,
//    shared memory and random bytes.
// 3. `OpenPortals` returns a pair of portals on one node. `ConnectNode` returns portals whose peers
//    are on the node at the other end of a transport. All these portals can be used at once.
// 4. `Put` sends a parcel, `Get` receives one, and `Trap` tells when there is something to receive.
// 5. `Close` closes a portal. Its peer still receives everything that was put on the portal, and
//    then learns that the portal is closed.
//
// Users of the core need only this header. `route/router.h` explains how the core works inside.
namespace ipc_core {

enum class Result : uint32_t {
  kOk = 0,
  kUnknown = 2,
  kInvalidArgument = 3,
  kNotFound = 5,
  kAlreadyExists = 6,
  kResourceExhausted = 8,
  kFailedPrecondition = 9,
  kAborted = 10,
  kOutOfRange = 11,
  kUnimplemented = 12,
  kUnavailable = 14,
};

// Identifies a node, a portal, a box or a parcel. The owner of a handle holds a reference to the
// object, and releases it with `IpcCoreApi::Close`.
using Handle = uint64_t;
inline constexpr Handle kInvalidHandle = 0;

// Identifies an object of the driver, such as a transport or a region of shared memory. The core
// only passes it back to the driver's functions.
using DriverHandle = uint64_t;
inline constexpr DriverHandle kInvalidDriverHandle = 0;

// Identifies a two-phase put or get. `BeginPut` and `BeginGet` return a `Transaction`, which the
// caller passes to `EndPut` or `EndGet`.
using Transaction = uint64_t;

// ---- The driver, which the application provides ----

struct SharedMemoryInfo {
  uint64_t size = sizeof(SharedMemoryInfo);
  uint64_t region_num_bytes = 0;
};

struct TransportActivityOptions {
  uint64_t size = sizeof(TransportActivityOptions);
  // An optional object of the driver that belongs to the message. The core takes ownership of the
  // envelope, and closes it when it destroys the parcel that the message carried.
  DriverHandle envelope = kInvalidDriverHandle;
};

// A flag for `DeactivateTransport`: the transport stays open until the driver has sent all
// messages. Without this flag, messages may be lost if the other node doesn't make room for them
// soon.
inline constexpr uint32_t kDeactivateAfterSending = 1;

// Flags for `TransportActivityHandler`. A call without flags delivers a message. A call with
// `kTransportActivityError` reports that the transport has failed.
inline constexpr uint32_t kTransportActivityError = 1;
// Reports that the transport was deactivated. The driver makes the call with this flag last, after
// all its other calls for the transport have returned.
inline constexpr uint32_t kTransportActivityDeactivated = 2;

// The function that the driver calls when something happens on a transport. The driver makes only
// one call at a time for each transport. `listener` is the handle that the core gave to
// `ActivateTransport`. The core takes ownership of `driver_handles`.
//
// If the function returns anything but `kOk` or `kUnimplemented`, the core has rejected the
// message. The driver must then call the function again, with `kTransportActivityError`.
using TransportActivityHandler = Result (*)(Handle listener, const void* data, size_t num_bytes,
                                            const DriverHandle* driver_handles,
                                            size_t num_driver_handles, uint32_t flags,
                                            const TransportActivityOptions* options);

// The functions through which the core uses the operating system. All thirteen are required, and
// the core calls them on any thread. The table must outlive every node that was created with it.
struct IpcCoreDriver {
  uint64_t size = sizeof(IpcCoreDriver);

  Result (*Close)(DriverHandle handle, uint32_t flags, const void* options);

  // Turns an object of the driver into bytes and handles that `transport` can carry, and consumes
  // the object. If that fails, the object stays as it is, and the result tells the reason:
  // - `kResourceExhausted`: `data` or `handles` is too small. The needed sizes are written to
  //   `num_bytes` and `num_handles`. If one of these pointers is null, the size is taken as 0.
  // - `kAborted`: the object can be serialized, but `transport` is `kInvalidDriverHandle`.
  // - `kInvalidArgument`: the object can't be serialized for any transport.
  // - Any other error: `transport` can't carry this object, so the core sends the object through
  //   the broker. To find out whether `transport` can carry an object, the core calls this function
  //   without buffers.
  Result (*Serialize)(DriverHandle handle, DriverHandle transport, uint32_t flags,
                      const void* options, void* data, size_t* num_bytes, DriverHandle* handles,
                      size_t* num_handles);
  Result (*Deserialize)(const void* data, size_t num_bytes, const DriverHandle* handles,
                        size_t num_handles, DriverHandle transport, uint32_t flags,
                        const void* options, DriverHandle* handle);

  // Creates two transports that are connected to each other. `new_transport0` is meant for the node
  // at the other end of `transport0`, and `new_transport1` for the node at the other end of
  // `transport1`.
  Result (*CreateTransports)(DriverHandle transport0, DriverHandle transport1, uint32_t flags,
                             const void* options, DriverHandle* new_transport0,
                             DriverHandle* new_transport1);
  Result (*ActivateTransport)(DriverHandle transport, Handle listener,
                              TransportActivityHandler handler, uint32_t flags,
                              const void* options);
  Result (*DeactivateTransport)(DriverHandle transport, uint32_t flags, const void* options);

  // Sends one message and consumes `handles`. Messages arrive whole and in order. Messages that are
  // sent before `transport` is activated wait until then.
  Result (*Transmit)(DriverHandle transport, const void* data, size_t num_bytes,
                     const DriverHandle* handles, size_t num_handles, uint32_t flags,
                     const void* options);

  // Reports that the application has rejected a parcel that came over `transport`. `context` is the
  // value that the application passed to `IpcCoreApi::Reject`.
  Result (*ReportBadTransportActivity)(DriverHandle transport, uint64_t context, uint32_t flags,
                                       const void* options);

  Result (*AllocateSharedMemory)(size_t num_bytes, uint32_t flags, const void* options,
                                 DriverHandle* memory);
  Result (*GetSharedMemoryInfo)(DriverHandle memory, uint32_t flags, const void* options,
                                SharedMemoryInfo* info);
  Result (*DuplicateSharedMemory)(DriverHandle memory, uint32_t flags, const void* options,
                                  DriverHandle* new_memory);
  // Maps the whole region for reading and writing. It stays mapped until `mapping` is closed.
  Result (*MapSharedMemory)(DriverHandle memory, uint32_t flags, const void* options,
                            void** address, DriverHandle* mapping);

  Result (*GenerateRandomBytes)(size_t num_bytes, uint32_t flags, const void* options,
                                void* buffer);
};

// ---- Nodes ----

inline constexpr uint32_t kCreateNodeAsBroker = 1;

// A flag for `CreateNodeOptions::memory_flags`: the node never adds shared memory to a node link to
// make room for the bytes of parcels.
inline constexpr uint32_t kMemoryFixedParcelCapacity = 1;

// A feature for `CreateNodeOptions`. If both nodes of a node link have it, each node takes the ids
// of new sublinks and buffers from its own counters, instead of counters in shared memory.
inline constexpr uint32_t kFeatureLocalIdAllocation = 0xA110C002;

struct CreateNodeOptions {
  uint64_t size = sizeof(CreateNodeOptions);
  uint32_t memory_flags = 0;
  const uint32_t* enabled_features = nullptr;
  uint64_t num_enabled_features = 0;
  // Features that stay disabled even if `enabled_features` lists them.
  const uint32_t* disabled_features = nullptr;
  uint64_t num_disabled_features = 0;
};

inline constexpr size_t kMaxInitialPortals = 12;

// Flags for `ConnectNode`. `kConnectNodeToBroker` says that the other node is a broker.
inline constexpr uint32_t kConnectNodeToBroker = 1;
// The other node's broker becomes this node's broker too. The other node must connect with
// `kConnectNodeShareBroker`.
inline constexpr uint32_t kConnectNodeInheritBroker = 2;
// This node's broker becomes the other node's broker too. The other node must connect with
// `kConnectNodeInheritBroker`.
inline constexpr uint32_t kConnectNodeShareBroker = 4;
// This node never allocates shared memory itself, but asks its broker for it. Set this flag in
// processes that aren't allowed to allocate shared memory.
inline constexpr uint32_t kConnectNodeToAllocationDelegate = 8;
// The other process is untrusted. This node ignores the name that the other node claims to have,
// and never introduces it to other nodes. The node link ends when the other node exceeds one of the
// `UntrustedPeerLimits`.
inline constexpr uint32_t kConnectNodeToUntrustedPeer = 16;

// ---- Portals ----

// Flags of a `PortalStatus`. `kPortalStatusPeerClosed` says that the peer is closed or can't be
// reached any more, and that no further parcel will arrive.
inline constexpr uint32_t kPortalStatusPeerClosed = 1;
// No further parcel will arrive, and the application has taken every parcel that has arrived.
inline constexpr uint32_t kPortalStatusDead = 2;

struct PortalStatus {
  uint64_t size = sizeof(PortalStatus);
  uint32_t flags = 0;
  // The number of parcels that can be taken now.
  uint64_t num_local_parcels = 0;
  // The number of bytes in all parcels that can be taken now.
  uint64_t num_local_bytes = 0;
};

// For `BeginPut`: reserves fewer bytes than requested if there is no room for all of them.
inline constexpr uint32_t kBeginPutAllowPartial = 1;
// For `EndPut`: discards the parcel instead of sending it.
inline constexpr uint32_t kEndPutAbort = 1;
// For `Get`: takes as many bytes and handles as fit into the caller's buffers. The rest is lost,
// unless the caller also asks for a handle to the parcel.
inline constexpr uint32_t kGetPartial = 1;
// For `BeginGet`: takes as many handles as fit into the caller's buffer.
inline constexpr uint32_t kBeginGetPartial = 1;
// For `BeginGet`: removes the parcel from the portal at once, so that further gets can begin before
// this one ends.
inline constexpr uint32_t kBeginGetOverlapped = 2;
// For `EndGet`: leaves the parcel in the portal. If the get began with `kBeginGetOverlapped`, the
// parcel is no longer in the portal, and is destroyed.
inline constexpr uint32_t kEndGetAbort = 1;

// ---- Traps ----

// Conditions of a trap, and flags of its event. `kTrapRemoved` is set only in events. It says that
// the portal was closed, merged or sent to another node before the trap's condition became true.
inline constexpr uint32_t kTrapRemoved = 1;
inline constexpr uint32_t kTrapPeerClosed = 2;
inline constexpr uint32_t kTrapDead = 4;
inline constexpr uint32_t kTrapAboveMinLocalParcels = 8;
inline constexpr uint32_t kTrapAboveMinLocalBytes = 16;
// This condition is true only at the moment when a parcel arrives. Parcels that arrived before the
// trap was installed don't count.
inline constexpr uint32_t kTrapNewLocalParcel = 128;
// Says that the handler was called from within a function of `IpcCoreApi`, and not by one of the
// driver's own threads. Set only in events.
inline constexpr uint32_t kTrapWithinApiCall = 512;

// A flag for `Trap`: removes a trap instead of installing one.
inline constexpr uint32_t kTakeTrapBack = 1;

struct TrapConditions {
  uint64_t size = sizeof(TrapConditions);
  uint32_t flags = 0;
  uint64_t min_local_parcels = 0;
  uint64_t min_local_bytes = 0;
};

struct TrapEvent {
  uint64_t size = sizeof(TrapEvent);
  uint64_t context = 0;
  uint32_t condition_flags = 0;
  // The status of the portal when the trap fired. The pointer is valid only until the handler
  // returns.
  const PortalStatus* status = nullptr;
};

// Handles the event of a trap. The core calls the handler on the thread that has changed the
// portal, and holds no lock during the call.
using TrapEventHandler = void (*)(const TrapEvent* event);

// ---- Boxes ----

enum class BoxType : uint32_t {
  kDriverObject = 0,
  kApplicationObject = 1,
  // The handle of a parcel. When an application object has moved to another node, its box there
  // contains a parcel with the serialized object.
  kSubparcel = 2,
};

// Serializes an application object. The core calls this function only when the object has to move
// to another node. The function must return one of these:
// - `kResourceExhausted`: `data` or `handles` is too small. The function must write the needed
//   sizes to `num_bytes` and `num_handles`. If one of these pointers is null, the size is taken as
//   0.
// - `kOk`: all bytes and handles are written. The core takes ownership of the handles.
// - `kFailedPrecondition`: the object can't leave this node. The core then disconnects the route
//   over which the object was sent.
using ApplicationObjectSerializer = Result (*)(uint64_t object, uint32_t flags, const void* options,
                                               void* data, size_t* num_bytes, Handle* handles,
                                               size_t* num_handles);
// Destroys an application object. The core also calls this function after the object was
// serialized, but not if `Unbox` has taken the object out of its box.
using ApplicationObjectDestructor = void (*)(uint64_t object, uint32_t flags, const void* options);

struct BoxContents {
  uint64_t size = sizeof(BoxContents);
  BoxType type = BoxType::kDriverObject;
  // The contents of the box. Depending on `type`, this is a handle of the driver, a value of the
  // application, or the handle of a parcel.
  uint64_t object = 0;
  ApplicationObjectSerializer serializer = nullptr;
  ApplicationObjectDestructor destructor = nullptr;
};

// A flag for `Unbox`: describes the contents and leaves them in the box.
inline constexpr uint32_t kUnboxPeek = 1;

// ---- The API ----

// The functions of the core. Rules for all of them:
// - They may be called on any thread, even by the handler of a trap, and never block.
// - A function that takes handles consumes them only if it returns `kOk`, unless its comment says
//   something else.
// - The first member of each struct, `size`, is the size of the struct. Functions return
//   `kInvalidArgument` if a struct is too small.
// - Functions also return `kInvalidArgument` if a handle is null or identifies an object of the
//   wrong type, or if a required output parameter is null.
// - Flags and options that the comment of a function doesn't mention are ignored.
struct IpcCoreApi {
  uint64_t size = sizeof(IpcCoreApi);

  // Closes a node, a portal, a box or a parcel. Closing a node shuts it down. Closing a box or a
  // parcel destroys it, together with everything that it still contains.
  Result (*Close)(Handle handle, uint32_t flags, const void* options);

  Result (*CreateNode)(const IpcCoreDriver* driver, uint32_t flags,
                       const CreateNodeOptions* options, Handle* node);

  // Connects `node` to the node at the other end of `transport`, and creates `num_initial_portals`
  // portals. Returns `kInvalidArgument` if this number is 0, and `kOutOfRange` if it is higher than
  // `kMaxInitialPortals`.
  //
  // The other node has to call `ConnectNode` as well. Portals with the same index on the two nodes
  // are then each other's peers. If the other node asks for fewer portals, the peers of the
  // remaining portals count as closed. If the handshake fails, all peers count as closed.
  //
  // `options` is null or points to the `ConnectNodeOptions` of node/untrusted_peer_budget.h.
  //
  // Consumes `transport` even if the function fails, with one exception: the caller keeps it if
  // `node`, `num_initial_portals`, `options` or `initial_portals` is invalid.
  Result (*ConnectNode)(Handle node, DriverHandle transport, size_t num_initial_portals,
                        uint32_t flags, const void* options, Handle* initial_portals);

  Result (*OpenPortals)(Handle node, uint32_t flags, const void* options, Handle* portal0,
                        Handle* portal1);

  // Connects the peers of two portals to each other, and consumes both portals. Returns
  // `kFailedPrecondition` if anything was ever put on or taken from one of the portals, and
  // `kInvalidArgument` if they are each other's peers.
  Result (*MergePortals)(Handle first, Handle second, uint32_t flags, const void* options);

  Result (*QueryPortalStatus)(Handle portal, uint32_t flags, const void* options,
                              PortalStatus* status);

  // Sends a copy of the data together with the portals and boxes in `handles`. Returns `kNotFound`
  // if the peer is known to be closed. Returns `kInvalidArgument` if a handle can't be sent,
  // because it
  // - is listed twice,
  // - is `portal` itself, or its peer on this node, or
  // - is a portal on which a two-phase get hasn't ended.
  Result (*Put)(Handle portal, const void* data, size_t num_bytes, const Handle* handles,
                size_t num_handles, uint32_t flags, const void* options);

  // Begins a two-phase put, in which the caller writes the bytes directly into the parcel.
  // `num_bytes` holds the number of bytes to reserve, and receives the number that was reserved.
  Result (*BeginPut)(Handle portal, uint32_t flags, const void* options, void** data,
                     size_t* num_bytes, Transaction* transaction);
  // Ends a two-phase put: sends the first `num_bytes_produced` bytes together with the portals and
  // boxes in `handles`, for which the rules of `Put` apply. Returns `kInvalidArgument` if
  // `num_bytes_produced` is higher than the number of reserved bytes. The caller can then call
  // `EndPut` again.
  Result (*EndPut)(Handle portal, Transaction transaction, size_t num_bytes_produced,
                   const Handle* handles, size_t num_handles, uint32_t flags, const void* options);

  // Takes the next parcel from the portal `source`. If `source` is the handle of a parcel, reads
  // that parcel. If `parcel` isn't null, it receives a handle to the parcel.
  //
  // Before the call, `num_bytes` and `num_handles` must hold the sizes of the caller's buffers. A
  // null pointer stands for a size of 0. After the call, `num_bytes` and `num_handles` hold the
  // numbers of bytes and handles that were taken. If the function returns `kResourceExhausted`,
  // they hold the sizes that are needed.
  //
  // Returns `kUnavailable` if no parcel has arrived, and `kNotFound` if none will arrive any more.
  // Returns `kAlreadyExists` during a two-phase get that has begun without `kBeginGetOverlapped`.
  Result (*Get)(Handle source, uint32_t flags, const void* options, void* data, size_t* num_bytes,
                Handle* handles, size_t* num_handles, Handle* parcel);

  // Begins a two-phase get, in which `data` receives the address of the parcel's bytes instead of a
  // copy. The sender may still be able to change these bytes. So if you have to check them, make a
  // copy first.
  //
  // Returns the same results as `Get`, with these exceptions:
  // - If no parcel will arrive any more, returns `kUnavailable`.
  // - Without `kBeginGetOverlapped`, also returns `kAlreadyExists` while a two-phase get that has
  //   begun with this flag hasn't ended.
  // - If `source` is the handle of a parcel, returns `kInvalidArgument` with `kBeginGetOverlapped`.
  Result (*BeginGet)(Handle source, uint32_t flags, const void* options, const void** data,
                     size_t* num_bytes, Handle* handles, size_t* num_handles,
                     Transaction* transaction);
  // Ends a two-phase get and removes the parcel from the portal. If `parcel` isn't null, it
  // receives a handle to the parcel.
  Result (*EndGet)(Handle source, Transaction transaction, uint32_t flags, const void* options,
                   Handle* parcel);

  // Installs a trap. The core calls `handler` exactly once: when one of the conditions becomes
  // true, or with `kTrapRemoved` if the portal is closed, merged or sent to another node before
  // that. If a condition is already true, installs nothing and returns `kFailedPrecondition`.
  // `satisfied_flags` and `status` then receive the conditions that are true and the portal's
  // status. Both may be null.
  //
  // With `kTakeTrapBack`, removes the trap that was installed with this `handler` and `context`,
  // without calling the handler. Returns `kNotFound` if there is no such trap. In that case, the
  // handler was already called, or another thread is about to call it.
  Result (*Trap)(Handle portal, const TrapConditions* conditions, TrapEventHandler handler,
                 uint64_t context, uint32_t flags, const void* options, uint32_t* satisfied_flags,
                 PortalStatus* status);

  // Tells the driver that the process that sent this parcel misbehaves. Returns
  // `kFailedPrecondition` if the parcel came from this process. The caller keeps the handle.
  Result (*Reject)(Handle parcel, uint64_t context, uint32_t flags, const void* options);

  // Creates a box that contains a driver object or an application object, and takes ownership of
  // the object. Returns `kUnimplemented` for other types.
  Result (*Box)(Handle node, const BoxContents* contents, uint32_t flags, const void* options,
                Handle* box);
  // Gives the contents of a box to the caller and destroys the box. If the box is empty, returns
  // `kInvalidArgument`, but destroys it as well.
  Result (*Unbox)(Handle box, uint32_t flags, const void* options, BoxContents* contents);
};

// Fills `api` with the functions of the core. The caller must have set `api->size`.
Result IpcCoreGetApi(IpcCoreApi* api);

// Returns true while this process still forwards parcels for portals that it has closed, merged or
// sent to another node. If the process exits during this time, parcels that it has put on these
// portals may be lost. To end the forwarding, the nodes exchange some more messages, which the
// driver must still deliver.
bool HasUnfinishedRoutes();

static_assert(sizeof(SharedMemoryInfo) == 16 && sizeof(TransportActivityOptions) == 16 &&
              sizeof(IpcCoreDriver) == 112 && sizeof(CreateNodeOptions) == 48 &&
              sizeof(PortalStatus) == 32 && sizeof(TrapConditions) == 32 &&
              sizeof(TrapEvent) == 32 && sizeof(BoxContents) == 40 && sizeof(IpcCoreApi) == 136);

}  // namespace ipc_core

#endif  // IPC_CORE_IPC_CORE_H_
