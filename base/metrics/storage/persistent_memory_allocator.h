#ifndef BASE_METRICS_STORAGE_PERSISTENT_MEMORY_ALLOCATOR_H_
#define BASE_METRICS_STORAGE_PERSISTENT_MEMORY_ALLOCATOR_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/metrics/storage/inconsistency_report.h"

namespace base {

class HistogramBase;
class MemoryMappedFile;

// The position of a record's header in its segment. 0 stands for no record.
using RecordRef = uint32_t;

// Allocates records in a segment, which is a block of persistent memory that also contains all
// bookkeeping. It is usually a mapped file, and so outlives the process. Each record has a type.
// Records are never freed, but their type can change.
//
// A process fills a record and then makes it iterable. From then on, every process that maps the
// segment can find the record with a `RecordIterator`.
//
// Any number of threads and processes may use a segment at the same time, without locks. The
// content of a segment isn't trusted: every reference is checked. A segment that contradicts itself
// is marked as corrupt for ever, and all further allocations and look-ups fail. Code that reads a
// record must check the record's data itself.
class PersistentMemoryAllocator {
 public:
  enum class AccessMode : uint32_t {
    kReadOnly,
    kReadWrite,          // Initialises a segment that is full of zeros.
    kReadWriteExisting,  // Treats a segment that isn't initialised as corrupt.
  };

  static constexpr size_t kAllocAlignment = 8;
  static constexpr size_t kSegmentMinSize = 64;
  static constexpr size_t kSegmentMaxSize = 1 << 30;
  // Look-ups with these values accept every type or size.
  static constexpr uint32_t kTypeIdAny = 0;
  static constexpr size_t kSizeAny = 1;

  // Goes through the iterable records, in the order in which they became iterable. Several threads
  // may share an iterator, and each record is then returned to only one of them. After an iterator
  // has reached the end, it still finds records that become iterable later.
  class RecordIterator {
   public:
    explicit RecordIterator(const PersistentMemoryAllocator* allocator);

    // Returns 0 if there is no further record of this type.
    RecordRef GetNextOfType(uint32_t type_id, size_t* usable_size = nullptr);

   private:
    const PersistentMemoryAllocator* const allocator_;
    std::atomic<RecordRef> last_record_;
    std::atomic<uint32_t> record_count_ = 0;
  };

  // `segment` must be aligned to `kAllocAlignment` and must outlive the allocator. Its size must be
  // from `kSegmentMinSize` to `kSegmentMaxSize`.
  //
  // The segment is divided into pages of `page_size` bytes, and no record crosses the border
  // between two pages. If `page_size` is 0, the whole segment is one page. Unless `mode` is
  // `kReadOnly`, the segment must consist of whole pages, and the size of a page must be a multiple
  // of `kAllocAlignment`.
  //
  // `id` and `name` are only used if this constructor initialises the segment. Two callers must not
  // initialise the same segment at the same time.
  PersistentMemoryAllocator(std::span<uint8_t> segment, size_t page_size, uint64_t id,
                            std::string_view name, AccessMode mode);
  PersistentMemoryAllocator(const PersistentMemoryAllocator&) = delete;
  PersistentMemoryAllocator& operator=(const PersistentMemoryAllocator&) = delete;
  virtual ~PersistentMemoryAllocator() = default;

  // Allocates a record of at least `size` zero bytes. Returns 0 if this fails. If `size` is 0 or
  // too large for a page, also writes a crash report.
  RecordRef Allocate(size_t size, uint32_t type_id, size_t* usable_size = nullptr);

  // Returns the data of the record, or null if the record has another type or is smaller than
  // `size`.
  void* GetBlockData(RecordRef ref, uint32_t type_id, size_t size,
                     size_t* usable_size = nullptr) const;
  template <typename T>
  T* GetAsObject(RecordRef ref, size_t* usable_size = nullptr) const {
    return static_cast<T*>(GetBlockData(ref, T::kTypeId, sizeof(T), usable_size));
  }
  // Returns the record of this type whose data begins at `data`, or 0 if there is none.
  RecordRef GetAsReference(const void* data, uint32_t type_id) const;

  // Makes a record iterable. Processes that find the record also see everything that was written to
  // it before this call. A second call for the same record has no effect.
  void MakeIterable(RecordRef ref);
  // Changes the type of a record, and keeps its data. Returns false if the type wasn't `from`.
  bool ChangeType(RecordRef ref, uint32_t to, uint32_t from);

  // Returns whether an allocation has failed because there was no room. There may still be room for
  // smaller records.
  bool IsFull() const;
  bool IsCorrupt() const;
  // Marks the segment as corrupt for this process and, if `allow_write` is true, also for all
  // others.
  void SetCorrupt(bool allow_write = true) const;
  bool IsReadOnly() const { return mode_ == AccessMode::kReadOnly; }

  // Returns an empty string if the segment has no name.
  std::string_view Name() const;

  // Writes a crash report that describes the segment and, if `read_header` is true, the record.
  void DumpWithoutCrashing(RecordRef ref, uint32_t expected_type, size_t expected_size,
                           bool read_header,
                           std::vector<InconsistencyReport::Key> further_keys = {}) const;

  // If the segment is a file, writes its first `length` bytes to the disk. If `sync` is true, waits
  // until this is done.
  virtual void FlushPartial(size_t length, bool sync) {}

  // `set_file_name` and `set_usage_histogram` must be called before other threads use the
  // allocator. The file name is only used in crash reports. The allocator itself records nothing in
  // the usage histogram.
  void set_file_name(std::string name) { file_name_ = std::move(name); }
  void set_usage_histogram(HistogramBase* histogram) { usage_histogram_ = histogram; }
  HistogramBase* usage_histogram() const { return usage_histogram_; }

 private:
  struct BlockHeader;
  struct SegmentHeader;

  void Attach();
  void Initialize(uint64_t id, std::string_view name);
  bool LooksUnused() const;

  // Reserves a block of `size` bytes at the free pointer, where the unused part of the segment
  // begins. If the rest of the page would then be too small for another block, the block gets this
  // rest, too, and `size` becomes larger. `requested` and `type_id` are only used in reports.
  RecordRef Reserve(uint32_t& size, size_t requested, uint32_t type_id);
  void WastePageTail(uint32_t start, uint32_t size);

  SegmentHeader& header() const;
  BlockHeader& BlockAt(RecordRef ref) const;
  BlockHeader* GetBlock(RecordRef ref, uint32_t type_id, size_t size,
                        size_t* usable_size = nullptr) const;
  // Like `GetBlock`, but accepts records of all types, and also the head of the queue of iterable
  // records.
  BlockHeader* GetQueueEntry(RecordRef ref) const;

  uint8_t* const base_;
  uint32_t size_;
  uint32_t page_size_;
  const AccessMode mode_;
  mutable std::atomic<bool> corrupt_ = false;
  std::string file_name_ = "N/A";
  HistogramBase* usage_histogram_ = nullptr;
};

// An allocator whose segment is a mapped file.
class FilePersistentMemoryAllocator final : public PersistentMemoryAllocator {
 public:
  static bool IsFileAcceptable(const MemoryMappedFile& file, bool read_only);

  // `IsFileAcceptable` must be true for `file`. The segment consists of the first `max_size` bytes
  // of the file, or of the whole file if `max_size` is 0.
  FilePersistentMemoryAllocator(std::unique_ptr<MemoryMappedFile> file, size_t max_size,
                                uint64_t id, std::string_view name, AccessMode mode);
  ~FilePersistentMemoryAllocator() override;

  void FlushPartial(size_t length, bool sync) override;

 private:
  const std::unique_ptr<MemoryMappedFile> file_;
};

// A record that is allocated when it is first needed. The reference to it is stored in `slot`,
// which is a part of another record. Several of these objects, even in different processes, may
// share a slot and so also the record.
class DelayedPersistentAllocation {
 public:
  DelayedPersistentAllocation(PersistentMemoryAllocator* allocator, std::atomic<RecordRef>* slot,
                              uint32_t type_id, size_t size, size_t offset = 0);

  // Returns the record's bytes from `offset` to `size`. Allocates the record if this hasn't been
  // done yet. Returns an empty span if the record can't be allocated or isn't valid.
  std::span<uint8_t> Get() const;

  // Returns 0 if the record hasn't been allocated yet.
  RecordRef reference() const { return slot_->load(std::memory_order_acquire); }

 private:
  void ReportUnusable(RecordRef ref, bool was_found, bool has_raced) const;

  PersistentMemoryAllocator* allocator_;
  std::atomic<RecordRef>* slot_;
  uint32_t type_id_;
  uint32_t size_;
  uint32_t offset_;
};

}  // namespace base

#endif  // BASE_METRICS_STORAGE_PERSISTENT_MEMORY_ALLOCATOR_H_
