#ifndef BASE_FUNCTIONAL_BIND_STATE_H_
#define BASE_FUNCTIONAL_BIND_STATE_H_

#include "base/memory/ref_counted.h"

// The common implementation of all callbacks. To use callbacks, include base/functional/callback.h
// and base/functional/bind.h instead.
namespace base {

enum class CancellationQuery { kIsCancelled = 0, kMaybeValid = 1 };

// The base class of the object that stores a function and its bound arguments. A new object has one
// reference, which belongs to its creator.
class BindStateBase : public RefCountedThreadSafeBase {
 public:
  // A pointer to the function that runs the callback. That function takes the state and the
  // arguments that aren't bound. Since its real type depends on the callback, the pointer is stored
  // with this type, and cast back before each call.
  using InvokeFunction = void (*)();
  // Destroys the state and all bound arguments. Does nothing if `state` is null.
  using DestroyFunction = void (*)(BindStateBase* state);
  using QueryFunction = bool (*)(const BindStateBase* state, CancellationQuery query);

  // If `query` is left out, the callback is never cancelled.
  BindStateBase(InvokeFunction invoke, DestroyFunction destroy,
                QueryFunction query = &NeverCancelled)
      : RefCountedThreadSafeBase(1), invoke_(invoke), destroy_(destroy), query_(query) {}

  void AddRef() const { AddRefToLiving(); }
  void Release() const;

  InvokeFunction invoke() const { return invoke_; }
  bool Query(CancellationQuery query) const { return query_(this, query); }

  static bool NeverCancelled(const BindStateBase* state, CancellationQuery query);

 private:
  const InvokeFunction invoke_;
  const DestroyFunction destroy_;
  const QueryFunction query_;
};

// The common base class of `OnceCallback` and `RepeatingCallback`. Two threads must not use the
// same callback at the same time, but each may use its own copy.
class BindStateHolder {
 public:
  explicit operator bool() const { return static_cast<bool>(bind_state_); }

  // Makes the callback null. Then destroys the bound arguments, unless a copy still needs them.
  void Reset() { bind_state_.reset(); }

  // Returns whether the callback would do nothing, because it is bound to a weak pointer that has
  // become null. May only be called on the sequence on which the callback runs. The callback must
  // not be null.
  bool IsCancelled() const { return Query(CancellationQuery::kIsCancelled); }

  // Returns false if the callback is cancelled. May be called on any thread: false is final, but
  // true may already be outdated.
  bool MaybeValid() const { return Query(CancellationQuery::kMaybeValid); }

  // Returns `IsCancelled()` or `MaybeValid()`, depending on `query`.
  bool Query(CancellationQuery query) const;

  // Loads the bound arguments into the processor's cache, because the callback will run soon.
  void Prefetch() const { __builtin_prefetch(bind_state_.get()); }

 protected:
  constexpr BindStateHolder() = default;
  explicit BindStateHolder(scoped_refptr<BindStateBase> bind_state)
      : bind_state_(std::move(bind_state)) {}
  BindStateHolder(const BindStateHolder&) = default;
  BindStateHolder(BindStateHolder&&) = default;
  BindStateHolder& operator=(const BindStateHolder&) = default;
  BindStateHolder& operator=(BindStateHolder&&) = default;
  ~BindStateHolder() = default;

  template <typename R, typename... Args>
  static R Invoke(BindStateBase* state, Args&&... args) {
    CHECK(state);
    const auto invoke = reinterpret_cast<R (*)(BindStateBase*, Args && ...)>(state->invoke());
    return invoke(state, std::forward<Args>(args)...);
  }

  scoped_refptr<BindStateBase> bind_state_;
};

}  // namespace base

#endif  // BASE_FUNCTIONAL_BIND_STATE_H_
