#ifndef BASE_PROFILER_METADATA_RECORDER_H_
#define BASE_PROFILER_METADATA_RECORDER_H_

#include <stddef.h>
#include <stdint.h>

#include <array>
#include <atomic>
#include <optional>

#include "base/core/lock.h"
#include "base/core/platform_thread_id.h"

namespace base {

// Stores values that tell what the process is doing, so that profiles can contain them beside the
// samples. The values can be read while a thread is stopped, even if this thread was just changing
// one. Thread-safe.
class MetadataRecorder {
 public:
  static constexpr size_t kMaxItems = 50;

  // `Set` and `Remove` recognise an item by all fields except `value`.
  struct Item {
    uint64_t name_hash = 0;
    std::optional<int64_t> key;
    // std::nullopt if the item concerns all threads.
    std::optional<PlatformThreadId> thread_id;
    int64_t value = 0;

    friend bool operator==(const Item&, const Item&) = default;
  };
  using Items = std::array<Item, kMaxItems>;

  // Reads the items while a thread is stopped. The constructor takes a lock, so it must be called
  // before the thread is stopped. The object must be destroyed after the thread runs again.
  class MetadataProvider {
   public:
    MetadataProvider(MetadataRecorder* recorder, PlatformThreadId thread_id)
        : recorder_(*recorder), thread_id_(thread_id), hold_(recorder->read_lock_) {}

    // Copies the items that concern the thread to `items`, and returns their number. Doesn't
    // allocate memory or take a lock.
    size_t GetItems(Items* items) const;

   private:
    const MetadataRecorder& recorder_;
    const PlatformThreadId thread_id_;
    const AutoLock hold_;
  };

  // Adds the item or changes its value. Does nothing if the item is new and there is no more room.
  void Set(const Item& item);
  void Remove(const Item& item);

 private:
  struct Slot {
    std::atomic<bool> is_active = false;
    // The item without its value. It changes only while no `MetadataProvider` can read this slot.
    Item identity;
    std::atomic<int64_t> value = 0;
  };

  Slot* Find(Item item);
  Slot* FindInactive();

  std::array<Slot, kMaxItems> slots_;
  std::atomic<size_t> slots_used_ = 0;
  Lock write_lock_;
  // Each `MetadataProvider` holds this lock, so that no slot gets another item meanwhile.
  Lock read_lock_;
};

// Returns the recorder of this process.
MetadataRecorder* GetProfilerMetadataRecorder();

}  // namespace base

#endif  // BASE_PROFILER_METADATA_RECORDER_H_
