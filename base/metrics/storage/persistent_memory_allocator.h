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

// Where a record's header lies in its segment; 0 for none.
using RecordRef = uint32_t;

// Hands out typed records from one segment of memory that outlives the process, and in which all
// bookkeeping lies. Records are never freed, only given another type. Those that were made
// iterable can be found again, in that order, by whoever maps the segment.
//
// Any number of threads and processes may use a segment at once; there are no locks. Nothing in it
// is trusted: every reference is checked, and a segment that contradicts itself is marked corrupt
// for good, after which every allocation and look-up fails. The content of records is for their
// readers to distrust.
class PersistentMemoryAllocator {
 public:
  enum class AccessMode : uint32_t {
    kReadOnly,
    kReadWrite,          // Initialises a segment of zeroes.
    kReadWriteExisting,  // Takes a segment that isn't initialised for corrupt.
  };

  static constexpr size_t kAllocAlignment = 8;
  static constexpr size_t kSegmentMinSize = 64;
  static constexpr size_t kSegmentMaxSize = 1 << 30;
  // For look-ups that accept every type or size.
  static constexpr uint32_t kTypeIdAny = 0;
  static constexpr size_t kSizeAny = 1;

  // Walks the iterable records. Threads may share one: each record is handed out once. When it has
  // reached the end, it still finds the records that come later.
  class RecordIterator {
   public:
    explicit RecordIterator(const PersistentMemoryAllocator* allocator);

    // 0 when there is no further record of that type.
    RecordRef GetNextOfType(uint32_t type_id, size_t* usable_size = nullptr);

   private:
    const PersistentMemoryAllocator* const allocator_;
    std::atomic<RecordRef> last_record_;
    std::atomic<uint32_t> record_count_ = 0;
  };

  // `segment` must outlive the allocator, be aligned, and have a size within the limits above that
  // is, unless it is only read, a multiple of the alignment and of `page_size`. No record crosses a
  // multiple of `page_size`; 0 makes the whole segment one page. `id` and `name` are stored in a
  // new segment. Only one caller at a time may find a segment new.
  PersistentMemoryAllocator(std::span<uint8_t> segment, size_t page_size, uint64_t id,
                            std::string_view name, AccessMode mode);
  PersistentMemoryAllocator(const PersistentMemoryAllocator&) = delete;
  PersistentMemoryAllocator& operator=(const PersistentMemoryAllocator&) = delete;
  virtual ~PersistentMemoryAllocator() = default;

  // A record of at least `size` zeroes, or 0. A size of 0 or of more than a page is also reported.
  RecordRef Allocate(size_t size, uint32_t type_id, size_t* usable_size = nullptr);

  // The record's data if it has that type and at least that size, otherwise null.
  void* GetBlockData(RecordRef ref, uint32_t type_id, size_t size,
                     size_t* usable_size = nullptr) const;
  template <typename T>
  T* GetAsObject(RecordRef ref, size_t* usable_size = nullptr) const {
    return static_cast<T*>(GetBlockData(ref, T::kTypeId, sizeof(T), usable_size));
  }
  // The record of that type whose data starts at `data`, or 0.
  RecordRef GetAsReference(const void* data, uint32_t type_id) const;

  // Lets iterators find the record, with all that was written to it before. Counts only once.
  void MakeIterable(RecordRef ref);
  // Whether the record had the type `from`. Its data stays.
  bool ChangeType(RecordRef ref, uint32_t to, uint32_t from);

  // Whether some record didn't fit. Smaller ones still may.
  bool IsFull() const;
  bool IsCorrupt() const;
  // `allow_write` lets the segment's other users know as well.
  void SetCorrupt(bool allow_write = true) const;
  bool IsReadOnly() const { return mode_ == AccessMode::kReadOnly; }

  // Empty if the segment has none.
  std::string_view Name() const;

  // Takes a crash report that describes the segment and, if `read_header`, the record.
  void DumpWithoutCrashing(RecordRef ref, uint32_t expected_type, size_t expected_size,
                           bool read_header,
                           std::vector<InconsistencyReport::Key> further_keys = {}) const;

  // Has the first `length` bytes written to where they are kept, and waits for that if `sync`.
  virtual void FlushPartial(size_t length, bool sync) {}

  // Both are set before other threads use the allocator. The file's name is for crash reports.
  void set_file_name(std::string name) { file_name_ = std::move(name); }
  void set_usage_histogram(HistogramBase* histogram) { usage_histogram_ = histogram; }
  HistogramBase* usage_histogram() const { return usage_histogram_; }

 private:
  struct BlockHeader;
  struct SegmentHeader;

  void Attach();
  void Initialize(uint64_t id, std::string_view name);
  bool LooksUnused() const;

  // Moves the free pointer behind a new block of `size` bytes, which may grow by what its page
  // couldn't use otherwise. `requested` and `type_id` are for reports.
  RecordRef Reserve(uint32_t& size, size_t requested, uint32_t type_id);
  void WastePageTail(uint32_t start, uint32_t size);

  SegmentHeader& header() const;
  BlockHeader& BlockAt(RecordRef ref) const;
  BlockHeader* GetBlock(RecordRef ref, uint32_t type_id, size_t size,
                        size_t* usable_size = nullptr) const;
  // The same for any record, and for the head of the queue.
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

  // `file` must be acceptable. Its first `max_size` bytes are used, or all of it for 0.
  FilePersistentMemoryAllocator(std::unique_ptr<MemoryMappedFile> file, size_t max_size,
                                uint64_t id, std::string_view name, AccessMode mode);
  ~FilePersistentMemoryAllocator() override;

  void FlushPartial(size_t length, bool sync) override;

 private:
  const std::unique_ptr<MemoryMappedFile> file_;
};

// A record that is allocated when it is first needed. Its reference is kept in `slot`, which lies
// in another record. Several of these, also of different processes, may share a slot and thereby
// the record.
class DelayedPersistentAllocation {
 public:
  DelayedPersistentAllocation(PersistentMemoryAllocator* allocator, std::atomic<RecordRef>* slot,
                              uint32_t type_id, size_t size, size_t offset = 0);

  // The record's bytes from `offset` to `size`; none if it can't be had.
  std::span<uint8_t> Get() const;

  // 0 as long as nobody has needed the record.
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
