#ifndef BASE_TASK_SEQUENCED_TASK_RUNNER_H_
#define BASE_TASK_SEQUENCED_TASK_RUNNER_H_

#include <memory>

#include "base/task/delay_policy.h"
#include "base/task/delayed_task_handle.h"
#include "base/task/task_runner.h"

namespace base {

// Runs tasks as a sequence: one at a time, in the order in which they were posted, and each sees
// everything that the earlier ones have written. So tasks of one sequence can share data without
// locks, even if they run on different threads. Delayed tasks run in the order in which they become
// due.
class SequencedTaskRunner : public TaskRunner {
 public:
  // Posts a task that never runs in a nested run loop, which is one that another task has started.
  bool PostNonNestableTask(const Location& from_here, OnceClosure task) {
    return PostNonNestableDelayedTask(from_here, std::move(task), TimeDelta());
  }
  virtual bool PostNonNestableDelayedTask(const Location& from_here, OnceClosure task,
                                          TimeDelta delay) = 0;

  // The returned handle can cancel the task. Destroying the handle also cancels it.
  virtual DelayedTaskHandle PostCancelableDelayedTask(const Location& from_here, OnceClosure task,
                                                      TimeDelta delay);
  virtual DelayedTaskHandle PostCancelableDelayedTaskAt(const Location& from_here, OnceClosure task,
                                                        TimeTicks run_time, DelayPolicy policy);
  virtual bool PostDelayedTaskAt(const Location& from_here, OnceClosure task, TimeTicks run_time,
                                 DelayPolicy policy);

  // Posts the task. If the sequence belongs to a thread that is idle, the task may instead run at
  // once on the calling thread.
  virtual bool RunOrPostTask(const Location& from_here, OnceClosure task);

  // Returns whether the calling code is a part of this sequence.
  virtual bool RunsTasksInCurrentSequence() const = 0;

  // Deletes `object` on this sequence, after all tasks that were posted before. Returns false if
  // the sequence accepts no more tasks. If `object` can't be deleted on this sequence, because it
  // accepts no more tasks or ends too early, `object` is never deleted: on another sequence, that
  // wouldn't be safe.
  template <typename T>
  bool DeleteSoon(const Location& from_here, const T* object) {
    return DestroySoon(
        from_here, [](const void* pointer) { delete static_cast<const T*>(pointer); }, object);
  }
  template <typename T>
  bool DeleteSoon(const Location& from_here, std::unique_ptr<T> object) {
    return DeleteSoon(from_here, object.release());
  }

  // Releases a reference on this sequence.
  template <typename T>
  void ReleaseSoon(const Location& from_here, scoped_refptr<T>&& object) {
    if (!object) return;
    DestroySoon(
        from_here, [](const void* pointer) { static_cast<const T*>(pointer)->Release(); },
        object.release());
  }

  // Returns the task runner of the sequence that the calling code is a part of. Ends the process if
  // there is none.
  static const scoped_refptr<SequencedTaskRunner>& GetCurrentDefault();
  static bool HasCurrentDefault();

  // Makes `runner` the thread's default task runner for the lifetime of this object. Classes that
  // run tasks use this.
  class CurrentDefaultHandle {
   public:
    // Ends the process if the thread already has a default.
    explicit CurrentDefaultHandle(scoped_refptr<SequencedTaskRunner> runner);
    ~CurrentDefaultHandle();
    CurrentDefaultHandle(const CurrentDefaultHandle&) = delete;
    CurrentDefaultHandle& operator=(const CurrentDefaultHandle&) = delete;

   private:
    friend class SequencedTaskRunner;
    friend class SingleThreadTaskRunner;
    struct MayAlreadyExist {};
    // Replaces the thread's default task runner, if it has one. If `runner` is null, the thread has
    // none for the lifetime of this object.
    CurrentDefaultHandle(scoped_refptr<SequencedTaskRunner> runner, MayAlreadyExist);

    scoped_refptr<SequencedTaskRunner> runner_;
    CurrentDefaultHandle* const previous_;
  };

  // Makes `runner` the thread's default task runner even if the thread already has one. For running
  // a task of another sequence inside the current task.
  static CurrentDefaultHandle OverrideCurrentDefault(scoped_refptr<SequencedTaskRunner> runner) {
    return CurrentDefaultHandle(std::move(runner), CurrentDefaultHandle::MayAlreadyExist());
  }

 protected:
  ~SequencedTaskRunner() override = default;

 private:
  template <typename T>
  friend class RefCountedDeleteOnSequence;

  bool DestroySoon(const Location& from_here, void (*destroy)(const void*), const void* object);
};

}  // namespace base

#endif  // BASE_TASK_SEQUENCED_TASK_RUNNER_H_
