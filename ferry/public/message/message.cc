/*
 * Builds messages for a pipe and reads received ones. A sender creates a message, adds bytes with
 * `Allocate` and handles with `SerializeHandle`, and ends with `TakeFerryMessage`. A receiver
 * starts with `CreateFromMessageHandle`, whose buffer can't grow, and takes handles and endpoints
 * out after validation. `buffer_` points into memory that `object_` owns, so the two must move
 * together.
 */
#include "ferry/public/message/message.h"

#include <algorithm>
#include <utility>

#include "base/core/check.h"
#include "base/core/trace_event.h"
#include "base/system/identifiers.h"
#include "base/system/random.h"
#include "ferry/public/system/message_pipe.h"

namespace ferry {
namespace {

// Reads the clock for about one message in a thousand. The others carry 0, which `creation_time`
// also returns for headers older than version 3.
int64_t SampledCreationTime() {
  return base::ShouldRecordSubsampledMetric(0.001) ? base::TimeTicks::Now().ToInternalValue() : 0;
}

// The count is widened to 64 bits, so the product can't overflow: 999 ids take 8 + 3996 = 4004
// bytes, rounded up to 4008.
uint64_t SizeOfInterfaceIds(uint32_t count) {
  return count ? AlignToObject(kObjectHeaderSize + uint64_t{count} * sizeof(InterfaceId)) : 0;
}

}  // namespace

Message::Message() = default;

Message::Message(uint32_t name, uint32_t flags, uint64_t estimated_payload_size)
    : object_(CreateMessage()),
      buffer_(object_.get(), sizeof(MessageHeader) + estimated_payload_size) {
  // The payload pointer counts from its own position: the header has 56 bytes and the field is at
  // 32, so it holds 24.
  const MessageHeader header = {
      .num_bytes = sizeof(MessageHeader),
      .version = 3,
      .name = name,
      .flags = flags,
      .trace_nonce = static_cast<uint32_t>(base::NextUniqueId()),
      .payload = sizeof(MessageHeader) - offsetof(MessageHeader, payload),
      .creation_timeticks_us = SampledCreationTime(),
  };
  const base::ScopedTraceSlice slice(kDetailTraceCategory, "ferry::Message::Message", "name", name,
                                     "flags", flags, "trace_nonce", header.trace_nonce);
  Store(Allocate(sizeof(header)), header);
}

Message::Message(uint32_t name, uint32_t flags, uint64_t payload_size, uint32_t interface_id_count,
                 std::vector<ScopedHandle>* handles, uint64_t estimated_payload_size)
    : Message(name, flags,
              AlignToObject(std::max(payload_size, estimated_payload_size)) +
                  SizeOfInterfaceIds(interface_id_count)) {
  if (handles) handles_.swap(*handles);
}

Message::Message(Message&& other) noexcept { Swap(other); }

Message& Message::operator=(Message&& other) noexcept {
  // The temporary ends up with the old contents and destroys them. Moving a message to itself
  // keeps its contents, which go through the temporary and back.
  Message(std::move(other)).Swap(*this);
  return *this;
}

Message::~Message() = default;

// Both move operations rely on this, so each member must be swapped here.
void Message::Swap(Message& other) {
  std::swap(object_, other.object_);
  std::swap(buffer_, other.buffer_);
  handles_.swap(other.handles_);
  associated_endpoint_handles_.swap(other.associated_endpoint_handles_);
  std::swap(connection_group_, other.connection_group_);
  std::swap(interface_name_, other.interface_name_);
}

Message Message::CreateFromMessageHandle(ScopedMessageHandle* object) {
  void* data = nullptr;
  uint32_t size = 0, handle_count = 0;
  std::vector<FerryHandle> handles;
  // This call offers no room for handles. If there are some, it fails but tells their number, and
  // the second call fetches them.
  FerryResult result =
      FerryGetMessageData(object->get(), nullptr, &data, &size, nullptr, &handle_count);
  if (result == FerryResult::kResourceExhausted) {
    handles.resize(handle_count);
    result =
        FerryGetMessageData(object->get(), nullptr, &data, &size, handles.data(), &handle_count);
  }

  Message message;
  if (result != FerryResult::kOk) return message;
  message.object_ = std::move(*object);
  message.buffer_ = MessageBuffer({static_cast<uint8_t*>(data), size});
  for (const FerryHandle handle : handles) message.handles_.emplace_back(handle);
  return message;
}

ScopedMessageHandle Message::TakeFerryMessage() {
  // Handles go first: `Seal` detaches the buffer from the message, and `AttachHandles` would then
  // fail.
  SerializeHandles();
  buffer_.Seal();
  return std::move(Message(std::move(*this)).object_);
}

uint64_t Message::request_id() const {
  return version() >= 1 ? Read<uint64_t>(offsetof(MessageHeader, request_id)) : 0;
}

base::TimeTicks Message::creation_time() const {
  return base::TimeTicks::FromInternalValue(
      version() >= 3 ? Read<int64_t>(offsetof(MessageHeader, creation_timeticks_us)) : 0);
}

const uint8_t* Message::payload() const {
  if (version() < 2) return bytes().data() + Read<uint32_t>(offsetof(MessageHeader, num_bytes));
  return FollowPointer(bytes().data() + offsetof(MessageHeader, payload));
}

size_t Message::payload_num_bytes() const {
  // The ids, if present, follow the payload and mark its end. With a payload at 56 and ids at 64,
  // the result is 8.
  const uint8_t* const ids = interface_id_array();
  return (ids ? ids : bytes().data() + bytes().size()) - payload();
}

const uint8_t* Message::interface_id_array() const {
  if (version() < 2) return nullptr;
  return FollowPointer(bytes().data() + offsetof(MessageHeader, payload_interface_ids));
}

std::span<const InterfaceId> Message::payload_interface_ids() const {
  const uint8_t* const array = interface_id_array();
  if (!array) return {};
  return {reinterpret_cast<const InterfaceId*>(array + kObjectHeaderSize),
          Load<ArrayHeader>(array).num_elements};
}

uint32_t Message::SerializeHandle(ScopedHandle handle) {
  if (!handle) return kEncodedInvalidHandle;
  // Keeps a real index from equalling the value for an invalid handle.
  CHECK(handles_.size() < kEncodedInvalidHandle);
  handles_.push_back(std::move(handle));
  return handles_.size() - 1;
}

ScopedHandle Message::DeserializeHandle(uint32_t index) {
  if (index == kEncodedInvalidHandle) return {};
  CHECK(index < handles_.size());
  // Leaves an empty slot, so the other indices stay valid.
  return std::move(handles_[index]);
}

void Message::SerializeHandles() {
  if (!handles_.empty()) CHECK(buffer_.AttachHandles(&handles_));
}

bool Message::DeserializeAssociatedEndpointHandles(AssociatedGroupController& controller) {
  associated_endpoint_handles_.clear();
  bool complete = true;
  for (const InterfaceId& id : payload_interface_ids()) {
    associated_endpoint_handles_.push_back(controller.CreateLocalEndpointHandle(id));
    // One handle is stored per id, even an invalid one, so their positions match. The loop goes on
    // after a refusal, so that every id is overwritten. `id` refers to the buffer, so this
    // comparison must come before the `Store`.
    if (id != kInvalidInterfaceId && !associated_endpoint_handles_.back().IsValid())
      complete = false;
    Store(reinterpret_cast<const uint8_t*>(&id) - bytes().data(), kInvalidInterfaceId);
  }
  return complete;
}

void Message::NotifyPeerClosureForSerializedHandles(AssociatedGroupController& controller) const {
  // A pipe that refuses a message also destroys the message. Then there are no ids to read.
  if (IsNull()) return;
  for (const InterfaceId id : payload_interface_ids())
    controller.NotifyLocalEndpointOfPeerClosure(id);
}

void Message::NotifyBadMessage(std::string_view error) {
  FerryNotifyBadMessage(object_.get(), error.data(), error.size(), nullptr);
}

}  // namespace ferry
