/*
 * Moves bytes through a ring in shared memory and keeps its two ends in step by sending byte
 * counts over a pair of portals. A transfer first applies the waiting notices to `ring_`, then
 * works on the ring under `lock_`, and sends its own notice once the lock is released. In the
 * two-phase form the caller gets a pointer into the ring, and `lent_` makes other transfers fail
 * with `kBusy` until `EndTwoPhase`. An end travels in a message as a fixed header followed by its
 * buffer. The control portal isn't part of those bytes, so the receiver must set one before it can
 * transfer data.
 */
#include "ferry/core/ipc_core_driver/data_pipe.h"

#include <sched.h>

#include <bit>

#include "base/allocator/partition_arena/pointer_checks.h"
#include "ferry/core/ipc_core_driver/node.h"

namespace ferry::core {
namespace {

using ipc_core::Result;

// The first part of a serialized `DataPipeEnd`. The second part is the body of the `SharedBuffer`
// that contains the ring.
struct DataPipeBody {
  // The size of the header as the sender knows it. `Deserialize` looks for the buffer's bytes at
  // this offset, not at its own `sizeof`.
  uint32_t size = sizeof(DataPipeBody);
  DataPipeEnd::Kind kind;
  uint32_t element_size;
  uint32_t padding = 0;
  uint32_t ring_offset, ring_size;
};
// Six fields of 4 bytes make 24, with no hidden gaps. The struct is written into messages, so
// another size would change the format that peers read.
static_assert(sizeof(DataPipeBody) == 24);

bool QueryStatus(ipc_core::Handle portal, ipc_core::PortalStatus* status) {
  return GetIpcCoreApi().QueryPortalStatus(portal, 0, nullptr, status) == Result::kOk;
}

}  // namespace

// Owns the control portal of a `DataPipeEnd`. If the end is closed while another thread uses the
// portal, that thread's reference keeps the portal open.
class DataPipeEnd::ControlPortal : public base::RefCountedThreadSafe<ControlPortal> {
 public:
  explicit ControlPortal(ipc_core::Handle portal) : portal_(portal) {}
  ~ControlPortal() { CloseHandle(portal_); }

  ipc_core::Handle get() const { return portal_; }
  // Leaves the wrapper without a portal, so that the destructor doesn't close a handle that the
  // caller now owns.
  ipc_core::Handle release() { return std::exchange(portal_, ipc_core::kInvalidHandle); }

 private:
  ipc_core::Handle portal_;
};

// `ring_` points into `mapping_`, so `mapping_` must stay declared before it. The initializer has
// to read the member, because the parameter has been moved from by then.
DataPipeEnd::DataPipeEnd(Kind kind, uint32_t element_size, base::scoped_refptr<SharedBuffer> buffer,
                         base::SharedMemoryMapping mapping, uint32_t ring_offset,
                         uint32_t ring_size)
    : kind_(kind),
      element_size_(element_size),
      buffer_(std::move(buffer)),
      mapping_(std::move(mapping)),
      ring_(mapping_.memory(), ring_offset, ring_size) {}

// Defined here rather than in the header, because destroying `control_` needs the complete
// `ControlPortal`.
DataPipeEnd::~DataPipeEnd() = default;

base::scoped_refptr<DataPipeEnd> DataPipeEnd::Create(Kind kind, uint32_t element_size,
                                                     base::scoped_refptr<SharedBuffer> buffer,
                                                     uint32_t ring_offset, uint32_t ring_size) {
  if (!buffer) return nullptr;
  base::SharedMemoryMapping mapping = buffer->MapUnsafe();
  if (!mapping.IsValid()) return nullptr;
  return new DataPipeEnd(kind, element_size, std::move(buffer), std::move(mapping), ring_offset,
                         ring_size);
}

std::optional<DataPipeEnd::Pair> DataPipeEnd::CreatePair(uint32_t element_size, uint32_t capacity) {
  SharedBuffer::Region region = SharedBuffer::Region::CreateUnsafe(capacity);
  if (!region.IsValid()) return std::nullopt;
  // Both buffers refer to the same memory. Elements of a braced list are evaluated from left to
  // right, so the region is duplicated before it is moved away. Both rings start empty, at offset
  // 0.
  Pair pair = {Create(Kind::kProducer, element_size, SharedBuffer::Create(region.Duplicate())),
               Create(Kind::kConsumer, element_size, SharedBuffer::Create(std::move(region)))};
  if (!pair.producer || !pair.consumer) return std::nullopt;
  const PortalPair portals;
  CHECK(pair.producer->SetControlPortal(portals.first));
  CHECK(pair.consumer->SetControlPortal(portals.second));
  return pair;
}

// ---- Sending an end in a message ----

base::scoped_refptr<DataPipeEnd> DataPipeEnd::Deserialize(std::span<const uint8_t> body,
                                                          PlatformHandle handle,
                                                          uint64_t max_capacity) {
  const auto header = ReadHeader<DataPipeBody>(body);
  // The message comes from another process, so its numbers are tested before use. An element size
  // of 0 would make the remainders below divide by zero.
  if (!header || header->kind > Kind::kConsumer || header->element_size == 0) return nullptr;
  auto buffer = SharedBuffer::Deserialize(body.subspan(header->size), std::move(handle));
  if (!buffer) return nullptr;
  const uint64_t capacity = buffer->region().size();
  // The offset must lie inside the buffer, which also rejects an empty buffer. The size may equal
  // the capacity, since a ring can be full.
  if (capacity > max_capacity || header->ring_offset >= capacity || header->ring_size > capacity)
    return nullptr;
  // Transfers count in whole elements, so the ring has to be aligned to them. With elements of 8
  // bytes and a capacity of 4096, an offset of 4088 passes, but 4092 leaves a remainder of 4 and
  // is rejected.
  for (const uint64_t bytes :
       {capacity, uint64_t{header->ring_offset}, uint64_t{header->ring_size}})
    if (bytes % header->element_size != 0) return nullptr;
  return Create(header->kind, header->element_size, std::move(buffer), header->ring_offset,
                header->ring_size);
}

size_t DataPipeEnd::GetSerializedSize() const {
  return sizeof(DataPipeBody) + buffer_->GetSerializedSize();
}

PlatformHandle DataPipeEnd::Serialize(std::span<uint8_t> body) {
  // Offset and size must be read under one lock, or a transfer on another thread could change one
  // of them in between.
  const base::AutoLock lock(lock_);
  WriteRecord(DataPipeBody{.kind = kind_,
                           .element_size = element_size_,
                           .ring_offset = static_cast<uint32_t>(ring_.offset()),
                           .ring_size = static_cast<uint32_t>(ring_.size())},
              body);
  return buffer_->Serialize(body.subspan(sizeof(DataPipeBody)));
}

// ---- The control portal ----

bool DataPipeEnd::SetControlPortal(ipc_core::Handle portal) {
  ipc_core::PortalStatus status;
  // The query serves as the test that `portal` is a portal. It comes before the wrapper is made,
  // because the wrapper would close the handle on failure, although the caller still owns it.
  if (!QueryStatus(portal, &status)) return false;
  auto control = base::MakeRefCounted<ControlPortal>(portal);
  const base::AutoLock lock(lock_);
  // `control` now holds the former portal, if there was one. It was declared before `lock`, so it
  // is destroyed after the unlock, and closing a portal never happens under `lock_`.
  std::swap(control_, control);
  return true;
}

ipc_core::Handle DataPipeEnd::TakeControlPortal() {
  const base::AutoLock lock(lock_);
  return control_ ? std::exchange(control_, nullptr)->release() : ipc_core::kInvalidHandle;
}

ipc_core::Handle DataPipeEnd::GetControlPortal() const {
  const base::AutoLock lock(lock_);
  return control_ ? control_->get() : ipc_core::kInvalidHandle;
}

// Returns a counted reference, so that the portal stays open while the caller uses it without the
// lock, even if `Close` runs meanwhile.
base::scoped_refptr<DataPipeEnd::ControlPortal> DataPipeEnd::control() const {
  const base::AutoLock lock(lock_);
  return control_;
}

void DataPipeEnd::Close() {
  // Must be declared before `lock`. Locals are destroyed in reverse order, so the portal is closed
  // only after the unlock, when a trap handler may call into this end again.
  base::scoped_refptr<ControlPortal> control;
  const base::AutoLock lock(lock_);
  control = std::move(control_);
}

// Reads the notices that wait in the control portal, and updates `ring_`. A notice says how many
// bytes the other end has written or read. It is removed from the portal only after `ring_` was
// updated. So when a thread finds no notice in the portal, `ring_` is up to date, whatever other
// threads are doing.
void DataPipeEnd::ReadNotices() {
  const base::scoped_refptr<ControlPortal> portal = control();
  ipc_core::PortalStatus status;
  if (!portal || !QueryStatus(portal->get(), &status)) return;
  // Read only the notices that are waiting now. Otherwise, a peer that keeps sending notices could
  // keep this thread here for ever.
  for (uint64_t left = status.num_local_parcels; left > 0;) {
    const void* data;
    size_t size;
    ipc_core::Transaction transaction;
    const Result result =
        GetIpcCoreApi().BeginGet(portal->get(), ipc_core::kBeginGetPartial, nullptr, &data, &size,
                                 nullptr, nullptr, &transaction);
    // Another thread is between `BeginGet` and `EndGet`. Its notice may not be in `ring_` yet, so
    // wait for it instead of returning. `left` stays the same, because this thread has removed
    // nothing.
    if (result == Result::kAlreadyExists) {
      sched_yield();
      continue;
    }
    if (result != Result::kOk) break;
    ApplyNotice({static_cast<const uint8_t*>(data), size});
    GetIpcCoreApi().EndGet(portal->get(), transaction, 0, nullptr, nullptr);
    --left;
  }
  // This must follow the loop, because `ApplyNotice` ignores notices once `peer_closed_` is set.
  // If the peer sent three notices and then closed, their bytes still get into `ring_` first.
  if (status.flags & ipc_core::kPortalStatusPeerClosed) {
    const base::AutoLock lock(lock_);
    peer_closed_ = true;
  }
}

// A consumer learns of bytes written and extends its filled part; a producer learns of bytes read
// and frees them. With elements of 4 bytes, a notice of 6 ends the pipe without touching the ring,
// because the remainder is tested first.
void DataPipeEnd::ApplyNotice(std::span<const uint8_t> notice) {
  const auto count = ReadRecord<uint32_t>(notice);
  const base::AutoLock lock(lock_);
  if (peer_closed_) return;
  const bool is_consumer = kind_ == Kind::kConsumer;
  // An invalid notice ends the pipe. Otherwise, the two ends would disagree about which bytes
  // contain data.
  peer_closed_ = !count || *count % element_size_ != 0 ||
                 !(is_consumer ? ring_.Extend(*count) : ring_.Discard(*count));
  if (is_consumer && !peer_closed_ && *count > 0) has_new_data_ = true;
}

// Returns false if this end has no control portal or the message can't be sent. A count of 0
// changes nothing for the peer, so it succeeds without a message.
bool DataPipeEnd::NotifyPeer(uint32_t count) {
  if (count == 0) return true;
  const base::scoped_refptr<ControlPortal> portal = control();
  return portal && GetIpcCoreApi().Put(portal->get(), &count, sizeof(count), nullptr, 0, 0,
                                       nullptr) == Result::kOk;
}

// ---- Signals ----

SignalsState DataPipeEnd::GetSignals(const ipc_core::PortalStatus& status) const {
  const base::AutoLock lock(lock_);
  const bool closed = peer_closed_ || (status.flags & ipc_core::kPortalStatusPeerClosed);
  // After an invalid notice, the remaining ones would be ignored, so they no longer promise data
  // or space.
  const bool notices_wait = !peer_closed_ && status.num_local_parcels > 0;
  Signals satisfied = closed ? kSignalPeerClosed : 0;
  Signals while_open = kSignalPeerRemote;
  if (kind_ == Kind::kConsumer) {
    while_open |= kSignalReadable | kSignalNewDataReadable;
    if (has_new_data_ || notices_wait) satisfied |= kSignalReadable | kSignalNewDataReadable;
    if (ring_.size() > 0) satisfied |= kSignalReadable;
  } else {
    while_open |= kSignalWritable;
    if (!closed && (ring_.free_size() > 0 || notices_wait)) satisfied |= kSignalWritable;
  }
  // The second value holds the signals that can still occur. Once the peer is closed, only those
  // satisfied now remain. A consumer with 8 bytes left stays readable, and after reading them it
  // can't become readable again, so waiting for that is pointless.
  return {satisfied, satisfied | kSignalPeerClosed | (closed ? 0 : while_open)};
}

FerryResult DataPipeEnd::QuerySignals(SignalsState* state) {
  ReadNotices();
  const base::scoped_refptr<ControlPortal> portal = control();
  ipc_core::PortalStatus status;
  // Queries the status again, because `ReadNotices` may just have emptied the portal.
  if (!portal || !QueryStatus(portal->get(), &status)) return FerryResult::kInvalidArgument;
  *state = GetSignals(status);
  return FerryResult::kOk;
}

// ---- Writing ----

FerryResult DataPipeEnd::WriteData(const void* bytes, uint32_t* count, uint32_t flags) {
  if (*count % element_size_ != 0 || (*count > 0 && !bytes)) return FerryResult::kInvalidArgument;
  // The consumer may have freed space since the last call, and only its notices make that space
  // visible here.
  ReadNotices();
  const FerryResult result = WriteToRing(bytes, count, flags);
  if (result != FerryResult::kOk) return result;
  // The notice must follow the write, so that the consumer finds the bytes in place. If two
  // threads send their notices in swapped order, the sum still never exceeds what has been
  // written.
  return NotifyPeer(*count) ? FerryResult::kOk : FerryResult::kFailedPrecondition;
}

FerryResult DataPipeEnd::WriteToRing(const void* bytes, uint32_t* count, uint32_t flags) {
  const base::AutoLock lock(lock_);
  if (!control_) return FerryResult::kInvalidArgument;
  if (lent_) return FerryResult::kBusy;
  if (peer_closed_) return FerryResult::kFailedPrecondition;
  // With 12 bytes free, a request for 20 writes 12 and reports that in `*count`, or writes nothing
  // if `kDataAllOrNone` is set.
  if (*count > ring_.free_size()) {
    if (flags & kDataAllOrNone) return FerryResult::kOutOfRange;
    if (ring_.free_size() == 0) return FerryResult::kShouldWait;
    *count = ring_.free_size();
  }
  ring_.Write({static_cast<const uint8_t*>(bytes), *count});
  return FerryResult::kOk;
}

FerryResult DataPipeEnd::BeginWriteData(void** buffer, uint32_t* count) {
  ReadNotices();
  const base::AutoLock lock(lock_);
  if (lent_) return FerryResult::kBusy;
  if (peer_closed_) return FerryResult::kFailedPrecondition;
  // A span is contiguous, but the free bytes of a ring can wrap around its end. So the caller may
  // get less than `free_size()` and need a second round for the rest.
  const std::span<uint8_t> space = ring_.FirstFree();
  if (space.empty()) return FerryResult::kShouldWait;
  *buffer = space.data();
  *count = lent_.emplace(space.size());
  return FerryResult::kOk;
}

// ---- Reading ----

FerryResult DataPipeEnd::ReadData(void* bytes, uint32_t* count, uint32_t flags) {
  const bool needs_buffer = *count > 0 && !(flags & (kDataDiscard | kDataQuery));
  // Discard, query and peek exclude each other, so at most one of these bits may be set.
  if (std::popcount(flags & (kDataDiscard | kDataQuery | kDataPeek)) > 1 ||
      (needs_buffer && !bytes))
    return FerryResult::kInvalidArgument;
  // Covers the whole size that the caller claims, before `ReadFromRing` lowers `*count` to what is
  // there.
  CHECK(!needs_buffer || !partition_arena::IsOutsideAllocation(bytes, *count));
  ReadNotices();
  const FerryResult result = ReadFromRing(bytes, count, flags);
  // Query and peek free no space, so the producer isn't told. A failed notice is ignored: the
  // bytes have been delivered, and the last ones are often read after the producer has closed.
  if (result == FerryResult::kOk && !(flags & (kDataQuery | kDataPeek))) NotifyPeer(*count);
  return result;
}

FerryResult DataPipeEnd::ReadFromRing(void* bytes, uint32_t* count, uint32_t flags) {
  const base::AutoLock lock(lock_);
  if (lent_) return FerryResult::kBusy;
  if (flags & kDataQuery) {
    *count = ring_.size();
    return FerryResult::kOk;
  }
  if (!control_ || *count % element_size_ != 0) return FerryResult::kInvalidArgument;
  // Cleared even if the read then fails or only peeks, so the new-data signal returns only with
  // another notice.
  has_new_data_ = false;
  const bool all_or_none = flags & kDataAllOrNone;
  // With 12 bytes in the ring, a request for 20 gets 12, or `kOutOfRange` with `kDataAllOrNone`.
  // If the peer is closed, the missing bytes can't arrive any more, hence the different result.
  if (all_or_none ? *count > ring_.size() : ring_.size() == 0) {
    if (peer_closed_) return FerryResult::kFailedPrecondition;
    return all_or_none ? FerryResult::kOutOfRange : FerryResult::kShouldWait;
  }
  *count = std::min<size_t>(*count, ring_.size());
  if (!(flags & kDataDiscard)) ring_.Peek({static_cast<uint8_t*>(bytes), *count});
  if (!(flags & kDataPeek)) ring_.Discard(*count);
  return FerryResult::kOk;
}

FerryResult DataPipeEnd::BeginReadData(const void** buffer, uint32_t* count) {
  ReadNotices();
  const base::AutoLock lock(lock_);
  if (lent_) return FerryResult::kBusy;
  if (!control_) return FerryResult::kInvalidArgument;
  const std::span<const uint8_t> bytes = ring_.FirstFilled();
  if (bytes.empty())
    return peer_closed_ ? FerryResult::kFailedPrecondition : FerryResult::kShouldWait;
  has_new_data_ = false;
  *buffer = bytes.data();
  *count = lent_.emplace(bytes.size());
  return FerryResult::kOk;
}

FerryResult DataPipeEnd::EndTwoPhase(uint32_t count) {
  {
    const base::AutoLock lock(lock_);
    // Ends the loan before `count` is tested. A call with an invalid count therefore also finishes
    // the operation, and the bytes count as neither written nor read.
    const std::optional<size_t> lent = std::exchange(lent_, std::nullopt);
    if (!lent) return FerryResult::kFailedPrecondition;
    if (!control_ || count % element_size_ != 0 || count > *lent)
      return FerryResult::kInvalidArgument;
    // Can't fail for a valid count. While bytes are lent, other transfers are refused, and notices
    // from the peer only add free space for a producer or data for a consumer.
    CHECK(kind_ == Kind::kProducer ? ring_.Extend(count) : ring_.Discard(count));
  }
  NotifyPeer(count);
  return FerryResult::kOk;
}

}  // namespace ferry::core
