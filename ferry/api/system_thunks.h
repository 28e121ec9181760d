#ifndef FERRY_API_SYSTEM_THUNKS_H_
#define FERRY_API_SYSTEM_THUNKS_H_

#include <stdint.h>

#include "ferry/api/types.h"

namespace ferry {

// The Ferry C API: all that the layers above see of the IPC core. ferry/core fills the table in;
// programs call its entries as `FerryClose` and so on (ferry/public/c/system/thunks.h).
//
// Every entry may be called on any thread, and none blocks. A null handle, one of the wrong kind
// and a missing pointer give kInvalidArgument. Options may be null. Handles that an entry takes are
// consumed only when it succeeds, unless it says otherwise.
struct SystemThunks {
  uint64_t size;

  // Ends the process.
  void (*Unsupported0)();

  // Microseconds since 1601.
  int64_t (*GetTimeNow)();

  FerryResult (*Close)(FerryHandle handle);

  // For ends of message pipes and data pipes.
  FerryResult (*QueryHandleSignalsState)(FerryHandle handle, SignalsState* state);

  // Message pipes. Messages arrive whole and in order, and the peer's closure after the last one.

  FerryResult (*CreateMessagePipe)(const Options*, FerryHandle* end0, FerryHandle* end1);

  // Consumes the message whatever it answers. kFailedPrecondition when the peer is closed.
  FerryResult (*WriteMessage)(FerryHandle pipe, FerryMessageHandle message, const Options*);

  // kShouldWait when there is no message now, kFailedPrecondition when there never will be one.
  FerryResult (*ReadMessage)(FerryHandle pipe, const Options*, FerryMessageHandle* message);

  // Joins the peers of two unused ends to one pipe. Consumes both whatever it answers.
  FerryResult (*FuseMessagePipes)(FerryHandle end0, FerryHandle end1, const Options*);

  // Messages. One holds either bytes and handles, or a context that becomes these only if it leaves
  // the process. What doesn't suit its state gives kFailedPrecondition.

  FerryResult (*CreateMessage)(const Options*, FerryMessageHandle* message);

  // Closes the handles that it still holds.
  FerryResult (*DestroyMessage)(FerryMessageHandle message);

  // Turns the context into bytes and handles now. kNotFound without a serializer.
  FerryResult (*SerializeMessage)(FerryMessageHandle message, const Options*);

  // Lengthens the payload by bytes of no particular value, and takes the handles over. The buffer
  // may move; all that was written within its old capacity moves along. `buffer` and `capacity` may
  // be null. After kAppendCommitSize nothing can be added.
  FerryResult (*AppendMessageData)(FerryMessageHandle message, uint32_t additional_bytes,
                                   const FerryHandle* handles, uint32_t handle_count,
                                   const Options* options, void** buffer, uint32_t* capacity);

  // For a message that was read or committed. The payload is a private copy, aligned to 8 bytes,
  // that lives as long as the message. The handles go to the caller, once (then kNotFound); without
  // room for all of them the answer is kResourceExhausted. `*handle_count` becomes their number.
  FerryResult (*GetMessageData)(FerryMessageHandle message, const Options* options, void** buffer,
                                uint32_t* byte_count, FerryHandle* handles, uint32_t* handle_count);

  // For an empty message. kAlreadyExists when it has a context; 0 takes that back, undestroyed.
  FerryResult (*SetMessageContext)(FerryMessageHandle message, uintptr_t context,
                                   MessageContextSerializer serializer,
                                   MessageContextDestructor destructor, const Options*);

  // kNotFound when there is none.
  FerryResult (*GetMessageContext)(FerryMessageHandle message, const Options*, uintptr_t* context);

  // Tells the error handler of the connection over which the message came, or the default one.
  FerryResult (*NotifyBadMessage)(FerryMessageHandle message, const char* error,
                                  uint32_t error_length, const Options*);

  // Data pipes: bytes in one direction, through a ring in shared memory. kShouldWait when the ring
  // is full or empty, kFailedPrecondition when it stays so since the peer is closed, kOutOfRange
  // when kDataAllOrNone can't be met now, kBusy between a begin and its end.

  FerryResult (*CreateDataPipe)(const DataPipeOptions* options, FerryHandle* producer,
                                FerryHandle* consumer);

  // `*byte_count` becomes what was written.
  FerryResult (*WriteData)(FerryHandle producer, const void* bytes, uint32_t* byte_count,
                           const Options* options);

  // Lends free space of the ring until the second call.
  FerryResult (*BeginWriteData)(FerryHandle producer, const Options*, void** buffer,
                                uint32_t* byte_count);
  FerryResult (*EndWriteData)(FerryHandle producer, uint32_t bytes_written, const Options*);

  // `*byte_count` becomes what was read.
  FerryResult (*ReadData)(FerryHandle consumer, const Options* options, void* bytes,
                          uint32_t* byte_count);

  // Lends bytes of the ring until the second call. The producer can still change them.
  FerryResult (*BeginReadData)(FerryHandle consumer, const Options*, const void** buffer,
                               uint32_t* byte_count);
  FerryResult (*EndReadData)(FerryHandle consumer, uint32_t bytes_read, const Options*);

  // Shared buffers. kResourceExhausted when one can't be made or mapped.

  FerryResult (*CreateSharedBuffer)(uint64_t size, const Options*, FerryHandle* buffer);

  // The first duplicate decides whether all handles of the buffer are read-only or none is. Asking
  // for the other kind later gives kFailedPrecondition.
  FerryResult (*DuplicateBufferHandle)(FerryHandle buffer, const Options* options,
                                       FerryHandle* duplicate);

  // The mapping lasts until `UnmapBuffer`, also when the buffer is closed.
  FerryResult (*MapBuffer)(FerryHandle buffer, uint64_t offset, uint64_t size, const Options*,
                           void** address);
  FerryResult (*UnmapBuffer)(void* address);
  FerryResult (*GetBufferInfo)(FerryHandle buffer, const Options*, SharedBufferInfo* info);

  // Traps. An armed trap calls its handler once, when the condition of one of its triggers is met
  // or can't be met any more, and is then unarmed. The handler runs on whichever thread brought
  // that about, or next on the one where it is still running, and may call this API.
  //
  // Each trigger ends with exactly one event kCancelled: when it is removed, or its handle or the
  // trap is closed. That event arrives inside the call, after waiting for a handler that runs on
  // another thread; so hold no lock there that the handler takes.

  FerryResult (*CreateTrap)(TrapEventHandler handler, const Options*, FerryHandle* trap);

  // `context` names the trigger within the trap: kAlreadyExists when it is taken.
  // kSignalsUnsatisfied is kUnimplemented.
  FerryResult (*AddTrigger)(FerryHandle trap, FerryHandle handle, Signals signals,
                            TriggerCondition condition, uintptr_t context, const Options*);

  // kNotFound when there is no such trigger.
  FerryResult (*RemoveTrigger)(FerryHandle trap, uintptr_t context, const Options*);

  // kNotFound without triggers. kFailedPrecondition when some would fire at once: the trap stays
  // unarmed, and up to `*event_count` of them are written to `events`, starting with another one
  // each time. Both may be null.
  FerryResult (*ArmTrap)(FerryHandle trap, const Options*, uint32_t* event_count,
                         TrapEvent* events);

  // Descriptors, port rights and shared memory, wrapped so that messages can carry them.

  FerryResult (*WrapPlatformHandle)(const PlatformHandleRecord* record, const Options*,
                                    FerryHandle* handle);
  FerryResult (*UnwrapPlatformHandle)(FerryHandle handle, const Options*,
                                      PlatformHandleRecord* record);

  // Takes the descriptors over, also when they make no such region.
  FerryResult (*WrapSharedMemoryRegion)(const PlatformHandleRecord* records, uint32_t record_count,
                                        uint64_t size, const SharedBufferGuid* guid,
                                        SharedBufferAccess access, const Options*,
                                        FerryHandle* buffer);
  FerryResult (*UnwrapSharedMemoryRegion)(FerryHandle buffer, const Options*,
                                          PlatformHandleRecord* records, uint32_t* record_count,
                                          uint64_t* size, SharedBufferGuid* guid,
                                          SharedBufferAccess* access);

  // Invitations, which open connections. One has seven slots for pipes: a name of 4 or 8 bytes that
  // begins with a 32-bit number below 7 means that slot, and every other name means slot 0.

  FerryResult (*CreateInvitation)(const Options*, FerryHandle* invitation);

  // kAlreadyExists when the slot is taken.
  FerryResult (*AttachMessagePipeToInvitation)(FerryHandle invitation, const void* name,
                                               uint32_t name_length, const Options*,
                                               FerryHandle* pipe);

  // kNotFound when the slot is empty.
  FerryResult (*ExtractMessagePipeFromInvitation)(FerryHandle invitation, const void* name,
                                                  uint32_t name_length, const Options*,
                                                  FerryHandle* pipe);

  // The slots must be filled from 0 on without a gap, else kFailedPrecondition. Takes the
  // endpoint's handle whatever it answers. Unless that is empty or a record is too short,
  // `error_handler` is told in the end, on any thread, that the connection is gone: also of one
  // that never came about. `process` and `error_handler` may be null.
  FerryResult (*SendInvitation)(FerryHandle invitation, const ProcessHandleRecord* process,
                                const TransportEndpointRecord* endpoint,
                                ProcessErrorHandler error_handler, uintptr_t error_context,
                                const SendInvitationOptions* options);

  // Answers at once, with all slots filled: pipes that the peer hasn't attached close later. Takes
  // the endpoint's handle whatever it answers; if that is empty, so is `*invitation`.
  FerryResult (*AcceptInvitation)(const TransportEndpointRecord* endpoint, const Options* options,
                                  FerryHandle* invitation);

  // There are no quotas: setting one is kUnimplemented, and every limit is 0. The usage is what
  // waits to be read from the pipe.
  FerryResult (*SetQuota)(FerryHandle pipe, QuotaType type, uint64_t limit, const Options*);
  FerryResult (*QueryQuota)(FerryHandle pipe, QuotaType type, const Options*, uint64_t* limit,
                            uint64_t* usage);

  // Ends the process.
  void (*Unsupported43)();

  // For bad messages whose connection has no handler of its own.
  FerryResult (*SetDefaultProcessErrorHandler)(DefaultProcessErrorHandler handler, const Options*);

  // Gives a message without payload room for this much. `capacity` may be null.
  FerryResult (*ReserveMessageCapacity)(FerryMessageHandle message, uint32_t payload_size,
                                        uint32_t* capacity);
};

static_assert(sizeof(SystemThunks) == 376);

}  // namespace ferry

#endif  // FERRY_API_SYSTEM_THUNKS_H_
