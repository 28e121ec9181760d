#include "base/task/atomic_flag_set.h"

#include <bit>

namespace base {

void AtomicFlagSet::AtomicFlag::SetActive(bool active) {
  if (active) {
    place_.group->active.fetch_or(place_.bit, std::memory_order_release);
  } else {
    place_.group->active.fetch_and(~place_.bit, std::memory_order_release);
  }
}

void AtomicFlagSet::AtomicFlag::ReleaseAtomicFlag() {
  const auto [group, bit] = std::exchange(place_, Place());
  if (!group) return;
  group->active.fetch_and(~bit, std::memory_order_relaxed);
  group->due &= ~bit;
  group->allocated &= ~bit;
  // The callback may own other flags, which are released when it is destroyed. So it is destroyed
  // at the end of this function, when the set is consistent again.
  const RepeatingClosure callback = std::exchange(group->callbacks[std::countr_zero(bit)], nullptr);
  set_->free_places_.push_back({group, bit});
  set_->may_have_empty_groups_ |= !group->allocated;
  set_->FreeEmptyGroups();
}

AtomicFlagSet::AtomicFlag AtomicFlagSet::AddFlag(RepeatingClosure callback) {
  if (free_places_.empty()) AddGroup();
  const Place place = free_places_.back();
  free_places_.pop_back();
  place.group->allocated |= place.bit;
  place.group->callbacks[std::countr_zero(place.bit)] = std::move(callback);
  return AtomicFlag(this, place);
}

void AtomicFlagSet::RunActiveCallbacks() {
  ++running_sweeps_;
  // This loop uses an index instead of an iterator, because callbacks may add groups.
  for (size_t i = 0; i < groups_.size(); ++i) {
    Group& group = *groups_[i];
    // Usually no flag of the group is active. So this reads the flags first, which is much cheaper
    // than an exchange.
    if (group.active.load(std::memory_order_relaxed))
      group.due |= group.active.exchange(0, std::memory_order_acquire);
    while (group.due) {
      const int index = std::countr_zero(group.due);
      group.due &= group.due - 1;
      group.callbacks[index].Run();
    }
  }
  --running_sweeps_;
  FreeEmptyGroups();
}

void AtomicFlagSet::FreeEmptyGroups() {
  if (!may_have_empty_groups_ || running_sweeps_ > 0) return;
  may_have_empty_groups_ = false;
  std::erase_if(free_places_, [](const Place& place) { return !place.group->allocated; });
  std::erase_if(groups_, [](const std::unique_ptr<Group>& group) { return !group->allocated; });
}

void AtomicFlagSet::AddGroup() {
  groups_.push_back(std::make_unique<Group>());
  for (int index = 63; index >= 0; --index)
    free_places_.push_back({groups_.back().get(), uint64_t{1} << index});
}

}  // namespace base
