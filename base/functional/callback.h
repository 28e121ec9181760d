#ifndef BASE_FUNCTIONAL_CALLBACK_H_
#define BASE_FUNCTIONAL_CALLBACK_H_

#include <concepts>
#include <cstddef>
#include <utility>

#include "base/functional/bind_state.h"

// Functions to be called later, possibly on another thread, together with what was bound to them
// by base/functional/bind.h:
//
//   OnceCallback<void(int)> done = BindOnce(&Log, "finished with code");
//   std::move(done).Run(3);
//
// What is bound lives until the callback is destroyed or, for a `OnceCallback`, has run. It is
// destroyed on the thread where that happens. Running a null callback ends the process.
namespace base {

template <typename Signature>
class OnceCallback;
template <typename Signature>
class RepeatingCallback;

using OnceClosure = OnceCallback<void()>;
using RepeatingClosure = RepeatingCallback<void()>;

// Can run any number of times. Copies share what is bound and may run on several threads at once.
template <typename R, typename... Args>
class RepeatingCallback<R(Args...)> : public BindStateHolder {
 public:
  constexpr RepeatingCallback(std::nullptr_t = nullptr) {}

  // For `BindRepeating`. The state's invoke function must have this signature.
  explicit RepeatingCallback(scoped_refptr<BindStateBase> state)
      : BindStateHolder(std::move(state)) {}

  // What is bound survives the call even when the last callback goes during it.
  R Run(Args... args) const {
    const scoped_refptr<BindStateBase> running = bind_state_;
    return Invoke<R, Args...>(running.get(), std::forward<Args>(args)...);
  }

 private:
  friend class OnceCallback<R(Args...)>;
};

// Runs at most once, and can't be copied.
template <typename R, typename... Args>
class OnceCallback<R(Args...)> : public BindStateHolder {
 public:
  constexpr OnceCallback(std::nullptr_t = nullptr) {}

  // For `BindOnce`. The state's invoke function must have this signature.
  explicit OnceCallback(scoped_refptr<BindStateBase> state) : BindStateHolder(std::move(state)) {}

  OnceCallback(OnceCallback&&) = default;
  OnceCallback& operator=(OnceCallback&&) = default;

  // Not for things that merely convert to a repeating callback.
  template <std::same_as<RepeatingCallback<R(Args...)>> Repeating>
  OnceCallback(Repeating other) : BindStateHolder(std::move(other.bind_state_)) {}

  // The callback is null from the start of the call on.
  R Run(Args... args) && {
    const scoped_refptr<BindStateBase> running = std::move(bind_state_);
    return Invoke<R, Args...>(running.get(), std::forward<Args>(args)...);
  }
};

}  // namespace base

#endif  // BASE_FUNCTIONAL_CALLBACK_H_
