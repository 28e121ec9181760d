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

// One call, reply or control message: bytes as encoding.h describes them, and handles. It is null,
// being written, or received, and owns all it holds. Used by one thread at a time.
class Message {
 public:
  Message();

  // A new message that consists of its header, with room for a payload of the estimated size.
  Message(uint32_t name, uint32_t flags, uint64_t estimated_payload_size = 0);

  // The same for a payload whose size is known, behind which come so many interface ids.
  // `*handles`, if given, go into the message at once, as its first ones, and it is emptied.
  Message(uint32_t name, uint32_t flags, uint64_t payload_size, uint32_t interface_id_count,
          std::vector<ScopedHandle>* handles, uint64_t estimated_payload_size = 0);

  // The source becomes null.
  Message(Message&& other) noexcept;
  Message& operator=(Message&& other) noexcept;
  ~Message();

  // Takes over what was read from a pipe. When its handles can't be had, the result is null and
  // `*object` stays. Until `MessageHeaderValidator` has accepted the message, only `bytes` may be
  // looked at.
  static Message CreateFromMessageHandle(ScopedMessageHandle* object);

  // Ends the writing: the result is for the pipe, and this becomes null.
  ScopedMessageHandle TakeFerryMessage();

  bool IsNull() const { return !object_; }
  // Whether it consists of bytes, as every message but the null one does.
  bool is_serialized() const { return !IsNull(); }
  void Reset() { *this = Message(); }

  // Header and all.
  std::span<const uint8_t> bytes() const { return buffer_.bytes(); }

  // The header. What its version lacks reads as 0.
  uint32_t version() const { return Read<uint32_t>(offsetof(MessageHeader, version)); }
  InterfaceId interface_id() const { return Read<uint32_t>(offsetof(MessageHeader, interface_id)); }
  uint32_t name() const { return Read<uint32_t>(offsetof(MessageHeader, name)); }
  uint32_t flags() const { return Read<uint32_t>(offsetof(MessageHeader, flags)); }
  bool has_flag(uint32_t flag) const { return flags() & flag; }
  uint32_t trace_nonce() const { return Read<uint32_t>(offsetof(MessageHeader, trace_nonce)); }
  uint64_t request_id() const;
  base::TimeTicks creation_time() const;

  // The same for a request and its reply.
  uint64_t GetTraceId() const { return uint64_t{name()} << 32 | trace_nonce(); }

  // For a message that is being written.
  void set_interface_id(InterfaceId id) { Store(offsetof(MessageHeader, interface_id), id); }
  void set_trace_nonce(uint32_t nonce) { Store(offsetof(MessageHeader, trace_nonce), nonce); }
  void set_request_id(uint64_t id) { Store(offsetof(MessageHeader, request_id), id); }

  const uint8_t* payload() const;
  size_t payload_num_bytes() const;
  std::span<const InterfaceId> payload_interface_ids() const;

  // Writing: objects are allocated in turn, and then filled in by their offset.
  size_t Allocate(uint64_t size) { return buffer_.Allocate(size); }
  uint8_t* At(size_t offset) { return buffer_.bytes().data() + offset; }
  template <typename T>
  void Store(size_t offset, const T& value) {
    memcpy(At(offset), &value, sizeof(T));
  }

  // The handles beside the bytes, by the index that a field holds. `kEncodedInvalidHandle` stands
  // for none. To take one that was never there ends the process; one that was taken before is none.
  uint32_t SerializeHandle(ScopedHandle handle);
  ScopedHandle DeserializeHandle(uint32_t index);
  size_t handle_count() const { return handles_.size(); }

  // Makes a written message ready for the pipe.
  void SerializeHandles();

  // Takes a handle for each of the interface ids and strikes the id out. False when `controller`
  // has none to give.
  [[nodiscard]] bool DeserializeAssociatedEndpointHandles(AssociatedGroupController& controller);

  // For a message that could not be sent: the endpoints in it will never have a peer.
  void NotifyPeerClosureForSerializedHandles(AssociatedGroupController& controller) const;

  // Tells the IPC core that the sender of this message misbehaves.
  void NotifyBadMessage(std::string_view error);

  // Weak; null unless the connection over which the message came tracks idleness.
  const ConnectionGroup::Ref& receiver_connection_group() const { return connection_group_; }
  void set_receiver_connection_group(const ConnectionGroup::Ref& group) {
    connection_group_ = group.WeakCopy();
  }

  // Of the endpoint that sends or has received the message. A constant text.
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
