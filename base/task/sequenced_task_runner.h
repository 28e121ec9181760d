#ifndef BASE_TASK_SEQUENCED_TASK_RUNNER_H_
#define BASE_TASK_SEQUENCED_TASK_RUNNER_H_

#include <memory>

#include "base/task/delay_policy.h"
#include "base/task/delayed_task_handle.h"
#include "base/task/task_runner.h"

namespace base {

// A task runner whose tasks run one at a time, in the order in which they were posted (delayed
// ones in the order in which they become due), each seeing what the earlier ones did.
class SequencedTaskRunner : public TaskRunner {
 public:
  // As above, but never run inside a run loop that another task started.
  bool PostNonNestableTask(const Location& from_here, OnceClosure task) {
    return PostNonNestableDelayedTask(from_here, std::move(task), TimeDelta());
  }
  virtual bool PostNonNestableDelayedTask(const Location& from_here, OnceClosure task,
                                          TimeDelta delay) = 0;

  // The task runs unless the handle is cancelled or destroyed before.
  virtual DelayedTaskHandle PostCancelableDelayedTask(const Location& from_here, OnceClosure task,
                                                      TimeDelta delay);
  virtual DelayedTaskHandle PostCancelableDelayedTaskAt(const Location& from_here, OnceClosure task,
                                                        TimeTicks run_time, DelayPolicy policy);
  virtual bool PostDelayedTaskAt(const Location& from_here, OnceClosure task, TimeTicks run_time,
                                 DelayPolicy policy);

  // May run the task at once, on the calling thread, when nothing else of the sequence can run.
  virtual bool RunOrPostTask(const Location& from_here, OnceClosure task);

  // Whether the caller is a task of this sequence.
  virtual bool RunsTasksInCurrentSequence() const = 0;

  // Deletes `object` on this sequence, after everything posted before. False if this sequence takes
  // no more tasks. Then, or if it ends before the task runs and nobody is left who could delete the
  // object here, the object is kept for ever: destroying it elsewhere would be unsafe.
  template <typename T>
  bool DeleteSoon(const Location& from_here, const T* object) {
    return DestroySoon(
        from_here, [](const void* pointer) { delete static_cast<const T*>(pointer); }, object);
  }
  template <typename T>
  bool DeleteSoon(const Location& from_here, std::unique_ptr<T> object) {
    return DeleteSoon(from_here, object.release());
  }

  // Drops one reference on this sequence.
  template <typename T>
  void ReleaseSoon(const Location& from_here, scoped_refptr<T>&& object) {
    if (!object) return;
    DestroySoon(
        from_here, [](const void* pointer) { static_cast<const T*>(pointer)->Release(); },
        object.release());
  }

  // The runner of the sequence that the calling task belongs to. Asking for it elsewhere ends the
  // process.
  static const scoped_refptr<SequencedTaskRunner>& GetCurrentDefault();
  static bool HasCurrentDefault();

  // Makes `runner` the current default of this thread for a scope. Whoever runs tasks does this.
  class CurrentDefaultHandle {
   public:
    // A thread has one default at a time: setting a second one ends the process.
    explicit CurrentDefaultHandle(scoped_refptr<SequencedTaskRunner> runner);
    ~CurrentDefaultHandle();
    CurrentDefaultHandle(const CurrentDefaultHandle&) = delete;
    CurrentDefaultHandle& operator=(const CurrentDefaultHandle&) = delete;

   private:
    friend class SequencedTaskRunner;
    friend class SingleThreadTaskRunner;
    struct MayAlreadyExist {};
    // Hides an outer default; without a runner there is none for the scope.
    CurrentDefaultHandle(scoped_refptr<SequencedTaskRunner> runner, MayAlreadyExist);

    scoped_refptr<SequencedTaskRunner> runner_;
    CurrentDefaultHandle* const previous_;
  };

  // The unchecked form, for running another sequence's task in the middle of one.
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
