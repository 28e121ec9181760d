#ifndef FERRY_CORE_IPC_CORE_DRIVER_DRIVER_OBJECT_H_
#define FERRY_CORE_IPC_CORE_DRIVER_DRIVER_OBJECT_H_

#include <stddef.h>
#include <stdint.h>
#include <string.h>

#include <optional>
#include <span>

#include "base/memory/ref_counted.h"
#include "ferry/platform/platform_handle.h"
#include "ipc_core/ipc_core.h"

// The objects that the driver gives to the IPC core, and all objects that the C API gives to
// applications, except message pipes.
//
// The core knows an object by its driver handle, which is the object's address and owns a
// reference. An application knows it by the handle of a box, which is an object of the core that
// contains the driver handle.
namespace ferry::core {

// The numbers appear in messages, so they must not change.
enum class DriverObjectType : uint32_t {
  kTransport = 0,
  kSharedBuffer = 1,
  kSharedBufferMapping = 2,
  kTransmissiblePlatformHandle = 3,
  kWrappedPlatformHandle = 4,
  kDataPipe = 5,
  kTrap = 6,
  kInvitation = 7,
  // The type of `TransportActivityOptions::envelope`. There are no objects of this type, because
  // messages that come over ports have no envelope.
  kMessageEnvelope = 8,
};

class DriverObjectBase : public base::RefCountedThreadSafe<DriverObjectBase> {
 public:
  // `FromHandle` and `FromBox` don't change the number of references. They return null if the
  // handle or the box doesn't contain a driver object.
  static DriverObjectBase* FromHandle(ipc_core::DriverHandle handle) {
    return reinterpret_cast<DriverObjectBase*>(handle);
  }
  static DriverObjectBase* FromBox(ipc_core::Handle box);

  DriverObjectType type() const { return type_; }

  // Called when the object's handle is closed. Other references to the object may still exist.
  virtual void Close() {}

  // To send an object to another process, the driver turns it into a body, which consists of bytes,
  // and one platform handle.
  virtual bool IsSerializable() const { return false; }
  virtual size_t GetSerializedSize() const { return 0; }
  // Writes the body and returns the platform handle. `body` has the size that `GetSerializedSize`
  // returns. The object is empty afterwards. May only be called for serializable objects.
  virtual PlatformHandle Serialize(std::span<uint8_t> body) { return {}; }

 protected:
  explicit DriverObjectBase(DriverObjectType type) : type_(type) {}
  virtual ~DriverObjectBase() = default;

 private:
  friend class base::RefCountedThreadSafe<DriverObjectBase>;

  const DriverObjectType type_;
};

// `ToDriverHandle` and `Box` turn a reference into a handle that owns the reference. For null, they
// return an invalid handle.
inline ipc_core::DriverHandle ToDriverHandle(base::scoped_refptr<DriverObjectBase> object) {
  return reinterpret_cast<ipc_core::DriverHandle>(object.release());
}
ipc_core::Handle Box(base::scoped_refptr<DriverObjectBase> object);

// The base class of the class `T`, whose objects have the type `kObjectType`. The static functions
// return null for objects of other types.
template <typename T, DriverObjectType kObjectType>
class DriverObject : public DriverObjectBase {
 public:
  static T* Cast(DriverObjectBase* object) {
    return object && object->type() == kObjectType ? static_cast<T*>(object) : nullptr;
  }
  static T* FromHandle(ipc_core::DriverHandle handle) {
    return Cast(DriverObjectBase::FromHandle(handle));
  }
  // Returns a new reference, because the handler of a trap may close the box during the caller's
  // work.
  static base::scoped_refptr<T> FromBox(ipc_core::Handle box) {
    return Cast(DriverObjectBase::FromBox(box));
  }

 protected:
  DriverObject() : DriverObjectBase(kObjectType) {}
};

// `WriteRecord` and `ReadRecord` copy a record to or from the start of an object's body, which may
// be unaligned.

template <typename Record>
void WriteRecord(const Record& record, std::span<uint8_t> bytes) {
  memcpy(bytes.first(sizeof(record)).data(), &record, sizeof(record));
}

template <typename Record>
std::optional<Record> ReadRecord(std::span<const uint8_t> bytes) {
  if (bytes.size() < sizeof(Record)) return std::nullopt;
  Record record;
  memcpy(&record, bytes.data(), sizeof(record));
  return record;
}

// Reads a record that begins with its own size. A record from a later version of the program may be
// longer. Returns std::nullopt if the size is invalid.
template <typename Header>
std::optional<Header> ReadHeader(std::span<const uint8_t> bytes) {
  const std::optional<Header> header = ReadRecord<Header>(bytes);
  if (!header || header->size < sizeof(Header) || header->size > bytes.size()) return std::nullopt;
  return header->size % 8 == 0 ? header : std::nullopt;
}

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_DRIVER_OBJECT_H_
