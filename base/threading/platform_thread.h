#ifndef BASE_THREADING_PLATFORM_THREAD_H_
#define BASE_THREADING_PLATFORM_THREAD_H_

#include <pthread.h>
#include <stddef.h>

#include <string>

#include "base/core/platform_thread_id.h"
#include "base/core/time_delta.h"
#include "base/threading/thread_type.h"

namespace base {

// A started thread, as the one that joins it knows it. Null by default.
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

// The system's threads. Most code posts tasks instead, or uses `Thread`, which has a loop.
class PlatformThread : public PlatformThreadIdentity {
 public:
  // What a thread runs. Must live until `ThreadMain` returns.
  class Delegate {
   public:
    virtual void ThreadMain() = 0;

   protected:
    virtual ~Delegate() = default;
  };

  // Starts a thread that must be joined or detached. False, with a null `handle` and a record in
  // the log, when the system has none left. A `stack_size` of 0 chooses the default.
  [[nodiscard]] static bool CreateWithType(size_t stack_size, Delegate* delegate,
                                           PlatformThreadHandle* handle, ThreadType type);
  // Starts a thread that nobody waits for. The process may end while it runs.
  [[nodiscard]] static bool CreateNonJoinableWithType(size_t stack_size, Delegate* delegate,
                                                      ThreadType type);

  // Waits until the thread has ended.
  static void Join(PlatformThreadHandle handle);
  static void Detach(PlatformThreadHandle handle);

  static PlatformThreadHandle CurrentHandle() { return PlatformThreadHandle(pthread_self()); }

  // At least that long, whatever signals arrive.
  static void Sleep(TimeDelta duration);
  static void YieldCurrentThread();

  // The name for crash reports and debuggers. The system learns its first 15 bytes, except for the
  // main thread, whose name there is that of the process.
  static void SetName(const std::string& name);
  // Of the current thread; lives until the process ends. Empty when it was never set.
  static const char* GetName();

  // Asks the scheduler to treat this thread like that. Where this isn't allowed nothing changes,
  // except for what `GetCurrentThreadType` answers; that is kDefault when no type was ever set.
  static void SetCurrentThreadType(ThreadType type);
  static ThreadType GetCurrentThreadType();
};

// The bytes of stack that a thread gets which asks for no size; 0 when that is unknown.
size_t QueryDefaultThreadStackSize();

}  // namespace base

#endif  // BASE_THREADING_PLATFORM_THREAD_H_
