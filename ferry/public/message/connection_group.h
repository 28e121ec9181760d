#ifndef FERRY_PUBLIC_MESSAGE_CONNECTION_GROUP_H_
#define FERRY_PUBLIC_MESSAGE_CONNECTION_GROUP_H_

#include <stdint.h>

#include <atomic>

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/task/sequenced_task_runner.h"

namespace ferry {

// Tells when a connection, with all connections that were made through it, has nothing to do.
// Whatever keeps it busy holds a strong `Ref`: an unanswered request, a pipe that came in one of
// its messages. References may be copied and dropped on any sequence.
class ConnectionGroup : public base::RefCountedThreadSafe<ConnectionGroup> {
 public:
  // Null, weak (keeps only the object) or strong (also keeps the group busy).
  class Ref {
   public:
    Ref() = default;
    // A copy is always strong. `other` must not be null.
    Ref(const Ref& other);
    Ref(Ref&& other) noexcept = default;
    Ref& operator=(Ref other) noexcept;
    ~Ref();

    explicit operator bool() const { return static_cast<bool>(group_); }
    void reset() { *this = Ref(); }

    // Null for a null reference.
    Ref WeakCopy() const { return Ref(group_); }

    // Whether the group is idle. Not for a null reference.
    bool HasZeroRefs() const { return group_->strong_refs_ == 0; }

    // Keeps `parent` for as long as this group exists. The group must have a task runner.
    void SetParentGroup(Ref parent);

   private:
    friend class ConnectionGroup;
    explicit Ref(base::scoped_refptr<ConnectionGroup> group) : group_(std::move(group)) {}

    bool strong_ = false;
    base::scoped_refptr<ConnectionGroup> group_;
  };

  // A weak reference to a new group, which is therefore idle. Whenever the last strong reference
  // goes, `on_idle` is posted to `task_runner`, if there is one; now and then twice.
  static Ref Create(base::RepeatingClosure on_idle,
                    base::scoped_refptr<base::SequencedTaskRunner> task_runner);

 private:
  friend class base::RefCountedThreadSafe<ConnectionGroup>;
  ConnectionGroup(base::RepeatingClosure on_idle,
                  base::scoped_refptr<base::SequencedTaskRunner> task_runner);
  ~ConnectionGroup();

  void AddGroupRef() { ++strong_refs_; }
  void ReleaseGroupRef();
  void KeepParent(Ref parent) { parent_ = std::move(parent); }

  const base::RepeatingClosure on_idle_;
  const base::scoped_refptr<base::SequencedTaskRunner> task_runner_;
  Ref parent_;
  std::atomic<uint32_t> strong_refs_ = 0;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_MESSAGE_CONNECTION_GROUP_H_
