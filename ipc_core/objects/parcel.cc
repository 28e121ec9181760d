/*
 * Stores a parcel's bytes and hands out its bytes and objects. For sending, `AllocateData` makes
 * room and `CommitData` publishes the size in the block's header. For receiving,
 * `SetDataFromFragment` checks that header and adopts the block. `data_` is a view into the block
 * or into `buffer_`, so `DropData` resets view and storage together. While `memory_` isn't null,
 * the parcel has to free the block.
 */
#include "ipc_core/objects/parcel.h"

#include <algorithm>
#include <atomic>

#include "base/core/check.h"
#include "base/functional/bind.h"
#include "ipc_core/memory/node_link_memory.h"
#include "ipc_core/node/node_link.h"
#include "ipc_core/objects/bounded_nesting.h"

namespace ipc_core {
namespace {

// The first bytes of a block of shared memory that contains a parcel's data. The data follows.
struct FragmentHeader {
  std::atomic<uint32_t> size;
  std::atomic<uint32_t> reserved;
};
static_assert(sizeof(FragmentHeader) == 8);

FragmentHeader& HeaderOf(const Fragment& fragment) {
  return *reinterpret_cast<FragmentHeader*>(fragment.address());
}

void CloseAll(Parcel::Objects objects) {
  for (base::scoped_refptr<APIObject>& object : objects) {
    if (object) object->Close();
    object.reset();
  }
}

// Decides how many of the `available` bytes or handles are taken, and writes this number to `taken`
// and `count`. Before the call, `count` holds the size of the caller's buffer. With `partial`,
// takes as many as fit. Otherwise takes all. Returns false if the buffer is too small for that.
bool Fit(size_t available, bool partial, size_t* count, size_t& taken) {
  // A null `count` means no room. With 10 available and room for 4, a partial call takes 4 and
  // succeeds. A full call fails but writes 10 to `count`, so the caller learns the size it needs.
  const size_t room = count ? *count : 0;
  taken = partial ? std::min(available, room) : available;
  if (count) *count = taken;
  return taken <= room;
}

}  // namespace

Parcel::Parcel(SequenceNumber sequence_number) : sequence_number_(sequence_number) {}

Parcel::~Parcel() {
  // The closure owns the objects, because it may be postponed until after this parcel is gone.
  if (!objects().empty()) RunWithBoundedNesting(base::BindOnce(&CloseAll, std::move(objects_)));
  DropData();
}

void Parcel::set_remote_source(base::scoped_refptr<NodeLink> link) {
  remote_source_ = std::move(link);
}

void Parcel::AllocateData(size_t size, bool allow_partial, NodeLinkMemory* memory) {
  DropData();
  // The upper limit keeps `block_size` from wrapping around. Empty data needs no block and takes
  // the heap path.
  if (memory && size > 0 && size <= SIZE_MAX - sizeof(FragmentHeader)) {
    const size_t block_size = size + sizeof(FragmentHeader);
    fragment_ = allow_partial ? memory->AllocateFragmentBestEffort(block_size)
                              : memory->AllocateFragment(block_size);
  }
  if (fragment_.is_null()) {
    buffer_.resize(size);
    data_ = buffer_;
    return;
  }
  CHECK(fragment_.size() >= sizeof(FragmentHeader));
  memory_ = memory;
  const std::span<uint8_t> room = fragment_.bytes().subspan(sizeof(FragmentHeader));
  // With `allow_partial`, the block may be too small: a request for 10,000 bytes that gets a block
  // of 4096 leaves 4088.
  data_ = room.first(std::min(size, room.size()));
}

void Parcel::CommitData(size_t size) {
  CHECK(size <= data_.size());
  data_ = data_.first(size);
  if (!memory_) return;
  HeaderOf(fragment_).reserved.store(0, std::memory_order_relaxed);
  // This release store pairs with the acquire load in `SetDataFromFragment`, so a node that sees
  // the size also sees the bytes written before it.
  HeaderOf(fragment_).size.store(static_cast<uint32_t>(size), std::memory_order_release);
}

void Parcel::SetInlinedData(std::vector<uint8_t> message, std::span<const uint8_t> data) {
  DropData();
  if (data.empty()) return;
  buffer_ = std::move(message);
  // Moving a vector keeps its elements in place, so `data` still points into `buffer_`, and the
  // difference is its offset.
  data_ = std::span(buffer_).subspan(data.data() - buffer_.data(), data.size());
}

bool Parcel::SetDataFromFragment(base::scoped_refptr<NodeLinkMemory> memory,
                                 const Fragment& fragment) {
  if (!fragment.is_resolved() || fragment.size() <= sizeof(FragmentHeader) ||
      fragment.offset() % 8 != 0) {
    return false;
  }
  const std::span<uint8_t> room = fragment.bytes().subspan(sizeof(FragmentHeader));
  // The size is loaded once, because the other node can write to this memory too, and the checked
  // value must be the one used below.
  const uint32_t size = HeaderOf(fragment).size.load(std::memory_order_acquire);
  if (size > room.size()) return false;

  DropData();
  memory_ = std::move(memory);
  fragment_ = fragment;
  data_ = room.first(size);
  return true;
}

void Parcel::ReleaseDataFragment() {
  CHECK(memory_);
  // Once `memory_` is null, `DropData` skips `FreeFragment`.
  memory_.reset();
  DropData();
}

void Parcel::DropData() {
  if (memory_) memory_->FreeFragment(fragment_);
  memory_.reset();
  fragment_ = {};
  buffer_ = std::vector<uint8_t>();
  data_ = {};
}

void Parcel::SetObjects(Objects objects) {
  objects_ = std::move(objects);
  num_objects_taken_ = 0;
}

void Parcel::ConsumeHandles(std::span<Handle> handles) {
  CHECK(handles.size() <= objects().size());
  for (Handle& handle : handles)
    handle = APIObject::ReleaseAsHandle(std::move(objects_[num_objects_taken_++]));
}

Result Parcel::Read(bool partial, void* data, size_t* num_bytes, Handle* handles,
                    size_t* num_handles) {
  size_t bytes_taken = 0;
  size_t handles_taken = 0;
  // Both calls come before the check, so that both counts are written even if just one buffer is
  // too small.
  const bool bytes_fit = Fit(data_.size(), partial, num_bytes, bytes_taken);
  const bool handles_fit = Fit(objects().size(), partial, num_handles, handles_taken);
  if (!bytes_fit || !handles_fit) return Result::kResourceExhausted;
  std::ranges::copy(data_.first(bytes_taken), static_cast<uint8_t*>(data));
  ConsumeHandles({handles, handles_taken});
  return Result::kOk;
}

Result Parcel::ReadInPlace(bool partial, const void** data, size_t* num_bytes, Handle* handles,
                           size_t* num_handles) {
  // `partial` concerns only the handles here, since the bytes are exposed whole without a copy.
  size_t handles_taken = 0;
  if (!Fit(objects().size(), partial, num_handles, handles_taken))
    return Result::kResourceExhausted;
  ConsumeHandles({handles, handles_taken});
  if (data) *data = data_.data();
  if (num_bytes) *num_bytes = data_.size();
  return Result::kOk;
}

}  // namespace ipc_core
