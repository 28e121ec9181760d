#ifndef BASE_MESSAGE_LOOP_MESSAGE_PUMP_DEFAULT_H_
#define BASE_MESSAGE_LOOP_MESSAGE_PUMP_DEFAULT_H_

#include "base/message_loop/message_pump.h"
#include "base/synchronization/waitable_event.h"

namespace base {

// Runs tasks and nothing else. Sleeps on an event.
class MessagePumpDefault : public MessagePump {
 public:
  MessagePumpDefault() { event_.DeclareOnlyUsedWhileIdle(); }

  void Run(Delegate* delegate) override;
  void Quit() override { keep_running_ = false; }
  void ScheduleWork() override { event_.Signal(); }
  void ScheduleDelayedWork(const Delegate::NextWorkInfo& next_work_info) override {
    delayed_work_changed_ = true;
  }

 private:
  bool keep_running_ = true;
  // Since `DoWork` told when the next work is due.
  bool delayed_work_changed_ = false;
  WaitableEvent event_{WaitableEvent::ResetPolicy::kAutomatic};
};

}  // namespace base

#endif  // BASE_MESSAGE_LOOP_MESSAGE_PUMP_DEFAULT_H_
