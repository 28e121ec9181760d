#ifndef BASE_THREADING_THREAD_TYPE_H_
#define BASE_THREADING_THREAD_TYPE_H_

#include <stdint.h>

#include <optional>

namespace base {

// How important a thread is to the kernel's scheduler, from the least important type to the most
// important one.
enum class ThreadType : int32_t {
  kBackground = 0,
  kUtility = 1,
  kDefault = 2,
  kPresentation = 3,
  kAudio = 4,
  kRealtime = 5,
};

// Returns how important the current task is. A task is never more important than the thread that
// runs it. If the thread runs no task, returns the type of the thread.
ThreadType GetTaskThreadTypeForCurrentThread();

// Sets the result of `GetTaskThreadTypeForCurrentThread` for the lifetime of this object. This
// doesn't change how the kernel schedules the thread.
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
