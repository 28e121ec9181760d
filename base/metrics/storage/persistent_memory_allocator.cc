/*
 * Hands out records from a shared segment by moving a free pointer forward with compare-and-swap,
 * and links finished records into a queue that iterators follow. The constructor attaches to an
 * initialised segment or, if the mode allows it, sets up a new one. `Allocate` gets space from
 * `Reserve`, fills in the block header and returns its offset. The caller then writes the data and
 * passes the offset to `MakeIterable`. `GetBlock` checks an offset against the segment and the
 * block's header before it becomes a pointer. Contradictions set a lasting corrupt mark, which
 * stops allocations and look-ups.
 */
#include "base/metrics/storage/persistent_memory_allocator.h"

#include <string.h>
#include <sys/mman.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "base/core/check.h"
#include "base/core/scoped_blocking_call.h"
#include "base/diagnostics/logging.h"
#include "base/files/memory_mapped_file.h"
#include "base/strings/string_number_conversions.h"
#include "base/system/sys_info.h"

namespace base {

// All fields are atomic, since other processes may write to them at any time.
struct PersistentMemoryAllocator::BlockHeader {
  std::atomic<uint32_t> size;  // Includes this header.
  std::atomic<uint32_t> cookie;
  std::atomic<uint32_t> type_id;
  // The iterable records form a queue. This is the next record of the queue, or 0 if this record
  // isn't iterable. In the last record, it is the position of the queue's head.
  std::atomic<RecordRef> next;

  bool IsZero() const { return size == 0 && cookie == 0 && type_id == 0 && next == 0; }
};

// Other processes and later runs read this layout, so the fields must keep their offsets. `queue`
// begins at 48 and takes 16 bytes, so the first record is at 64. The constructor asserts this.
struct PersistentMemoryAllocator::SegmentHeader {
  std::atomic<uint32_t> cookie;
  std::atomic<uint32_t> size;
  std::atomic<uint32_t> page_size;
  std::atomic<uint32_t> version;
  std::atomic<uint64_t> id;
  std::atomic<RecordRef> name;
  uint32_t padding;
  std::atomic<uint8_t> memory_state;
  std::atomic<uint32_t> flags;
  std::atomic<uint32_t> freeptr;
  std::atomic<RecordRef> tailptr;
  BlockHeader queue;
};

namespace {

using AccessMode = PersistentMemoryAllocator::AccessMode;

constexpr uint32_t kGlobalCookie = 0x408305dc;
constexpr uint32_t kGlobalVersion = 3;
constexpr uint32_t kOldestVersion = 2;
constexpr uint8_t kMemoryInitialized = 1;
constexpr uint32_t kFlagCorrupt = 1;
constexpr uint32_t kFlagFull = 2;

constexpr uint32_t kBlockCookieQueue = 1;
constexpr uint32_t kBlockCookieAllocated = 0xc8799269;
constexpr uint32_t kBlockCookieWasted = 0x4b594f52;

constexpr RecordRef kReferenceQueue = 48;
constexpr RecordRef kFirstRecord = 64;
constexpr uint32_t kAlignment = PersistentMemoryAllocator::kAllocAlignment;
constexpr uint32_t kBlockHeaderSize = 16;
// A header and the smallest possible data: 16 + 8 = 24 bytes. A rest of a page that is shorter
// than this can't become a block.
constexpr uint32_t kMinBlockSize = kBlockHeaderSize + kAlignment;

bool IsSizeAcceptable(size_t size, size_t page_size, bool read_only) {
  if (size < PersistentMemoryAllocator::kSegmentMinSize ||
      size > PersistentMemoryAllocator::kSegmentMaxSize) {
    return false;
  }
  // The page size only matters for allocations, so it isn't checked for read-only use. The test
  // for 0 must come before the divisions.
  return read_only || (page_size != 0 && page_size % kAlignment == 0 && size % page_size == 0);
}

bool IsMemoryAcceptable(std::span<const uint8_t> memory, size_t page_size, bool read_only) {
  return memory.data() && reinterpret_cast<uintptr_t>(memory.data()) % kAlignment == 0 &&
         IsSizeAcceptable(memory.size(), page_size ? page_size : memory.size(), read_only);
}

// Writes to every page of a new record. If the disk is full, the kernel can't provide a page for
// the file, and kills the process with SIGBUS. Because of this function, that happens here and not
// in the code that uses the record.
void TouchPages(uint8_t* start, uint8_t* end) {
  const size_t page_size = GetPageSize();
  const size_t size = static_cast<size_t>(end - start);
  // The negated address modulo the page size is the distance to the next page border. With pages
  // of 4096 bytes and a start at 4104, it is 4088, so the first write goes to 8192. The page
  // before that also holds the end of the block header, which `Allocate` writes itself. `volatile`
  // keeps the compiler from dropping the writes.
  for (size_t i = -reinterpret_cast<uintptr_t>(start) % page_size; i < size; i += page_size)
    static_cast<volatile uint8_t*>(start)[i] = 0;
}

const char* TextOf(bool value) { return value ? "true" : "false"; }

std::span<uint8_t> SegmentOf(const MemoryMappedFile& file, size_t max_size) {
  CHECK(max_size <= file.length());
  return {file.data(), max_size ? max_size : file.length()};
}

}  // namespace

PersistentMemoryAllocator::RecordIterator::RecordIterator(
    const PersistentMemoryAllocator* allocator)
    : allocator_(allocator), last_record_(kReferenceQueue) {}

// Threads that share the iterator compete to move `last_record_` one step. The winner gets the
// record, and the others start again from the new position. Records of other types are also passed
// for good, so a later call with another type doesn't return them.
RecordRef PersistentMemoryAllocator::RecordIterator::GetNextOfType(uint32_t type_id,
                                                                   size_t* usable_size) {
  for (;;) {
    // `record_count_` must be read before `freeptr` below. Otherwise it could include records that
    // were allocated after `freeptr` was read. Then there would seem to be more records than fit
    // into the used memory, as if the queue had a cycle.
    const uint32_t count = record_count_;
    RecordRef last = last_record_;
    const BlockHeader* const last_block = allocator_->GetQueueEntry(last);
    if (!last_block) return 0;
    const RecordRef next = last_block->next;
    // The last record points back to the head. `last_record_` stays on it, so a later call finds
    // whatever has been appended since.
    if (next == kReferenceQueue) return 0;

    size_t size = 0;
    const BlockHeader* const block = allocator_->GetBlock(next, kTypeIdAny, 0, &size);
    // Another process can write any value to `freeptr`, so the segment's size limits it.
    const uint32_t used = std::min(allocator_->header().freeptr.load(), allocator_->size_);
    // The limit is generous, since `used` includes the segment header. If `used` is 160, up to 160
    // / 24 = 6 records are accepted, though only (160 - 64) / 24 = 4 fit. A cycle still exceeds it
    // after a few more steps.
    const bool goes_in_circles = count > used / kMinBlockSize;
    if (!block || goes_in_circles) {
      allocator_->SetCorrupt();
      return 0;
    }
    if (!last_record_.compare_exchange_strong(last, next)) continue;
    ++record_count_;
    if (block->type_id != type_id) continue;
    if (usable_size) *usable_size = size;
    return next;
  }
}

PersistentMemoryAllocator::PersistentMemoryAllocator(std::span<uint8_t> segment, size_t page_size,
                                                     uint64_t id, std::string_view name,
                                                     AccessMode mode)
    : base_(segment.data()),
      size_(static_cast<uint32_t>(segment.size())),
      page_size_(page_size ? static_cast<uint32_t>(page_size) : size_),
      mode_(mode) {
  static_assert(sizeof(BlockHeader) == kBlockHeaderSize && sizeof(SegmentHeader) == kFirstRecord &&
                offsetof(SegmentHeader, queue) == kReferenceQueue);
  // The initialisers above have already narrowed both sizes to 32 bits. This check stops the
  // program before a value that didn't fit is used.
  CHECK(page_size <= UINT32_MAX && IsMemoryAcceptable(segment, page_size, IsReadOnly()));
  if (header().cookie == kGlobalCookie) {
    Attach();
  } else if (mode_ == AccessMode::kReadWrite) {
    Initialize(id, name);
  } else {
    // The segment has no valid cookie and this mode must not initialise it, so its bytes are left
    // alone. Only this object treats it as corrupt.
    SetCorrupt(/*allow_write=*/false);
  }
}

void PersistentMemoryAllocator::Attach() {
  const SegmentHeader& segment = header();
  const uint32_t version = segment.version;
  bool is_sound = segment.size != 0 && segment.page_size != 0 && version >= kOldestVersion &&
                  version <= kGlobalVersion && segment.freeptr != 0 && segment.tailptr != 0 &&
                  segment.queue.cookie != 0 && segment.queue.next != 0;
  if (!IsReadOnly()) {
    // The smaller values win. If the header claims 8192 bytes but only 4096 are mapped, 4096 is
    // used, so no access leaves the mapping. Each field is copied once, so that the value that is
    // checked is also the one that is used.
    const uint32_t size = std::min(size_, segment.size.load());
    const uint32_t page_size = std::min(page_size_, segment.page_size.load());
    if (IsSizeAcceptable(size, page_size, /*read_only=*/false)) {
      size_ = size;
      page_size_ = page_size;
    } else {
      is_sound = false;
    }
  }
  if (!is_sound) SetCorrupt(/*allow_write=*/mode_ == AccessMode::kReadWrite);
}

void PersistentMemoryAllocator::Initialize(uint64_t id, std::string_view name) {
  // The set-up goes on even then, but it doesn't reset `flags`. So the mark stays, and allocating
  // the name below fails.
  if (!LooksUnused()) SetCorrupt();
  SegmentHeader& segment = header();
  segment.size = size_;
  segment.page_size = page_size_;
  segment.version = kGlobalVersion;
  segment.id = id;
  uint32_t unset = 0;
  segment.freeptr.compare_exchange_strong(unset, kFirstRecord);
  segment.queue.size = kBlockHeaderSize;
  segment.queue.cookie = kBlockCookieQueue;
  segment.queue.next = kReferenceQueue;
  segment.tailptr = kReferenceQueue;
  // The constructor takes this cookie as the sign that it can attach. So it is set after all
  // fields that `Attach` checks.
  segment.cookie = kGlobalCookie;

  if (!name.empty()) {
    // The extra byte stays zero and ends the text. In a segment of 64 bytes there is no room after
    // the header, so this fails and the segment stays without a name.
    const RecordRef ref = Allocate(name.size() + 1, kTypeIdAny);
    if (void* const text = GetBlockData(ref, kTypeIdAny, name.size() + 1)) {
      memcpy(text, name.data(), name.size());
      // Set after the text was copied, so whoever finds the reference also finds the complete
      // name.
      segment.name = ref;
    }
  }
  segment.memory_state = kMemoryInitialized;
}

bool PersistentMemoryAllocator::LooksUnused() const {
  const SegmentHeader& segment = header();
  // A segment may end directly after its header, at 64 bytes. Reading a first block would then go
  // past the end.
  const bool has_room_for_a_block = size_ >= kFirstRecord + kBlockHeaderSize;
  return segment.cookie == 0 && segment.size == 0 && segment.version == 0 && segment.id == 0 &&
         segment.name == 0 && segment.flags == 0 && segment.freeptr == 0 && segment.tailptr == 0 &&
         segment.queue.cookie == 0 && segment.queue.next == 0 &&
         (!has_room_for_a_block || BlockAt(kFirstRecord).IsZero());
}

RecordRef PersistentMemoryAllocator::Allocate(size_t size, uint32_t type_id, size_t* usable_size) {
  if (IsReadOnly()) return 0;
  // The order of the tests matters: `page_size_ - size` can't wrap once `size` is known to be no
  // larger than the page. Adding the header to `size` instead could overflow for huge values.
  if (size == 0 || size > page_size_ || page_size_ - size < kBlockHeaderSize) {
    DumpWithoutCrashing(0, type_id, size, /*read_header=*/false);
    return 0;
  }
  // Rounds up to a multiple of 8. For 20 bytes this is (16 + 20 + 7) / 8 * 8 = 40, which leaves 24
  // usable bytes.
  uint32_t block_size = (kBlockHeaderSize + size + kAlignment - 1) / kAlignment * kAlignment;
  const RecordRef ref = Reserve(block_size, size, type_id);
  if (!ref) return 0;

  BlockHeader& block = BlockAt(ref);
  // Nothing may be written past the free pointer, so a header that isn't zero means that the
  // segment was damaged.
  if (!block.IsZero()) {
    SetCorrupt();
    return 0;
  }
  // This comes before the cookie is set. If the process dies here, the space is lost, but no
  // look-up accepts the unfinished block.
  TouchPages(base_ + ref + kBlockHeaderSize, base_ + ref + block_size);
  block.size = block_size;
  // `GetBlock` tests the cookie before it reads the size, so the size must already be there.
  // `next` stays 0, which means that the record isn't iterable yet.
  block.cookie = kBlockCookieAllocated;
  block.type_id = type_id;
  if (usable_size) *usable_size = block_size - kBlockHeaderSize;
  return ref;
}

// Each round reads the free pointer again and checks it. A round ends with a block, a failure, a
// skipped page tail, or a lost race that leads to another round.
RecordRef PersistentMemoryAllocator::Reserve(uint32_t& size, size_t requested, uint32_t type_id) {
  while (!IsCorrupt()) {
    uint32_t start = header().freeptr;
    // Added in 64 bits, since a damaged pointer could wrap in 32 bits: 0xFFFFFFF8 + 24 would
    // become 16 and seem to fit.
    if (uint64_t{start} + size > size_) {
      header().flags |= kFlagFull;
      return 0;
    }
    const uint32_t left_in_page = page_size_ - start % page_size_;
    // The code below gives a rest of less than 24 bytes to the block before it. So a pointer that
    // leaves so little is treated as damage.
    if (start < kFirstRecord || start % kAlignment != 0 || left_in_page < kMinBlockSize) {
      SetCorrupt();
      return 0;
    }
    if (size > left_in_page) {
      // The rest of the page must be skipped before the report is written, since the report may
      // also allocate a record in this segment.
      WastePageTail(start, left_in_page);
      DumpWithoutCrashing(start, type_id, requested, /*read_header=*/false,
                          {{"PMA-DBG-file_name", file_name_, CrashKeySize::k256}});
      continue;
    }
    // The segment consists of whole pages, so the block ends within the segment.
    const uint32_t taken = left_in_page - size < kMinBlockSize ? left_in_page : size;
    if (header().freeptr.compare_exchange_strong(start, start + taken)) {
      size = taken;
      return start;
    }
  }
  return 0;
}

void PersistentMemoryAllocator::WastePageTail(uint32_t start, uint32_t size) {
  // If this fails, another thread or process has moved the pointer. The tail is then no longer
  // ours to mark, and `Reserve` looks at the new position.
  if (!header().freeptr.compare_exchange_strong(start, start + size)) return;
  BlockAt(start).size = size;
  // Look-ups reject this cookie, so a skipped tail can't pass for a record.
  BlockAt(start).cookie = kBlockCookieWasted;
}

void* PersistentMemoryAllocator::GetBlockData(RecordRef ref, uint32_t type_id, size_t size,
                                              size_t* usable_size) const {
  return GetBlock(ref, type_id, size, usable_size) ? base_ + ref + kBlockHeaderSize : nullptr;
}

RecordRef PersistentMemoryAllocator::GetAsReference(const void* data, uint32_t type_id) const {
  // For a pointer below `base_` the unsigned difference wraps to a huge value, which the next test
  // rejects. Data at offset 80 belongs to the record at 80 - 16 = 64.
  const uintptr_t offset = reinterpret_cast<uintptr_t>(data) - reinterpret_cast<uintptr_t>(base_);
  if (offset < kBlockHeaderSize || offset >= size_) return 0;
  const auto ref = static_cast<RecordRef>(offset - kBlockHeaderSize);
  return GetBlock(ref, type_id, kSizeAny) ? ref : 0;
}

void PersistentMemoryAllocator::MakeIterable(RecordRef ref) {
  BlockHeader* const block = IsReadOnly() ? nullptr : GetBlock(ref, kTypeIdAny, 0);
  RecordRef not_queued = 0;
  // Going from 0 to the head's position claims the record, so a second call stops here. It also
  // makes the record a valid end of the queue before others can reach it.
  if (!block || !block->next.compare_exchange_strong(not_queued, kReferenceQueue)) return;

  // Each failed attempt moves one record further along the queue. If there are more attempts than
  // the segment has room for records, the queue has a cycle.
  for (uint32_t attempt = 0; attempt <= size_ / kMinBlockSize; ++attempt) {
    RecordRef tail = header().tailptr;
    BlockHeader* const tail_block = GetQueueEntry(tail);
    if (!tail_block) break;
    RecordRef next = kReferenceQueue;
    // Only the true last record still points to the head. Suppose that the tail is 64 and 104 is
    // added: 64's `next` changes from 48 to 104, then the tail moves to 104. If another record was
    // appended first, `next` receives its position instead.
    const bool is_appended = tail_block->next.compare_exchange_strong(next, ref);
    // Moves the tail even if another process has appended the last record, since that process may
    // have been killed before it could move the tail.
    header().tailptr.compare_exchange_strong(tail, is_appended ? ref : next);
    if (is_appended) return;
  }
  SetCorrupt();
}

bool PersistentMemoryAllocator::ChangeType(RecordRef ref, uint32_t to, uint32_t from) {
  BlockHeader* const block = IsReadOnly() ? nullptr : GetBlock(ref, kTypeIdAny, 0);
  // The exchange is atomic, so if several callers try to change `from` to another type, only one
  // succeeds.
  return block && block->type_id.compare_exchange_strong(from, to);
}

bool PersistentMemoryAllocator::IsFull() const { return header().flags & kFlagFull; }

bool PersistentMemoryAllocator::IsCorrupt() const {
  // The shared flag is copied into this object. So the object keeps treating the segment as
  // corrupt even if another process overwrites the flag.
  if (header().flags & kFlagCorrupt) corrupt_ = true;
  return corrupt_;
}

void PersistentMemoryAllocator::SetCorrupt(bool allow_write) const {
  // `exchange` returns the old value, so the message is logged at most once per object, even if
  // several threads find damage together.
  const bool was_known = corrupt_.exchange(true) || (header().flags & kFlagCorrupt);
  LOG_IF(ERROR, !was_known) << "Corruption detected in shared-memory segment.";
  if (allow_write && !IsReadOnly()) header().flags |= kFlagCorrupt;
}

std::string_view PersistentMemoryAllocator::Name() const {
  size_t size = 0;
  const auto* const name =
      static_cast<const char*>(GetBlockData(header().name, kTypeIdAny, kSizeAny, &size));
  // The view points into the segment. Another process may have overwritten the final zero, so the
  // search is limited to the record. `kSizeAny` demands at least 1 byte, so `size - 1` can't wrap.
  return name ? std::string_view(name, strnlen(name, size - 1)) : std::string_view();
}

void PersistentMemoryAllocator::DumpWithoutCrashing(
    RecordRef ref, uint32_t expected_type, size_t expected_size, bool read_header,
    std::vector<InconsistencyReport::Key> further_keys) const {
  // This look-up may itself mark the segment as corrupt. It runs before the report is put
  // together, so the report shows that.
  const BlockHeader* const block =
      read_header ? GetBlock(ref, expected_type, expected_size) : nullptr;
  const auto describe = [&](std::atomic<uint32_t> BlockHeader::*field) -> std::string {
    if (block) return NumberToString((block->*field).load());
    // "unknown" means that the header was wanted but the look-up failed, and "N/A" that nobody
    // asked for it.
    return read_header ? "unknown" : "N/A";
  };
  InconsistencyReport report = {FROM_HERE,
                                {{"PMA-DBG-name", std::string(Name())},
                                 {"PMA-DBG-memory_size", NumberToString(size_)},
                                 {"PMA-DBG-page_size", NumberToString(page_size_)},
                                 {"PMA-DBG-is_full", TextOf(IsFull())},
                                 {"PMA-DBG-is_corrupted", TextOf(IsCorrupt())},
                                 {"PMA-DBG-freeptr", NumberToString(header().freeptr.load())},
                                 {"PMA-DBG-global_cookie", NumberToString(header().cookie.load())},
                                 {"PMA-DBG-ref", NumberToString(ref)},
                                 {"PMA-DBG-expected_type", NumberToString(expected_type)},
                                 {"PMA-DBG-expected_size", NumberToString(expected_size)},
                                 {"PMA-DBG-block_size", describe(&BlockHeader::size)},
                                 {"PMA-DBG-block_cookie", describe(&BlockHeader::cookie)},
                                 {"PMA-DBG-block_type_id", describe(&BlockHeader::type_id)},
                                 {"PMA-DBG-block_next", describe(&BlockHeader::next)}}};
  report.keys.insert(report.keys.end(), further_keys.begin(), further_keys.end());
  ReportInconsistency(std::move(report));
}

PersistentMemoryAllocator::SegmentHeader& PersistentMemoryAllocator::header() const {
  return *reinterpret_cast<SegmentHeader*>(base_);
}

PersistentMemoryAllocator::BlockHeader& PersistentMemoryAllocator::BlockAt(RecordRef ref) const {
  return *reinterpret_cast<BlockHeader*>(base_ + ref);
}

PersistentMemoryAllocator::BlockHeader* PersistentMemoryAllocator::GetBlock(
    RecordRef ref, uint32_t type_id, size_t size, size_t* usable_size) const {
  // The order keeps the subtractions from wrapping: `ref` is limited first, then `size` is
  // compared with what remains. In a segment of 4096 bytes, a `ref` of 4080 passes only with a
  // `size` of 0.
  if (IsCorrupt() || ref < kFirstRecord || ref % kAlignment != 0 ||
      ref > size_ - kBlockHeaderSize || size > size_ - kBlockHeaderSize - ref) {
    return nullptr;
  }
  BlockHeader& block = BlockAt(ref);
  // This isn't taken as corruption, since the block may be a skipped tail or one that `Allocate`
  // hasn't finished.
  if (block.cookie != kBlockCookieAllocated) return nullptr;
  // Read only once, since another process could change the size between the checks and its use.
  const uint32_t block_size = block.size;
  if (block_size < size + kBlockHeaderSize) return nullptr;
  // A block that claims to reach past the segment's end contradicts the segment itself, unlike a
  // wrong reference, which is only refused.
  if (block_size > size_ - ref) {
    SetCorrupt();
    return nullptr;
  }
  if (type_id != kTypeIdAny && block.type_id != type_id) return nullptr;
  if (usable_size) *usable_size = block_size - kBlockHeaderSize;
  return &block;
}

PersistentMemoryAllocator::BlockHeader* PersistentMemoryAllocator::GetQueueEntry(
    RecordRef ref) const {
  // The head lies before the first record and has a cookie of its own, so `GetBlock` would reject
  // it.
  if (ref != kReferenceQueue) return GetBlock(ref, kTypeIdAny, 0);
  return IsCorrupt() ? nullptr : &header().queue;
}

bool FilePersistentMemoryAllocator::IsFileAcceptable(const MemoryMappedFile& file, bool read_only) {
  return IsMemoryAcceptable(file.bytes(), 0, read_only);
}

FilePersistentMemoryAllocator::FilePersistentMemoryAllocator(std::unique_ptr<MemoryMappedFile> file,
                                                             size_t max_size, uint64_t id,
                                                             std::string_view name, AccessMode mode)
    : PersistentMemoryAllocator(SegmentOf(*file, max_size), 0, id, name, mode),
      file_(std::move(file)) {}

// Defined here because `std::unique_ptr` needs the complete `MemoryMappedFile` to delete it, and
// the header only declares that class.
FilePersistentMemoryAllocator::~FilePersistentMemoryAllocator() = default;

void FilePersistentMemoryAllocator::FlushPartial(size_t length, bool sync) {
  if (IsReadOnly()) return;
  // Declared outside the `if` so that it lasts until `msync` returns. Only the synchronous call
  // waits for the disk.
  std::optional<ScopedBlockingCall> blocking_call;
  if (sync) blocking_call.emplace(FROM_HERE, BlockingType::kMayBlock);
  msync(file_->data(), std::min(length, file_->length()), sync ? MS_SYNC : MS_ASYNC);
}

DelayedPersistentAllocation::DelayedPersistentAllocation(PersistentMemoryAllocator* allocator,
                                                         std::atomic<RecordRef>* slot,
                                                         uint32_t type_id, size_t size,
                                                         size_t offset)
    : allocator_(allocator),
      slot_(slot),
      type_id_(type_id),
      size_(static_cast<uint32_t>(size)),
      offset_(static_cast<uint32_t>(offset)) {
  CHECK(size <= UINT32_MAX && offset <= size);
}

// Creates the record first and then tries to publish it in `slot_`. If another thread or process
// was faster, its record is used, so all users of the slot share one.
std::span<uint8_t> DelayedPersistentAllocation::Get() const {
  RecordRef ref = reference();
  const bool was_found = ref != 0;
  bool has_raced = false;
  if (!was_found) {
    const RecordRef created = allocator_->Allocate(size_, type_id_);
    if (!created) return {};
    // If this fails, `ref` receives the winner's reference. If it succeeds, `ref` is still 0 and
    // is set below.
    has_raced = !slot_->compare_exchange_strong(ref, created);
    if (has_raced) {
      // Records can't be freed. Type 0 keeps look-ups for `type_id_` from accepting the surplus
      // one.
      allocator_->ChangeType(created, 0, type_id_);
    } else {
      ref = created;
    }
  }
  // The slot is shared memory and may hold any value, so even a reference that was found there is
  // checked for its type and size.
  if (auto* const data = static_cast<uint8_t*>(allocator_->GetBlockData(ref, type_id_, size_)))
    return {data + offset_, data + size_};
  ReportUnusable(ref, was_found, has_raced);
  return {};
}

void DelayedPersistentAllocation::ReportUnusable(RecordRef ref, bool was_found,
                                                 bool has_raced) const {
  // The header of every allocated block contains the same fixed number, the cookie. If `ref` is
  // this cookie, a header was probably written over `slot_` by mistake. The values before and after
  // `slot_` then show which block this is.
  const auto neighbour = [&](int distance) -> std::string {
    // In a block header, the cookie stands between the size and the type. So the value before the
    // slot would be the block's size, and the one after it the type.
    return ref == kBlockCookieAllocated ? NumberToString(slot_[distance].load()) : "N/A";
  };
  allocator_->DumpWithoutCrashing(ref, type_id_, size_, /*read_header=*/true,
                                  {{"PMA-DBG-ref_value_before", neighbour(-1)},
                                   {"PMA-DBG-ref_value_after", neighbour(1)},
                                   {"PMA-DBG-ref_found", TextOf(was_found)},
                                   {"PMA-DBG-race_detected", TextOf(has_raced)}});
}

}  // namespace base
