#include "ferry/public/message/interface_endpoint.h"

#include <utility>

namespace ferry {

ScopedInterfaceEndpointHandle::ScopedInterfaceEndpointHandle() = default;

ScopedInterfaceEndpointHandle::ScopedInterfaceEndpointHandle(InterfaceId id,
                                                             AssociatedGroupController* controller)
    : id_(id), controller_(controller) {}

ScopedInterfaceEndpointHandle::ScopedInterfaceEndpointHandle(
    ScopedInterfaceEndpointHandle&& other) noexcept = default;

ScopedInterfaceEndpointHandle::~ScopedInterfaceEndpointHandle() { Close(std::nullopt); }

void ScopedInterfaceEndpointHandle::ResetWithReason(uint32_t custom_reason,
                                                    std::string_view description) {
  Close(DisconnectReason{custom_reason, std::string(description)});
}

void ScopedInterfaceEndpointHandle::Close(const std::optional<DisconnectReason>& reason) {
  if (const auto controller = std::move(controller_)) controller->CloseEndpointHandle(id_, reason);
}

AssociatedGroupController::AssociatedGroupController(
    base::scoped_refptr<base::SequencedTaskRunner> task_runner)
    : task_runner_(std::move(task_runner)) {}

AssociatedGroupController::~AssociatedGroupController() = default;

void AssociatedGroupController::Release() const {
  if (task_runner_->RunsTasksInCurrentSequence()) {
    if (RefCountedThreadSafeBase::Release()) delete this;
    return;
  }
  // This isn't the controller's sequence. The reference count must not reach 0 here, since the
  // controller's sequence could take a new reference at the same moment. So the reference is
  // released in a task on that sequence.
  //
  // That task may destroy the controller with its `task_runner_` while `ReleaseSoon` is still
  // running. So this function needs its own reference to the task runner.
  const auto task_runner = task_runner_;
  task_runner->ReleaseSoon(FROM_HERE,
                           base::scoped_refptr<const AssociatedGroupController>::Adopt(this));
}

}  // namespace ferry
