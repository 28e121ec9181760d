// How slot spans change between the four states that `SlotSpan` describes, and move between the
// lists of their bucket. Everything here needs the partition's lock, which only
// `DecommitEmptySpans` acquires itself.

#include <algorithm>

#include "base/allocator/partition_arena/pages.h"
#include "base/allocator/partition_arena/partition.h"

namespace partition_arena {
namespace {

constexpr uint32_t kMaxFullSpans = (1 << 24) - 1;
// Empty spans may hold an eighth (1 / 2^3) of the committed bytes, or `least_dirty_cap` bytes if
// that is more.
constexpr int kDirtyBytesShift = 3;

void Push(SlotSpan*& list, SlotSpan* span) {
  span->next_span = list;
  list = span;
}

SlotSpan* Pop(SlotSpan*& list) {
  SlotSpan* const span = list;
  list = span->next_span;
  return span;
}

}  // namespace

void Bucket::PushActiveSpan(SlotSpan* span) {
  span->next_span = active_spans == SlotSpan::Sentinel() ? nullptr : active_spans;
  active_spans = span;
}

// Prefers a span whose freelist contains a slot. Otherwise the first slots of another system page
// have to be added to the freelist, and the kernel has to provide memory for that page.
bool Bucket::SelectActiveSpan() {
  if (active_spans == SlotSpan::Sentinel()) return false;
  SlotSpan* to_provision = nullptr;
  SlotSpan** end_of_to_provision = &to_provision;

  for (SlotSpan* rest = active_spans; rest;) {
    SlotSpan* const span = Pop(rest);
    span->next_span = nullptr;
    if (span->allocated_slots == 0) {
      Push(span->freelist_head ? empty_spans : decommitted_spans, span);
    } else if (span->freelist_head) {
      *end_of_to_provision = rest;
      span->next_span = to_provision;
      active_spans = span;
      return true;
    } else if (span->unprovisioned_slots > 0) {
      *end_of_to_provision = span;
      end_of_to_provision = &span->next_span;
    } else {
      span->marked_full = true;
      Require(++full_spans <= kMaxFullSpans);
    }
  }
  active_spans = to_provision ? to_provision : SlotSpan::Sentinel();
  return to_provision;
}

SlotSpan* Bucket::FindUsableSpan(Partition& partition, unsigned flags, bool& fresh) {
  if (SelectActiveSpan()) return active_spans;

  SlotSpan* span = ReuseEmptySpan(partition);
  if (!span && !(flags & kFastPathOnly)) {
    fresh = !decommitted_spans;
    span = fresh ? AllocNewSpan(partition, flags) : RecommitSpan(partition);
  }
  if (!span) return nullptr;
  ++span->super_page().non_empty_spans;
  PushActiveSpan(span);
  return span;
}

SlotSpan* Bucket::ReuseEmptySpan(Partition& partition) {
  while (empty_spans) {
    SlotSpan* const span = Pop(empty_spans);
    if (span->freelist_head) {
      partition.dirty_empty_bytes_ -= span->DirtySize();
      return span;
    }
    Push(decommitted_spans, span);
  }
  return nullptr;
}

// Makes the first decommitted span usable again. This can't fail, because the pages of decommitted
// spans stay accessible.
SlotSpan* Bucket::RecommitSpan(Partition& partition) {
  SlotSpan* const span = Pop(decommitted_spans);
  RecommitPages(span->Start(partition.pool_), SpanSize(), PageAccess::kReadWrite, KeepAccess::kYes);
  partition.committed_bytes_ += SpanSize();
  span->unprovisioned_slots = SlotsPerSpan();
  return span;
}

void SlotSpan::FreeSlowPath() {
  if (marked_full) {
    marked_full = false;
    Require(bucket->full_spans-- > 0);
    bucket->PushActiveSpan(this);
  }
  if (allocated_slots > 0) return;

  Partition& owner = partition();
  if (bucket->is_direct_map()) return owner.DirectMapRelease(this);
  if (bucket->active_spans == this) bucket->SelectActiveSpan();
  if (bucket->has_raw_size) set_raw_size(0);
  owner.dirty_empty_bytes_ += DirtySize();
  --super_page().non_empty_spans;
  if (!in_empty_ring) JoinEmptyRing(owner);
}

void SlotSpan::JoinEmptyRing(Partition& partition) {
  const size_t index = partition.empty_ring_index_;
  Require(index < kMaxEmptyRingSize);
  if (SlotSpan* const oldest = partition.empty_ring_[index]) oldest->DecommitIfEmpty(partition);
  partition.empty_ring_[index] = this;
  in_empty_ring = true;
  empty_ring_index = index;
  partition.empty_ring_index_ = (index + 1) % partition.config_.empty_ring_size;

  const size_t cap =
      std::max(partition.committed_bytes() >> kDirtyBytesShift, partition.config_.least_dirty_cap);
  if (partition.dirty_empty_bytes_ > cap)
    partition.DecommitEmptySpansLocked(std::min(cap, partition.dirty_empty_bytes_ / 2));
}

void SlotSpan::DecommitIfEmpty(Partition& partition) {
  in_empty_ring = false;
  partition.empty_ring_[empty_ring_index] = nullptr;
  if (!is_empty()) return;

  partition.dirty_empty_bytes_ -= DirtySize();
  DecommitPages(Start(partition.pool_), bucket->SpanSize(), KeepAccess::kYes);
  partition.committed_bytes_ -= bucket->SpanSize();
  freelist_head = nullptr;
  freelist_is_sorted = false;
  unprovisioned_slots = 0;
}

void Partition::DecommitEmptySpans(size_t target) {
  const ScopedLock hold(lock_);
  DecommitEmptySpansLocked(target);
}

// Decommits the empty spans in the order in which they joined `empty_ring_`.
void Partition::DecommitEmptySpansLocked(size_t target) {
  const size_t ring_size = config_.empty_ring_size;
  for (size_t i = 0; i < ring_size && dirty_empty_bytes_ > target; ++i) {
    if (SlotSpan* const span = empty_ring_[(empty_ring_index_ + i) % ring_size])
      span->DecommitIfEmpty(*this);
  }
}

}  // namespace partition_arena
