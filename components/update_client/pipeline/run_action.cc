#include <functional>
#include <optional>
#include <utility>

#include "base/functional/callback_helpers.h"
#include "components/update_client/model/post.h"
#include "components/update_client/pipeline/operations.h"

namespace update_client {
namespace {

void OnActionDone(const OperationContext& context, base::OnceClosure next, bool succeeded,
                  int32_t error_code, int32_t extra_code) {
  context.add_event.Run(
      MakeEvent(EventType::kRunAction, succeeded, {.code = error_code, .extra = extra_code}));
  Post(std::move(next));
}

}  // namespace

base::OnceClosure RunAction(const OperationContext& context, const OperationResult& step,
                            const base::FilePath& input, OperationCallback done) {
  context.track_state.Run(ComponentStatus::kRunAction);
  base::OnceClosure next = base::BindOnce(std::move(done), OperationOutcome(input));

  const ZnxComponent& component = context.component;
  std::optional<base::FilePath> action;
  if (component.action_handler && component.installer)
    action = component.installer->GetInstalledFile(step.path);
  if (action) {
    component.action_handler->Handle(
        *action, context.session_id,
        base::BindOnce(&OnActionDone, std::cref(context), std::move(next)));
  } else {
    Post(std::move(next));
  }
  return base::DoNothing();
}

}  // namespace update_client
