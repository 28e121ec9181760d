#ifndef FERRY_API_SYSTEM_THUNKS_H_
#define FERRY_API_SYSTEM_THUNKS_H_

#include <stdint.h>

#include "ferry/api/types.h"

namespace ferry {

// The functions of the Ferry C API. The layers above ferry/core use the IPC core only through this
// table of function pointers. ferry/core implements the functions. Programs call them as
// `FerryClose` and so on (ferry/public/c/system/thunks.h).
//
// Unless a function's comment says otherwise, these rules hold:
// - The functions are thread-safe and don't block.
// - They return kInvalidArgument if a handle or a required pointer is null, and usually also if a
//   handle is of the wrong kind.
// - Options may be null.
// - Handles that are passed to a function are consumed only if the function succeeds.
struct SystemThunks {
  uint64_t size;

  // The function at this place of the table isn't supported. Calling it ends the process.
  void (*Unsupported0)();

  // Returns the current time, in microseconds since 1601.
  int64_t (*GetTimeNow)();

  FerryResult (*Close)(FerryHandle handle);

  // Returns the signals of an end of a message pipe or data pipe.
  FerryResult (*QueryHandleSignalsState)(FerryHandle handle, SignalsState* state);

  // ---- Message pipes ----
  //
  // Messages arrive whole and in order. When one end has been closed, the other end can still read
  // the messages that were written before.

  FerryResult (*CreateMessagePipe)(const Options*, FerryHandle* end0, FerryHandle* end1);

  // Consumes the message, even if the function fails. Returns kFailedPrecondition if the peer is
  // closed.
  FerryResult (*WriteMessage)(FerryHandle pipe, FerryMessageHandle message, const Options*);

  // Returns kShouldWait if no message has arrived yet, and kFailedPrecondition if none will arrive
  // any more.
  FerryResult (*ReadMessage)(FerryHandle pipe, const Options*, FerryMessageHandle* message);

  // Joins two message pipes into one: connects the peer of `end0` to the peer of `end1`. Neither
  // end may have been used before. Both ends are consumed, even if the function fails.
  FerryResult (*FuseMessagePipes)(FerryHandle end0, FerryHandle end1, const Options*);

  // ---- Messages ----
  //
  // A message contains either bytes and handles, or a context. A context is a value, usually a
  // pointer, that only has a meaning in this process. Before such a message is sent to another
  // process, a callback of its creator, the serializer, turns the context into bytes and handles.
  //
  // The functions return kFailedPrecondition if the message is in the wrong state, for example if
  // something is appended to a message with a context.

  FerryResult (*CreateMessage)(const Options*, FerryMessageHandle* message);

  // Also closes the handles that the message still owns.
  FerryResult (*DestroyMessage)(FerryMessageHandle message);

  // Turns the message's context into bytes and handles now, instead of when the message is sent to
  // another process. Returns kNotFound if the message has no serializer.
  FerryResult (*SerializeMessage)(FerryMessageHandle message, const Options*);

  // Makes the payload longer by `additional_bytes`, which aren't initialized, and takes ownership
  // of `handles`. `*buffer` and `*capacity` receive the address and the size of the payload's
  // buffer. Both pointers may be null.
  //
  // If the buffer is too small, a larger one replaces it. The whole old buffer is copied, including
  // the bytes after the payload. So a caller may fill the buffer up to its capacity first, and make
  // the payload longer afterwards. After a call with kAppendCommitSize, nothing can be appended any
  // more.
  FerryResult (*AppendMessageData)(FerryMessageHandle message, uint32_t additional_bytes,
                                   const FerryHandle* handles, uint32_t handle_count,
                                   const Options* options, void** buffer, uint32_t* capacity);

  // Returns the payload and the handles of a message that was read, or committed with
  // kAppendCommitSize. The payload is aligned to 8 bytes and exists as long as the message. It is a
  // private copy, which the sender can't change.
  //
  // The caller becomes the owner of the handles. If an earlier call has already taken them, returns
  // kNotFound. `*handle_count` must be the size of the array `handles`, and receives the number of
  // handles. If the array is too small, returns kResourceExhausted.
  FerryResult (*GetMessageData)(FerryMessageHandle message, const Options* options, void** buffer,
                                uint32_t* byte_count, FerryHandle* handles, uint32_t* handle_count);

  // Gives a context to an empty message. Returns kAlreadyExists if the message already has a
  // context. If `context` is 0, removes the message's context without calling its destructor.
  FerryResult (*SetMessageContext)(FerryMessageHandle message, uintptr_t context,
                                   MessageContextSerializer serializer,
                                   MessageContextDestructor destructor, const Options*);

  // Returns kNotFound if the message has no context.
  FerryResult (*GetMessageContext)(FerryMessageHandle message, const Options*, uintptr_t* context);

  // Reports a bad message to the error handler of the connection over which the message came. If
  // that connection has no handler, reports it to the default handler.
  FerryResult (*NotifyBadMessage)(FerryMessageHandle message, const char* error,
                                  uint32_t error_length, const Options*);

  // ---- Data pipes ----
  //
  // A data pipe carries bytes in one direction, through a ring buffer in shared memory. The
  // functions can return:
  // - kShouldWait: the ring is full when writing, or empty when reading.
  // - kFailedPrecondition: the peer is closed. Reading returns this only if there is too little
  //   data.
  // - kOutOfRange: the peer is open and kDataAllOrNone is set, but there is too little space or
  //   data.
  // - kBusy: after `BeginWriteData` or `BeginReadData`, the caller hasn't yet called `EndWriteData`
  //   or `EndReadData`.

  FerryResult (*CreateDataPipe)(const DataPipeOptions* options, FerryHandle* producer,
                                FerryHandle* consumer);

  // `*byte_count` is the number of bytes to write, and receives the number that was written.
  FerryResult (*WriteData)(FerryHandle producer, const void* bytes, uint32_t* byte_count,
                           const Options* options);

  // Lets the caller write directly to the ring buffer until it calls `EndWriteData`. `*buffer` and
  // `*byte_count` receive the address and the size of free space.
  FerryResult (*BeginWriteData)(FerryHandle producer, const Options*, void** buffer,
                                uint32_t* byte_count);
  FerryResult (*EndWriteData)(FerryHandle producer, uint32_t bytes_written, const Options*);

  // `*byte_count` is the number of bytes to read, and receives the number that was read.
  FerryResult (*ReadData)(FerryHandle consumer, const Options* options, void* bytes,
                          uint32_t* byte_count);

  // Lets the caller read directly from the ring buffer until it calls `EndReadData`. The producer
  // can still change the bytes, so copy them before checking them.
  FerryResult (*BeginReadData)(FerryHandle consumer, const Options*, const void** buffer,
                               uint32_t* byte_count);
  FerryResult (*EndReadData)(FerryHandle consumer, uint32_t bytes_read, const Options*);

  // ---- Shared buffers ----
  //
  // The functions return kResourceExhausted if a buffer can't be created or mapped.

  FerryResult (*CreateSharedBuffer)(uint64_t size, const Options*, FerryHandle* buffer);

  // Returns another handle to the same buffer. The handles of a buffer are either all writable or
  // all read-only. The first call for a buffer decides this: with kDuplicateReadOnly, all of them
  // become read-only, including `buffer` itself. A later call that asks for the other kind returns
  // kFailedPrecondition.
  FerryResult (*DuplicateBufferHandle)(FerryHandle buffer, const Options* options,
                                       FerryHandle* duplicate);

  // The memory stays mapped until `UnmapBuffer` is called, even if the buffer is closed.
  FerryResult (*MapBuffer)(FerryHandle buffer, uint64_t offset, uint64_t size, const Options*,
                           void** address);
  FerryResult (*UnmapBuffer)(void* address);
  FerryResult (*GetBufferInfo)(FerryHandle buffer, const Options*, SharedBufferInfo* info);

  // ---- Traps ----
  //
  // A trap watches ends of pipes. Each of its triggers consists of one end and a condition. When
  // the condition of a trigger is met, or can't be met any more, an armed trap calls its handler.
  // After that, the trap must be armed again.
  //
  // The handler runs on the thread that has caused the event. But if another thread is still
  // running the handler, that thread calls it once more for the new event. The handler may call
  // this API.
  //
  // The last event of each trigger is kCancelled, which comes even if the trap isn't armed. It
  // means that the trigger was removed, or that its handle or the trap was closed. `RemoveTrigger`
  // and `Close` call the handler with this event before they return. If the handler is running on
  // another thread, they first wait until it has returned. So the caller must not hold a lock that
  // the handler needs. If the handler itself calls `RemoveTrigger` or `Close`, the event comes only
  // after the handler has returned.

  FerryResult (*CreateTrap)(TrapEventHandler handler, const Options*, FerryHandle* trap);

  // `context` identifies the trigger within the trap. Returns kAlreadyExists if the trap already
  // has a trigger with this context, and kUnimplemented if `condition` is kSignalsUnsatisfied.
  FerryResult (*AddTrigger)(FerryHandle trap, FerryHandle handle, Signals signals,
                            TriggerCondition condition, uintptr_t context, const Options*);

  // Returns kNotFound if the trap has no trigger with this context.
  FerryResult (*RemoveTrigger)(FerryHandle trap, uintptr_t context, const Options*);

  // Arms the trap. Returns kNotFound if the trap isn't armed yet and has no triggers.
  //
  // If the condition of a trigger is already met, or can't be met any more, the trap stays unarmed,
  // and the function returns kFailedPrecondition. It then writes the events of up to `*event_count`
  // triggers to `events`. Each call begins with another trigger, so that every trigger gets its
  // turn. `event_count` and `events` may be null.
  FerryResult (*ArmTrap)(FerryHandle trap, const Options*, uint32_t* event_count,
                         TrapEvent* events);

  // ---- Platform handles ----
  //
  // These functions wrap file descriptors, rights to ports and shared memory in handles, so that
  // messages can carry them.

  FerryResult (*WrapPlatformHandle)(const PlatformHandleRecord* record, const Options*,
                                    FerryHandle* handle);
  FerryResult (*UnwrapPlatformHandle)(FerryHandle handle, const Options*,
                                      PlatformHandleRecord* record);

  // Consumes the file descriptors, even if the function fails.
  FerryResult (*WrapSharedMemoryRegion)(const PlatformHandleRecord* records, uint32_t record_count,
                                        uint64_t size, const SharedBufferGuid* guid,
                                        SharedBufferAccess access, const Options*,
                                        FerryHandle* buffer);
  FerryResult (*UnwrapSharedMemoryRegion)(FerryHandle buffer, const Options*,
                                          PlatformHandleRecord* records, uint32_t* record_count,
                                          uint64_t* size, SharedBufferGuid* guid,
                                          SharedBufferAccess* access);

  // ---- Invitations ----
  //
  // An invitation connects this process to another one. It has seven slots for message pipes, and
  // the functions find a slot by a name. If the name has 4 or 8 bytes and begins with a 32-bit
  // number below 7, that number is the slot. All other names stand for slot 0.

  FerryResult (*CreateInvitation)(const Options*, FerryHandle* invitation);

  // Returns kAlreadyExists if the slot is taken.
  FerryResult (*AttachMessagePipeToInvitation)(FerryHandle invitation, const void* name,
                                               uint32_t name_length, const Options*,
                                               FerryHandle* pipe);

  // Returns kNotFound if the slot is empty.
  FerryResult (*ExtractMessagePipeFromInvitation)(FerryHandle invitation, const void* name,
                                                  uint32_t name_length, const Options*,
                                                  FerryHandle* pipe);

  // Connects to the process at the other end of `endpoint`, and sends it the pipes in the slots.
  // Returns kFailedPrecondition unless the slots are filled from 0 on, without a gap. Consumes the
  // handle of the endpoint, even if the function fails. `process` and `error_handler` may be null.
  //
  // When the connection has ended, `error_handler` is called on any thread, with
  // kProcessErrorDisconnected. It is also called if this function fails, unless the reason is an
  // empty endpoint or an argument with too small a `struct_size`.
  FerryResult (*SendInvitation)(FerryHandle invitation, const ProcessHandleRecord* process,
                                const TransportEndpointRecord* endpoint,
                                ProcessErrorHandler error_handler, uintptr_t error_context,
                                const SendInvitationOptions* options);

  // Accepts the invitation that comes over `endpoint`, without waiting until it has arrived.
  // `*invitation` receives an invitation with seven pipes. If the peer has attached fewer pipes,
  // the remaining ones behave as if the peer had closed their other ends.
  //
  // Consumes the handle of the endpoint even if the function fails. If the endpoint is empty,
  // `*invitation` becomes kInvalidHandle.
  FerryResult (*AcceptInvitation)(const TransportEndpointRecord* endpoint, const Options* options,
                                  FerryHandle* invitation);

  // Quotas aren't supported: `SetQuota` returns kUnimplemented, and `QueryQuota` always sets
  // `*limit` to 0. But `*usage` receives the number of messages that wait to be read from `pipe`,
  // or their size in bytes, depending on `type`.
  FerryResult (*SetQuota)(FerryHandle pipe, QuotaType type, uint64_t limit, const Options*);
  FerryResult (*QueryQuota)(FerryHandle pipe, QuotaType type, const Options*, uint64_t* limit,
                            uint64_t* usage);

  // The function at this place of the table isn't supported. Calling it ends the process.
  void (*Unsupported43)();

  // Sets the handler for bad messages that come over connections without a handler of their own.
  FerryResult (*SetDefaultProcessErrorHandler)(DefaultProcessErrorHandler handler, const Options*);

  // Makes room for a payload of `payload_size` bytes in a message that has no payload yet.
  // `capacity` may be null.
  FerryResult (*ReserveMessageCapacity)(FerryMessageHandle message, uint32_t payload_size,
                                        uint32_t* capacity);
};

static_assert(sizeof(SystemThunks) == 376);

}  // namespace ferry

#endif  // FERRY_API_SYSTEM_THUNKS_H_
