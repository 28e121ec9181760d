/*
 * Implements the functions of a C-style system API and collects them in one table, which
 * `GetSystemThunks` hands out. The functions check their arguments, turn handles into objects,
 * pass the work to `ipc_core` or to the driver's objects, and translate the result into a
 * `FerryResult`. Pipes are portals of `ipc_core`, and data pipes, buffers, traps, wrapped platform
 * handles and invitations are objects boxed in a handle. A message handle instead stands for a
 * `MessageObject` on the heap, which its holder owns until the message is written or destroyed.
 * The state kept here is the list of mapped buffers, which has its own lock.
 */
#include "ferry/core/ferry_core.h"

#include <map>

#include "base/allocator/partition_arena/pointer_checks.h"
#include "base/time/time.h"
#include "ferry/core/ipc_core_driver/data_pipe.h"
#include "ferry/core/ipc_core_driver/ferry_trap.h"
#include "ferry/core/ipc_core_driver/invitation.h"
#include "ferry/core/ipc_core_driver/message_object.h"
#include "ferry/core/ipc_core_driver/node.h"
#include "ferry/core/ipc_core_driver/platform_handles.h"
#include "ferry/core/ipc_core_driver/shared_buffer.h"

namespace ferry::core {
namespace {

using enum FerryResult;

// Records come from callers who may know a shorter or longer version of the struct. A record is
// usable if it has at least the fields known here: for a `Record` of 16 bytes, a `struct_size` of
// 16 or 24 passes, while 12 doesn't, because reading or writing the last fields would leave the
// caller's memory.
template <typename Record>
bool IsWhole(const Record* record) {
  return record && record->struct_size >= sizeof(Record);
}

// For records that a caller may leave out.
template <typename Record>
bool IsWholeOrNull(const Record* record) {
  return !record || IsWhole(record);
}

// Missing options count as options without flags.
template <typename Record>
uint32_t FlagsOf(const Record* options) {
  return options ? options->flags : 0;
}

// Fills the slots of the table that have no function behind them, so that a call stops here and
// not at a null pointer.
void Unsupported() { NOTREACHED(); }

// Microseconds of the wall clock, which can be set back. They can't be compared with the
// `TimeTicks` in a frame's header.
int64_t GetTimeNow() { return (base::Time::Now() - base::Time()).InMicroseconds(); }

// Also the last step of the functions here that use up a handle when they succeed.
FerryResult Close(FerryHandle handle) {
  return ToFerryResult(GetIpcCoreApi().Close(handle, 0, nullptr));
}

FerryResult QueryHandleSignalsState(FerryHandle handle, SignalsState* state) {
  if (!state) return kInvalidArgument;
  // The ends of data pipes are tried first because they know their own signals. Any other handle
  // is treated as a portal, and `ipc_core` decides whether it is one.
  if (const auto data_pipe = DataPipeEnd::FromBox(handle)) return data_pipe->QuerySignals(state);
  ipc_core::PortalStatus status;
  const FerryResult result =
      ToFerryResult(GetIpcCoreApi().QueryPortalStatus(handle, 0, nullptr, &status));
  if (result == kOk) *state = GetMessagePipeSignals(status);
  return result;
}

// ---- Message pipes ----

FerryResult CreateMessagePipe(const Options*, FerryHandle* end0, FerryHandle* end1) {
  return ToFerryResult(GetIpcCoreApi().OpenPortals(GetIpcCoreNode(), 0, nullptr, end0, end1));
}

FerryResult WriteMessage(FerryHandle pipe, FerryMessageHandle handle, const Options*) {
  // Takes ownership before anything can fail, so the caller loses the message whatever the result
  // is. A null handle gives a null message and ends in `kInvalidArgument`.
  std::unique_ptr<MessageObject> message(MessageObject::FromHandle(handle));
  return message ? MessageObject::Write(pipe, std::move(message)) : kInvalidArgument;
}

FerryResult ReadMessage(FerryHandle pipe, const Options*, FerryMessageHandle* handle) {
  // Checked before reading, because a message that has been taken from the pipe would have nowhere
  // to go.
  if (!handle) return kInvalidArgument;
  std::unique_ptr<MessageObject> message;
  const FerryResult result = MessageObject::Read(pipe, &message);
  // Ownership moves to the caller, who must end it with `WriteMessage` or `DestroyMessage`.
  if (result == kOk) *handle = MessageObject::ToHandle(std::move(message));
  return result;
}

FerryResult FuseMessagePipes(FerryHandle end0, FerryHandle end1, const Options*) {
  if (GetIpcCoreApi().MergePortals(end0, end1, 0, nullptr) == ipc_core::Result::kOk) return kOk;
  // The caller gives up both ends even if they can't be merged. If the same handle was passed
  // twice, it must be closed only once.
  CloseHandle(end0);
  if (end1 != end0) CloseHandle(end1);
  // A null handle is the caller's mistake. With two handles, it was the state or kind of the ends
  // that prevented the merge.
  return end0 && end1 ? kFailedPrecondition : kInvalidArgument;
}

FerryResult SetQuota(FerryHandle, QuotaType, uint64_t, const Options*) { return kUnimplemented; }

// Reports how much is queued locally in messages or bytes, and 0 for other types. The limit is
// always 0, as `SetQuota` doesn't set any. Either output may be null.
FerryResult QueryQuota(FerryHandle pipe, QuotaType type, const Options*, uint64_t* limit,
                       uint64_t* usage) {
  if (!pipe) return kInvalidArgument;
  ipc_core::PortalStatus status;
  GetIpcCoreApi().QueryPortalStatus(pipe, 0, nullptr, &status);
  if (limit) *limit = 0;
  if (usage) {
    *usage = type == QuotaType::kQueuedMessages ? status.num_local_parcels
             : type == QuotaType::kQueuedBytes  ? status.num_local_bytes
                                                : 0;
  }
  return kOk;
}

// ---- Messages ----

FerryResult CreateMessage(const Options*, FerryMessageHandle* handle) {
  if (!handle) return kInvalidArgument;
  *handle = MessageObject::ToHandle(std::make_unique<MessageObject>());
  return kOk;
}

FerryResult DestroyMessage(FerryMessageHandle handle) {
  if (!handle) return kInvalidArgument;
  // The handle stands for the object itself, so it must not be used again after this.
  delete MessageObject::FromHandle(handle);
  return kOk;
}

FerryResult SerializeMessage(FerryMessageHandle handle, const Options*) {
  // The handle must be tested first, since the call goes straight to the object behind it.
  return handle ? MessageObject::FromHandle(handle)->Serialize() : kInvalidArgument;
}

FerryResult ReserveMessageCapacity(FerryMessageHandle handle, uint32_t payload_size,
                                   uint32_t* capacity) {
  if (!handle) return kInvalidArgument;
  return MessageObject::FromHandle(handle)->ReserveCapacity(payload_size, capacity);
}

FerryResult AppendMessageData(FerryMessageHandle handle, uint32_t additional_bytes,
                              const FerryHandle* handles, uint32_t handle_count,
                              const Options* options, void** buffer, uint32_t* capacity) {
  // `handles` may be null only if there are none to attach.
  if (!handle || (handle_count > 0 && !handles)) return kInvalidArgument;
  return MessageObject::FromHandle(handle)->AppendData(additional_bytes, {handles, handle_count},
                                                       FlagsOf(options) & kAppendCommitSize, buffer,
                                                       capacity);
}

FerryResult GetMessageData(FerryMessageHandle handle, const Options* options, void** buffer,
                           uint32_t* byte_count, FerryHandle* handles, uint32_t* handle_count) {
  MessageObject* message = MessageObject::FromHandle(handle);
  if (!message) return kInvalidArgument;
  // On this path `handles` and `handle_count` aren't used, so the caller may pass null for them
  // and learns nothing about attached handles.
  if (FlagsOf(options) & kGetIgnoreHandles) return message->GetData(buffer, byte_count);
  return message->GetDataAndHandles(buffer, byte_count, handles, handle_count);
}

FerryResult SetMessageContext(FerryMessageHandle handle, uintptr_t context,
                              MessageContextSerializer serializer,
                              MessageContextDestructor destructor, const Options*) {
  if (!handle) return kInvalidArgument;
  return MessageObject::FromHandle(handle)->SetContext(context, serializer, destructor);
}

FerryResult GetMessageContext(FerryMessageHandle handle, const Options*, uintptr_t* context) {
  const MessageObject* message = MessageObject::FromHandle(handle);
  if (!message || !context) return kInvalidArgument;
  // A context of 0 means that the message has none, so 0 can't be told apart from a context that
  // was never set.
  if (!message->context()) return kNotFound;
  *context = message->context();
  return kOk;
}

FerryResult NotifyBadMessage(FerryMessageHandle handle, const char* error, uint32_t error_length,
                             const Options*) {
  // The text needs no terminator, as its length is given. It may be null if the length is 0, which
  // makes an empty string view.
  if (!handle || (error_length > 0 && !error)) return kInvalidArgument;
  MessageObject::FromHandle(handle)->NotifyBadMessage({error, error_length});
  return kOk;
}

FerryResult SetDefaultErrorHandler(DefaultProcessErrorHandler handler, const Options*) {
  SetDefaultProcessErrorHandler(handler);
  return kOk;
}

// ---- Data pipes ----

base::scoped_refptr<DataPipeEnd> EndOfKind(FerryHandle handle, DataPipeEnd::Kind kind) {
  base::scoped_refptr<DataPipeEnd> end = DataPipeEnd::FromBox(handle);
  // An end of the wrong kind is treated like an invalid handle. That is how the functions for
  // writing refuse a consumer and those for reading refuse a producer.
  return end && end->kind() == kind ? end : nullptr;
}

FerryResult CreateDataPipe(const DataPipeOptions* options, FerryHandle* producer,
                           FerryHandle* consumer) {
  constexpr uint32_t kDefaultCapacity = 65536;
  // Without options, a pipe carries single bytes. A capacity of 0, or no options, selects the
  // default of 65536 bytes.
  const uint32_t element_size = options ? options->element_size : 1;
  const uint32_t capacity = options && options->capacity ? options->capacity : kDefaultCapacity;
  // An `element_size` of 0 must be refused before the remainder is computed below, and one above
  // the capacity would round the capacity down to 0.
  if (!producer || !consumer || element_size == 0 || element_size > capacity)
    return kInvalidArgument;
  // The capacity is rounded down to whole elements: 100 bytes with elements of 12 become 96, and
  // the default with elements of 100 becomes 65500.
  auto pair = DataPipeEnd::CreatePair(element_size, capacity - capacity % element_size);
  if (!pair) return kResourceExhausted;
  *producer = Box(std::move(pair->producer));
  *consumer = Box(std::move(pair->consumer));
  return kOk;
}

FerryResult WriteData(FerryHandle producer, const void* bytes, uint32_t* byte_count,
                      const Options* options) {
  const auto end = EndOfKind(producer, DataPipeEnd::Kind::kProducer);
  if (!end || !byte_count) return kInvalidArgument;
  // Ends the process if the caller's count reaches beyond the allocation that `bytes` points into,
  // instead of copying foreign memory into the pipe. It reads `*byte_count` and so must come after
  // the null check.
  CHECK(!partition_arena::IsOutsideAllocation(bytes, *byte_count));
  return end->WriteData(bytes, byte_count, FlagsOf(options));
}

// First half of a write without an extra copy: the caller gets a buffer of the pipe, fills it, and
// then reports to `EndWriteData` how much of it was used.
FerryResult BeginWriteData(FerryHandle producer, const Options* options, void** buffer,
                           uint32_t* byte_count) {
  const auto end = EndOfKind(producer, DataPipeEnd::Kind::kProducer);
  if (!end || !buffer || !byte_count || !IsWholeOrNull(options)) return kInvalidArgument;
  return end->BeginWriteData(buffer, byte_count);
}

FerryResult EndWriteData(FerryHandle producer, uint32_t bytes_written, const Options*) {
  const auto end = EndOfKind(producer, DataPipeEnd::Kind::kProducer);
  // Both kinds of ends finish with the same `EndTwoPhase`, so the check of the kind is what keeps
  // a consumer from being finished as a producer.
  return end ? end->EndTwoPhase(bytes_written) : kInvalidArgument;
}

FerryResult ReadData(FerryHandle consumer, const Options* options, void* bytes,
                     uint32_t* byte_count) {
  const auto end = EndOfKind(consumer, DataPipeEnd::Kind::kConsumer);
  return end && byte_count ? end->ReadData(bytes, byte_count, FlagsOf(options)) : kInvalidArgument;
}

// The counterpart of `BeginWriteData`: the caller reads directly from the pipe's buffer, and
// `EndReadData` tells how many bytes are consumed.
FerryResult BeginReadData(FerryHandle consumer, const Options*, const void** buffer,
                          uint32_t* byte_count) {
  const auto end = EndOfKind(consumer, DataPipeEnd::Kind::kConsumer);
  return end && buffer && byte_count ? end->BeginReadData(buffer, byte_count) : kInvalidArgument;
}

FerryResult EndReadData(FerryHandle consumer, uint32_t bytes_read, const Options*) {
  const auto end = EndOfKind(consumer, DataPipeEnd::Kind::kConsumer);
  return end ? end->EndTwoPhase(bytes_read) : kInvalidArgument;
}

// ---- Shared buffers ----

struct MappedBuffers {
  static MappedBuffers& Get() {
    // Never destroyed, so threads that still map or unmap while the process exits don't meet a
    // dead lock or map. The initialization of a local static is thread-safe.
    static auto& mapped = *new MappedBuffers;
    return mapped;
  }

  base::Lock lock;
  // Each entry owns its mapping, so the memory stays mapped until the entry is erased. The address
  // is the key because it is all that `UnmapBuffer` receives.
  std::map<void*, base::SharedMemoryMapping> by_address;
};

FerryResult CreateSharedBuffer(uint64_t size, const Options*, FerryHandle* handle) {
  if (!handle) return kInvalidArgument;
  *handle = Box(SharedBuffer::Create(SharedBuffer::Region::CreateWritable(size)));
  // A region that couldn't be created leaves a null handle here, which is the only sign of the
  // failure.
  return *handle ? kOk : kResourceExhausted;
}

FerryResult DuplicateBufferHandle(FerryHandle handle, const Options* options,
                                  FerryHandle* duplicate_handle) {
  const auto buffer = SharedBuffer::FromBox(handle);
  if (!buffer || !duplicate_handle || !IsWholeOrNull(options)) return kInvalidArgument;
  base::scoped_refptr<SharedBuffer> duplicate;
  const FerryResult result = buffer->Duplicate(FlagsOf(options) & kDuplicateReadOnly, &duplicate);
  // The output is written only on success, so the caller's variable keeps its value otherwise.
  if (result == kOk) *duplicate_handle = Box(std::move(duplicate));
  return result;
}

FerryResult MapBuffer(FerryHandle handle, uint64_t offset, uint64_t size, const Options*,
                      void** address) {
  const auto buffer = SharedBuffer::FromBox(handle);
  if (!buffer || !address) return kInvalidArgument;
  base::SharedMemoryMapping mapping = buffer->region().MapAt(offset, size);
  // Covers an impossible range as well as a failed mapping, and the two give the same result.
  if (!mapping.IsValid()) return kResourceExhausted;
  *address = mapping.memory().data();
  MappedBuffers& mapped = MappedBuffers::Get();
  const base::AutoLock lock(mapped.lock);
  // Moving the mapping object doesn't move the memory, so the address taken above remains valid
  // and matches the key. The mapping doesn't depend on `handle`, and the entry stays until it is
  // unmapped.
  mapped.by_address.emplace(*address, std::move(mapping));
  return kOk;
}

FerryResult UnmapBuffer(void* address) {
  MappedBuffers& mapped = MappedBuffers::Get();
  const base::AutoLock lock(mapped.lock);
  // Erasing the entry destroys the mapping and thereby unmaps the memory. An address without an
  // entry, for example one inside a mapping instead of at its start, erases nothing and is
  // refused.
  return mapped.by_address.erase(address) ? kOk : kInvalidArgument;
}

FerryResult GetBufferInfo(FerryHandle handle, const Options*, SharedBufferInfo* info) {
  const auto buffer = SharedBuffer::FromBox(handle);
  // `info` is an output, but the caller must set its `struct_size` before the call, because it
  // tells how much may be written.
  if (!buffer || !IsWhole(info)) return kInvalidArgument;
  info->size = buffer->region().size();
  return kOk;
}

// ---- Traps ----

FerryResult CreateTrap(TrapEventHandler handler, const Options*, FerryHandle* handle) {
  if (!handler || !handle) return kInvalidArgument;
  *handle = Box(base::MakeRefCounted<FerryTrap>(handler));
  return kOk;
}

FerryResult AddTrigger(FerryHandle trap_handle, FerryHandle handle, Signals signals,
                       TriggerCondition condition, uintptr_t context, const Options*) {
  const auto trap = FerryTrap::FromBox(trap_handle);
  if (!trap) return kInvalidArgument;
  // The condition isn't passed on to the trap, so the one that a trap can't watch for has to be
  // refused here.
  if (condition == TriggerCondition::kSignalsUnsatisfied) return kUnimplemented;
  return trap->AddTrigger(handle, signals, context);
}

FerryResult RemoveTrigger(FerryHandle handle, uintptr_t context, const Options*) {
  const auto trap = FerryTrap::FromBox(handle);
  return trap ? trap->RemoveTrigger(context) : kInvalidArgument;
}

FerryResult ArmTrap(FerryHandle handle, const Options*, uint32_t* event_count, TrapEvent* events) {
  const auto trap = FerryTrap::FromBox(handle);
  // `event_count` works in both directions: it brings the number of records that fit into
  // `events`, and the trap gets it for its answer. Null means that there is room for none, and
  // then `events` may be null too.
  const uint32_t room = event_count ? *event_count : 0;
  if (!trap || (room > 0 && !IsWhole(events))) return kInvalidArgument;
  return trap->Arm({events, room}, event_count);
}

// ---- Platform handles ----

FerryResult WrapPlatformHandle(const PlatformHandleRecord* record, const Options*,
                               FerryHandle* handle) {
  // A refused call leaves the record alone, so the caller still owns the platform handle.
  // `WrapSharedMemoryRegion` differs in this.
  if (!IsWhole(record) || !handle) return kInvalidArgument;
  *handle = Box(base::MakeRefCounted<WrappedPlatformHandle>(
      PlatformHandle::FromFerryPlatformHandle(*record)));
  return kOk;
}

FerryResult UnwrapPlatformHandle(FerryHandle handle, const Options*, PlatformHandleRecord* record) {
  const auto wrapper = WrappedPlatformHandle::FromBox(handle);
  if (!wrapper || !IsWhole(record)) return kInvalidArgument;
  // Moves the platform handle out to the caller first. Closing the box afterwards then only
  // disposes of an empty wrapper.
  wrapper->TakeHandle().ToFerryPlatformHandle(record);
  return Close(handle);
}

FerryResult WrapSharedMemoryRegion(const PlatformHandleRecord* records, uint32_t record_count,
                                   uint64_t size, const SharedBufferGuid* guid,
                                   SharedBufferAccess access, const Options*, FerryHandle* handle) {
  if (!records) return kInvalidArgument;
  std::vector<PlatformHandle> owned;
  // Takes ownership of all records before the other arguments are checked, so the handles are used
  // up even if the call is refused. The caller must not close them afterwards, unless `records`
  // itself was null.
  for (const PlatformHandleRecord& record : std::span(records, record_count))
    owned.push_back(PlatformHandle::FromFerryPlatformHandle(record));
  // One or two handles are accepted. Only the first becomes the buffer, and a second is dropped
  // when `owned` goes out of scope.
  if (owned.empty() || owned.size() > 2 || !guid || !handle) return kInvalidArgument;
  *handle = Box(SharedBuffer::Wrap(std::move(owned.front()), access, size, *guid));
  return *handle ? kOk : kInvalidArgument;
}

FerryResult UnwrapSharedMemoryRegion(FerryHandle handle, const Options*,
                                     PlatformHandleRecord* records, uint32_t* record_count,
                                     uint64_t* size, SharedBufferGuid* guid,
                                     SharedBufferAccess* access) {
  const auto buffer = SharedBuffer::FromBox(handle);
  if (!buffer || !buffer->region().IsValid() || !record_count) return kInvalidArgument;
  // Always reports that one record is needed. A caller who passes 0 gets `kResourceExhausted` and
  // can call again with room for one. This comes before the check of the other outputs, so they
  // may be null in such a query, and the buffer is still untouched.
  if (std::exchange(*record_count, 1) == 0) return kResourceExhausted;
  if (!records || !size || !guid || !access) return kInvalidArgument;
  *size = buffer->region().size();
  *guid = buffer->guid();
  *access = buffer->access();
  // Empties the region, so it must come after the size has been read and after the last check that
  // can refuse the call.
  PlatformHandle(buffer->region().TakeDescriptor()).ToFerryPlatformHandle(records);
  return Close(handle);
}

// ---- Invitations ----

// Takes the endpoint out of a record. Returns std::nullopt if the record is invalid.
std::optional<PlatformChannelEndpoint> TakeEndpoint(const TransportEndpointRecord* record) {
  if (!IsWhole(record) || record->handle_count == 0 || !record->handles) return std::nullopt;
  // A count of 0 is an ordinary error, handled above, but more than one handle ends the process,
  // since an endpoint consists of a single one.
  CHECK(record->handle_count == 1);
  return PlatformChannelEndpoint(PlatformHandle::FromFerryPlatformHandle(*record->handles));
}

FerryResult CreateInvitation(const Options* options, FerryHandle* handle) {
  if (!IsWholeOrNull(options) || !handle) return kInvalidArgument;
  *handle = Box(base::MakeRefCounted<Invitation>());
  return kOk;
}

// Attaching and extracting a pipe have the same signature and need the same checks. As the
// operation is a template parameter, each instance is an ordinary function whose address fits into
// a slot of the table.
template <FerryResult (Invitation::*operation)(std::string_view, FerryHandle*)>
FerryResult OnNamedPipe(FerryHandle handle, const void* name, uint32_t name_length,
                        const Options* options, FerryHandle* pipe) {
  const auto invitation = Invitation::FromBox(handle);
  if (!invitation || (name_length > 0 && !name) || !IsWholeOrNull(options) || !pipe)
    return kInvalidArgument;
  // The name is a sequence of bytes with a length, so it may contain zeros, and it may be null if
  // the length is 0.
  return (*invitation.*operation)({static_cast<const char*>(name), name_length}, pipe);
}

FerryResult SendInvitation(FerryHandle handle, const ProcessHandleRecord* process,
                           const TransportEndpointRecord* endpoint_record,
                           ProcessErrorHandler error_handler, uintptr_t error_context,
                           const SendInvitationOptions* options) {
  // Comes before the other checks, so a valid endpoint is used up even if the call is then
  // refused.
  std::optional<PlatformChannelEndpoint> endpoint = TakeEndpoint(endpoint_record);
  if (!endpoint || !IsWholeOrNull(process) || !IsWholeOrNull(options)) return kInvalidArgument;
  // The temporary reference from `FromBox` lives until the end of this statement, which keeps the
  // raw pointer valid during `Send`. Without a process record, the pid is 0.
  const FerryResult result =
      Invitation::Send(Invitation::FromBox(handle).get(), std::move(*endpoint), FlagsOf(options),
                       base::Process(process ? static_cast<pid_t>(process->value) : 0),
                       error_handler, error_context);
  // Success uses up the invitation's handle, while after a failure the caller still has it and
  // must close it.
  return result == kOk ? Close(handle) : result;
}

FerryResult AcceptInvitation(const TransportEndpointRecord* endpoint_record, const Options* options,
                             FerryHandle* handle) {
  // As in `SendInvitation`, the endpoint is used up even if a later check fails.
  std::optional<PlatformChannelEndpoint> endpoint = TakeEndpoint(endpoint_record);
  if (!endpoint || !IsWholeOrNull(options) || !handle) return kInvalidArgument;
  *handle = Box(Invitation::Accept(std::move(*endpoint), FlagsOf(options)));
  return kOk;
}

// Initialized at compile time, so it is complete before any code runs. The designated initializers
// must follow the order of the fields in `SystemThunks`, and `size` tells the users of the table
// how far it extends. A slot that is left out here would be null.
constexpr SystemThunks kThunks = {
    .size = sizeof(SystemThunks),
    .Unsupported0 = Unsupported,
    .GetTimeNow = GetTimeNow,
    .Close = Close,
    .QueryHandleSignalsState = QueryHandleSignalsState,
    .CreateMessagePipe = CreateMessagePipe,
    .WriteMessage = WriteMessage,
    .ReadMessage = ReadMessage,
    .FuseMessagePipes = FuseMessagePipes,
    .CreateMessage = CreateMessage,
    .DestroyMessage = DestroyMessage,
    .SerializeMessage = SerializeMessage,
    .AppendMessageData = AppendMessageData,
    .GetMessageData = GetMessageData,
    .SetMessageContext = SetMessageContext,
    .GetMessageContext = GetMessageContext,
    .NotifyBadMessage = NotifyBadMessage,
    .CreateDataPipe = CreateDataPipe,
    .WriteData = WriteData,
    .BeginWriteData = BeginWriteData,
    .EndWriteData = EndWriteData,
    .ReadData = ReadData,
    .BeginReadData = BeginReadData,
    .EndReadData = EndReadData,
    .CreateSharedBuffer = CreateSharedBuffer,
    .DuplicateBufferHandle = DuplicateBufferHandle,
    .MapBuffer = MapBuffer,
    .UnmapBuffer = UnmapBuffer,
    .GetBufferInfo = GetBufferInfo,
    .CreateTrap = CreateTrap,
    .AddTrigger = AddTrigger,
    .RemoveTrigger = RemoveTrigger,
    .ArmTrap = ArmTrap,
    .WrapPlatformHandle = WrapPlatformHandle,
    .UnwrapPlatformHandle = UnwrapPlatformHandle,
    .WrapSharedMemoryRegion = WrapSharedMemoryRegion,
    .UnwrapSharedMemoryRegion = UnwrapSharedMemoryRegion,
    .CreateInvitation = CreateInvitation,
    .AttachMessagePipeToInvitation = OnNamedPipe<&Invitation::Attach>,
    .ExtractMessagePipeFromInvitation = OnNamedPipe<&Invitation::Extract>,
    .SendInvitation = SendInvitation,
    .AcceptInvitation = AcceptInvitation,
    .SetQuota = SetQuota,
    .QueryQuota = QueryQuota,
    .Unsupported43 = Unsupported,
    .SetDefaultProcessErrorHandler = SetDefaultErrorHandler,
    .ReserveMessageCapacity = ReserveMessageCapacity,
};

}  // namespace

// The table is constant and lasts as long as the program, so callers may keep the reference and
// use it from several threads.
const SystemThunks& GetSystemThunks() { return kThunks; }

}  // namespace ferry::core
