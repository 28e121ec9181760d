/*
 * Tracks each thread's default task runner in a thread-local chain of handles, and the main
 * thread's in a global pointer guarded by a mutex. A `CurrentDefaultHandle` contains a handle of
 * the sequenced kind, so creating one sets that default too. These handles must be destroyed on
 * their own thread, in reverse order of creation.
 */
#include "base/task/single_thread_task_runner.h"

#include <mutex>
#include <utility>

namespace base {
namespace {

constinit thread_local SingleThreadTaskRunner::CurrentDefaultHandle* t_current_default = nullptr;

constinit std::mutex g_main_thread_mutex;
constinit SingleThreadTaskRunner* g_main_thread_default = nullptr;

}  // namespace

const scoped_refptr<SingleThreadTaskRunner>& SingleThreadTaskRunner::GetCurrentDefault() {
  CHECK(HasCurrentDefault());
  return t_current_default->runner_;
}

bool SingleThreadTaskRunner::HasCurrentDefault() {
  return t_current_default && t_current_default->runner_;
}

SingleThreadTaskRunner::CurrentDefaultHandle::CurrentDefaultHandle(
    scoped_refptr<SingleThreadTaskRunner> runner)
    : runner_(runner),
      previous_(std::exchange(t_current_default, this)),
      sequenced_handle_(std::move(runner)) {
  // An outer handle whose runner is null passes, so a default can be set inside an override that
  // cleared it.
  CHECK(!previous_ || !previous_->runner_);
}

SingleThreadTaskRunner::CurrentDefaultHandle::CurrentDefaultHandle(
    scoped_refptr<SingleThreadTaskRunner> runner, MayAlreadyExist may_already_exist)
    : runner_(runner),
      previous_(std::exchange(t_current_default, this)),
      sequenced_handle_(std::move(runner), may_already_exist) {}

SingleThreadTaskRunner::CurrentDefaultHandle::~CurrentDefaultHandle() {
  CHECK(t_current_default == this);
  t_current_default = previous_;
}

scoped_refptr<SingleThreadTaskRunner> SingleThreadTaskRunner::GetMainThreadDefault() {
  const std::lock_guard hold(g_main_thread_mutex);
  // The reference is taken under the lock. `~MainThreadDefaultHandle` needs the same lock before
  // `runner_` is released, so the object still exists here.
  return g_main_thread_default;
}

SingleThreadTaskRunner::MainThreadDefaultHandle::MainThreadDefaultHandle(
    scoped_refptr<SingleThreadTaskRunner> runner)
    : runner_(std::move(runner)) {
  const std::lock_guard hold(g_main_thread_mutex);
  CHECK(!g_main_thread_default);
  g_main_thread_default = runner_.get();
}

SingleThreadTaskRunner::MainThreadDefaultHandle::~MainThreadDefaultHandle() {
  const std::lock_guard hold(g_main_thread_mutex);
  g_main_thread_default = nullptr;
}

}  // namespace base
