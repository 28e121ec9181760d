#ifndef FERRY_PUBLIC_MESSAGE_MESSAGE_H_
#define FERRY_PUBLIC_MESSAGE_MESSAGE_H_

#include <stddef.h>
#include <stdint.h>
#include <string.h>

#include <span>
#include <string_view>
#include <vector>

#include "base/core/time_ticks.h"
#include "ferry/public/message/connection_group.h"
#include "ferry/public/message/encoding.h"
#include "ferry/public/message/interface_endpoint.h"
#include "ferry/public/message/message_buffer.h"
#include "ferry/public/system/handle.h"

namespace ferry {

inline constexpr char kDetailTraceCategory[] = "disabled-by-default-idl";
inline constexpr char kFlowTraceCategory[] = "toplevel.flow,idl.flow";

// A request, a reply or a control message. It consists of bytes in the format that encoding.h
// describes, and of handles, which it owns. A `Message` is either null, or being written, or was
// received. Not thread-safe.
class Message {
 public:
  Message();

  // Creates a message that has a header and no payload yet. Reserves memory for a payload of
  // `estimated_payload_size` bytes.
  Message(uint32_t name, uint32_t flags, uint64_t estimated_payload_size = 0);

  // Creates a message that has a header and no payload yet. Reserves memory for a payload of
  // `payload_size` or `estimated_payload_size` bytes, whichever is more, and for
  // `interface_id_count` interface ids. Moves `*handles` into the message, unless `handles` is
  // null.
  Message(uint32_t name, uint32_t flags, uint64_t payload_size, uint32_t interface_id_count,
          std::vector<ScopedHandle>* handles, uint64_t estimated_payload_size = 0);

  // `other` becomes null.
  Message(Message&& other) noexcept;
  Message& operator=(Message&& other) noexcept;
  ~Message();

  // Creates a message from `*object`, which was read from a pipe. If the object's bytes and handles
  // can't be read, returns a null message and leaves `*object` unchanged. Until
  // `MessageHeaderValidator` has accepted the message, only `bytes` may be called.
  static Message CreateFromMessageHandle(ScopedMessageHandle* object);

  // Finishes the writing of this message, and returns the object that has to be written to the
  // pipe. This message becomes null.
  ScopedMessageHandle TakeFerryMessage();

  bool IsNull() const { return !object_; }
  // Returns whether the message consists of bytes. That is so for every message that isn't null.
  bool is_serialized() const { return !IsNull(); }
  void Reset() { *this = Message(); }

  // The bytes of the whole message, including the header.
  std::span<const uint8_t> bytes() const { return buffer_.bytes(); }

  // The fields of the header. A field is 0 if the header's version doesn't have it.
  uint32_t version() const { return Read<uint32_t>(offsetof(MessageHeader, version)); }
  InterfaceId interface_id() const { return Read<uint32_t>(offsetof(MessageHeader, interface_id)); }
  uint32_t name() const { return Read<uint32_t>(offsetof(MessageHeader, name)); }
  uint32_t flags() const { return Read<uint32_t>(offsetof(MessageHeader, flags)); }
  bool has_flag(uint32_t flag) const { return flags() & flag; }
  uint32_t trace_nonce() const { return Read<uint32_t>(offsetof(MessageHeader, trace_nonce)); }
  uint64_t request_id() const;
  base::TimeTicks creation_time() const;

  // Returns an id for traces. A request and its reply have the same id.
  uint64_t GetTraceId() const { return uint64_t{name()} << 32 | trace_nonce(); }

  // These functions are for a message that is being written.
  void set_interface_id(InterfaceId id) { Store(offsetof(MessageHeader, interface_id), id); }
  void set_trace_nonce(uint32_t nonce) { Store(offsetof(MessageHeader, trace_nonce), nonce); }
  void set_request_id(uint64_t id) { Store(offsetof(MessageHeader, request_id), id); }

  const uint8_t* payload() const;
  size_t payload_num_bytes() const;
  std::span<const InterfaceId> payload_interface_ids() const;

  // Adds `size` zero bytes to the payload and returns their offset. Use `At` or `Store` with this
  // offset to change the bytes.
  size_t Allocate(uint64_t size) { return buffer_.Allocate(size); }
  uint8_t* At(size_t offset) { return buffer_.bytes().data() + offset; }
  template <typename T>
  void Store(size_t offset, const T& value) {
    memcpy(At(offset), &value, sizeof(T));
  }

  // Adds `handle` to the message. Returns its index, which the payload contains in place of the
  // handle. The index of an invalid handle is `kEncodedInvalidHandle`.
  uint32_t SerializeHandle(ScopedHandle handle);
  // Takes the handle with this index out of the message. Returns an invalid handle if the index is
  // `kEncodedInvalidHandle`, or if the handle was taken before. Ends the process if the message
  // never had such a handle.
  ScopedHandle DeserializeHandle(uint32_t index);
  size_t handle_count() const { return handles_.size(); }

  // Moves the handles into the object that will be written to the pipe.
  void SerializeHandles();

  // Gets a handle from `controller` for each interface id in the message, and replaces the id with
  // `kInvalidInterfaceId`. Returns false if the controller refuses to give a handle.
  [[nodiscard]] bool DeserializeAssociatedEndpointHandles(AssociatedGroupController& controller);

  // Must be called if the message could not be sent. Tells `controller` that the endpoints whose
  // ids are in the message will never have a peer.
  void NotifyPeerClosureForSerializedHandles(AssociatedGroupController& controller) const;

  // Tells the IPC core that the sender of this message has sent something invalid.
  void NotifyBadMessage(std::string_view error);

  // A weak reference to the group of the connection over which this message has arrived. It is null
  // unless that connection tracks when it is idle.
  const ConnectionGroup::Ref& receiver_connection_group() const { return connection_group_; }
  void set_receiver_connection_group(const ConnectionGroup::Ref& group) {
    connection_group_ = group.WeakCopy();
  }

  // The name of the interface to which the message belongs. It must be a string literal.
  const char* interface_name() const { return interface_name_; }
  void set_interface_name(const char* name) { interface_name_ = name; }

 private:
  template <typename T>
  T Read(size_t offset) const {
    return Load<T>(bytes().data() + offset);
  }
  const uint8_t* interface_id_array() const;
  void Swap(Message& other);

  ScopedMessageHandle object_;
  MessageBuffer buffer_;
  std::vector<ScopedHandle> handles_;
  std::vector<ScopedInterfaceEndpointHandle> associated_endpoint_handles_;
  ConnectionGroup::Ref connection_group_;
  const char* interface_name_ = "";
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_MESSAGE_MESSAGE_H_
