#ifndef BASE_TASK_SEQUENCED_TASK_RUNNER_H_
#define BASE_TASK_SEQUENCED_TASK_RUNNER_H_

#include <memory>

#include "base/task/delay_policy.h"
#include "base/task/delayed_task_handle.h"
#include "base/task/task_runner.h"

namespace base {

// Runs tasks as a sequence: one at a time, and in the order in which they were posted. Each task
// sees everything that earlier tasks have written. So the tasks of one sequence can share data
// without locks, even if they run on different threads. Delayed tasks run in the order in which
// they become due.
class SequencedTaskRunner : public TaskRunner {
 public:
  // Posts a task that never runs in a nested run loop, that is, while another task is running a
  // loop.
  bool PostNonNestableTask(const Location& from_here, OnceClosure task) {
    return PostNonNestableDelayedTask(from_here, std::move(task), TimeDelta());
  }
  virtual bool PostNonNestableDelayedTask(const Location& from_here, OnceClosure task,
                                          TimeDelta delay) = 0;

  // These functions return a handle that can cancel the task. Destroying the handle also cancels
  // the task.
  virtual DelayedTaskHandle PostCancelableDelayedTask(const Location& from_here, OnceClosure task,
                                                      TimeDelta delay);
  virtual DelayedTaskHandle PostCancelableDelayedTaskAt(const Location& from_here, OnceClosure task,
                                                        TimeTicks run_time, DelayPolicy policy);
  virtual bool PostDelayedTaskAt(const Location& from_here, OnceClosure task, TimeTicks run_time,
                                 DelayPolicy policy);

  // Posts the task. But if the sequence belongs to a thread that is idle, this function may instead
  // run the task at once, on the calling thread.
  virtual bool RunOrPostTask(const Location& from_here, OnceClosure task);

  // Returns whether the calling code is a part of this sequence.
  virtual bool RunsTasksInCurrentSequence() const = 0;

  // Deletes `object` on this sequence, after all tasks that were posted before. If the sequence
  // ends before that, deletes `object` with the remaining tasks. Returns false if the sequence has
  // ended, or if its thread pool is shutting down. Then `object` is never deleted, because deleting
  // it on another sequence wouldn't be safe.
  template <typename T>
  bool DeleteSoon(const Location& from_here, const T* object) {
    return DestroySoon(
        from_here, [](const void* pointer) { delete static_cast<const T*>(pointer); }, object);
  }
  template <typename T>
  bool DeleteSoon(const Location& from_here, std::unique_ptr<T> object) {
    return DeleteSoon(from_here, object.release());
  }

  // Releases the reference `object` on this sequence.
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

  // Makes `runner` the thread's default task runner for the lifetime of this object. Only needed in
  // classes that run tasks.
  class CurrentDefaultHandle {
   public:
    // Ends the process if the thread already has a default task runner.
    explicit CurrentDefaultHandle(scoped_refptr<SequencedTaskRunner> runner);
    ~CurrentDefaultHandle();
    CurrentDefaultHandle(const CurrentDefaultHandle&) = delete;
    CurrentDefaultHandle& operator=(const CurrentDefaultHandle&) = delete;

   private:
    friend class SequencedTaskRunner;
    friend class SingleThreadTaskRunner;
    struct MayAlreadyExist {};
    // Replaces the thread's default task runner, if there is one. If `runner` is null, the thread
    // has no default task runner for the lifetime of this object.
    CurrentDefaultHandle(scoped_refptr<SequencedTaskRunner> runner, MayAlreadyExist);

    scoped_refptr<SequencedTaskRunner> runner_;
    CurrentDefaultHandle* const previous_;
  };

  // Makes `runner` the thread's default task runner, even if the thread already has one. This is
  // needed to run a task of another sequence inside the current task.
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
