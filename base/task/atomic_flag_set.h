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

// Lets any thread mark work as pending, and one thread run the callbacks of all that is marked. The
// set belongs to that thread; only `AtomicFlag::SetActive` may be called on others.
class AtomicFlagSet {
 private:
  struct Group {
    std::atomic<uint64_t> active = 0;
    // Taken from `active` by the running sweep, and not yet run.
    uint64_t due = 0;
    uint64_t allocated = 0;
    std::array<RepeatingClosure, 64> callbacks;
  };
  struct Place {
    Group* group = nullptr;
    uint64_t bit = 0;
  };

 public:
  // Holds one flag or none. Goes before the set.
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

    // Allocates nothing, and never waits.
    void SetActive(bool active);

    // Gives the flag back with its callback, which won't run any more.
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

  // The flag is not active.
  AtomicFlag AddFlag(RepeatingClosure callback);

  // Runs the callback of each active flag once and clears the flag before. Callbacks may add,
  // release and activate flags; what they activate may be left for the next call.
  void RunActiveCallbacks();

  size_t group_count_for_testing() const { return groups_.size(); }

 private:
  void AddGroup();
  void FreeEmptyGroups();

  std::vector<std::unique_ptr<Group>> groups_;
  // The one released last is handed out first.
  std::vector<Place> free_places_;
  // A group without flags goes at once, or at the end of the sweeps that are walking it.
  int running_sweeps_ = 0;
  bool may_have_empty_groups_ = false;
};

}  // namespace base

#endif  // BASE_TASK_ATOMIC_FLAG_SET_H_
