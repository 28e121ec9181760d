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
  // A notification inside another one is reported, and done.
  kReported,
};

// Objects that want to be told about something. Observers may add and remove themselves and others,
// notify again and even destroy the list while they are being told. They must be removed before
// they go: finding one that is gone ends the process if it was a `CheckedObserver`. Used on one
// sequence.
//
//   observers_.Notify(&Observer::OnStateChanged, state);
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

  // Adding an observer twice is reported and changes nothing.
  void AddObserver(Observer* observer) {
    if (HasObserver(observer)) {
      DUMP_WILL_BE_NOTREACHED() << "Observers can only be added once!";
      return;
    }
    observers_.emplace_back(observer);
  }

  // Does nothing for somebody who isn't in the list.
  void RemoveObserver(Observer* observer) {
    const auto found = std::ranges::find(observers_, observer, &Entry::Get);
    if (found == observers_.end()) return;
    // Places stay the same while a notification counts them.
    found->MarkForRemoval();
    if (!innermost_) observers_.erase(found);
  }

  bool HasObserver(const Observer* observer) const {
    return std::ranges::find(observers_, observer, &Entry::Get) != observers_.end();
  }
  bool empty() const { return std::ranges::all_of(observers_, &Entry::IsMarkedForRemoval); }

  // Calls the method, or any function that takes a pointer to an observer first, for each observer
  // in the order in which they were added.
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

    // Null once the list is gone.
    ObserverList* list;
    Notification* const outer;
    size_t next = 0;
    const size_t end;
  };

  const ObserverListPolicy policy_;
  const ObserverListReentrancy reentrancy_;
  // Those that were removed during a notification are only marked until it ends.
  std::vector<Entry> observers_;
  Notification* innermost_ = nullptr;
};

}  // namespace base

#endif  // BASE_OBSERVER_LIST_OBSERVER_LIST_H_
