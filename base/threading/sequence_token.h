#ifndef BASE_THREADING_SEQUENCE_TOKEN_H_
#define BASE_THREADING_SEQUENCE_TOKEN_H_

#include <stdint.h>

namespace base {

// Identifies a sequence: tasks that never run at the same time. Unique in the process.
class SequenceToken {
 public:
  // Identifies nothing.
  constexpr SequenceToken() = default;

  static SequenceToken Create();

  // That of the running task. A thread outside of any task is a sequence of its own.
  static SequenceToken GetForCurrentThread();

  bool IsValid() const { return value_ != kInvalid; }
  int32_t ToInternalValue() const { return value_; }
  friend bool operator==(SequenceToken, SequenceToken) = default;

 private:
  static constexpr int32_t kInvalid = -1;

  explicit constexpr SequenceToken(int32_t value) : value_(value) {}

  int32_t value_ = kInvalid;
};

// Makes this thread a part of the sequence, for the task that runs in the scope.
class [[nodiscard]] TaskScope {
 public:
  // `running_synchronously`: the task runs in the middle of a task of another sequence.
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
