#include "base/task/sequenced_task_runner.h"

#include <algorithm>
#include <utility>

#include "base/functional/bind.h"
#include "base/memory/weak_ptr.h"
#include "base/task/keep_forever.h"
#include "base/task/scoped_fizzle_block_shutdown_tasks.h"

namespace base {
namespace {

constinit thread_local SequencedTaskRunner::CurrentDefaultHandle* t_current_default = nullptr;

// Cancels a delayed task. The callback that is posted has only a weak pointer to this object, so it
// does nothing once the pointer is invalid.
class WeakTaskDelegate : public DelayedTaskHandle::Delegate {
 public:
  bool IsValid() const override { return weak_factory_.HasWeakPtrs(); }
  void CancelTask() override { weak_factory_.InvalidateWeakPtrs(); }

  OnceClosure Bind(OnceClosure task) {
    return BindOnce(&WeakTaskDelegate::RunTask, weak_factory_.GetWeakPtr(), std::move(task));
  }

 private:
  // Invalidates the weak pointers first, because `task` may destroy this object.
  void RunTask(OnceClosure task) {
    CancelTask();
    std::move(task).Run();
  }

  WeakPtrFactory<WeakTaskDelegate> weak_factory_{this};
};

// An object that was posted to another sequence, to be destroyed there.
class DoomedObject {
 public:
  using Destroy = void (*)(const void* object);

  DoomedObject(scoped_refptr<SequencedTaskRunner> runner, Destroy destroy, const void* object)
      : runner_(std::move(runner)), destroy_(destroy), object_(object) {}

  // If `object_` is still set, the posted task was refused, or destroyed without running. Then the
  // object may only be destroyed if this destructor runs on the object's own sequence, and not
  // inside `Post`, whose caller may still be using the object. Otherwise the object is kept until
  // the process ends.
  ~DoomedObject() {
    if (!object_) return;
    if (t_being_posted != this && runner_->RunsTasksInCurrentSequence()) {
      DestroyObject();
    } else {
      KeepForever(BindOnce([](const void*) {}, object_));
    }
  }

  void DestroyObject() { destroy_(std::exchange(object_, nullptr)); }

  static bool Post(const Location& from_here, std::unique_ptr<DoomedObject> object) {
    const auto previous = std::exchange(t_being_posted, object.get());
    SequencedTaskRunner& runner = *object->runner_;
    const bool posted = runner.PostNonNestableTask(
        from_here, BindOnce(&DoomedObject::DestroyObject, std::move(object)));
    t_being_posted = previous;
    return posted;
  }

 private:
  constinit static thread_local const DoomedObject* t_being_posted;

  const scoped_refptr<SequencedTaskRunner> runner_;
  const Destroy destroy_;
  const void* object_;
};

constinit thread_local const DoomedObject* DoomedObject::t_being_posted = nullptr;

}  // namespace

DelayedTaskHandle SequencedTaskRunner::PostCancelableDelayedTask(const Location& from_here,
                                                                 OnceClosure task,
                                                                 TimeDelta delay) {
  auto delegate = std::make_unique<WeakTaskDelegate>();
  if (!PostDelayedTask(from_here, delegate->Bind(std::move(task)), delay)) return {};
  return DelayedTaskHandle(std::move(delegate));
}

DelayedTaskHandle SequencedTaskRunner::PostCancelableDelayedTaskAt(const Location& from_here,
                                                                   OnceClosure task,
                                                                   TimeTicks run_time,
                                                                   DelayPolicy policy) {
  auto delegate = std::make_unique<WeakTaskDelegate>();
  if (!PostDelayedTaskAt(from_here, delegate->Bind(std::move(task)), run_time, policy)) return {};
  return DelayedTaskHandle(std::move(delegate));
}

bool SequencedTaskRunner::PostDelayedTaskAt(const Location& from_here, OnceClosure task,
                                            TimeTicks run_time, DelayPolicy policy) {
  const TimeDelta delay = run_time.is_null() ? TimeDelta() : run_time - TimeTicks::Now();
  return PostDelayedTask(from_here, std::move(task), std::max(delay, TimeDelta()));
}

bool SequencedTaskRunner::RunOrPostTask(const Location& from_here, OnceClosure task) {
  return PostTask(from_here, std::move(task));
}

bool SequencedTaskRunner::DestroySoon(const Location& from_here, void (*destroy)(const void*),
                                      const void* object) {
  const ScopedFizzleBlockShutdownTasks fizzle;
  return DoomedObject::Post(from_here, std::make_unique<DoomedObject>(this, destroy, object));
}

const scoped_refptr<SequencedTaskRunner>& SequencedTaskRunner::GetCurrentDefault() {
  CHECK(HasCurrentDefault());
  return t_current_default->runner_;
}

bool SequencedTaskRunner::HasCurrentDefault() {
  return t_current_default && t_current_default->runner_;
}

SequencedTaskRunner::CurrentDefaultHandle::CurrentDefaultHandle(
    scoped_refptr<SequencedTaskRunner> runner)
    : CurrentDefaultHandle(std::move(runner), MayAlreadyExist()) {
  CHECK(!previous_ || !previous_->runner_);
}

SequencedTaskRunner::CurrentDefaultHandle::CurrentDefaultHandle(
    scoped_refptr<SequencedTaskRunner> runner, MayAlreadyExist)
    : runner_(std::move(runner)), previous_(std::exchange(t_current_default, this)) {}

SequencedTaskRunner::CurrentDefaultHandle::~CurrentDefaultHandle() {
  CHECK(t_current_default == this);
  t_current_default = previous_;
}

}  // namespace base
