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

// Values that say what the process is busy with, for profile builders to put beside their samples.
// They can be read while a thread is stopped, even one that was writing them. Any thread may call
// anything.
class MetadataRecorder {
 public:
  static constexpr size_t kMaxItems = 50;

  // Known by all but its value.
  struct Item {
    uint64_t name_hash = 0;
    std::optional<int64_t> key;
    // None when it is about all threads.
    std::optional<PlatformThreadId> thread_id;
    int64_t value = 0;

    friend bool operator==(const Item&, const Item&) = default;
  };
  using Items = std::array<Item, kMaxItems>;

  // Made before the thread is stopped, and destroyed after it runs again.
  class MetadataProvider {
   public:
    MetadataProvider(MetadataRecorder* recorder, PlatformThreadId thread_id)
        : recorder_(*recorder), thread_id_(thread_id), hold_(recorder->read_lock_) {}

    // Copies the items that concern the thread, and counts them. Neither allocates nor locks.
    size_t GetItems(Items* items) const;

   private:
    const MetadataRecorder& recorder_;
    const PlatformThreadId thread_id_;
    const AutoLock hold_;
  };

  // Adds the item or changes its value. One more than there is room for is dropped.
  void Set(const Item& item);
  void Remove(const Item& item);

 private:
  struct Slot {
    std::atomic<bool> is_active = false;
    // Has no value. Changes only while no reader can look at it.
    Item identity;
    std::atomic<int64_t> value = 0;
  };

  Slot* Find(Item item);
  Slot* FindInactive();

  std::array<Slot, kMaxItems> slots_;
  std::atomic<size_t> slots_used_ = 0;
  Lock write_lock_;
  // Keeps slots from being given to other items.
  Lock read_lock_;
};

// That of the process.
MetadataRecorder* GetProfilerMetadataRecorder();

}  // namespace base

#endif  // BASE_PROFILER_METADATA_RECORDER_H_
