#ifndef FERRY_PUBLIC_BINDINGS_DISCONNECT_HANDLER_H_
#define FERRY_PUBLIC_BINDINGS_DISCONNECT_HANDLER_H_

#include <stdint.h>

#include <string>
#include <utility>

#include "base/functional/bind.h"
#include "base/functional/callback.h"

namespace ferry {

// Is told that a connection is gone, with the reason that the peer gave to `ResetWithReason`, or
// else with 0 and no text.
using DisconnectHandler =
    base::OnceCallback<void(uint32_t custom_reason, const std::string& description)>;

// Null for a null `handler`.
inline DisconnectHandler IgnoringReason(base::OnceClosure handler) {
  if (!handler) return nullptr;
  return base::BindOnce(
      [](base::OnceClosure handler, uint32_t, const std::string&) { std::move(handler).Run(); },
      std::move(handler));
}

}  // namespace ferry

#endif  // FERRY_PUBLIC_BINDINGS_DISCONNECT_HANDLER_H_
