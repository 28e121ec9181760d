#ifndef BASE_SCHEDULER_TESTING_TASK_ENVIRONMENT_H_
#define BASE_SCHEDULER_TESTING_TASK_ENVIRONMENT_H_

#include <memory>
#include <optional>
#include <tuple>
#include <type_traits>
#include <utility>

#include "base/functional/bind.h"
#include "base/message_loop/run_loop.h"
#include "base/scheduler/executor/single_thread_task_executor.h"
#include "base/scheduler/thread_pool/thread_pool_impl.h"

namespace base {

// Lets a test use tasks as a program does: the test's thread can run tasks, and the thread pool is
// started.
class TaskEnvironment {
 public:
  explicit TaskEnvironment(MessagePumpType type = MessagePumpType::kDefault) : executor_(type) {
    ThreadPoolInstance::Set(std::make_unique<ThreadPoolImpl>("test"));
    ThreadPoolInstance::Get()->Start(ThreadPoolInstance::InitParams(4));
  }
  TaskEnvironment(const TaskEnvironment&) = delete;
  TaskEnvironment& operator=(const TaskEnvironment&) = delete;
  ~TaskEnvironment() {
    Flush();
    ThreadPoolInstance::Set(nullptr);
  }

  // Runs the tasks that are waiting on this thread, then the tasks in the thread pool, and then the
  // replies that the pool's tasks have posted to this thread. Use this for tasks that a test has
  // left behind. To wait for a result, use `TestFuture`.
  static void Flush() {
    RunWaitingTasks();
    ThreadPoolInstance::Get()->FlushForTesting();
    RunWaitingTasks();
  }

 private:
  static void RunWaitingTasks() {
    RunLoop loop;
    loop.QuitWhenIdle();
    loop.Run();
  }

  SingleThreadTaskExecutor executor_;
};

// Waits for a callback, which must run on this thread, and while this object exists:
//
//   TestFuture<int> count;
//   database.Count(count.GetCallback());
//   EXPECT_EQ(count.Get(), 3);
//
// `T` is the type of the callback's parameter. For a callback without parameters, use
// `TestFuture<>`.
template <typename... T>
requires(sizeof...(T) <= 1) class TestFuture {
 public:
  OnceCallback<void(T...)> GetCallback() {
    return BindOnce([this](T... value) {
      value_.emplace(std::move(value)...);
      loop_.Quit();
    });
  }

  bool IsReady() const { return value_.has_value(); }
  // `Wait` and `Get` run the thread's tasks until the callback has run.
  void Wait() {
    if (!IsReady()) loop_.Run();
  }
  auto& Get() {
    Wait();
    return std::get<0>(*value_);
  }

 private:
  RunLoop loop_;
  std::optional<std::tuple<std::decay_t<T>...>> value_;
};

}  // namespace base

#endif  // BASE_SCHEDULER_TESTING_TASK_ENVIRONMENT_H_
