#ifndef BASE_MESSAGE_LOOP_RUN_LOOP_H_
#define BASE_MESSAGE_LOOP_RUN_LOOP_H_

#include <vector>

#include "base/core/location.h"
#include "base/core/raw_ptr.h"
#include "base/core/time_delta.h"
#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"
#include "base/observer_list/observer_list.h"
#include "base/task/single_thread_task_runner.h"

namespace base {

// Runs the tasks of the thread it was made on until told to stop. Loops nest: a task may run a
// loop of its own.
class RunLoop {
 public:
  enum class Type {
    // Runs no tasks when it is nested in one. So other threads can't stop it then, only watchers.
    kDefault,
    // Also runs tasks then.
    kNestableTasksAllowed,
  };

  class NestingObserver {
   public:
    virtual void OnBeginNestedRunLoop() = 0;
    virtual void OnExitNestedRunLoop() = 0;

   protected:
    virtual ~NestingObserver() = default;
  };

  // What really runs the thread's tasks. One per thread, and it lives as long as loops do.
  class Delegate {
   public:
    Delegate() = default;
    virtual ~Delegate();
    Delegate(const Delegate&) = delete;
    Delegate& operator=(const Delegate&) = delete;

    // Runs tasks until `Quit`, or until idle after `timeout`.
    virtual void Run(bool application_tasks_allowed, TimeDelta timeout) = 0;
    virtual void Quit() = 0;
    virtual void EnsureWorkScheduled() = 0;

   protected:
    // Asked when the delegate has run out of work: whether the innermost loop ends now.
    bool ShouldQuitWhenIdle();
    // The same at any time, without a word in the trace.
    bool WillQuitWhenIdle() const;

   private:
    friend class RunLoop;

    std::vector<RunLoop*> active_run_loops_;
    ObserverList<NestingObserver> nesting_observers_{ObserverListPolicy::kAll,
                                                     ObserverListReentrancy::kReported};
    bool bound_ = false;
  };

  static void RegisterDelegateForCurrentThread(Delegate* delegate);

  // The thread must have a default single-thread runner.
  explicit RunLoop(Type type = Type::kDefault);
  ~RunLoop();
  RunLoop(const RunLoop&) = delete;
  RunLoop& operator=(const RunLoop&) = delete;

  // Returns at once when the loop was quit before.
  void Run(const Location& location = Location::Current());

  // Stop at once (after the current task), or when no task is ready to run. From any thread; the
  // loop may be gone by the time the request arrives at its thread.
  void Quit() { QuitClosure().Run(); }
  void QuitWhenIdle() { QuitWhenIdleClosure().Run(); }

  // The same as closures that can be copied, run many times and from any thread, and do nothing
  // once the loop is gone.
  RepeatingClosure QuitClosure() { return OnLoopThread(&RunLoop::QuitNow); }
  RepeatingClosure QuitWhenIdleClosure() { return OnLoopThread(&RunLoop::QuitWhenIdleNow); }

  static bool IsNestedOnCurrentThread();
  static void AddNestingObserverOnCurrentThread(NestingObserver* observer);
  static void RemoveNestingObserverOnCurrentThread(NestingObserver* observer);

 private:
  bool BeforeRun();
  void AfterRun();
  void QuitNow();
  void QuitWhenIdleNow();
  RepeatingClosure OnLoopThread(void (RunLoop::*method)());

  const raw_ptr<Delegate> delegate_;
  const Type type_;
  bool quit_called_ = false;
  bool running_ = false;
  bool quit_when_idle_ = false;
  const scoped_refptr<SingleThreadTaskRunner> origin_task_runner_;
  WeakPtrFactory<RunLoop> weak_factory_{this};
};

}  // namespace base

#endif  // BASE_MESSAGE_LOOP_RUN_LOOP_H_
