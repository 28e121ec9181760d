#ifndef FERRY_CORE_IPC_CORE_DRIVER_MESSAGE_OBJECT_H_
#define FERRY_CORE_IPC_CORE_DRIVER_MESSAGE_OBJECT_H_

#include <stddef.h>
#include <stdint.h>

#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "ferry/api/types.h"
#include "ipc_core/ipc_core.h"

namespace ferry::core {

// A message of the C API. It owns its handles and its context. `SystemThunks` explains the public
// functions.
class MessageObject {
 public:
  MessageObject() = default;
  MessageObject(const MessageObject&) = delete;
  MessageObject& operator=(const MessageObject&) = delete;
  ~MessageObject();

  static MessageObject* FromHandle(FerryMessageHandle handle) {
    return reinterpret_cast<MessageObject*>(handle);
  }
  static FerryMessageHandle ToHandle(std::unique_ptr<MessageObject> message) {
    return reinterpret_cast<FerryMessageHandle>(message.release());
  }

  // If the message has a context, `Write` sends the `MessageObject` itself, in a box (see
  // ipc_core.h). The object is serialized only if the box is sent to another process.
  static FerryResult Write(ipc_core::Handle portal, std::unique_ptr<MessageObject> message);
  static FerryResult Read(ipc_core::Handle portal, std::unique_ptr<MessageObject>* message);

  FerryResult ReserveCapacity(uint32_t payload_size, uint32_t* capacity);
  FerryResult AppendData(uint32_t additional_bytes, std::span<const FerryHandle> handles,
                         bool commit, void** buffer, uint32_t* capacity);
  FerryResult GetData(void** buffer, uint32_t* size);
  // Returns the bytes like `GetData`, and also moves the handles to the caller.
  FerryResult GetDataAndHandles(void** buffer, uint32_t* size, FerryHandle* handles,
                                uint32_t* handle_count);

  FerryResult SetContext(uintptr_t context, MessageContextSerializer serializer,
                         MessageContextDestructor destructor);
  uintptr_t context() const { return context_; }
  FerryResult Serialize();

  void NotifyBadMessage(std::string_view error) const;

 private:
  bool HasContents() const { return parcel_ || buffer_ || !handles_.empty(); }
  void Reallocate(size_t capacity);
  void CloseHandles();

  ipc_core::Result PutContents(ipc_core::Handle portal);
  static ipc_core::Result PutBoxed(ipc_core::Handle portal, std::unique_ptr<MessageObject> message);
  ipc_core::Result SerializeForBox(void* data, size_t* size, ipc_core::Handle* handles,
                                   size_t* handle_count);

  // Takes ownership of `parcel` and reads its bytes and handles. Closes the previous parcel, if
  // there is one.
  void TakeContents(ipc_core::Handle parcel);
  static std::unique_ptr<MessageObject> Unbox(std::unique_ptr<MessageObject> message);

  // For each end of a data pipe in the message, the control portal of that end must be sent as a
  // handle of its own. `DetachControlPortals` adds these portals after all other handles of the
  // message. `ReattachControlPortals` gives them back to their ends when the message is read.
  void DetachControlPortals();
  void ReattachControlPortals();

  // The parcel from which the message was read. It is kept open because it tells who has sent the
  // message. Besides, the message's memory and descriptors count toward the limits of an untrusted
  // peer until the parcel is closed.
  ipc_core::Handle parcel_ = ipc_core::kInvalidHandle;

  // The bytes of the message. They are never in shared memory, so the sender can't change them
  // after they were checked.
  std::unique_ptr<uint8_t[]> buffer_;
  size_t capacity_ = 0;
  size_t size_ = 0;
  bool committed_ = false;

  std::vector<ipc_core::Handle> handles_;
  bool handles_taken_ = false;
  bool control_portals_detached_ = false;

  uintptr_t context_ = 0;
  MessageContextSerializer serializer_ = nullptr;
  MessageContextDestructor destructor_ = nullptr;
};

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_MESSAGE_OBJECT_H_
