#ifndef BASE_TASK_SINGLE_THREAD_TASK_RUNNER_H_
#define BASE_TASK_SINGLE_THREAD_TASK_RUNNER_H_

#include "base/task/sequenced_task_runner.h"

namespace base {

// A sequenced task runner whose tasks all run on one thread.
class SingleThreadTaskRunner : public SequencedTaskRunner {
 public:
  // Returns whether the current thread is the one that runs the tasks.
  virtual bool BelongsToCurrentThread() const = 0;

  static const scoped_refptr<SingleThreadTaskRunner>& GetCurrentDefault();
  static bool HasCurrentDefault();

  // Makes `runner` the thread's default task runner for the lifetime of this object, both as
  // `SingleThreadTaskRunner` and as `SequencedTaskRunner`.
  class CurrentDefaultHandle {
   public:
    explicit CurrentDefaultHandle(scoped_refptr<SingleThreadTaskRunner> runner);
    ~CurrentDefaultHandle();
    CurrentDefaultHandle(const CurrentDefaultHandle&) = delete;
    CurrentDefaultHandle& operator=(const CurrentDefaultHandle&) = delete;

   private:
    friend class SingleThreadTaskRunner;
    using MayAlreadyExist = SequencedTaskRunner::CurrentDefaultHandle::MayAlreadyExist;
    CurrentDefaultHandle(scoped_refptr<SingleThreadTaskRunner> runner, MayAlreadyExist);

    scoped_refptr<SingleThreadTaskRunner> runner_;
    CurrentDefaultHandle* const previous_;
    SequencedTaskRunner::CurrentDefaultHandle sequenced_handle_;
  };

  // Makes `runner` the thread's default task runner, even if the thread already has one. If
  // `runner` is null, the thread has no default task runner for the lifetime of the returned
  // handle.
  static CurrentDefaultHandle OverrideCurrentDefault(scoped_refptr<SingleThreadTaskRunner> runner) {
    return CurrentDefaultHandle(std::move(runner), CurrentDefaultHandle::MayAlreadyExist());
  }

  // Returns the task runner of the process's main thread, or null if no `MainThreadDefaultHandle`
  // exists. Thread-safe.
  static scoped_refptr<SingleThreadTaskRunner> GetMainThreadDefault();

  // Makes `runner` the result of `GetMainThreadDefault` for the lifetime of this object. Ends the
  // process if another such object exists.
  class MainThreadDefaultHandle {
   public:
    explicit MainThreadDefaultHandle(scoped_refptr<SingleThreadTaskRunner> runner);
    ~MainThreadDefaultHandle();
    MainThreadDefaultHandle(const MainThreadDefaultHandle&) = delete;
    MainThreadDefaultHandle& operator=(const MainThreadDefaultHandle&) = delete;

   private:
    const scoped_refptr<SingleThreadTaskRunner> runner_;
  };

 protected:
  ~SingleThreadTaskRunner() override = default;
};

}  // namespace base

#endif  // BASE_TASK_SINGLE_THREAD_TASK_RUNNER_H_
