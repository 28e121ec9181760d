#ifndef BASE_TASK_THREAD_POOL_SEQUENCE_QUEUE_H_
#define BASE_TASK_THREAD_POOL_SEQUENCE_QUEUE_H_

#include <stddef.h>

#include <vector>

#include "base/task/thread_pool/task_tracker.h"

namespace base {

// The sequences that wait in a thread group, the most important first.
class SequenceQueue {
 public:
  bool empty() const { return heap_.empty(); }
  size_t size() const { return heap_.size(); }
  size_t best_effort_size() const { return best_effort_size_; }

  void Push(RegisteredSequence sequence);

  // Of the next one; the queue must not be empty.
  ThreadType top_priority() const { return heap_.front().key.priority; }
  RegisteredSequence Pop();

  // Null if `sequence` isn't here.
  RegisteredSequence Remove(const Sequence& sequence);

 private:
  struct Entry {
    SequenceSortKey key;
    RegisteredSequence sequence;

    friend bool operator<(const Entry& a, const Entry& b) { return a.key < b.key; }
  };

  RegisteredSequence PopBack();

  std::vector<Entry> heap_;
  size_t best_effort_size_ = 0;
};

}  // namespace base

#endif  // BASE_TASK_THREAD_POOL_SEQUENCE_QUEUE_H_
