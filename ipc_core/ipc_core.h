#ifndef IPC_CORE_IPC_CORE_H_
#define IPC_CORE_IPC_CORE_H_

#include <stddef.h>
#include <stdint.h>

// The IPC core carries parcels, which are bytes with attached handles, between pairs of portals.
// A portal may itself be attached to a parcel and so move to another node, while parcels are under
// way: each still arrives once and in order. This header is all that users of the core need.
//
//   1. `IpcCoreGetApi` fills the table through which everything else is called.
//   2. `CreateNode` makes the process's node. The core knows no operating system: it gets
//      transports, shared memory and random bytes from the `IpcCoreDriver` given there.
//   3. `OpenPortals` gives a pair of portals on one node, `ConnectNode` gives portals whose peers
//      are on the node at the other end of a transport. They can be used at once.
//   4. `Put` sends, `Get` receives, and `Trap` tells when that is worth trying. Whatever isn't a
//      portal travels in a `Box`.
//   5. `Close` ends a portal. Its peer first gets everything that was put, then sees the closure.
//
// Every entry may be called on any thread, also from a trap's handler, and none blocks. An entry
// that takes handles consumes them only when it answers `kOk`. Each record begins with its own
// size, and one that is too small is refused. Null or wrong handles and missing out-arguments are
// `kInvalidArgument`. Flags and options that an entry doesn't name are ignored.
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

// One reference to a node, a portal, a box or a parcel.
using Handle = uint64_t;
inline constexpr Handle kInvalidHandle = 0;

// An object of the driver. The core only hands it back.
using DriverHandle = uint64_t;
inline constexpr DriverHandle kInvalidDriverHandle = 0;

// Names a two-phase put or get between its beginning and its end.
using Transaction = uint64_t;

// ---- What the core needs of a driver ----

struct SharedMemoryInfo {
  uint64_t size = sizeof(SharedMemoryInfo);
  uint64_t region_num_bytes = 0;
};

struct TransportActivityOptions {
  uint64_t size = sizeof(TransportActivityOptions);
  // Passes to the core with the message, and is closed with the parcel that came in it.
  DriverHandle envelope = kInvalidDriverHandle;
};

// For `DeactivateTransport`: the other node gets all the time it needs to take what was
// transmitted. Otherwise what it doesn't take soon may be lost.
inline constexpr uint32_t kDeactivateAfterSending = 1;

// Without a flag the activity is a message.
inline constexpr uint32_t kTransportActivityError = 1;
// The last call for a transport, made once and after all others have returned.
inline constexpr uint32_t kTransportActivityDeactivated = 2;

// How the driver tells the core of a transport's activity, one call at a time. `driver_handles`
// pass to the core. Any answer but `kOk` and `kUnimplemented` refuses the message: the driver then
// reports an error.
using TransportActivityHandler = Result (*)(Handle listener, const void* data, size_t num_bytes,
                                            const DriverHandle* driver_handles,
                                            size_t num_driver_handles, uint32_t flags,
                                            const TransportActivityOptions* options);

// All thirteen entries are required, and may be called on any thread. The table must outlive every
// node that was given it.
struct IpcCoreDriver {
  uint64_t size = sizeof(IpcCoreDriver);

  Result (*Close)(DriverHandle handle, uint32_t flags, const void* options);

  // Turns an object into bytes and handles that `transport` can carry, and consumes it.
  // `kResourceExhausted` with the needed counts if there is too little room; a null count reads as
  // 0 and isn't written. `kAborted` for a serializable object if no transport is given,
  // `kInvalidArgument` for one that isn't serializable. Any other answer to a call without room
  // means that this transport can't carry the object, which then goes through the broker.
  Result (*Serialize)(DriverHandle handle, DriverHandle transport, uint32_t flags,
                      const void* options, void* data, size_t* num_bytes, DriverHandle* handles,
                      size_t* num_handles);
  Result (*Deserialize)(const void* data, size_t num_bytes, const DriverHandle* handles,
                        size_t num_handles, DriverHandle transport, uint32_t flags,
                        const void* options, DriverHandle* handle);

  // Makes two joined transports, for the nodes at the far ends of `transport0` and `transport1`.
  Result (*CreateTransports)(DriverHandle transport0, DriverHandle transport1, uint32_t flags,
                             const void* options, DriverHandle* new_transport0,
                             DriverHandle* new_transport1);
  Result (*ActivateTransport)(DriverHandle transport, Handle listener,
                              TransportActivityHandler handler, uint32_t flags,
                              const void* options);
  Result (*DeactivateTransport)(DriverHandle transport, uint32_t flags, const void* options);

  // Sends one message and consumes `handles`. Messages arrive whole and in order; before the
  // transport is activated they wait.
  Result (*Transmit)(DriverHandle transport, const void* data, size_t num_bytes,
                     const DriverHandle* handles, size_t num_handles, uint32_t flags,
                     const void* options);

  // The application has rejected a parcel that came over `transport`; `context` is its own.
  Result (*ReportBadTransportActivity)(DriverHandle transport, uint64_t context, uint32_t flags,
                                       const void* options);

  Result (*AllocateSharedMemory)(size_t num_bytes, uint32_t flags, const void* options,
                                 DriverHandle* memory);
  Result (*GetSharedMemoryInfo)(DriverHandle memory, uint32_t flags, const void* options,
                                SharedMemoryInfo* info);
  Result (*DuplicateSharedMemory)(DriverHandle memory, uint32_t flags, const void* options,
                                  DriverHandle* new_memory);
  // Maps the whole region for reading and writing, until `mapping` is closed.
  Result (*MapSharedMemory)(DriverHandle memory, uint32_t flags, const void* options,
                            void** address, DriverHandle* mapping);

  Result (*GenerateRandomBytes)(size_t num_bytes, uint32_t flags, const void* options,
                                void* buffer);
};

// ---- Nodes ----

inline constexpr uint32_t kCreateNodeAsBroker = 1;

// The node never adds shared memory to a link for the sake of payloads.
inline constexpr uint32_t kMemoryFixedParcelCapacity = 1;

// Where both nodes of a link have it, each draws ids by itself and not from shared counters.
inline constexpr uint32_t kFeatureLocalIdAllocation = 0xA110C002;

struct CreateNodeOptions {
  uint64_t size = sizeof(CreateNodeOptions);
  uint32_t memory_flags = 0;
  const uint32_t* enabled_features = nullptr;
  uint64_t num_enabled_features = 0;
  // Holds over `enabled_features`.
  const uint32_t* disabled_features = nullptr;
  uint64_t num_disabled_features = 0;
};

inline constexpr size_t kMaxInitialPortals = 12;

// The other node is a broker.
inline constexpr uint32_t kConnectNodeToBroker = 1;
// This node gets its broker from the other one, which says `kConnectNodeShareBroker`.
inline constexpr uint32_t kConnectNodeInheritBroker = 2;
inline constexpr uint32_t kConnectNodeShareBroker = 4;
// The broker allocates shared memory for this node.
inline constexpr uint32_t kConnectNodeToAllocationDelegate = 8;
// Anybody may be at the other end. Their name is not believed, they are introduced to nobody, and
// the link ends when they make us hold too much.
inline constexpr uint32_t kConnectNodeToUntrustedPeer = 16;

// ---- Portals ----

// The other end is gone, and every parcel that it sent is here.
inline constexpr uint32_t kPortalStatusPeerClosed = 1;
// And all of them have been taken.
inline constexpr uint32_t kPortalStatusDead = 2;

struct PortalStatus {
  uint64_t size = sizeof(PortalStatus);
  uint32_t flags = 0;
  // What can be taken now.
  uint64_t num_local_parcels = 0;
  uint64_t num_local_bytes = 0;
};

// Less room than was asked for will do.
inline constexpr uint32_t kBeginPutAllowPartial = 1;
inline constexpr uint32_t kEndPutAbort = 1;
// Takes as much as fits. The rest is lost, unless the parcel is asked for as well.
inline constexpr uint32_t kGetPartial = 1;
// Takes as many handles as fit.
inline constexpr uint32_t kBeginGetPartial = 1;
// Takes the parcel out of the portal at once, so that further gets can begin.
inline constexpr uint32_t kBeginGetOverlapped = 2;
// Leaves the parcel in the portal. That of an overlapped get is lost.
inline constexpr uint32_t kEndGetAbort = 1;

// ---- Traps ----

// Only in events: the portal was closed or sent away. Every trap gets this unless it has fired.
inline constexpr uint32_t kTrapRemoved = 1;
inline constexpr uint32_t kTrapPeerClosed = 2;
inline constexpr uint32_t kTrapDead = 4;
inline constexpr uint32_t kTrapAboveMinLocalParcels = 8;
inline constexpr uint32_t kTrapAboveMinLocalBytes = 16;
// Never holds already when the trap is installed.
inline constexpr uint32_t kTrapNewLocalParcel = 128;
// Only in events: the handler's thread is inside an entry of the API, not one of the driver's own.
inline constexpr uint32_t kTrapWithinApiCall = 512;

// For `Trap`, which then installs none.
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
  // As it was when the trap fired. Valid during the handler's call.
  const PortalStatus* status = nullptr;
};

// Runs on the thread that changed the portal, with no lock of the core held.
using TrapEventHandler = void (*)(const TrapEvent* event);

// ---- Boxes ----

enum class BoxType : uint32_t {
  kDriverObject = 0,
  kApplicationObject = 1,
  // What an application object has become once it crossed to another node: a parcel's handle.
  kSubparcel = 2,
};

// Asked only when the object leaves its node. Without enough room it answers `kResourceExhausted`
// and the needed counts; a null count reads as 0 and isn't written. With room it answers `kOk`, and
// the handles that it wrote pass to the core. `kFailedPrecondition`: the object can't leave, which
// breaks its route.
using ApplicationObjectSerializer = Result (*)(uint64_t object, uint32_t flags, const void* options,
                                               void* data, size_t* num_bytes, Handle* handles,
                                               size_t* num_handles);
// Runs unless the object is unboxed, also after it was serialized.
using ApplicationObjectDestructor = void (*)(uint64_t object, uint32_t flags, const void* options);

struct BoxContents {
  uint64_t size = sizeof(BoxContents);
  BoxType type = BoxType::kDriverObject;
  // The driver's handle, the application's value or the parcel's handle.
  uint64_t object = 0;
  ApplicationObjectSerializer serializer = nullptr;
  ApplicationObjectDestructor destructor = nullptr;
};

// Leaves the box and its contents as they are.
inline constexpr uint32_t kUnboxPeek = 1;

// ---- The API ----

struct IpcCoreApi {
  uint64_t size = sizeof(IpcCoreApi);

  // Shuts a node down, ends a portal's route, destroys what a box or a parcel still holds.
  Result (*Close)(Handle handle, uint32_t flags, const void* options);

  Result (*CreateNode)(const IpcCoreDriver* driver, uint32_t flags,
                       const CreateNodeOptions* options, Handle* node);

  // Gives 1 to `kMaxInitialPortals` portals (more is `kOutOfRange`), each the peer of the other
  // node's with the same index. Those without a peer, and all if the handshake fails, see their
  // peer closed. `options` is null or the `ConnectNodeOptions` of node/untrusted_peer_budget.h.
  Result (*ConnectNode)(Handle node, DriverHandle transport, size_t num_initial_portals,
                        uint32_t flags, const void* options, Handle* initial_portals);

  Result (*OpenPortals)(Handle node, uint32_t flags, const void* options, Handle* portal0,
                        Handle* portal1);

  // Makes the peers of the two portals each other's. `kFailedPrecondition` if anything was ever
  // put on or taken from either; `kInvalidArgument` if they are the ends of one local route.
  Result (*MergePortals)(Handle first, Handle second, uint32_t flags, const void* options);

  Result (*QueryPortalStatus)(Handle portal, uint32_t flags, const void* options,
                              PortalStatus* status);

  // Sends a copy of the data with the portals and boxes in `handles`. `kNotFound` once the peer is
  // known to be closed. `kInvalidArgument` for a handle that can't travel: one given twice, the
  // portal itself, its local peer, a portal in the middle of a two-phase get.
  Result (*Put)(Handle portal, const void* data, size_t num_bytes, const Handle* handles,
                size_t num_handles, uint32_t flags, const void* options);

  // The same in two phases, for writing in place. `EndPut` with more bytes than were reserved is
  // `kInvalidArgument`, and the reservation stays.
  Result (*BeginPut)(Handle portal, uint32_t flags, const void* options, void** data,
                     size_t* num_bytes, Transaction* transaction);
  Result (*EndPut)(Handle portal, Transaction transaction, size_t num_bytes_produced,
                   const Handle* handles, size_t num_handles, uint32_t flags, const void* options);

  // Takes the next parcel of a portal, or reads a parcel. The counts give the room, null being
  // none, and get what was taken or, with `kResourceExhausted`, what is needed. `parcel`, if
  // given, gets a handle to the parcel. `kUnavailable` if nothing is there yet, `kNotFound` if
  // nothing will come, `kAlreadyExists` during a two-phase get that isn't overlapped.
  Result (*Get)(Handle source, uint32_t flags, const void* options, void* data, size_t* num_bytes,
                Handle* handles, size_t* num_handles, Handle* parcel);

  // The same in two phases, for reading in place; `kUnavailable` also if nothing will come. The
  // data may lie in memory that the sender can still change: copy it before checking it.
  Result (*BeginGet)(Handle source, uint32_t flags, const void* options, const void** data,
                     size_t* num_bytes, Handle* handles, size_t* num_handles,
                     Transaction* transaction);
  Result (*EndGet)(Handle source, Transaction transaction, uint32_t flags, const void* options,
                   Handle* parcel);

  // Calls `handler` exactly once: when one of the conditions comes true, or with `kTrapRemoved`.
  // If one holds already, nothing is installed and the answer is `kFailedPrecondition`, with the
  // two optional out-arguments written.
  //
  // With `kTakeTrapBack` the trap that has this handler and context goes without a call.
  // `kNotFound` if there is none: it has had its call, or another thread is about to make it.
  Result (*Trap)(Handle portal, const TrapConditions* conditions, TrapEventHandler handler,
                 uint64_t context, uint32_t flags, const void* options, uint32_t* satisfied_flags,
                 PortalStatus* status);

  // Tells the driver that the parcel's sender misbehaves. `kFailedPrecondition` if the parcel
  // came over no transport. The handle stays with the caller.
  Result (*Reject)(Handle parcel, uint64_t context, uint32_t flags, const void* options);

  // Takes a driver object or an application object over. Other types are `kUnimplemented`.
  Result (*Box)(Handle node, const BoxContents* contents, uint32_t flags, const void* options,
                Handle* box);
  // Hands the contents to the caller and consumes the box, also an empty one.
  Result (*Unbox)(Handle box, uint32_t flags, const void* options, BoxContents* contents);
};

// Fills `api`, whose `size` the caller has set.
Result IpcCoreGetApi(IpcCoreApi* api);

// Whether this process still has a part in routes whose portals it has closed, merged or sent away.
// That ends by itself once the other nodes have answered, while the driver keeps delivering. What
// was put on such a portal may be lost if the process ends before.
bool HasUnfinishedRoutes();

static_assert(sizeof(SharedMemoryInfo) == 16 && sizeof(TransportActivityOptions) == 16 &&
              sizeof(IpcCoreDriver) == 112 && sizeof(CreateNodeOptions) == 48 &&
              sizeof(PortalStatus) == 32 && sizeof(TrapConditions) == 32 &&
              sizeof(TrapEvent) == 32 && sizeof(BoxContents) == 40 && sizeof(IpcCoreApi) == 136);

}  // namespace ipc_core

#endif  // IPC_CORE_IPC_CORE_H_
