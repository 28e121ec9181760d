/*
 * Keeps sequences in a max-heap, ordered by the key each had when it was pushed, and counts the
 * background ones.
 */
#include "base/task/thread_pool/sequence_queue.h"

#include <algorithm>
#include <utility>

namespace base {

void SequenceQueue::Push(RegisteredSequence sequence) {
  const SequenceSortKey key = sequence->sort_key();
  best_effort_size_ += key.priority == ThreadType::kBackground;
  heap_.push_back({key, std::move(sequence)});
  std::push_heap(heap_.begin(), heap_.end());
}

// The queue must not be empty. `pop_heap` moves the greatest entry to the back, where `PopBack`
// takes it.
RegisteredSequence SequenceQueue::Pop() {
  std::pop_heap(heap_.begin(), heap_.end());
  return PopBack();
}

RegisteredSequence SequenceQueue::Remove(const Sequence& sequence) {
  const auto found = std::find_if(heap_.begin(), heap_.end(), [&](const Entry& entry) {
    return &*entry.sequence == &sequence;
  });
  if (found == heap_.end()) return {};
  // The swap may break the heap order anywhere below the gap, so the heap is rebuilt afterwards.
  std::swap(*found, heap_.back());
  RegisteredSequence removed = PopBack();
  std::make_heap(heap_.begin(), heap_.end());
  return removed;
}

RegisteredSequence SequenceQueue::PopBack() {
  // Uses the stored key, because the sequence's priority may have changed since `Push` and the
  // count would drift.
  best_effort_size_ -= heap_.back().key.priority == ThreadType::kBackground;
  RegisteredSequence sequence = std::move(heap_.back().sequence);
  heap_.pop_back();
  return sequence;
}

}  // namespace base
