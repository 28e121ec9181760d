/*
 * Builds and parses messages that consist of one growing byte buffer and a list of driver objects,
 * which the parameters name by byte offset and by list index. A sender starts with a header and a
 * zeroed parameter block, appends arrays and objects, and stores the returned offsets and indexes
 * in the parameters. Packing comes last, because it turns the objects into further arrays and
 * handles. A receiver copies the bytes, checks the header, rebuilds the objects and then checks
 * the parameters, which needs the final number of objects. The getters rely on these checks.
 */
#include "ipc_core/wire/node_message.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "ipc_core/driver/driver_transport.h"

namespace ipc_core {
namespace {

static_assert(std::endian::native == std::endian::little, "Records are sent as they are.");

struct ParamBlockHeader {
  // The size of the whole block, which includes this header. A multiple of 8.
  uint32_t size;
  // Not used by the receiver, which can tell from `size` which fields the block has.
  uint32_t version;
};

struct ArrayBlockHeader {
  // The size of the whole array, which includes this header and the padding to a multiple of 8.
  uint32_t num_bytes;
  uint32_t num_elements;
};

// An element of the header's `driver_object_table`, which describes one driver object.
struct SerializedObjectEntry {
  ArrayOffset data;
  uint16_t first_handle;
  uint16_t num_handles;
};

size_t PositionOf(ArrayOffset offset) { return static_cast<uint32_t>(offset); }

size_t PaddedTo8(size_t size) { return (size + 7) & ~size_t{7}; }

// Marks `count` driver objects as used by one field. Returns false if one of them doesn't exist or
// is already marked.
bool Claim(std::vector<bool>& claimed, size_t first, size_t count) {
  // Subtracting instead of adding keeps a huge `count` from wrapping around. With 2 objects,
  // `first` = 1 and `count` = 2 fails because 2 > 1, while an empty range at 2 passes.
  if (first > claimed.size() || count > claimed.size() - first) return false;
  for (size_t i = first; i < first + count; ++i) {
    if (claimed[i]) return false;
    claimed[i] = true;
  }
  return true;
}

}  // namespace

// ---- Building ----

void NodeMessage::InitHeader(uint8_t id, size_t params_size) {
  // `params_size` must be a multiple of 8, because it isn't rounded up here and `HasValidParams`
  // refuses other block sizes. With 40 bytes of parameters, the first array starts at 24 + 48 =
  // 72.
  const auto block_size = static_cast<uint32_t>(kBlockHeaderSize + params_size);
  GrowTo(sizeof(NodeMessageHeader) + block_size);
  Write(0, NodeMessageHeader{.id = id});
  Write(sizeof(NodeMessageHeader), ParamBlockHeader{block_size, 0});
}

void NodeMessage::GrowTo(size_t size) {
  CHECK(size >= size_ && size <= UINT32_MAX);
  if (heap_.empty() && size <= sizeof(inline_)) {
    // `inline_` has no initializer, so without this, padding and unset elements would carry
    // leftover memory. On the heap, `resize` adds the zeros.
    std::fill(inline_ + size_, inline_ + size, 0);
  } else {
    if (heap_.empty()) {
      // After a large payload, a few small arrays usually follow. The reserved room makes sure that
      // the payload isn't copied again for them.
      heap_.reserve(size + sizeof(inline_) * 4);
      heap_.assign(inline_, inline_ + size_);
    }
    heap_.resize(size);
  }
  size_ = size;
}

void NodeMessage::SetSequenceNumber(uint64_t number) {
  Write(offsetof(NodeMessageHeader, sequence_number), number);
}

ArrayOffset NodeMessage::AllocateArray(size_t element_size, size_t count) {
  if (count == 0) return kNoArray;
  CHECK(count <= kMaxArrayBytes / element_size);
  const size_t position = size_;
  // Three elements of 2 bytes need 8 + 6 = 14 bytes, which become 16. `num_elements` stays 3, so a
  // reader doesn't take the padding for elements.
  const size_t num_bytes = PaddedTo8(kBlockHeaderSize + element_size * count);
  GrowTo(position + num_bytes);
  Write(position, ArrayBlockHeader{static_cast<uint32_t>(num_bytes), static_cast<uint32_t>(count)});
  return ArrayOffset{static_cast<uint32_t>(position)};
}

ArrayOffset NodeMessage::AppendArrayBytes(const void* elements, size_t element_size, size_t count) {
  const ArrayOffset offset = AllocateArray(element_size, count);
  if (count > 0) {
    // `data()` is called after the allocation, which may have moved the buffer. For the same
    // reason, `elements` must not point into this message.
    memcpy(data() + PositionOf(offset) + kBlockHeaderSize, elements, element_size * count);
  }
  return offset;
}

ObjectIndex NodeMessage::AddDriverObject(DriverObject object) {
  if (!object.is_valid()) return kNoObject;
  objects_.push_back(std::move(object));
  return ObjectIndex{static_cast<uint32_t>(objects_.size() - 1)};
}

ObjectRange NodeMessage::AddDriverObjects(std::vector<DriverObject> objects) {
  // Unlike `AddDriverObject`, this keeps empty objects, so that the range has as many indexes as
  // the caller passed. `PackDriverObject` refuses them later. Three objects added after two others
  // give {2, 3}.
  const ObjectRange range{static_cast<uint32_t>(objects_.size()),
                          static_cast<uint32_t>(objects.size())};
  for (DriverObject& object : objects) objects_.push_back(std::move(object));
  return range;
}

// ---- Sending ----

bool NodeMessage::IsTransmittableOn(const DriverTransport& transport) const {
  return std::ranges::all_of(
      objects_, [&](const DriverObject& object) { return object.CanTransmitOn(transport); });
}

bool NodeMessage::PackDriverObjects(const DriverTransport& transport,
                                    std::vector<DriverHandle>& handles) {
  if (objects_.empty()) return true;
  std::vector<DriverObject> objects = TakeDriverObjects();
  // The table gets its full size before any object is packed, so its entries are adjacent and the
  // objects' arrays follow it. Those arrays may move the buffer, so the entries are addressed by
  // offset.
  const ArrayOffset table = AllocateArray(sizeof(SerializedObjectEntry), objects.size());
  Write(offsetof(NodeMessageHeader, driver_object_table), table);

  size_t entry_offset = PositionOf(table) + kBlockHeaderSize;
  for (DriverObject& object : objects) {
    if (!PackDriverObject(std::move(object), entry_offset, transport, handles)) {
      // This includes handles that were in the vector before the call. It is left empty, so that
      // the caller doesn't close them a second time.
      CloseDriverHandles(transport.driver(), std::exchange(handles, {}));
      return false;
    }
    entry_offset += sizeof(SerializedObjectEntry);
  }
  return true;
}

bool NodeMessage::PackDriverObject(DriverObject object, size_t entry_offset,
                                   const DriverTransport& transport,
                                   std::vector<DriverHandle>& handles) {
  if (!object.is_valid()) return false;
  const auto [num_bytes, num_handles] = object.GetSerializedDimensions(transport);
  const size_t first_handle = handles.size();
  // The entry has 16-bit fields, so after 65530 handles at most 5 more are accepted. The size
  // limits keep the message well within 32 bits, so that a large object makes packing fail instead
  // of ending the process in a `CHECK`.
  if (num_handles > UINT16_MAX - first_handle || num_bytes > kMaxArrayBytes ||
      size_ > kMaxArrayBytes) {
    return false;
  }

  const ArrayOffset array = AllocateArray(1, num_bytes);
  uint8_t* const room = num_bytes > 0 ? data() + PositionOf(array) + kBlockHeaderSize : nullptr;
  handles.resize(first_handle + num_handles);
  Write(entry_offset, SerializedObjectEntry{array, static_cast<uint16_t>(first_handle),
                                            static_cast<uint16_t>(num_handles)});
  return object.Serialize(transport, {room, num_bytes}, std::span(handles).subspan(first_handle));
}

// ---- Receiving ----

bool NodeMessage::ParseFromTransport(const RawMessage& raw, const DriverTransport& transport) {
  num_transport_handles_ = raw.handles.size();
  // `RebuildDriverObjects` overwrites the handles it uses in this copy. What remains is closed
  // below, whether or not the message is valid.
  std::vector<DriverHandle> unused_handles(raw.handles.begin(), raw.handles.end());
  const bool is_valid =
      CopyAndCheckHeader(raw.data) && RebuildDriverObjects(transport, unused_handles);
  CloseDriverHandles(transport.driver(), unused_handles);
  return is_valid && HasValidParams();
}

bool NodeMessage::ParseFromRelay(std::span<const uint8_t> data, std::vector<DriverObject> objects) {
  // The objects are stored before the checks, so if the data is invalid, the message's destructor
  // closes them. The header's table isn't read here.
  objects_ = std::move(objects);
  return CopyAndCheckHeader(data) && HasValidParams();
}

bool NodeMessage::CopyAndCheckHeader(std::span<const uint8_t> data) {
  if (data.size() < sizeof(NodeMessageHeader)) return false;
  heap_.assign(data.begin(), data.end());
  size_ = heap_.size();
  const auto header = Read<NodeMessageHeader>(0);
  const bool size_suits_version =
      header.version == 0 ? header.size == sizeof(header) : header.size >= sizeof(header);
  return size_suits_version && header.size <= size_ && header.size % 8 == 0;
}

bool NodeMessage::IsValidArray(ArrayOffset offset, size_t element_size) const {
  if (offset == kNoArray) return true;
  const size_t position = PositionOf(offset);
  if (position >= size_ || size_ - position < kBlockHeaderSize) return false;
  const auto header = Read<ArrayBlockHeader>(position);
  // An array of 16 bytes has room for (16 - 8) / 8 = 1 element of 8 bytes. Multiplying instead
  // could overflow: in 32 bits, 0x20000001 elements of 8 bytes would seem to need only 8.
  return header.num_bytes >= kBlockHeaderSize && header.num_bytes <= size_ - position &&
         header.num_elements <= (header.num_bytes - kBlockHeaderSize) / element_size;
}

// Creates the message's driver objects from `handles`. Every handle that was used for a driver
// object is set to `kInvalidDriverHandle`.
bool NodeMessage::RebuildDriverObjects(const DriverTransport& transport,
                                       std::span<DriverHandle> handles) {
  const ArrayOffset table_offset = Read<NodeMessageHeader>(0).driver_object_table;
  if (!IsValidArray(table_offset, sizeof(SerializedObjectEntry))) return false;
  const auto table = GetArray<SerializedObjectEntry>(table_offset);

  for (size_t i = 0; i < table.size(); ++i) {
    const SerializedObjectEntry entry = table[i];
    if (!IsValidArray(entry.data, 1) ||
        size_t{entry.first_handle} + entry.num_handles > handles.size()) {
      return false;
    }
    const std::span<DriverHandle> own = handles.subspan(entry.first_handle, entry.num_handles);
    // A handle that an earlier entry has used is invalid by now, so two objects can't share one.
    if (std::ranges::find(own, kInvalidDriverHandle) != own.end()) return false;

    DriverObject object = DriverObject::Deserialize(transport, GetArrayBytes(entry.data), own);
    // This comes before the check of `object`, so that `ParseFromTransport` doesn't close handles
    // that `Deserialize` has already been given, even if it failed.
    std::ranges::fill(own, kInvalidDriverHandle);
    if (!object.is_valid()) return false;
    objects_.push_back(std::move(object));
  }
  return true;
}

bool NodeMessage::HasValidParams() const {
  const MessageDescription* description = DescribeMessage(id());
  if (!description) return true;

  const size_t room = size_ - header_size();
  if (room < kBlockHeaderSize) return false;
  const size_t block_size = Read<ParamBlockHeader>(header_size()).size;
  if (block_size > room || block_size % 8 != 0 ||
      block_size < kBlockHeaderSize + description->version0_size) {
    return false;
  }

  const size_t present_size = PresentParams().size();
  std::vector<bool> claimed(objects_.size());
  return std::ranges::all_of(description->fields, [&](const ParamDescriptor& field) {
    // Fields that the sender left out are skipped, because other data may be at their position.
    // The others are read at their place in the whole message, such as 24 + 8 + 32 = 64 for a
    // field at 32.
    return field.offset >= present_size ||
           IsValidField(field, header_size() + kBlockHeaderSize + field.offset, claimed);
  });
}

bool NodeMessage::IsValidField(const ParamDescriptor& field, size_t offset,
                               std::vector<bool>& claimed) const {
  switch (field.kind) {
    case ParamDescriptor::Kind::kNone:
      return true;
    case ParamDescriptor::Kind::kBounded:
      return Read<uint8_t>(offset) <= field.bound;
    case ParamDescriptor::Kind::kArray:
      // Here `bound` is the size of one element, whereas for `kBounded` it is the highest
      // permitted value.
      return IsValidArray(Read<ArrayOffset>(offset), field.bound);
    case ParamDescriptor::Kind::kObject: {
      const auto index = Read<ObjectIndex>(offset);
      return index == kNoObject || Claim(claimed, static_cast<uint32_t>(index), 1);
    }
    case ParamDescriptor::Kind::kObjectRange: {
      const auto range = Read<ObjectRange>(offset);
      return Claim(claimed, range.first, range.count);
    }
  }
  NOTREACHED();
}

std::span<const uint8_t> NodeMessage::PresentParams() const {
  const MessageDescription& description = *DescribeMessage(id());
  const size_t available = Read<ParamBlockHeader>(header_size()).size - kBlockHeaderSize;
  // A size between the two counts as version 0. If the struct has 40 bytes, 32 of them in version
  // 0, a block of 40 has 32 available and yields 32, and a block of 56 yields 40.
  const size_t size = available >= description.size ? description.size : description.version0_size;
  return bytes().subspan(header_size() + kBlockHeaderSize, size);
}

std::span<const uint8_t> NodeMessage::GetArrayBytes(ArrayOffset offset, size_t element_size) const {
  if (offset == kNoArray) return {};
  const size_t position = PositionOf(offset);
  return bytes().subspan(position + kBlockHeaderSize,
                         Read<ArrayBlockHeader>(position).num_elements * element_size);
}

uint64_t NodeMessage::GetFirstArrayWord(ArrayOffset offset) const {
  const auto words = GetArray<uint64_t>(offset);
  return words.size() > 0 ? words[0] : 0;
}

DriverObject NodeMessage::ExtractDriverObject(ObjectIndex index) {
  if (index == kNoObject) return {};
  return std::move(objects_[static_cast<uint32_t>(index)]);
}

ReceivedData NodeMessage::TakeReceivedData() {
  // Once `heap_` is empty, `bytes()` refers to `inline_`, so the size must become 0 as well. A
  // message that was built in `inline_` would yield an empty vector here.
  size_ = 0;
  return std::exchange(heap_, {});
}

}  // namespace ipc_core
