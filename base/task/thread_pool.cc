/*
 * Holds the one pool of the process and forwards the static posting functions to it. `Set`
 * publishes the pool with a release store and `Get` reads it with an acquire load, so a thread
 * that sees the pointer also sees the finished pool.
 */
#include "base/task/thread_pool.h"

#include <algorithm>
#include <atomic>

#include "base/system/sys_info.h"
#include "base/task/task_with_reply.h"
#include "base/task/thread_pool_instance.h"

namespace base {
namespace {

constinit std::atomic<ThreadPoolInstance*> g_instance = nullptr;

// Posting while no pool is set ends the process here instead of losing the task.
ThreadPoolInstance& Instance() {
  ThreadPoolInstance* instance = ThreadPoolInstance::Get();
  CHECK(instance);
  return *instance;
}

}  // namespace

ThreadPoolInstance::InitParams::InitParams(size_t max_foreground_threads)
    : max_foreground_threads(max_foreground_threads) {
  const auto efficient = static_cast<size_t>(NumberOfEfficientProcessors());
  // With 8 foreground threads and 3 efficient processors this is 3, and without efficient
  // processors it is 8 / 2 = 4. With 2 foreground threads and no efficient processors it is 1,
  // which the next line raises to 2.
  const size_t wanted =
      efficient ? std::min(max_foreground_threads, efficient) : max_foreground_threads / 2;
  max_utility_threads = std::max<size_t>(2, wanted);
}

ThreadPoolInstance* ThreadPoolInstance::Get() { return g_instance.load(std::memory_order_acquire); }

void ThreadPoolInstance::Set(std::unique_ptr<ThreadPoolInstance> instance) {
  // The last tasks of the old pool may still call `Get`. So `g_instance` must not change before the
  // old pool is deleted.
  delete Get();
  // A null `instance` leaves the process without a pool.
  g_instance.store(instance.release(), std::memory_order_release);
}

bool ThreadPool::PostDelayedTask(const Location& from_here, const TaskTraits& traits,
                                 OnceClosure task, TimeDelta delay) {
  return Instance().PostDelayedTask(from_here, traits, std::move(task), delay);
}

bool ThreadPool::PostTaskAndReply(const Location& from_here, const TaskTraits& traits,
                                  OnceClosure task, OnceClosure reply) {
  const bool posted = PostTask(from_here, traits,
                               BindTaskWithReply(from_here, {std::move(task), std::move(reply)}));
  CHECK(!posted || SequencedTaskRunner::HasCurrentDefault());
  return posted;
}

scoped_refptr<SequencedTaskRunner> ThreadPool::CreateSequencedTaskRunner(const TaskTraits& traits) {
  return Instance().CreateSequencedTaskRunner(traits);
}

}  // namespace base
