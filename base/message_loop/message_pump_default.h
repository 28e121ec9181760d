#ifndef BASE_MESSAGE_LOOP_MESSAGE_PUMP_DEFAULT_H_
#define BASE_MESSAGE_LOOP_MESSAGE_PUMP_DEFAULT_H_

#include "base/message_loop/message_pump.h"
#include "base/synchronization/wake_up_flag.h"

namespace base {

// A message pump that runs tasks and does nothing else. It needs no file descriptor.
class MessagePumpDefault : public MessagePump {
 public:
  void Run(Delegate* delegate) override;
  void Quit() override { keep_running_ = false; }
  void ScheduleWork() override { wake_up_.Raise(); }
  void ScheduleDelayedWork(const Delegate::NextWorkInfo& next_work_info) override {
    delayed_work_changed_ = true;
  }

 private:
  bool keep_running_ = true;
  // Whether the time of the next delayed work has changed since `DoWork` returned it.
  bool delayed_work_changed_ = false;
  WakeUpFlag wake_up_;
};

}  // namespace base

#endif  // BASE_MESSAGE_LOOP_MESSAGE_PUMP_DEFAULT_H_
