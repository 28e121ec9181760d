#ifndef BASE_THREADING_SEQUENCE_TOKEN_H_
#define BASE_THREADING_SEQUENCE_TOKEN_H_

#include <stdint.h>

namespace base {

// Identifies a sequence, which is a series of tasks that never run at the same time (see
// `SequencedTaskRunner`). Each sequence of a process has a different token.
class SequenceToken {
 public:
  // Makes an invalid token, which identifies no sequence.
  constexpr SequenceToken() = default;

  static SequenceToken Create();

  // Returns the token of the sequence to which the running task belongs. If this thread runs no
  // task, returns a token that stands for the thread itself.
  static SequenceToken GetForCurrentThread();

  bool IsValid() const { return value_ != kInvalid; }
  int32_t ToInternalValue() const { return value_; }
  friend bool operator==(SequenceToken, SequenceToken) = default;

 private:
  static constexpr int32_t kInvalid = -1;

  explicit constexpr SequenceToken(int32_t value) : value_(value) {}

  int32_t value_ = kInvalid;
};

// While an object of this class exists, the code that runs on this thread belongs to the sequence
// that `token` identifies. Classes that run tasks must make such an object for each task.
class [[nodiscard]] TaskScope {
 public:
  // `running_synchronously` is true if the task runs inside a task of another sequence.
  explicit TaskScope(SequenceToken token, bool running_synchronously = false);
  ~TaskScope();
  TaskScope(const TaskScope&) = delete;
  TaskScope& operator=(const TaskScope&) = delete;

 private:
  const SequenceToken previous_token_;
  const bool previous_running_synchronously_;
};

bool CurrentTaskIsRunningSynchronously();

}  // namespace base

#endif  // BASE_THREADING_SEQUENCE_TOKEN_H_
