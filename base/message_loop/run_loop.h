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

// Runs the tasks of the thread on which it was made, until it is told to stop. Loops can be nested:
// a task may run another loop.
class RunLoop {
 public:
  enum class Type {
    // If the loop is nested in another one, it runs no tasks, but still calls watchers. Other
    // threads can't end such a nested loop: their `Quit` posts a task, which doesn't run. Only a
    // watcher on the loop's own thread can end the loop.
    kDefault,
    // The loop runs tasks even if it is nested in another one.
    kNestableTasksAllowed,
  };

  class NestingObserver {
   public:
    virtual void OnBeginNestedRunLoop() = 0;
    virtual void OnExitNestedRunLoop() = 0;

   protected:
    virtual ~NestingObserver() = default;
  };

  // Runs the tasks for the loops of a thread. Each thread has one delegate, which must outlive the
  // loops.
  class Delegate {
   public:
    Delegate() = default;
    virtual ~Delegate();
    Delegate(const Delegate&) = delete;
    Delegate& operator=(const Delegate&) = delete;

    // Runs tasks until `Quit` is called. After `timeout`, also returns as soon as no task is ready.
    virtual void Run(bool application_tasks_allowed, TimeDelta timeout) = 0;
    virtual void Quit() = 0;
    virtual void EnsureWorkScheduled() = 0;

   protected:
    // Called when there is no more work. Returns whether the innermost loop has to end now.
    bool ShouldQuitWhenIdle();
    // Returns whether the innermost loop has to end as soon as there is no more work. Unlike
    // `ShouldQuitWhenIdle`, this function may be called at any time, and writes nothing to the
    // trace.
    bool WillQuitWhenIdle() const;

   private:
    friend class RunLoop;

    std::vector<RunLoop*> active_run_loops_;
    ObserverList<NestingObserver> nesting_observers_{ObserverListPolicy::kAll,
                                                     ObserverListReentrancy::kReported};
    bool bound_ = false;
  };

  static void RegisterDelegateForCurrentThread(Delegate* delegate);

  // The calling thread must have a default `SingleThreadTaskRunner`.
  explicit RunLoop(Type type = Type::kDefault);
  ~RunLoop();
  RunLoop(const RunLoop&) = delete;
  RunLoop& operator=(const RunLoop&) = delete;

  // Runs tasks until the loop is told to quit. Returns at once if that has already happened.
  void Run(const Location& location = Location::Current());

  // `Quit` ends the loop after the current task. `QuitWhenIdle` ends the loop when no task is ready
  // to run. Both may be called on any thread. On a thread other than the loop's, they only post a
  // task, and the loop may be destroyed before that task runs.
  void Quit() { QuitClosure().Run(); }
  void QuitWhenIdle() { QuitWhenIdleClosure().Run(); }

  // These functions return callbacks that do the same as `Quit` and `QuitWhenIdle`. The callbacks
  // can be copied, and can be run any number of times and on any thread. When the loop no longer
  // exists, they do nothing.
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
