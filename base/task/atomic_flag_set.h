#ifndef BASE_TASK_ATOMIC_FLAG_SET_H_
#define BASE_TASK_ATOMIC_FLAG_SET_H_

#include <stdint.h>

#include <array>
#include <atomic>
#include <memory>
#include <utility>
#include <vector>

#include "base/functional/callback.h"

namespace base {

// A set of flags, each with a callback. Any thread may activate a flag; the thread that owns the
// set then runs the callbacks of the active flags. Only `AtomicFlag::SetActive` is thread-safe.
// Everything else must be called on the owning thread.
class AtomicFlagSet {
 private:
  struct Group {
    std::atomic<uint64_t> active = 0;
    // The flags that `RunActiveCallbacks` has taken out of `active`, but whose callbacks it hasn't
    // run yet.
    uint64_t due = 0;
    uint64_t allocated = 0;
    std::array<RepeatingClosure, 64> callbacks;
  };
  struct Place {
    Group* group = nullptr;
    uint64_t bit = 0;
  };

 public:
  // The handle of one flag. A handle has no flag if it was made by the default constructor, or
  // after it was moved from. The handle must be destroyed before the set.
  class AtomicFlag {
   public:
    AtomicFlag() = default;
    AtomicFlag(AtomicFlag&& other) noexcept
        : set_(other.set_), place_(std::exchange(other.place_, Place())) {}
    AtomicFlag& operator=(AtomicFlag&& other) noexcept {
      ReleaseAtomicFlag();
      set_ = other.set_;
      place_ = std::exchange(other.place_, Place());
      return *this;
    }
    ~AtomicFlag() { ReleaseAtomicFlag(); }

    // Never blocks, and allocates no memory.
    void SetActive(bool active);

    // Removes the flag from the set and destroys its callback, which won't run any more.
    void ReleaseAtomicFlag();

   private:
    friend class AtomicFlagSet;
    AtomicFlag(AtomicFlagSet* set, Place place) : set_(set), place_(place) {}

    AtomicFlagSet* set_ = nullptr;
    Place place_;
  };

  AtomicFlagSet() = default;
  AtomicFlagSet(const AtomicFlagSet&) = delete;
  AtomicFlagSet& operator=(const AtomicFlagSet&) = delete;

  // Adds a flag with its callback. The flag isn't active yet.
  AtomicFlag AddFlag(RepeatingClosure callback);

  // Clears each active flag and runs its callback once. Callbacks may add, release and activate
  // flags. If a callback activates a flag, the callback of that flag runs either in this call or in
  // the next one.
  void RunActiveCallbacks();

  size_t group_count_for_testing() const { return groups_.size(); }

 private:
  void AddGroup();
  void FreeEmptyGroups();

  std::vector<std::unique_ptr<Group>> groups_;
  // The places that no flag uses at present. `AddFlag` takes the last one.
  std::vector<Place> free_places_;
  // The number of calls of `RunActiveCallbacks` that are running, nested in each other. If there
  // are any, groups that have become empty can't be deleted yet.
  int running_sweeps_ = 0;
  bool may_have_empty_groups_ = false;
};

}  // namespace base

#endif  // BASE_TASK_ATOMIC_FLAG_SET_H_
