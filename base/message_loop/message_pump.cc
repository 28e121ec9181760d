/*
 * Picks the pump class from the requested type and, for kUI, from the calling thread.
 */
#include "base/message_loop/message_pump.h"

#include <unistd.h>

#include "base/core/check.h"
#include "base/message_loop/message_pump_default.h"
#include "base/message_loop/message_pump_epoll.h"
#include "base/message_loop/message_pump_native.h"

namespace base {

std::unique_ptr<MessagePump> MessagePump::Create(MessagePumpType type) {
  if (type == MessagePumpType::kDefault) return std::make_unique<MessagePumpDefault>();
  if (type == MessagePumpType::kIO) return std::make_unique<MessagePumpEpoll>();
  // On Linux, only the main thread's id equals the process id.
  const bool is_main_thread = gettid() == getpid();
  if (type == MessagePumpType::kUI && is_main_thread)
    return std::make_unique<MessagePumpNSApplication>();
  // Other values, such as kCustom, end the process here.
  CHECK(type == MessagePumpType::kUI || type == MessagePumpType::kNSRunLoop);
  return std::make_unique<MessagePumpNSRunLoop>();
}

}  // namespace base
