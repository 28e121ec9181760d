#ifndef LUMET_UPDATER_SERVICE_IMPL_OBSERVER_H_
#define LUMET_UPDATER_SERVICE_IMPL_OBSERVER_H_

#include <utility>

#include "base/functional/bind.h"
#include "lumet/updater/service/update_service.h"

namespace updater {

// The callbacks of one call. `on_state` gets the states, and then `on_result` gets the result once.
struct Observer {
  UpdateService::StateChangeCallback on_state;
  UpdateService::Callback on_result;
};

// Creates a reference-counted `T`, and returns an observer that calls its functions `OnState` and
// `OnResult`.
template <typename T, typename... Args>
Observer MakeObserver(Args&&... args) {
  const auto object = base::MakeRefCounted<T>(std::forward<Args>(args)...);
  return {base::BindRepeating(&T::OnState, object), base::BindOnce(&T::OnResult, object)};
}

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_OBSERVER_H_
