#include "components/update_client/engine/update_context.h"

#include <utility>

#include "base/functional/bind.h"
#include "base/strings/string_util.h"
#include "base/system/identifiers.h"
#include "base/system/sys_info.h"
#include "components/update_client/engine/component.h"
#include "components/update_client/engine/update_checker.h"

namespace update_client {
namespace {

int64_t GetAvailableSpace(const base::FilePath& directory) {
  return base::AmountOfFreeDiskSpace(directory).value_or(-1);
}

}  // namespace

std::string MakeSessionId() {
  return base::StrCat({"{", base::Uuid::GenerateRandomV4().AsLowercaseString(), "}"});
}

UpdateContext::UpdateContext(base::scoped_refptr<Configurator> config, UpdateRequest request,
                             ZnxStateChangeCallback notify_observers_callback,
                             CompletionCallback callback)
    : config(std::move(config)),
      request(std::move(request)),
      get_available_space(base::BindRepeating(&GetAvailableSpace)),
      notify_observers_callback(std::move(notify_observers_callback)),
      callback(std::move(callback)) {
  for (const std::string& id : this->request.ids)
    components.try_emplace(id, std::make_unique<Component>(*this, id));
}

UpdateContext::~UpdateContext() = default;

Component& UpdateContext::component(const std::string& id) const {
  const auto found = components.find(id);
  CHECK(found != components.end());
  return *found->second;
}

void UpdateContext::Cancel() {
  is_cancelled = true;
  for (const auto& [id, component] : components) component->CancelPipeline();
}

}  // namespace update_client
