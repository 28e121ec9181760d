#ifndef BASE_OBSERVER_LIST_OBSERVER_LIST_H_
#define BASE_OBSERVER_LIST_OBSERVER_LIST_H_

#include <stddef.h>
#include <stdint.h>

#include <algorithm>
#include <functional>
#include <type_traits>
#include <vector>

#include "base/diagnostics/check_error.h"
#include "base/memory/weak_ptr.h"

namespace base {

enum class ObserverListPolicy {
  // A notification also reaches observers that are added while it runs.
  kAll,
  kExistingOnly,
};

enum class ObserverListReentrancy {
  kAllowed,
  // If an observer calls `Notify` while it is being notified, the call is reported as a fault of
  // the program, but is carried out.
  kReported,
};

// A list of observers that are notified of events:
//
//   observers_.Notify(&Observer::OnStateChanged, state);
//
// While they are being notified, observers may add and remove themselves and others, call `Notify`
// again, and even destroy the list. An observer must be removed before it is destroyed. A list of
// `CheckedObserver`s terminates the process if it finds an observer that was destroyed too early.
// All calls must come from the same sequence.
template <typename Observer>
class ObserverList {
 public:
  explicit ObserverList(ObserverListPolicy policy = ObserverListPolicy::kAll,
                        ObserverListReentrancy reentrancy = ObserverListReentrancy::kAllowed)
      : policy_(policy), reentrancy_(reentrancy) {}
  ObserverList(const ObserverList&) = delete;
  ObserverList& operator=(const ObserverList&) = delete;
  ~ObserverList() {
    for (Notification* n = innermost_; n; n = n->outer) n->list = nullptr;
  }

  // If the observer is already in the list, reports a fault of the program and changes nothing.
  void AddObserver(Observer* observer) {
    if (HasObserver(observer)) {
      DUMP_WILL_BE_NOTREACHED() << "Observers can only be added once!";
      return;
    }
    observers_.emplace_back(observer);
  }

  // Does nothing if the observer isn't in the list.
  void RemoveObserver(Observer* observer) {
    const auto found = std::ranges::find(observers_, observer, &Entry::Get);
    if (found == observers_.end()) return;
    // A running notification goes through the list by index, so no entry may move now. The entry is
    // only marked, and is erased when the notification ends.
    found->MarkForRemoval();
    if (!innermost_) observers_.erase(found);
  }

  bool HasObserver(const Observer* observer) const {
    return std::ranges::find(observers_, observer, &Entry::Get) != observers_.end();
  }
  bool empty() const { return std::ranges::all_of(observers_, &Entry::IsMarkedForRemoval); }

  // Calls `method` for each observer, in the order in which they were added. `method` is a member
  // function of `Observer`, or any function whose first parameter is a pointer to an observer.
  template <typename Method, typename... Args>
  void Notify(Method method, const Args&... args) {
    if (observers_.empty()) return;
    Notification notification(*this);
    while (Observer* observer = notification.Next()) std::invoke(method, observer, args...);
  }

 private:
  class PlainEntry {
   public:
    explicit PlainEntry(Observer* observer) : observer_(observer) {}
    void MarkForRemoval() { observer_ = nullptr; }
    bool IsMarkedForRemoval() const { return !observer_; }
    Observer* Get() const { return observer_; }

   private:
    Observer* observer_;
  };
  using Entry = std::conditional_t<std::is_base_of_v<CheckedObserver, Observer>,
                                   CheckedObserverAdapter, PlainEntry>;

  struct Notification {
    explicit Notification(ObserverList& list)
        : list(&list),
          outer(list.innermost_),
          end(list.policy_ == ObserverListPolicy::kAll ? SIZE_MAX : list.observers_.size()) {
      DUMP_WILL_BE_CHECK(!outer || list.reentrancy_ == ObserverListReentrancy::kAllowed);
      list.innermost_ = this;
    }
    ~Notification() {
      if (!list) return;
      list->innermost_ = outer;
      if (!outer) std::erase_if(list->observers_, std::mem_fn(&Entry::IsMarkedForRemoval));
    }

    Observer* Next() {
      while (list && next < std::min(end, list->observers_.size()))
        if (auto* observer = list->observers_[next++].Get())
          return static_cast<Observer*>(observer);
      return nullptr;
    }

    // Null if the list was destroyed during the notification.
    ObserverList* list;
    Notification* const outer;
    size_t next = 0;
    const size_t end;
  };

  const ObserverListPolicy policy_;
  const ObserverListReentrancy reentrancy_;
  // An observer that is removed during a notification stays here, marked for removal, until the
  // notification ends.
  std::vector<Entry> observers_;
  Notification* innermost_ = nullptr;
};

}  // namespace base

#endif  // BASE_OBSERVER_LIST_OBSERVER_LIST_H_
