/*
 * Keeps items in a fixed array whose slots are filled in order; removal only marks a slot
 * inactive. Writers take turns through one lock, while readers copy active slots without locking
 * and rely on atomics and on unchanged identities.
 */
#include "base/profiler/metadata_recorder.h"

#include <span>

namespace base {

size_t MetadataRecorder::MetadataProvider::GetItems(Items* items) const {
  size_t count = 0;
  for (const Slot& slot : std::span(recorder_.slots_).first(recorder_.slots_used_)) {
    if (!slot.is_active || slot.identity.thread_id.value_or(thread_id_) != thread_id_) continue;
    Item& item = (*items)[count++] = slot.identity;
    item.value = slot.value;
  }
  return count;
}

void MetadataRecorder::Set(const Item& item) {
  const AutoLock hold(write_lock_);
  Slot* slot = Find(item);
  if (!slot && slots_used_ < kMaxItems) {
    // Readers stop at `slots_used_`, so the identity can be written without `read_lock_` if the
    // count is raised last.
    slot = &slots_[slots_used_];
    slot->identity = {item.name_hash, item.key, item.thread_id};
    ++slots_used_;
  } else if (!slot) {
    slot = FindInactive();
    if (!slot) return;
    const AutoLock no_readers(read_lock_);
    slot->identity = {item.name_hash, item.key, item.thread_id};
  }
  // The value must be stored before the flag, or a reader could take a reactivated slot with its
  // old value.
  slot->value = item.value;
  slot->is_active = true;
}

void MetadataRecorder::Remove(const Item& item) {
  const AutoLock hold(write_lock_);
  if (Slot* slot = Find(item)) slot->is_active = false;
}

MetadataRecorder::Slot* MetadataRecorder::Find(Item item) {
  // Stored identities have the value 0. Inactive slots match too, so a removed item that is set
  // again gets its old slot back.
  item.value = 0;
  for (Slot& slot : std::span(slots_).first(slots_used_))
    if (slot.identity == item) return &slot;
  return nullptr;
}

MetadataRecorder::Slot* MetadataRecorder::FindInactive() {
  for (Slot& slot : slots_)
    if (!slot.is_active) return &slot;
  return nullptr;
}

MetadataRecorder* GetProfilerMetadataRecorder() {
  static constinit MetadataRecorder recorder;
  return &recorder;
}

}  // namespace base
