#ifndef FERRY_PUBLIC_BINDINGS_DISCONNECT_HANDLER_H_
#define FERRY_PUBLIC_BINDINGS_DISCONNECT_HANDLER_H_

#include <stdint.h>

#include <string>
#include <utility>

#include "base/functional/bind.h"
#include "base/functional/callback.h"

namespace ferry {

// Runs when a connection is lost. If the peer has closed it with `ResetWithReason`, the arguments
// are those of that call. Otherwise they are 0 and an empty text.
using DisconnectHandler =
    base::OnceCallback<void(uint32_t custom_reason, const std::string& description)>;

// Turns a callback without arguments into a `DisconnectHandler`. Returns null if `handler` is null.
inline DisconnectHandler IgnoringReason(base::OnceClosure handler) {
  if (!handler) return nullptr;
  return base::BindOnce(
      [](base::OnceClosure handler, uint32_t, const std::string&) { std::move(handler).Run(); },
      std::move(handler));
}

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_DISCONNECT_HANDLER_H_
