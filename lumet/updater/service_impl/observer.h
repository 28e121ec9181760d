#ifndef LUMET_UPDATER_SERVICE_IMPL_OBSERVER_H_
#define LUMET_UPDATER_SERVICE_IMPL_OBSERVER_H_

#include <utility>

#include "base/functional/bind.h"
#include "lumet/updater/service/update_service.h"

namespace updater {

// Who hears how a call goes: its states, and then once its result.
struct Observer {
  UpdateService::StateChangeCallback on_state;
  UpdateService::Callback on_result;
};

// An observer whose callbacks are `OnState` and `OnResult` of one new, reference-counted `T`.
template <typename T, typename... Args>
Observer MakeObserver(Args&&... args) {
  const auto object = base::MakeRefCounted<T>(std::forward<Args>(args)...);
  return {base::BindRepeating(&T::OnState, object), base::BindOnce(&T::OnResult, object)};
}

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_OBSERVER_H_
