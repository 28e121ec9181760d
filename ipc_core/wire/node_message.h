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

// The bytes of a received message. Pointers to the bytes stay valid when the vector is moved.
using ReceivedData = std::vector<uint8_t>;

struct NodeMessageHeader {
  uint8_t size = sizeof(NodeMessageHeader);
  // Messages of later versions may have a larger header.
  uint8_t version = 0;
  uint8_t id = 0;
  uint8_t reserved0[5] = {};
  // The number of this message among all messages that its sender has sent over the link. The
  // receiver ignores this number.
  uint64_t sequence_number = 0;
  ArrayOffset driver_object_table = kNoArray;
  uint32_t reserved1 = 0;
};
static_assert(sizeof(NodeMessageHeader) == 24);

// The elements of an array in a message. The sender may have put the array at an address that isn't
// aligned for `T`, so each element is copied when it is read.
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

// A message from one node to another. It consists of a header, a parameter block (one of the
// structs in messages.h), arrays and driver objects. The destructor closes the driver objects that
// were neither sent nor taken out. To send a message:
//
//   NodeMessage message(msg::GrantMemory{});
//   message.SetParams(msg::GrantMemory{size, message.AddDriverObject(std::move(buffer))});
//   link.Transmit(message);
//
// When one of the `Parse` functions has returned true, every array and driver object that the
// parameters name exists, and no driver object is named by two fields.
class NodeMessage {
 public:
  // The highest number of bytes in one array. If a larger array is requested, the process is
  // terminated.
  static constexpr size_t kMaxArrayBytes = size_t{1} << 30;

  // Creates an empty message for one of the `Parse` functions.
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

  // Appends an array of `count` zeros. Appends nothing and returns `kNoArray` if `count` is 0.
  ArrayOffset AllocateArray(size_t element_size, size_t count);

  template <typename T>
  ArrayOffset AppendArray(std::span<const T> elements) {
    return AppendArrayBytes(elements.data(), sizeof(T), elements.size());
  }
  ArrayOffset AppendWordArray(uint64_t word) { return AppendArray<uint64_t>({&word, 1}); }

  // Adds `object` to the message. Returns `kNoObject` if `object` is empty.
  ObjectIndex AddDriverObject(DriverObject object);
  ObjectRange AddDriverObjects(std::vector<DriverObject> objects);

  // ---- Sending ----

  bool IsTransmittableOn(const DriverTransport& transport) const;

  // Serializes the driver objects into arrays of the message and into `handles`, which must be sent
  // together with the message's bytes. If a driver object can't be serialized, closes all of them
  // and returns false.
  [[nodiscard]] bool PackDriverObjects(const DriverTransport& transport,
                                       std::vector<DriverHandle>& handles);

  // ---- Receiving ----

  // Copies and checks a received message, and creates its driver objects. Closes the handles that
  // belong to no driver object. If the message's id is unknown, checks only the header and the
  // driver objects.
  [[nodiscard]] bool ParseFromTransport(const RawMessage& raw, const DriverTransport& transport);

  // Copies and checks a message that the broker has passed on. Its driver objects already exist.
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

  // Returns the array that begins at `offset`, which must be the value of one of this message's
  // fields. `T` must be the type of the array's elements.
  template <typename T>
  ArrayView<T> GetArray(ArrayOffset offset) const {
    return ArrayView<T>(GetArrayBytes(offset, sizeof(T)));
  }
  std::span<const uint8_t> GetArrayBytes(ArrayOffset offset, size_t element_size = 1) const;
  // Returns the first element of an array of 64-bit numbers, or 0 if the array is empty.
  uint64_t GetFirstArrayWord(ArrayOffset offset) const;

  size_t num_driver_objects() const { return objects_.size(); }
  // Returns the number of handles that the transport has delivered together with the message.
  size_t num_transport_handles() const { return num_transport_handles_; }

  // Takes a driver object out of the message. Returns an empty object for `kNoObject`. The indexes
  // of the other driver objects stay the same.
  DriverObject ExtractDriverObject(ObjectIndex index);
  std::vector<DriverObject> TakeDriverObjects() { return std::exchange(objects_, {}); }

  // Takes the bytes out of the message, which is empty afterwards.
  ReceivedData TakeReceivedData();

  void SetEnvelope(DriverObject envelope) { envelope_ = std::move(envelope); }
  DriverObject TakeEnvelope() { return std::move(envelope_); }

 private:
  // The size of the header that the parameter block and each array have: two 32-bit numbers, of
  // which the first is the size of the whole block.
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
  // Returns the parameters that the message contains. If the sender uses an older version, these
  // are only the fields of version 0.
  std::span<const uint8_t> PresentParams() const;

  // Contains the bytes of a message that was built on this node, if they fit. The bytes of all
  // other messages are in `heap_`.
  uint8_t inline_[128];
  std::vector<uint8_t> heap_;
  size_t size_ = 0;

  std::vector<DriverObject> objects_;
  size_t num_transport_handles_ = 0;
  DriverObject envelope_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_WIRE_NODE_MESSAGE_H_
