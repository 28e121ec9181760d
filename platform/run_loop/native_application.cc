/*
 * Feeds queued events to their actions, one at a time, on top of the thread's run loop.
 * `PostEvent` and `Stop` signal a source whose handler is empty, because its only use is to make
 * `RunOnce` return. `NextEvent` then takes the front event, and `Run` hands it to `SendEvent`.
 */
#include "platform/run_loop/native_application.h"

#include <utility>

#include "base/core/check.h"
#include "base/functional/bind.h"

namespace platform {

NativeApplication& NativeApplication::Shared() {
  static auto* const application = new NativeApplication;
  return *application;
}

NativeApplication::NativeApplication() : source_(0, base::BindRepeating([] {})) {}

void NativeApplication::Run() {
  CHECK(!is_running_);
  is_running_ = true;
  should_stop_ = false;
  while (!should_stop_)
    if (std::optional<Event> event = NextEvent()) SendEvent(std::move(*event));
  is_running_ = false;
}

void NativeApplication::Stop() {
  should_stop_ = true;
  source_.Signal();
}

void NativeApplication::PostEvent(Event event, bool at_start) {
  events_.insert(at_start ? events_.begin() : events_.end(), std::move(event));
  source_.Signal();
}

std::optional<NativeApplication::Event> NativeApplication::NextEvent() {
  // `TimeTicks()` is a deadline in the past, so sources and due timers still get one pass.
  NativeRunLoop::Current()->RunOnce(events_.empty() ? base::TimeTicks::Max() : base::TimeTicks());
  if (events_.empty()) return std::nullopt;
  Event event = std::move(events_.front());
  events_.pop_front();
  return event;
}

void NativeApplication::SendEvent(Event event) {
  // Keeps the old value, because an action may call `SendEvent` again while the outer event is
  // still being handled.
  const bool was_handling = std::exchange(is_handling_send_event_, true);
  if (event.action) std::move(event.action).Run();
  is_handling_send_event_ = was_handling;
}

}  // namespace platform
