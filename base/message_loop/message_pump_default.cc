#include "base/message_loop/message_pump_default.h"

#include <utility>

namespace base {

void MessagePumpDefault::Run(Delegate* delegate) {
  const bool outer_keeps_running = std::exchange(keep_running_, true);
  while (true) {
    const Delegate::NextWorkInfo next_work = delegate->DoWork();
    if (!keep_running_) break;
    if (next_work.is_immediate()) continue;

    delayed_work_changed_ = false;
    delegate->DoIdleWork();
    if (!keep_running_) break;
    if (!delayed_work_changed_) wake_up_.TimedWait(next_work.remaining_delay());
  }
  keep_running_ = outer_keeps_running;
  // If this loop ran inside the `DoIdleWork` of an outer loop, the tasks of this loop may have
  // posted new delayed tasks. So make the outer loop call `DoWork` again, to learn when the next
  // task is due.
  delayed_work_changed_ = true;
}

}  // namespace base
