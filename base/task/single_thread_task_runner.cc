#include "base/task/single_thread_task_runner.h"

#include <utility>

namespace base {
namespace {

constinit thread_local SingleThreadTaskRunner::CurrentDefaultHandle* t_current_default = nullptr;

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

}  // namespace base
