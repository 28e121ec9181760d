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

// Gives a test what a program has: tasks on its own thread, and a running thread pool.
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

  // Runs what waits here, then what waits in the pool, and then the replies. For what a test has
  // left behind; a result is waited for with `TestFuture`.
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

// Waits for a callback, which must run on this thread while the object lives:
//
//   TestFuture<int> count;
//   database.Count(count.GetCallback());
//   EXPECT_EQ(count.Get(), 3);
//
// `T` is the callback's parameter; `TestFuture<>` is for closures.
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
  // Both run the thread's tasks until the callback has run.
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
