#ifndef BASE_THREADING_SEQUENCE_LOCAL_STORAGE_H_
#define BASE_THREADING_SEQUENCE_LOCAL_STORAGE_H_

#include <stdint.h>

#include <utility>
#include <vector>

namespace base {

// The sequence-local values of one sequence. They are like thread-local values, but belong to a
// sequence instead of a thread. Only the tasks of the sequence can use the map. Most code uses
// `SequenceLocalStorageSlot` instead of this class.
class SequenceLocalStorageMap {
 public:
  using Destructor = void (*)(void* value);

  SequenceLocalStorageMap() = default;
  // Destroys the values, beginning with the highest slot.
  ~SequenceLocalStorageMap();
  SequenceLocalStorageMap(const SequenceLocalStorageMap&) = delete;
  SequenceLocalStorageMap& operator=(const SequenceLocalStorageMap&) = delete;

  // Returns the map of the current sequence. Ends the process if there is none, or if the current
  // task runs inside a task of another sequence.
  static SequenceLocalStorageMap& GetForCurrentThread();
  static bool IsSetForCurrentThread();

  // Returns null if the slot has no value.
  void* Get(int32_t slot_id);
  bool Has(int32_t slot_id) { return Get(slot_id) != nullptr; }

  // Destroys the previous value of the slot, if it has one.
  void Set(int32_t slot_id, void* value, Destructor destructor);
  void Reset(int32_t slot_id);

 private:
  struct Entry {
    int32_t slot_id;
    void* value;
    Destructor destructor;
  };

  std::vector<Entry>::iterator Find(int32_t slot_id);

  // Sorted by `slot_id`.
  std::vector<Entry> entries_;
};

// Makes `map` the map of the current sequence for the lifetime of this object.
class [[nodiscard]] ScopedSetSequenceLocalStorageMapForCurrentThread {
 public:
  explicit ScopedSetSequenceLocalStorageMapForCurrentThread(SequenceLocalStorageMap* map);
  ~ScopedSetSequenceLocalStorageMapForCurrentThread();
  ScopedSetSequenceLocalStorageMapForCurrentThread(
      const ScopedSetSequenceLocalStorageMapForCurrentThread&) = delete;
  ScopedSetSequenceLocalStorageMapForCurrentThread& operator=(
      const ScopedSetSequenceLocalStorageMapForCurrentThread&) = delete;

 private:
  SequenceLocalStorageMap* const previous_;
};

// Returns a number that no other slot uses.
int32_t NextSequenceLocalStorageSlotId();

// A variable of which each sequence has its own value. The value is made on first use, and
// destroyed with the sequence. Declare the slot like this, so that it is never destroyed:
//
//   static SequenceLocalStorageSlot<Registry>& slot = *new SequenceLocalStorageSlot<Registry>;
//   slot.GetOrCreateValue().Add(watcher);
template <typename T>
class SequenceLocalStorageSlot {
 public:
  SequenceLocalStorageSlot() = default;
  SequenceLocalStorageSlot(const SequenceLocalStorageSlot&) = delete;
  SequenceLocalStorageSlot& operator=(const SequenceLocalStorageSlot&) = delete;

  // Returns null if the current sequence has no value.
  T* GetValuePointer() const {
    return static_cast<T*>(SequenceLocalStorageMap::GetForCurrentThread().Get(id_));
  }

  T& GetOrCreateValue() const {
    T* value = GetValuePointer();
    return value ? *value : emplace();
  }

  // Makes a new value for the current sequence, and destroys the previous one.
  template <typename... Args>
  T& emplace(Args&&... args) const {
    T* value = new T(std::forward<Args>(args)...);
    SequenceLocalStorageMap::GetForCurrentThread().Set(
        id_, value, [](void* value) { delete static_cast<T*>(value); });
    return *value;
  }

  void reset() const { SequenceLocalStorageMap::GetForCurrentThread().Reset(id_); }

 private:
  const int32_t id_ = NextSequenceLocalStorageSlotId();
};

}  // namespace base

#endif  // BASE_THREADING_SEQUENCE_LOCAL_STORAGE_H_
