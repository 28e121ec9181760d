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

// Everything that the driver hands to the IPC core, and everything but message pipes that the C API
// hands out. To the core such an object is a driver handle: its address, which stands for one
// reference. To the C API it is a box that holds the driver handle.
namespace ferry::core {

// The numbers appear in messages.
enum class DriverObjectType : uint32_t {
  kTransport = 0,
  kSharedBuffer = 1,
  kSharedBufferMapping = 2,
  kTransmissiblePlatformHandle = 3,
  kWrappedPlatformHandle = 4,
  kDataPipe = 5,
  kTrap = 6,
  kInvitation = 7,
  // For what comes with a message besides bytes and handles. Ports have nothing of the kind.
  kMessageEnvelope = 8,
};

class DriverObjectBase : public base::RefCountedThreadSafe<DriverObjectBase> {
 public:
  // These two leave the reference where it is. Null when there is no such object.
  static DriverObjectBase* FromHandle(ipc_core::DriverHandle handle) {
    return reinterpret_cast<DriverObjectBase*>(handle);
  }
  static DriverObjectBase* FromBox(ipc_core::Handle box);

  DriverObjectType type() const { return type_; }

  // The handle is being closed. Others may still refer to the object.
  virtual void Close() {}

  // An object that goes to another process becomes a body of some bytes, and one platform handle.
  virtual bool IsSerializable() const { return false; }
  virtual size_t GetSerializedSize() const { return 0; }
  // For a serializable object, which is left empty. `body` has the size above.
  virtual PlatformHandle Serialize(std::span<uint8_t> body) { return {}; }

 protected:
  explicit DriverObjectBase(DriverObjectType type) : type_(type) {}
  virtual ~DriverObjectBase() = default;

 private:
  friend class base::RefCountedThreadSafe<DriverObjectBase>;

  const DriverObjectType type_;
};

// These two take the reference over, and give no handle for null.
inline ipc_core::DriverHandle ToDriverHandle(base::scoped_refptr<DriverObjectBase> object) {
  return reinterpret_cast<ipc_core::DriverHandle>(object.release());
}
ipc_core::Handle Box(base::scoped_refptr<DriverObjectBase> object);

// The base of the class `T`. What isn't a `T` gives null.
template <typename T, DriverObjectType kObjectType>
class DriverObject : public DriverObjectBase {
 public:
  static T* Cast(DriverObjectBase* object) {
    return object && object->type() == kObjectType ? static_cast<T*>(object) : nullptr;
  }
  static T* FromHandle(ipc_core::DriverHandle handle) {
    return Cast(DriverObjectBase::FromHandle(handle));
  }
  // With a reference of its own, since a call may run a trap's handler that closes the box.
  static base::scoped_refptr<T> FromBox(ipc_core::Handle box) {
    return Cast(DriverObjectBase::FromBox(box));
  }

 protected:
  DriverObject() : DriverObjectBase(kObjectType) {}
};

// Bodies begin with a record, which may lie at any address.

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

// For a record that begins with its own size, which a later version may have increased.
template <typename Header>
std::optional<Header> ReadHeader(std::span<const uint8_t> bytes) {
  const std::optional<Header> header = ReadRecord<Header>(bytes);
  if (!header || header->size < sizeof(Header) || header->size > bytes.size()) return std::nullopt;
  return header->size % 8 == 0 ? header : std::nullopt;
}

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_DRIVER_OBJECT_H_
