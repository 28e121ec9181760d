#ifndef FERRY_API_TYPES_H_
#define FERRY_API_TYPES_H_

#include <stdint.h>

// The numbers and records of the Ferry C API. A record begins with its size, which the callee
// compares with what it needs.
namespace ferry {

// An end of a message pipe or a data pipe, a shared buffer, a wrapped platform handle, a trap or an
// invitation. Like a pointer, it must not be used once it is closed or consumed.
using FerryHandle = uint64_t;
inline constexpr FerryHandle kInvalidHandle = 0;

// A message that is being built or has been read. Used by one thread at a time.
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
  // A two-phase operation is in progress.
  kBusy = 16,
  // Nothing can be done now; try again when signalled.
  kShouldWait = 17,
};

// For entries that only know flags, or no options at all. Null always means no flags.
struct Options {
  uint32_t struct_size = sizeof(Options);
  uint32_t flags = 0;
};

// Signals.

using Signals = uint32_t;
inline constexpr Signals kSignalReadable = 1;
inline constexpr Signals kSignalWritable = 2;
inline constexpr Signals kSignalPeerClosed = 4;
// Bytes have arrived at a data pipe's consumer since it last read.
inline constexpr Signals kSignalNewDataReadable = 8;
// These two are never satisfied.
inline constexpr Signals kSignalPeerRemote = 16;
inline constexpr Signals kSignalQuotaExceeded = 32;

struct SignalsState {
  Signals satisfied = 0;
  // Satisfied now, or possibly later.
  Signals satisfiable = 0;

  friend bool operator==(const SignalsState&, const SignalsState&) = default;
};

// Messages.

// For `AppendMessageData`: the payload has its final size.
inline constexpr uint32_t kAppendCommitSize = 1;
// For `GetMessageData`: the handles stay in the message.
inline constexpr uint32_t kGetIgnoreHandles = 1;

// Writes what `context` stands for into `message`, with `AppendMessageData`.
using MessageContextSerializer = void (*)(FerryMessageHandle message, uintptr_t context);
using MessageContextDestructor = void (*)(uintptr_t context);

enum class QuotaType : uint32_t { kQueuedMessages = 0, kQueuedBytes = 1 };

// Data pipes.

struct DataPipeOptions {
  uint32_t struct_size = sizeof(DataPipeOptions);
  uint32_t flags = 0;
  // All counts of bytes on the pipe are multiples of this.
  uint32_t element_size = 1;
  // In bytes, rounded down to whole elements. 0 means 65536.
  uint32_t capacity = 0;
};

// For `WriteData` and `ReadData`.
inline constexpr uint32_t kDataAllOrNone = 1;
// For `ReadData`, one at most: drops bytes, counts them, or copies them and leaves them.
inline constexpr uint32_t kDataDiscard = 2;
inline constexpr uint32_t kDataQuery = 4;
inline constexpr uint32_t kDataPeek = 8;

// Shared buffers and platform handles.

// For `DuplicateBufferHandle`.
inline constexpr uint32_t kDuplicateReadOnly = 1;

struct SharedBufferInfo {
  uint32_t struct_size = sizeof(SharedBufferInfo);
  uint64_t size = 0;
};

struct SharedBufferGuid {
  uint64_t high = 0;
  uint64_t low = 0;
};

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

// Traps.

enum class TriggerCondition : uint32_t { kSignalsUnsatisfied = 0, kSignalsSatisfied = 1 };

// The handler may run inside a call of this API that its own thread has made.
inline constexpr uint32_t kTrapEventWithinApiCall = 1;

struct TrapEvent {
  uint32_t struct_size = sizeof(TrapEvent);
  uint32_t flags = 0;
  uintptr_t trigger_context = 0;
  // kOk: the condition is met. kFailedPrecondition: it never will be. kCancelled: the trigger is
  // gone, and this is its last event.
  FerryResult result = FerryResult::kOk;
  SignalsState signals_state;
};

using TrapEventHandler = void (*)(const TrapEvent* event);

// Invitations.

// Both sides are brokers, and neither joins the other's processes.
inline constexpr uint32_t kInvitationIsolated = 1;
// For accepting: the channel's rights stay open when the connection ends.
inline constexpr uint32_t kInvitationLeakEndpoint = 2;
// For accepting: the inviting process trusts this one.
inline constexpr uint32_t kInvitationElevated = 4;
// The invited process joins the broker of the inviting one, which is no broker itself.
inline constexpr uint32_t kInvitationShareBroker = 8;
// For sending: the peer runs as another user and may be hostile. It can take only a little memory,
// pass no handles but shared memory, and reach no third process.
inline constexpr uint32_t kInvitationUntrustedPeer = 16;

struct ProcessHandleRecord {
  uint32_t struct_size = sizeof(ProcessHandleRecord);
  // The process id.
  uint64_t value = 0;
};

struct TransportEndpointRecord {
  uint32_t struct_size = sizeof(TransportEndpointRecord);
  // 0, a channel, is the only one.
  uint32_t type = 0;
  uint32_t handle_count = 0;
  const PlatformHandleRecord* handles = nullptr;
};

struct SendInvitationOptions {
  uint32_t struct_size = sizeof(SendInvitationOptions);
  uint32_t flags = 0;
  // Of an isolated connection. Nothing depends on it.
  const char* connection_name = nullptr;
  uint32_t connection_name_length = 0;
};

// The connection is gone, and the handler isn't called again.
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
