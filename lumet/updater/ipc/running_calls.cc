#include "lumet/updater/ipc/running_calls.h"

#include <memory>
#include <utility>

#include "base/functional/bind.h"

namespace updater {

RunningCalls::RunningCalls(base::RepeatingClosure task_started, base::RepeatingClosure task_ended)
    : task_started_(std::move(task_started)),
      task_ended_(std::move(task_ended)),
      of_strangers_(base::MakeRefCounted<ferry::StrangerAdmission>("unfinished calls")) {}

base::OnceClosure RunningCalls::Start(const ferry::PeerConnectionInfo& caller) {
  using Place = std::unique_ptr<ferry::StrangerAdmission::Place>;
  Place place;
  if (const uid_t user = caller.audit_token.effective_uid(); ferry::IsStranger(user)) {
    place = of_strangers_->Admit(user);
    if (!place) return nullptr;
  }
  task_started_.Run();
  return base::BindOnce([task_ended = task_ended_](Place) { task_ended.Run(); }, std::move(place));
}

}  // namespace updater
