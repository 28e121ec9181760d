#ifndef BASE_FUNCTIONAL_BIND_STATE_H_
#define BASE_FUNCTIONAL_BIND_STATE_H_

#include "base/memory/ref_counted.h"

// What stands behind every callback. Callers use base/functional/callback.h and
// base/functional/bind.h.
namespace base {

enum class CancellationQuery { kIsCancelled = 0, kMaybeValid = 1 };

// The head of a function bound together with some of its arguments, which follow behind it. It
// starts with one reference, which belongs to whoever made it.
class BindStateBase : public RefCountedThreadSafeBase {
 public:
  // Really takes the state and the run-time arguments, and returns the callback's result.
  using InvokeFunction = void (*)();
  // Destroys the state with all that is bound; does nothing for null.
  using DestroyFunction = void (*)(BindStateBase* state);
  using QueryFunction = bool (*)(const BindStateBase* state, CancellationQuery query);

  // Without `query` the function is never cancelled.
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

// What both kinds of callbacks have in common. One thread at a time may use a callback; copies of
// it are independent.
class BindStateHolder {
 public:
  explicit operator bool() const { return static_cast<bool>(bind_state_); }

  // Becomes null first; then what was bound is destroyed, unless other copies still need it.
  void Reset() { bind_state_.reset(); }

  // Whether running it would do nothing, since the object that it was bound to is gone. May be
  // asked only on the sequence that it runs on. The callback must not be null.
  bool IsCancelled() const { return Query(CancellationQuery::kIsCancelled); }

  // The opposite as a hint, for any thread: false is final, true may already be outdated.
  bool MaybeValid() const { return Query(CancellationQuery::kMaybeValid); }

  // Either of the two.
  bool Query(CancellationQuery query) const;

  // Says that the callback is going to run soon, so that what is bound is near by then.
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
