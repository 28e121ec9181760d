/*
 * Gives the IPC core its access to shared memory, transports and random bytes through a table of
 * plain functions. Each function turns driver handles back into objects, tests its arguments, lets
 * the object do the work and translates the outcome into a `Result`. A driver handle that is given
 * out carries a reference to its object, which `Close` or a successful `Serialize` gives back.
 * Platform handles cross this boundary wrapped as driver handles and are unwrapped on arrival.
 */
#include "ferry/core/ipc_core_driver/driver.h"

#include <memory>
#include <string>

#include "base/system/random.h"
#include "ferry/core/ipc_core_driver/platform_handles.h"
#include "ferry/core/ipc_core_driver/shared_buffer.h"
#include "ferry/core/ipc_core_driver/transport.h"

namespace ferry::core {
namespace {

using ipc_core::DriverHandle;
using ipc_core::Result;

std::span<const uint8_t> Bytes(const void* data, size_t size) {
  return {static_cast<const uint8_t*>(data), size};
}

// Passes the caller's reference on to the new driver handle. A null object means that creating it
// failed, so callers can pass the result of a factory function without a test.
Result HandOut(base::scoped_refptr<DriverObjectBase> object, DriverHandle* handle) {
  if (!object) return Result::kResourceExhausted;
  *handle = ToDriverHandle(std::move(object));
  return Result::kOk;
}

Result Close(DriverHandle handle, uint32_t, const void*) {
  DriverObjectBase* object = DriverObjectBase::FromHandle(handle);
  if (!object) return Result::kInvalidArgument;
  // Other references may keep the object alive after `Release`, so it is told explicitly to close.
  // `Release` comes last, because it may delete the object.
  object->Close();
  object->Release();
  return Result::kOk;
}

// Can be called first just to learn the sizes. With `*num_bytes` at 0 and an object of 40 bytes,
// it sets the counts to 40 and 1 and returns `kResourceExhausted`. The object is untouched then,
// so the call can be repeated with enough room.
Result Serialize(DriverHandle handle, DriverHandle transport, uint32_t, const void*, void* data,
                 size_t* num_bytes, DriverHandle* handles, size_t* num_handles) {
  DriverObjectBase* object = DriverObjectBase::FromHandle(handle);
  if (!object || !object->IsSerializable()) return Result::kInvalidArgument;
  if (!Transport::FromHandle(transport)) return Result::kAborted;
  const size_t size = Transport::GetSerializedObjectSize(*object);
  const bool bytes_fit = RequestRoom(num_bytes, size);
  // Computed before either result is tested, so that one failed call reports both needed sizes.
  const bool handle_fits = RequestRoom(num_handles, 1);
  if (!bytes_fit || !handle_fits) return Result::kResourceExhausted;
  *handles = TransmissiblePlatformHandle::Wrap(
      Transport::SerializeObject(*object, {static_cast<uint8_t*>(data), size}));
  // Success uses up the handle: the object now lives on in the message, and the core must not
  // close the handle as well.
  object->Release();
  return Result::kOk;
}

Result Deserialize(const void* data, size_t num_bytes, const DriverHandle* handles,
                   size_t num_handles, DriverHandle transport_handle, uint32_t, const void*,
                   DriverHandle* handle) {
  // Takes the platform handles before any test, so that they belong to `taken` on the early
  // returns too.
  std::vector<PlatformHandle> taken = TransmissiblePlatformHandle::Unwrap({handles, num_handles});
  const Transport* transport = Transport::FromHandle(transport_handle);
  if (!transport || !handle) return Result::kInvalidArgument;
  base::scoped_refptr<DriverObjectBase> object;
  const Result result =
      transport->DeserializeObject(Bytes(data, num_bytes), std::move(taken), &object);
  return result == Result::kOk ? HandOut(std::move(object), handle) : result;
}

// The output handles are written only after both transports exist, so a failure leaves them
// unchanged.
Result CreateTransports(DriverHandle transport0, DriverHandle transport1, uint32_t, const void*,
                        DriverHandle* new_transport0, DriverHandle* new_transport1) {
  const Transport* a = Transport::FromHandle(transport0);
  const Transport* b = Transport::FromHandle(transport1);
  if (!a || !b || !new_transport0 || !new_transport1) return Result::kInvalidArgument;
  auto [first, second] = Transport::CreatePair(*a, *b);
  if (!first) return Result::kResourceExhausted;
  *new_transport0 = ToDriverHandle(std::move(first));
  *new_transport1 = ToDriverHandle(std::move(second));
  return Result::kOk;
}

Result ActivateTransport(DriverHandle handle, ipc_core::Handle listener,
                         ipc_core::TransportActivityHandler handler, uint32_t, const void*) {
  Transport* transport = Transport::FromHandle(handle);
  if (!transport || !handler) return Result::kInvalidArgument;
  return transport->Activate(listener, handler) ? Result::kOk : Result::kFailedPrecondition;
}

// With `kDeactivateAfterSending`, the time allowed for shutting down has no practical limit.
// Otherwise it is `kShutDownGrace`.
Result DeactivateTransport(DriverHandle handle, uint32_t flags, const void*) {
  Transport* transport = Transport::FromHandle(handle);
  if (!transport) return Result::kInvalidArgument;
  transport->Deactivate(flags & ipc_core::kDeactivateAfterSending ? base::TimeDelta::Max()
                                                                  : Channel::kShutDownGrace);
  return Result::kOk;
}

// `kOk` only means that the transport has accepted the call. `Transport::Transmit` returns nothing
// that is passed on here, so the core can't learn from this result whether the data was sent.
Result Transmit(DriverHandle handle, const void* data, size_t num_bytes,
                const DriverHandle* handles, size_t num_handles, uint32_t, const void*) {
  std::vector<PlatformHandle> taken = TransmissiblePlatformHandle::Unwrap({handles, num_handles});
  Transport* transport = Transport::FromHandle(handle);
  if (!transport) return Result::kInvalidArgument;
  transport->Transmit(Bytes(data, num_bytes), std::move(taken));
  return Result::kOk;
}

// `context` is the text that `MessageObject::NotifyBadMessage` has allocated.
Result ReportBadTransportActivity(DriverHandle handle, uint64_t context, uint32_t, const void*) {
  const Transport* transport = Transport::FromHandle(handle);
  if (!transport) return Result::kInvalidArgument;
  // Takes ownership of the text, which is freed when this function returns. The same `context`
  // must therefore not be reported twice.
  const std::unique_ptr<std::string> text(reinterpret_cast<std::string*>(context));
  transport->ReportBadActivity(*text);
  return Result::kOk;
}

Result AllocateSharedMemory(size_t num_bytes, uint32_t, const void*, DriverHandle* memory) {
  if (!memory) return Result::kInvalidArgument;
  return HandOut(SharedBuffer::Create(SharedBuffer::Region::CreateUnsafe(num_bytes)), memory);
}

Result GetSharedMemoryInfo(DriverHandle memory, uint32_t, const void*,
                           ipc_core::SharedMemoryInfo* info) {
  SharedBuffer* buffer = SharedBuffer::FromHandle(memory);
  // The caller states the size of its struct in `info->size`. A smaller struct might have no room
  // for the field written below, while a larger one is accepted.
  if (!buffer || !info || info->size < sizeof(*info)) return Result::kInvalidArgument;
  info->region_num_bytes = buffer->region().size();
  return Result::kOk;
}

Result DuplicateSharedMemory(DriverHandle memory, uint32_t, const void*, DriverHandle* new_memory) {
  SharedBuffer* buffer = SharedBuffer::FromHandle(memory);
  if (!buffer || !new_memory) return Result::kInvalidArgument;
  // A peer may have sent a `kWritable` buffer, to which only one process may write. Duplicating
  // such a buffer would end this process.
  if (buffer->access() == SharedBufferAccess::kWritable) return Result::kResourceExhausted;
  return HandOut(SharedBuffer::Create(buffer->region().Duplicate()), new_memory);
}

// The object behind `mapping_handle` owns the mapping, so `*address` may be used only until that
// handle is closed. The address is read first, because the mapping is moved away in the last step.
Result MapSharedMemory(DriverHandle memory, uint32_t, const void*, void** address,
                       DriverHandle* mapping_handle) {
  const SharedBuffer* buffer = SharedBuffer::FromHandle(memory);
  if (!buffer || !address || !mapping_handle) return Result::kInvalidArgument;
  base::SharedMemoryMapping mapping = buffer->MapUnsafe();
  if (!mapping.IsValid()) return Result::kResourceExhausted;
  *address = mapping.memory().data();
  return HandOut(base::MakeRefCounted<SharedBufferMapping>(std::move(mapping)), mapping_handle);
}

Result GenerateRandomBytes(size_t num_bytes, uint32_t, const void*, void* buffer) {
  // A request for 0 bytes counts as an error, not as a success that does nothing.
  if (num_bytes == 0 || !buffer) return Result::kInvalidArgument;
  base::RandBytes({static_cast<uint8_t*>(buffer), num_bytes});
  return Result::kOk;
}

}  // namespace

// The only way to reach the functions above, which are local to this source file. `constinit`
// guarantees that the table is filled at compile time, so it can be used even while other globals
// are being initialized. A new function needs an entry here before the core can call it.
constinit const ipc_core::IpcCoreDriver kIpcCoreDriver = {
    .Close = Close,
    .Serialize = Serialize,
    .Deserialize = Deserialize,
    .CreateTransports = CreateTransports,
    .ActivateTransport = ActivateTransport,
    .DeactivateTransport = DeactivateTransport,
    .Transmit = Transmit,
    .ReportBadTransportActivity = ReportBadTransportActivity,
    .AllocateSharedMemory = AllocateSharedMemory,
    .GetSharedMemoryInfo = GetSharedMemoryInfo,
    .DuplicateSharedMemory = DuplicateSharedMemory,
    .MapSharedMemory = MapSharedMemory,
    .GenerateRandomBytes = GenerateRandomBytes,
};

}  // namespace ferry::core
