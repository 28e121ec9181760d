#ifndef BASE_TASK_DESTROYED_ON_SEQUENCE_H_
#define BASE_TASK_DESTROYED_ON_SEQUENCE_H_

#include <memory>
#include <utility>

#include "base/core/location.h"
#include "base/task/sequenced_task_runner.h"

namespace base {

// Holds a value that must be destroyed on the sequence of `runner`, but passes through other
// sequences. If this object is destroyed on another sequence, it has `runner` destroy the value.
// Without a `runner`, the value is simply destroyed with this object.
template <typename T>
class DestroyedOnSequence {
 public:
  DestroyedOnSequence(const Location& from_here, scoped_refptr<SequencedTaskRunner> runner, T value)
      : from_here_(from_here), runner_(std::move(runner)), value_(std::move(value)) {}
  DestroyedOnSequence(DestroyedOnSequence&&) = default;
  ~DestroyedOnSequence() {
    if (runner_ && !runner_->RunsTasksInCurrentSequence())
      runner_->DeleteSoon(from_here_, std::make_unique<T>(std::move(value_)));
  }

  const Location& from_here() const { return from_here_; }
  const scoped_refptr<SequencedTaskRunner>& runner() const { return runner_; }
  T& operator*() { return value_; }
  T* operator->() { return &value_; }

 private:
  Location from_here_;
  // Null if there is none, or if the value was moved away.
  scoped_refptr<SequencedTaskRunner> runner_;
  T value_;
};

}  // namespace base

#endif  // BASE_TASK_DESTROYED_ON_SEQUENCE_H_
