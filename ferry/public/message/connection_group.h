#ifndef FERRY_PUBLIC_MESSAGE_CONNECTION_GROUP_H_
#define FERRY_PUBLIC_MESSAGE_CONNECTION_GROUP_H_

#include <stdint.h>

#include <atomic>

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/task/sequenced_task_runner.h"

namespace ferry {

// Tells when a connection and all connections that were made through it are idle. Everything that
// keeps a connection busy holds a strong `Ref` to its group. Examples are a request that hasn't
// been answered, and a pipe that has arrived in a message.
class ConnectionGroup : public base::RefCountedThreadSafe<ConnectionGroup> {
 public:
  // A reference to a group. It can be copied and destroyed on any sequence. It is either null, or
  // weak (the group may be idle), or strong (the group is busy).
  class Ref {
   public:
    Ref() = default;
    // Creates a strong reference, even if `other` is weak. `other` must not be null.
    Ref(const Ref& other);
    Ref(Ref&& other) noexcept = default;
    Ref& operator=(Ref other) noexcept;
    ~Ref();

    explicit operator bool() const { return static_cast<bool>(group_); }
    void reset() { *this = Ref(); }

    // Returns a weak reference to the same group, or null if this reference is null.
    Ref WeakCopy() const { return Ref(group_); }

    // Returns whether the group is idle. This reference must not be null.
    bool HasZeroRefs() const { return group_->strong_refs_ == 0; }

    // Makes `parent` the parent of this reference's group. The group owns `parent` until the group
    // is destroyed. So if `parent` is a strong reference, the parent group stays busy until then.
    // This reference's group must have been created with a task runner.
    void SetParentGroup(Ref parent);

   private:
    friend class ConnectionGroup;
    explicit Ref(base::scoped_refptr<ConnectionGroup> group) : group_(std::move(group)) {}

    bool strong_ = false;
    base::scoped_refptr<ConnectionGroup> group_;
  };

  // Creates a group and returns a weak reference to it. So the group is idle at first.
  //
  // When the last strong reference is destroyed, `on_idle` is posted to `task_runner`, unless
  // `task_runner` is null. The group may be busy again before `on_idle` runs, and `on_idle` may run
  // twice in a row.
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
