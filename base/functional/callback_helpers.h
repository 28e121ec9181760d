#ifndef BASE_FUNCTIONAL_CALLBACK_HELPERS_H_
#define BASE_FUNCTIONAL_CALLBACK_HELPERS_H_

#include <stddef.h>

#include <utility>

#include "base/functional/bind.h"
#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"

namespace base {

// Runs a closure at the end of a scope.
class [[nodiscard]] ScopedClosureRunner {
 public:
  ScopedClosureRunner() = default;
  explicit ScopedClosureRunner(OnceClosure closure) : closure_(std::move(closure)) {}
  ScopedClosureRunner(ScopedClosureRunner&&) = default;

  // Runs the old closure before it takes over the new one.
  ScopedClosureRunner& operator=(ScopedClosureRunner&& other);

  ~ScopedClosureRunner() { RunAndReset(); }

  // Runs the closure now, if there is one. It won't run again at the end of the scope.
  void RunAndReset();

 private:
  OnceClosure closure_;
};

// Returns a closure that should run `count` times. The last of these runs calls `done`, on the same
// thread. Any further runs do nothing. The closure may run on several threads at the same time.
//
// If `count` is 0, this function calls `done` itself, and the returned closure must never run.
// `count` must be less than 2^31, and `done` must not be null.
RepeatingClosure BarrierClosure(size_t count, OnceClosure done);

// Can be passed wherever a callback that returns nothing is expected. Running that callback does
// nothing.
class DoNothing {
 public:
  template <typename... Args>
  operator OnceCallback<void(Args...)>() const {
    return BindOnce([](Args...) {});
  }
  template <typename... Args>
  operator RepeatingCallback<void(Args...)>() const {
    return BindRepeating([](Args...) {});
  }
};

// Returns a closure that does nothing, but keeps `bound` until it is destroyed.
template <typename... Bound>
OnceClosure DoNothingWithBoundArgs(Bound&&... bound) {
  return BindOnce([](const std::decay_t<Bound>&...) {}, std::forward<Bound>(bound)...);
}

// Destroys a callback and its bound arguments on the sequence of your choice. Post it there as a
// task: `BindOnce(&DestroyCallbackOnSequence<OnceClosure>, std::move(callback))`.
template <typename Callback>
void DestroyCallbackOnSequence(Callback callback) {}

// Wraps a callback so that it can be cancelled. The function `callback()` returns new callbacks,
// each of which runs the wrapped callback. As soon as one of the new callbacks has run, all others
// do nothing. They also do nothing after a call of `Reset`, or after this object has been
// destroyed.
template <typename Signature>
class CancelableOnceCallback;

template <typename... Args>
class CancelableOnceCallback<void(Args...)> {
 public:
  CancelableOnceCallback() = default;
  explicit CancelableOnceCallback(OnceCallback<void(Args...)> callback)
      : callback_(std::move(callback)) {}

  // Cancels all callbacks that `callback()` has returned so far, and wraps `callback` instead.
  void Reset(OnceCallback<void(Args...)> callback = nullptr) {
    weak_factory_.InvalidateWeakPtrs();
    callback_ = std::move(callback);
  }

  // Returns a callback that runs the wrapped callback. If there is no wrapped callback, running the
  // returned callback ends the process.
  OnceCallback<void(Args...)> callback() const {
    return BindOnce(&CancelableOnceCallback::Forward, weak_factory_.GetWeakPtr());
  }

 private:
  void Forward(Args... args) {
    weak_factory_.InvalidateWeakPtrs();
    std::move(callback_).Run(std::forward<Args>(args)...);
  }

  OnceCallback<void(Args...)> callback_;
  WeakPtrFactory<CancelableOnceCallback> weak_factory_{this};
};

using CancelableOnceClosure = CancelableOnceCallback<void()>;

}  // namespace base

#endif  // BASE_FUNCTIONAL_CALLBACK_HELPERS_H_
