#ifndef BASE_THREADING_THREAD_TYPE_H_
#define BASE_THREADING_THREAD_TYPE_H_

#include <stdint.h>

#include <optional>

namespace base {

// How important a thread is to the system's scheduler, from the least to the most.
enum class ThreadType : int32_t {
  kBackground = 0,
  kUtility = 1,
  kDefault = 2,
  kPresentation = 3,
  kAudio = 4,
  kRealtime = 5,
};

// How important the task is that this thread runs: never more than the thread itself. Outside of
// tasks it is the thread's type.
ThreadType GetTaskThreadTypeForCurrentThread();

// Says so for the task that runs in this scope. Changes nothing about how the thread is scheduled.
class [[nodiscard]] ScopedSetTaskThreadType {
 public:
  explicit ScopedSetTaskThreadType(ThreadType type);
  ~ScopedSetTaskThreadType();
  ScopedSetTaskThreadType(const ScopedSetTaskThreadType&) = delete;
  ScopedSetTaskThreadType& operator=(const ScopedSetTaskThreadType&) = delete;

 private:
  const std::optional<ThreadType> previous_;
};

}  // namespace base

#endif  // BASE_THREADING_THREAD_TYPE_H_
