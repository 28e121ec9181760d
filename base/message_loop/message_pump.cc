#include "base/message_loop/message_pump.h"

#include "base/core/check.h"
#include "base/message_loop/message_pump_default.h"
#include "base/message_loop/message_pump_epoll.h"

namespace base {

std::unique_ptr<MessagePump> MessagePump::Create(MessagePumpType type) {
  if (type == MessagePumpType::kDefault) return std::make_unique<MessagePumpDefault>();
  CHECK(type == MessagePumpType::kIO);
  return std::make_unique<MessagePumpEpoll>();
}

}  // namespace base
