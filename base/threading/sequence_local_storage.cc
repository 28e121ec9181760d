/*
 * Keeps values per sequence by pointing a thread-local variable at the map of the sequence that
 * runs on the thread. A scoped object swaps this pointer and puts the old one back, so scopes must
 * end in reverse order. Slots have process-wide numbers, by which a binary search finds their
 * value in the current map.
 */
#include "base/threading/sequence_local_storage.h"

#include <algorithm>
#include <atomic>

#include "base/core/check.h"
#include "base/threading/sequence_token.h"

namespace base {
namespace {

constinit thread_local SequenceLocalStorageMap* t_map = nullptr;

}  // namespace

// Looks up the last entry anew each time, because a value's destructor may set or reset other
// slots.
SequenceLocalStorageMap::~SequenceLocalStorageMap() {
  while (!entries_.empty()) Reset(entries_.back().slot_id);
}

SequenceLocalStorageMap& SequenceLocalStorageMap::GetForCurrentThread() {
  CHECK(IsSetForCurrentThread());
  CHECK(!CurrentTaskIsRunningSynchronously());
  return *t_map;
}

bool SequenceLocalStorageMap::IsSetForCurrentThread() { return t_map != nullptr; }

void* SequenceLocalStorageMap::Get(int32_t slot_id) {
  const auto entry = Find(slot_id);
  return entry != entries_.end() && entry->slot_id == slot_id ? entry->value : nullptr;
}

void SequenceLocalStorageMap::Set(int32_t slot_id, void* value, Destructor destructor) {
  // The destructor of the old value may use this map. So the old value is only destroyed when the
  // new one is in place.
  Entry entry = {slot_id, value, destructor};
  const auto found = Find(slot_id);
  if (found == entries_.end() || found->slot_id != slot_id) {
    // `found` is the first entry with a higher number, or the end, so the order is kept: 1 goes
    // between 0 and 2.
    entries_.insert(found, entry);
    return;
  }
  std::swap(*found, entry);
  entry.destructor(entry.value);
}

void SequenceLocalStorageMap::Reset(int32_t slot_id) {
  const auto found = Find(slot_id);
  if (found == entries_.end() || found->slot_id != slot_id) return;
  // Copied and removed first, because the destructor may change the vector and so make `found`
  // invalid.
  const Entry entry = *found;
  entries_.erase(found);
  entry.destructor(entry.value);
}

std::vector<SequenceLocalStorageMap::Entry>::iterator SequenceLocalStorageMap::Find(
    int32_t slot_id) {
  return std::ranges::lower_bound(entries_, slot_id, {}, &Entry::slot_id);
}

ScopedSetSequenceLocalStorageMapForCurrentThread::ScopedSetSequenceLocalStorageMapForCurrentThread(
    SequenceLocalStorageMap* map)
    : previous_(std::exchange(t_map, map)) {}

ScopedSetSequenceLocalStorageMapForCurrentThread::
    ~ScopedSetSequenceLocalStorageMapForCurrentThread() {
  t_map = previous_;
}

int32_t NextSequenceLocalStorageSlotId() {
  constinit static std::atomic<int32_t> next_id = 0;
  return next_id.fetch_add(1, std::memory_order_relaxed);
}

}  // namespace base
