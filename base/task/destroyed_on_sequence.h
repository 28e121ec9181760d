#ifndef BASE_TASK_DESTROYED_ON_SEQUENCE_H_
#define BASE_TASK_DESTROYED_ON_SEQUENCE_H_

#include <memory>
#include <utility>

#include "base/core/location.h"
#include "base/task/sequenced_task_runner.h"

namespace base {

// Holds a value that must be destroyed on the sequence of `runner`. In the meantime, this object
// may be passed through other sequences. If it is destroyed on one of them, it posts the value to
// `runner`, to be destroyed there. If `runner` is null, the value is simply destroyed with this
// object.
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
  // Null if the constructor got no task runner, or if the value was moved away.
  scoped_refptr<SequencedTaskRunner> runner_;
  T value_;
};

}  // namespace base

#endif  // BASE_TASK_DESTROYED_ON_SEQUENCE_H_
