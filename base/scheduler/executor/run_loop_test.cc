#include "base/message_loop/run_loop.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <optional>
#include <string>
#include <thread>

#include "base/core/scoped_fd.h"
#include "base/functional/bind.h"
#include "base/scheduler/executor/current_thread.h"
#include "base/scheduler/executor/single_thread_task_executor.h"

namespace base {
namespace {

class RunLoopTest : public testing::TestWithParam<MessagePumpType> {
 protected:
  template <typename Function>
  void Post(Function function) {
    executor_.task_runner()->PostTask(FROM_HERE, BindOnce(std::move(function)));
  }
  void PostLog(const char* text) {
    Post([this, text] { log_ += text; });
  }
  void PostNonNestableLog(const char* text) {
    executor_.task_runner()->PostNonNestableTask(FROM_HERE,
                                                 BindOnce([this, text] { log_ += text; }));
  }
  static void RunUntilIdle() {
    RunLoop loop;
    loop.QuitWhenIdle();
    loop.Run();
  }

  SingleThreadTaskExecutor executor_{GetParam()};
  std::string log_;
};

INSTANTIATE_TEST_SUITE_P(, RunLoopTest,
                         testing::Values(MessagePumpType::kDefault, MessagePumpType::kUI,
                                         MessagePumpType::kIO, MessagePumpType::kNSRunLoop));

TEST(IoRunLoopTest, IsNotIdleWhileADescriptorIsReady) {
  struct ByteReader : FdWatcher {
    void OnFileReadable(int fd) override {
      char byte;
      if (read(fd, &byte, 1) == 1) text += byte;
    }
    void OnFileWritable(int fd) override {}
    std::string text;
  } reader;
  const SingleThreadTaskExecutor executor(MessagePumpType::kIO);
  const Pipe pipe;
  ASSERT_EQ(write(pipe.write_end.get(), "abc", 3), 3);
  FdWatchController watch;
  ASSERT_TRUE(CurrentIOThread::Get()->WatchFileDescriptor(pipe.read_end.get(), /*persistent=*/true,
                                                          FdWatchMode::kRead, &watch, &reader));
  RunLoop loop;
  loop.QuitWhenIdle();
  loop.Run();
  EXPECT_EQ(reader.text, "abc");
}

TEST_P(RunLoopTest, StopsAtOnceOrWhenIdle) {
  RunLoop stopped_before;
  PostLog("a");
  stopped_before.Quit();
  stopped_before.Run();
  EXPECT_EQ(log_, "");

  RunLoop until_idle;
  Post([&] { until_idle.QuitWhenIdle(); });
  Post([&] { PostLog("c"); });
  PostLog("b");
  until_idle.Run();
  EXPECT_EQ(log_, "abc");

  RunLoop until_quit;
  Post([&] { until_quit.Quit(); });
  PostLog("d");
  until_quit.Run();
  EXPECT_EQ(log_, "abc");
}

TEST_P(RunLoopTest, StopsFromOtherThreadsWhileItExists) {
  std::optional<RunLoop> loop(std::in_place);
  const RepeatingClosure quit = loop->QuitClosure();
  std::thread([&] { loop->QuitWhenIdle(); }).join();
  loop->Run();
  std::thread quitter(&RunLoop::Quit, &loop.emplace());
  loop->Run();
  quitter.join();

  // `quit` belongs to the first loop, which no longer exists. So calling it must do nothing.
  quit.Run();
  std::thread([&] {
    quit.Run();
    loop->Quit();
  }).join();
  loop.reset();
  RunUntilIdle();
}

// A task runs an inner loop, which the log shows as "(" and ")". Meanwhile, four other tasks are
// waiting, in the order "nqml":
// - "n" and "m" aren't nestable, so they may only run in the outer loop.
// - "q" calls `Quit` for the loops that are named in `quits`.
// - "l" may run in any loop.
//
// `log` lists the tasks that run before the outer loop ends, and `left_over` those that are still
// waiting then.
TEST_P(RunLoopTest, NestedLoopsRunTheirShare) {
  const struct {
    RunLoop::Type inner_type;
    const char* quits;
    const char* log;
    const char* left_over;
  } kCases[] = {
      {RunLoop::Type::kNestableTasksAllowed, "inner", "(q)nml", ""},
      {RunLoop::Type::kNestableTasksAllowed, "inner outer", "(q)", "nml"},
      {RunLoop::Type::kNestableTasksAllowed, "outer inner", "(q)", "nml"},
      // The outer loop was told to quit, but the inner one goes on until it is idle.
      {RunLoop::Type::kNestableTasksAllowed, "outer", "(ql)", "nm"},
      {RunLoop::Type::kNestableTasksAllowed, "", "(ql)nm", ""},
      {RunLoop::Type::kDefault, "outer", "()nq", "ml"},
      {RunLoop::Type::kDefault, "", "()nqml", ""},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(std::string(c.quits) + " " + c.log);
    log_.clear();
    RunLoop outer;
    RunLoop inner(c.inner_type);
    Post([&] {
      log_ += "(";
      inner.QuitWhenIdle();
      inner.Run();
      log_ += ")";
      EXPECT_FALSE(RunLoop::IsNestedOnCurrentThread());
    });
    PostNonNestableLog("n");
    Post([&] {
      log_ += "q";
      EXPECT_EQ(RunLoop::IsNestedOnCurrentThread(),
                c.inner_type == RunLoop::Type::kNestableTasksAllowed);
      const std::string quits = c.quits;
      if (quits.starts_with("outer")) outer.Quit();
      if (quits.find("inner") != std::string::npos) inner.Quit();
      if (quits.ends_with("outer")) outer.Quit();
    });
    PostNonNestableLog("m");
    PostLog("l");
    outer.QuitWhenIdle();
    outer.Run();
    EXPECT_EQ(log_, c.log);
    log_.clear();
    RunUntilIdle();
    EXPECT_EQ(log_, c.left_over);
  }
}

TEST_P(RunLoopTest, TheThreadKnowsItsTasksAndWatchers) {
  EXPECT_EQ(SingleThreadTaskRunner::GetCurrentDefault(), executor_.task_runner());
  EXPECT_EQ(SequencedTaskRunner::GetCurrentDefault(), executor_.task_runner());
  EXPECT_NE(CurrentThread::Get(), nullptr);
  EXPECT_EQ(CurrentIOThread::Get() != nullptr, GetParam() == MessagePumpType::kIO);
  std::thread([] {
    EXPECT_EQ(CurrentThread::Get(), nullptr);
    EXPECT_EQ(CurrentIOThread::Get(), nullptr);
  }).join();
}

}  // namespace
}  // namespace base
