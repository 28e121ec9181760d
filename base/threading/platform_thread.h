#ifndef BASE_THREADING_PLATFORM_THREAD_H_
#define BASE_THREADING_PLATFORM_THREAD_H_

#include <pthread.h>
#include <stddef.h>

#include <string>

#include "base/core/platform_thread_id.h"
#include "base/core/time_delta.h"
#include "base/threading/thread_type.h"

namespace base {

// Identifies a thread that was started, so that it can be joined. By default, the handle is null.
class PlatformThreadHandle {
 public:
  constexpr PlatformThreadHandle() = default;
  explicit constexpr PlatformThreadHandle(pthread_t handle) : handle_(handle) {}

  pthread_t platform_handle() const { return handle_; }
  bool is_null() const { return !handle_; }
  friend bool operator==(PlatformThreadHandle, PlatformThreadHandle) = default;

 private:
  pthread_t handle_ = 0;
};

// Starts threads, and changes the name and type of the current one. Most code posts tasks instead
// of starting a thread, or uses the class `Thread`, which has a run loop.
class PlatformThread : public PlatformThreadIdentity {
 public:
  // The thread runs `ThreadMain`. This object must exist until that function returns.
  class Delegate {
   public:
    virtual void ThreadMain() = 0;

   protected:
    virtual ~Delegate() = default;
  };

  // Starts a thread that must be joined or detached. If the kernel can't start another thread, this
  // logs an error, makes `handle` null and returns false. A `stack_size` of 0 means the default
  // size.
  [[nodiscard]] static bool CreateWithType(size_t stack_size, Delegate* delegate,
                                           PlatformThreadHandle* handle, ThreadType type);
  // Starts a thread that can't be joined. The process may end while the thread runs.
  [[nodiscard]] static bool CreateNonJoinableWithType(size_t stack_size, Delegate* delegate,
                                                      ThreadType type);

  // Waits until the thread has ended.
  static void Join(PlatformThreadHandle handle);
  static void Detach(PlatformThreadHandle handle);

  static PlatformThreadHandle CurrentHandle() { return PlatformThreadHandle(pthread_self()); }

  // Sleeps for at least `duration`, even if signals arrive.
  static void Sleep(TimeDelta duration);
  static void YieldCurrentThread();

  // Sets the name of the current thread for crash reports and debuggers. The kernel only gets the
  // first 15 bytes. For the main thread, the kernel gets no name, because this would rename the
  // process.
  static void SetName(const std::string& name);
  // Returns the name of the current thread, or an empty string if it has none. The string lives
  // until the process ends.
  static const char* GetName();

  // Tells the kernel how important the current thread is. If the process has no permission for
  // this, only the result of `GetCurrentThreadType` changes.
  static void SetCurrentThreadType(ThreadType type);
  // Returns kDefault if no type was set.
  static ThreadType GetCurrentThreadType();
};

// Returns how many bytes of stack a thread gets by default, or 0 if that is unknown.
size_t QueryDefaultThreadStackSize();

}  // namespace base

#endif  // BASE_THREADING_PLATFORM_THREAD_H_
