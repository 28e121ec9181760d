/*
 * Compares the time for posting trivial tasks to another thread and running them there, between
 * `base::Thread` and an `io_context`. Both functions count the tasks without atomics, and read the
 * count only after joining the thread.
 */
#include <atomic>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <thread>

#include "base/core/check.h"
#include "base/functional/bind.h"
#include "base/scheduler/executor/thread.h"
#include "testing/bench.h"

namespace {

constexpr int kTasks = 2000000;

void PostToThread() {
  int ran = 0;
  base::Thread thread("Bench");
  CHECK(thread.Start());
  const auto count = [](int* ran) { ++*ran; };
  for (int i = 0; i < kTasks; ++i)
    thread.task_runner()->PostTask(FROM_HERE, base::BindOnce(count, &ran));
  thread.Stop();
  CHECK(ran == kTasks);
}

void PostToIoContext() {
  int ran = 0;
  boost::asio::io_context context;
  // Without this guard, `run` could return before the first task is posted.
  auto work = boost::asio::make_work_guard(context);
  std::thread thread([&] { context.run(); });
  for (int i = 0; i < kTasks; ++i) boost::asio::post(context, [ran = &ran] { ++*ran; });
  work.reset();
  thread.join();
  CHECK(ran == kTasks);
}

}  // namespace

int main() { testing::CompareWith("boost::asio", &PostToThread, &PostToIoContext); }
