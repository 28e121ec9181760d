#ifndef BASE_OBSERVER_LIST_OBSERVER_LIST_THREAD_SAFE_H_
#define BASE_OBSERVER_LIST_OBSERVER_LIST_THREAD_SAFE_H_

#include <stdint.h>

#include <unordered_map>
#include <utility>

#include "base/core/lock.h"
#include "base/functional/bind.h"
#include "base/observer_list/observer_list.h"
#include "base/task/sequenced_task_runner.h"

namespace base {

// A list of observers that any thread may notify. Each observer is called on its own sequence: the
// one on which it was added, which must have a default task runner. An observer must be removed on
// the same sequence, and isn't called any more after that. It isn't notified of events that
// happened before it was added.
template <typename Observer>
class ObserverListThreadSafe : public RefCountedThreadSafe<ObserverListThreadSafe<Observer>> {
 public:
  explicit ObserverListThreadSafe(ObserverListPolicy policy = ObserverListPolicy::kAll)
      : policy_(policy) {}

  // Returns whether the list had observers before. Adding an observer again moves it to the current
  // sequence. If the caller is an observer that is just being notified, the new observer gets the
  // same notification, unless the policy is `kExistingOnly`.
  bool AddObserver(Observer* observer) {
    Registration registration = {SequencedTaskRunner::GetCurrentDefault(), 0};
    const AutoLock hold(lock_);
    const bool had_observers = !observers_.empty();
    registration.number = ++last_number_;
    if (policy_ == ObserverListPolicy::kAll && t_current && t_current->list == this)
      Post(observer, registration, t_current->from_here, t_current->call);
    // If the observer was already registered, `registration` receives its old registration, which
    // is then destroyed after the lock has been released.
    std::swap(observers_[observer], registration);
    return had_observers;
  }

  // Returns whether the list still has observers.
  bool RemoveObserver(Observer* observer) {
    Registration removed;
    const AutoLock hold(lock_);
    if (const auto found = observers_.find(observer); found != observers_.end()) {
      removed = std::move(found->second);
      observers_.erase(found);
    }
    return !observers_.empty();
  }

  // Posts a task for each observer. The task calls `method` with copies of the arguments.
  template <typename Method, typename... Args>
  void Notify(const Location& from_here, Method method, Args... args) {
    const Call call =
        BindRepeating([method, args...](Observer* observer) { (observer->*method)(args...); });
    const AutoLock hold(lock_);
    for (const auto& [observer, registration] : observers_)
      Post(observer, registration, from_here, call);
  }

 private:
  friend class RefCountedThreadSafe<ObserverListThreadSafe>;
  using Call = RepeatingCallback<void(Observer*)>;

  struct Registration {
    scoped_refptr<SequencedTaskRunner> runner;
    // An observer gets a new number each time it is added. Notifications that were posted before,
    // with the old number, are then ignored.
    uint64_t number = 0;
  };

  struct Notification {
    const ObserverListThreadSafe* list;
    Location from_here;
    Call call;
  };

  ~ObserverListThreadSafe() = default;

  void Post(Observer* observer, const Registration& registration, const Location& from_here,
            const Call& call) {
    registration.runner->PostTask(
        from_here, BindOnce(&ObserverListThreadSafe::Deliver, this, observer, registration.number,
                            Notification{this, from_here, call}));
  }

  void Deliver(Observer* observer, uint64_t number, Notification notification) {
    {
      const AutoLock hold(lock_);
      const auto found = observers_.find(observer);
      if (found == observers_.end() || found->second.number != number) return;
    }
    const Notification* const previous = std::exchange(t_current, &notification);
    notification.call.Run(observer);
    t_current = previous;
  }

  // The notification that this thread is delivering to an observer at the moment, or null.
  constinit static inline thread_local const Notification* t_current = nullptr;

  const ObserverListPolicy policy_;
  Lock lock_;
  uint64_t last_number_ = 0;
  std::unordered_map<Observer*, Registration> observers_;
};

}  // namespace base

#endif  // BASE_OBSERVER_LIST_OBSERVER_LIST_THREAD_SAFE_H_
