#ifndef BASE_TASK_SINGLE_THREAD_TASK_RUNNER_H_
#define BASE_TASK_SINGLE_THREAD_TASK_RUNNER_H_

#include "base/task/sequenced_task_runner.h"

namespace base {

// A sequenced runner whose tasks all run on one thread.
class SingleThreadTaskRunner : public SequencedTaskRunner {
 public:
  // Whether the caller is on that thread.
  virtual bool BelongsToCurrentThread() const = 0;

  static const scoped_refptr<SingleThreadTaskRunner>& GetCurrentDefault();
  static bool HasCurrentDefault();

  // Makes `runner` both the single-thread and the sequenced default of this thread for a scope.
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

  // The unchecked form. Without a runner the thread has no defaults for the scope.
  static CurrentDefaultHandle OverrideCurrentDefault(scoped_refptr<SingleThreadTaskRunner> runner) {
    return CurrentDefaultHandle(std::move(runner), CurrentDefaultHandle::MayAlreadyExist());
  }

  // Null while no `MainThreadDefaultHandle` lives. From any thread.
  static scoped_refptr<SingleThreadTaskRunner> GetMainThreadDefault();

  // Makes `runner` known to the process as that of its main thread. A second one ends the process.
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
