/*
 * Counts strong references apart from the references that keep the group alive, and posts the idle
 * callback when the strong count falls to 0.
 */
#include "ferry/public/message/connection_group.h"

#include <utility>

#include "base/core/check.h"
#include "base/functional/bind.h"

namespace ferry {

ConnectionGroup::Ref::Ref(const Ref& other) : strong_(true), group_(other.group_) {
  CHECK(group_);
  group_->AddGroupRef();
}

ConnectionGroup::Ref& ConnectionGroup::Ref::operator=(Ref other) noexcept {
  // The old reference ends up in `other`, whose destructor releases it.
  std::swap(strong_, other.strong_);
  std::swap(group_, other.group_);
  return *this;
}

ConnectionGroup::Ref::~Ref() {
  // A moved-from reference may still have `strong_` set, but its group is null.
  if (strong_ && group_) group_->ReleaseGroupRef();
}

void ConnectionGroup::Ref::SetParentGroup(Ref parent) {
  // The task holds `parent` until it runs, so a strong parent stays busy meanwhile.
  group_->task_runner_->PostTask(
      FROM_HERE, base::BindOnce(&ConnectionGroup::KeepParent, group_, std::move(parent)));
}

ConnectionGroup::Ref ConnectionGroup::Create(
    base::RepeatingClosure on_idle, base::scoped_refptr<base::SequencedTaskRunner> task_runner) {
  return Ref(new ConnectionGroup(std::move(on_idle), std::move(task_runner)));
}

ConnectionGroup::ConnectionGroup(base::RepeatingClosure on_idle,
                                 base::scoped_refptr<base::SequencedTaskRunner> task_runner)
    : on_idle_(std::move(on_idle)), task_runner_(std::move(task_runner)) {}

ConnectionGroup::~ConnectionGroup() = default;

void ConnectionGroup::ReleaseGroupRef() {
  // With two strong references, only the second release posts.
  if (--strong_refs_ == 0 && task_runner_) task_runner_->PostTask(FROM_HERE, on_idle_);
}

}  // namespace ferry
