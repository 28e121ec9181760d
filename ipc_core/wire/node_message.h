#ifndef IPC_CORE_WIRE_NODE_MESSAGE_H_
#define IPC_CORE_WIRE_NODE_MESSAGE_H_

#include <stddef.h>
#include <stdint.h>
#include <string.h>

#include <span>
#include <type_traits>
#include <vector>

#include "base/core/check.h"
#include "ipc_core/driver/driver_object.h"
#include "ipc_core/wire/messages.h"

namespace ipc_core {

class DriverTransport;
struct RawMessage;

// The bytes of a received message. Moving them keeps views into them valid.
using ReceivedData = std::vector<uint8_t>;

struct NodeMessageHeader {
  uint8_t size = sizeof(NodeMessageHeader);
  // A later version may have a larger header.
  uint8_t version = 0;
  uint8_t id = 0;
  uint8_t reserved0[5] = {};
  // Counts the messages of a link. Nobody reads it.
  uint64_t sequence_number = 0;
  ArrayOffset driver_object_table = kNoArray;
  uint32_t reserved1 = 0;
};
static_assert(sizeof(NodeMessageHeader) == 24);

// The elements of an array in a message. A peer may have put them at any alignment, so they are
// read by copying.
template <typename T>
class ArrayView {
 public:
  explicit ArrayView(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  size_t size() const { return bytes_.size() / sizeof(T); }
  T operator[](size_t index) const {
    CHECK(index < size());
    T element;
    memcpy(&element, &bytes_[index * sizeof(T)], sizeof(T));
    return element;
  }

 private:
  std::span<const uint8_t> bytes_;
};

// One message between nodes: a header, a parameter block (see messages.h), arrays, and driver
// objects, which it closes unless they are sent or taken out.
//
//   NodeMessage message(msg::GrantMemory{});
//   message.SetParams(msg::GrantMemory{size, message.AddDriverObject(std::move(buffer))});
//   link.Transmit(message);
//
// Once a `Parse` function has accepted a message, every array and driver object that its parameters
// name exists, and no two fields name the same object.
class NodeMessage {
 public:
  // The most that one array may hold. Asking for more ends the process.
  static constexpr size_t kMaxArrayBytes = size_t{1} << 30;

  // For parsing into.
  NodeMessage() = default;

  template <typename Params>
  requires requires { Params::kId; }
  explicit NodeMessage(const Params& params) {
    InitHeader(Params::kId, sizeof(Params));
    SetParams(params);
  }

  NodeMessage(const NodeMessage&) = delete;
  NodeMessage& operator=(const NodeMessage&) = delete;

  uint8_t id() const { return bytes()[offsetof(NodeMessageHeader, id)]; }
  std::span<const uint8_t> bytes() const { return {heap_.empty() ? inline_ : heap_.data(), size_}; }

  // ---- Building ----

  template <typename Params>
  void SetParams(const Params& params) {
    static_assert(std::has_unique_object_representations_v<Params>, "Padding would be sent.");
    CHECK(id() == Params::kId);
    Write(sizeof(NodeMessageHeader) + kBlockHeaderSize, params);
  }

  void SetSequenceNumber(uint64_t number);

  // Appends an array of zeros, or nothing if `count` is 0.
  ArrayOffset AllocateArray(size_t element_size, size_t count);

  template <typename T>
  ArrayOffset AppendArray(std::span<const T> elements) {
    return AppendArrayBytes(elements.data(), sizeof(T), elements.size());
  }
  ArrayOffset AppendWordArray(uint64_t word) { return AppendArray<uint64_t>({&word, 1}); }

  // `kNoObject` for an empty one.
  ObjectIndex AddDriverObject(DriverObject object);
  ObjectRange AddDriverObjects(std::vector<DriverObject> objects);

  // ---- Sending ----

  bool IsTransmittableOn(const DriverTransport& transport) const;

  // Turns the driver objects into arrays of the message and `handles`, which then travel with its
  // bytes. On failure all of them are closed.
  [[nodiscard]] bool PackDriverObjects(const DriverTransport& transport,
                                       std::vector<DriverHandle>& handles);

  // ---- Receiving ----

  // Copies and checks a delivery, and rebuilds its driver objects. Handles that none of them uses
  // are closed. A message with an unknown id has only its header and objects checked.
  [[nodiscard]] bool ParseFromTransport(const RawMessage& raw, const DriverTransport& transport);

  // The same for a message that came inside another, whose objects are already rebuilt.
  [[nodiscard]] bool ParseFromRelay(std::span<const uint8_t> data,
                                    std::vector<DriverObject> objects);

  template <typename Params>
  Params params() const {
    CHECK(id() == Params::kId);
    Params params;
    const std::span<const uint8_t> present = PresentParams();
    memcpy(static_cast<void*>(&params), present.data(), present.size());
    return params;
  }

  // `offset` is a field of this message, and `T` the type of its elements.
  template <typename T>
  ArrayView<T> GetArray(ArrayOffset offset) const {
    return ArrayView<T>(GetArrayBytes(offset, sizeof(T)));
  }
  std::span<const uint8_t> GetArrayBytes(ArrayOffset offset, size_t element_size = 1) const;
  // 0 if the array is empty.
  uint64_t GetFirstArrayWord(ArrayOffset offset) const;

  size_t num_driver_objects() const { return objects_.size(); }
  // How many handles the transport has delivered with the message.
  size_t num_transport_handles() const { return num_transport_handles_; }

  // Empty for `kNoObject`. The other objects keep their indexes.
  DriverObject ExtractDriverObject(ObjectIndex index);
  std::vector<DriverObject> TakeDriverObjects() { return std::exchange(objects_, {}); }

  // Leaves the message without bytes.
  ReceivedData TakeReceivedData();

  void SetEnvelope(DriverObject envelope) { envelope_ = std::move(envelope); }
  DriverObject TakeEnvelope() { return std::move(envelope_); }

 private:
  // Of the parameter block and of an array: two 32-bit words, the first being the block's size.
  static constexpr size_t kBlockHeaderSize = 8;

  uint8_t* data() { return heap_.empty() ? inline_ : heap_.data(); }

  template <typename T>
  T Read(size_t offset) const {
    return ArrayView<T>(bytes().subspan(offset, sizeof(T)))[0];
  }
  template <typename T>
  void Write(size_t offset, const T& value) {
    CHECK(offset + sizeof(T) <= size_);
    memcpy(data() + offset, &value, sizeof(T));
  }

  void InitHeader(uint8_t id, size_t params_size);
  void GrowTo(size_t size);
  ArrayOffset AppendArrayBytes(const void* elements, size_t element_size, size_t count);
  bool PackDriverObject(DriverObject object, size_t entry_offset, const DriverTransport& transport,
                        std::vector<DriverHandle>& handles);

  bool CopyAndCheckHeader(std::span<const uint8_t> data);
  bool IsValidArray(ArrayOffset offset, size_t element_size) const;
  bool RebuildDriverObjects(const DriverTransport& transport, std::span<DriverHandle> handles);
  bool HasValidParams() const;
  bool IsValidField(const ParamDescriptor& field, size_t offset, std::vector<bool>& claimed) const;
  size_t header_size() const { return bytes()[0]; }
  // The versions of the record that the parameter block holds whole.
  std::span<const uint8_t> PresentParams() const;

  // A message that is built here stays in `inline_` as long as it fits.
  uint8_t inline_[128];
  std::vector<uint8_t> heap_;
  size_t size_ = 0;

  std::vector<DriverObject> objects_;
  size_t num_transport_handles_ = 0;
  DriverObject envelope_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_WIRE_NODE_MESSAGE_H_
