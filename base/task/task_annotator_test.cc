#include "base/task/task_annotator.h"

#include <gtest/gtest.h>

#include <array>
#include <functional>

#include "base/functional/bind.h"

namespace base {
namespace {

TEST(TaskAnnotatorTest, TasksKnowWhoPostedThem) {
  // Each task posts the next one from a place of its own.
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

  // Known already, for instance since the task was posted to another queue before.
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

}  // namespace
}  // namespace base
