#ifndef FERRY_API_TYPES_H_
#define FERRY_API_TYPES_H_

#include <stdint.h>

// The constants and records of the Ferry C API. Most records begin with their size. Functions may
// return kInvalidArgument for a record that is too short.
namespace ferry {

// Identifies an end of a message pipe or data pipe, a shared buffer, a wrapped platform handle, a
// trap or an invitation. Must not be used after it was closed or consumed: like a freed pointer, it
// may crash the process.
using FerryHandle = uint64_t;
inline constexpr FerryHandle kInvalidHandle = 0;

// Identifies a message that is being built or was read. Only one thread at a time may use a
// message.
using FerryMessageHandle = struct OpaqueMessage*;

enum class FerryResult : uint32_t {
  kOk = 0,
  kCancelled = 1,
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
  // After `BeginWriteData` or `BeginReadData`, the caller hasn't yet called `EndWriteData` or
  // `EndReadData`.
  kBusy = 16,
  // Nothing can be done now. Wait for a signal and try again.
  kShouldWait = 17,
};

// The flags of a call. Functions that have no flags take this parameter, too. A null pointer means
// that no flag is set.
struct Options {
  uint32_t struct_size = sizeof(Options);
  uint32_t flags = 0;
};

// ---- Signals ----

using Signals = uint32_t;
inline constexpr Signals kSignalReadable = 1;
inline constexpr Signals kSignalWritable = 2;
inline constexpr Signals kSignalPeerClosed = 4;
// New bytes have arrived since the consumer of the data pipe last read from it.
inline constexpr Signals kSignalNewDataReadable = 8;
// `SignalsState::satisfied` never contains these two signals.
inline constexpr Signals kSignalPeerRemote = 16;
inline constexpr Signals kSignalQuotaExceeded = 32;

struct SignalsState {
  Signals satisfied = 0;
  // The signals that are satisfied now or can be satisfied later. Can also contain
  // kSignalPeerRemote and kSignalQuotaExceeded, which never come.
  Signals satisfiable = 0;

  friend bool operator==(const SignalsState&, const SignalsState&) = default;
};

// ---- Messages ----

// A flag for `AppendMessageData`: after this call, the payload has its final size.
inline constexpr uint32_t kAppendCommitSize = 1;
// A flag for `GetMessageData`: the handles stay in the message.
inline constexpr uint32_t kGetIgnoreHandles = 1;

// Turns `context` into bytes and handles, and adds these to `message` with `AppendMessageData`.
using MessageContextSerializer = void (*)(FerryMessageHandle message, uintptr_t context);
using MessageContextDestructor = void (*)(uintptr_t context);

enum class QuotaType : uint32_t { kQueuedMessages = 0, kQueuedBytes = 1 };

// ---- Data pipes ----

struct DataPipeOptions {
  uint32_t struct_size = sizeof(DataPipeOptions);
  uint32_t flags = 0;
  // The size of one element in bytes. Only whole elements can be written and read.
  uint32_t element_size = 1;
  // The size of the ring buffer in bytes, which is rounded down to whole elements. 0 means 65536.
  uint32_t capacity = 0;
};

// A flag for `WriteData` and `ReadData`: transfer all bytes or none.
inline constexpr uint32_t kDataAllOrNone = 1;
// Flags for `ReadData`, of which only one can be set. kDataDiscard removes bytes without copying
// them, kDataQuery only returns the number of available bytes, and kDataPeek copies bytes without
// removing them.
inline constexpr uint32_t kDataDiscard = 2;
inline constexpr uint32_t kDataQuery = 4;
inline constexpr uint32_t kDataPeek = 8;

// ---- Shared buffers and platform handles ----

// A flag for `DuplicateBufferHandle`: the buffer becomes read-only.
inline constexpr uint32_t kDuplicateReadOnly = 1;

struct SharedBufferInfo {
  uint32_t struct_size = sizeof(SharedBufferInfo);
  uint64_t size = 0;
};

struct SharedBufferGuid {
  uint64_t high = 0;
  uint64_t low = 0;
};

// Who can write to the memory: no process, one process, or several processes.
enum class SharedBufferAccess : uint32_t { kReadOnly = 0, kWritable = 1, kUnsafe = 2 };

enum class PlatformHandleType : uint32_t {
  kInvalid = 0,
  kFileDescriptor = 1,
  kMachSendRight = 2,
  kMachReceiveRight = 5,
};

struct PlatformHandleRecord {
  uint32_t struct_size = sizeof(PlatformHandleRecord);
  PlatformHandleType type = PlatformHandleType::kInvalid;
  uint64_t value = 0;
};

// ---- Traps ----

enum class TriggerCondition : uint32_t { kSignalsUnsatisfied = 0, kSignalsSatisfied = 1 };

// A flag of `TrapEvent`: the thread that runs the handler may be inside another function of this
// API.
inline constexpr uint32_t kTrapEventWithinApiCall = 1;

struct TrapEvent {
  uint32_t struct_size = sizeof(TrapEvent);
  uint32_t flags = 0;
  uintptr_t trigger_context = 0;
  // One of these:
  // - kOk: the trigger's condition is met.
  // - kFailedPrecondition: the condition can't be met any more.
  // - kCancelled: the trigger was removed. This is its last event.
  FerryResult result = FerryResult::kOk;
  SignalsState signals_state;
};

using TrapEventHandler = void (*)(const TrapEvent* event);

// ---- Invitations ----

// A flag that an invitation must have if both processes are brokers, and must not have otherwise. A
// broker is a process that introduces other processes to each other.
inline constexpr uint32_t kInvitationIsolated = 1;
// A flag for `AcceptInvitation`: the rights to the connection's ports stay open when the connection
// ends.
inline constexpr uint32_t kInvitationLeakEndpoint = 2;
// A flag for `AcceptInvitation`: the inviting process trusts this process.
inline constexpr uint32_t kInvitationElevated = 4;
// A flag for invitations from a process that isn't a broker: the invited process gets the same
// broker as the inviting one.
inline constexpr uint32_t kInvitationShareBroker = 8;
// A flag for `SendInvitation`: the peer runs as another user and may be hostile. It can only use a
// little memory, can't send files or rights to ports, and can't introduce other processes.
inline constexpr uint32_t kInvitationUntrustedPeer = 16;

struct ProcessHandleRecord {
  uint32_t struct_size = sizeof(ProcessHandleRecord);
  // The process id.
  uint64_t value = 0;
};

struct TransportEndpointRecord {
  uint32_t struct_size = sizeof(TransportEndpointRecord);
  // The kind of connection. The only kind is 0, which stands for a channel.
  uint32_t type = 0;
  uint32_t handle_count = 0;
  const PlatformHandleRecord* handles = nullptr;
};

struct SendInvitationOptions {
  uint32_t struct_size = sizeof(SendInvitationOptions);
  uint32_t flags = 0;
  // A name for a connection between two brokers. It is ignored.
  const char* connection_name = nullptr;
  uint32_t connection_name_length = 0;
};

// A flag of `ProcessErrorDetails`: the connection has ended. The handler isn't called again.
inline constexpr uint32_t kProcessErrorDisconnected = 1;

struct ProcessErrorDetails {
  uint32_t struct_size = sizeof(ProcessErrorDetails);
  uint32_t text_length = 0;
  const char* text = nullptr;
  uint32_t flags = 0;
};

using ProcessErrorHandler = void (*)(uintptr_t context, const ProcessErrorDetails* details);
using DefaultProcessErrorHandler = void (*)(const ProcessErrorDetails* details);

static_assert(sizeof(SharedBufferInfo) == 16 && sizeof(PlatformHandleRecord) == 16 &&
              sizeof(ProcessHandleRecord) == 16 && sizeof(TransportEndpointRecord) == 24 &&
              sizeof(SendInvitationOptions) == 24 && sizeof(ProcessErrorDetails) == 24 &&
              sizeof(TrapEvent) == 32);

}  // namespace ferry

#endif  // FERRY_API_TYPES_H_
