#ifndef BASE_THREADING_SEQUENCE_LOCAL_STORAGE_H_
#define BASE_THREADING_SEQUENCE_LOCAL_STORAGE_H_

#include <stdint.h>

#include <utility>
#include <vector>

namespace base {

// Values of which each sequence has its own. The map lives with its sequence and is reachable while
// one of the sequence's tasks runs; most code uses it through `SequenceLocalStorageSlot`.
class SequenceLocalStorageMap {
 public:
  using Destructor = void (*)(void* value);

  SequenceLocalStorageMap() = default;
  // Destroys the values, those of the highest slots first.
  ~SequenceLocalStorageMap();
  SequenceLocalStorageMap(const SequenceLocalStorageMap&) = delete;
  SequenceLocalStorageMap& operator=(const SequenceLocalStorageMap&) = delete;

  // The map of the running task. Ends the process when there is none, or when the task runs in the
  // middle of another sequence's task.
  static SequenceLocalStorageMap& GetForCurrentThread();
  static bool IsSetForCurrentThread();

  // Null when there is none.
  void* Get(int32_t slot_id);
  bool Has(int32_t slot_id) { return Get(slot_id) != nullptr; }

  // Destroys the previous value, if any.
  void Set(int32_t slot_id, void* value, Destructor destructor);
  void Reset(int32_t slot_id);

 private:
  struct Entry {
    int32_t slot_id;
    void* value;
    Destructor destructor;
  };

  std::vector<Entry>::iterator Find(int32_t slot_id);

  // Sorted by slot.
  std::vector<Entry> entries_;
};

// Makes `map` that of the running task for a scope.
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

// A number that no other slot has.
int32_t NextSequenceLocalStorageSlotId();

// One value per sequence, made on first use and destroyed with the sequence. A global that is made
// on first use:
//
//   static SequenceLocalStorageSlot<Registry>& slot = *new SequenceLocalStorageSlot<Registry>;
//   slot.GetOrCreateValue().Add(watcher);
template <typename T>
class SequenceLocalStorageSlot {
 public:
  SequenceLocalStorageSlot() = default;
  SequenceLocalStorageSlot(const SequenceLocalStorageSlot&) = delete;
  SequenceLocalStorageSlot& operator=(const SequenceLocalStorageSlot&) = delete;

  // Null when the sequence has no value.
  T* GetValuePointer() const {
    return static_cast<T*>(SequenceLocalStorageMap::GetForCurrentThread().Get(id_));
  }

  T& GetOrCreateValue() const {
    T* value = GetValuePointer();
    return value ? *value : emplace();
  }

  // Replaces the value.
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
