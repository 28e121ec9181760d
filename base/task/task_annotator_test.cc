#include "base/task/task_annotator.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

#include <array>
#include <functional>
#include <string>
#include <vector>

#include "base/diagnostics/crash_reporter.h"
#include "base/functional/bind.h"
#include "testing/child.h"
#include "testing/output.h"

namespace base {
namespace {

TEST(TaskAnnotatorTest, TasksKnowWhoPostedThem) {
  // Each of the six tasks posts the next one, from a different place in the code.
  const std::array<Location, 6> places = {FROM_HERE, FROM_HERE, FROM_HERE,
                                          FROM_HERE, FROM_HERE, FROM_HERE};
  std::array<PendingTask, 6> tasks;
  TaskAnnotator annotator;
  const std::function<void(size_t)> post = [&](size_t i) {
    const auto post_next = [&post, i] {
      if (i + 1 < 6) post(i + 1);
    };
    tasks[i] = PendingTask(places[i], BindOnce(post_next));
    annotator.WillQueueTask("", &tasks[i]);
  };
  post(0);
  for (PendingTask& task : tasks) annotator.RunTask(task);

  using Backtrace = std::array<const void*, 4>;
  EXPECT_EQ(tasks[0].task_backtrace, Backtrace());
  EXPECT_EQ(tasks[1].task_backtrace, Backtrace{places[0].program_counter()});
  EXPECT_FALSE(tasks[4].task_backtrace_overflow);
  EXPECT_EQ(tasks[5].task_backtrace,
            (Backtrace{places[4].program_counter(), places[3].program_counter(),
                       places[2].program_counter(), places[1].program_counter()}));
  EXPECT_TRUE(tasks[5].task_backtrace_overflow);

  // A task that already has a backtrace keeps it. This is the case if the task was posted to
  // another queue before.
  PendingTask known(FROM_HERE, BindOnce([] {}));
  known.task_backtrace[0] = this;
  const ScopedSetIpcHash scope("Ignored");
  annotator.WillQueueTask("", &known);
  EXPECT_EQ(known.task_backtrace, Backtrace{this});
  EXPECT_EQ(known.ipc_interface_name, nullptr);
}

TEST(TaskAnnotatorTest, ScopesNest) {
  TaskAnnotator annotator;
  const auto interface_name = [&] {
    PendingTask task(FROM_HERE, BindOnce([] {}));
    annotator.WillQueueTask("", &task);
    return task.ipc_interface_name;
  };
  const char* const outer_name = "Outer";
  const ScopedSetIpcHash outer(outer_name);
  {
    const ScopedSetIpcHash inner("Inner");
    EXPECT_STREQ(interface_name(), "Inner");
  }
  EXPECT_EQ(interface_name(), outer_name);

  PendingTask inner_task(FROM_HERE, BindOnce([&inner_task] {
                           EXPECT_EQ(TaskAnnotator::CurrentTaskForThread(), &inner_task);
                         }));
  PendingTask outer_task;
  outer_task.task = BindOnce([&] {
    annotator.RunTask(inner_task);
    EXPECT_EQ(TaskAnnotator::CurrentTaskForThread(), &outer_task);
  });
  annotator.RunTask(outer_task);
  EXPECT_EQ(TaskAnnotator::CurrentTaskForThread(), nullptr);
}

// First writes the lines that a crash report should contain about the origin of a task. Then runs
// this task, which runs another task and aborts. So the crash report follows these lines in the
// output.
TEST_CHILD(DyingTask) {
  PendingTask outer(FROM_HERE, BindOnce([] {
                      PendingTask inner(FROM_HERE, BindOnce([] {}));
                      TaskAnnotator().RunTask(inner);
                      abort();
                    }));
  outer.task_backtrace = {&outer, &argv, stdin, stdout};
  printf("posted-from %p\n", outer.posted_from.program_counter());
  for (const void* const place : outer.task_backtrace) printf("posted-from %p\n", place);
  fflush(stdout);
  InstallCrashReporter(ScopedFD(STDOUT_FILENO));
  TaskAnnotator().RunTask(outer);
  return 0;
}

TEST(TaskAnnotatorTest, CrashReportsTellWhoPostedTheTask) {
  Pipe pipe;
  testing::Child child("DyingTask", {}, {.fds = {{pipe.write_end.get(), STDOUT_FILENO}}});
  pipe.write_end.reset();
  std::vector<std::string> lines = testing::LinesOf(testing::ReadAll(pipe.read_end.get()));
  std::erase_if(lines, [](const std::string& line) { return !line.starts_with("posted-from "); });
  ASSERT_EQ(lines.size(), 10u);
  EXPECT_EQ(std::vector(lines.begin(), lines.begin() + 5),
            std::vector(lines.begin() + 5, lines.end()));
  EXPECT_EQ(child.Wait(), -SIGABRT);
}

}  // namespace
}  // namespace base
