#ifndef PLATFORM_RUN_LOOP_NATIVE_APPLICATION_H_
#define PLATFORM_RUN_LOOP_NATIVE_APPLICATION_H_

#include <deque>
#include <optional>

#include "base/functional/callback.h"
#include "platform/run_loop/native_run_loop.h"

namespace platform {

// Stands in for the application object of macOS, without windows. It is a queue of events, which
// the main thread handles in its run loop. The process has one application object, and only the
// main thread may use it.
class NativeApplication {
 public:
  struct Event {
    // `SendEvent` runs this. Null for an event that only wakes up the main thread.
    base::OnceClosure action;
  };

  // The object is created on first use and never destroyed.
  static NativeApplication& Shared();

  // Takes events from the queue and calls `SendEvent` for each of them, until `Stop` is called.
  // Runs the thread's run loop before each event. Must not be called again before it has returned.
  void Run();
  // Makes `Run` return after the current event. Has no effect if `Run` isn't running.
  void Stop();
  bool is_running() const { return is_running_; }

  void PostEvent(Event event, bool at_start = false);
  // Runs the thread's run loop once, and then removes the first event and returns it. If an event
  // is already waiting, the run loop doesn't sleep. Another source can end the run of the loop
  // before there is an event. In that case, returns std::nullopt.
  std::optional<Event> NextEvent();
  void SendEvent(Event event);
  bool is_handling_send_event() const { return is_handling_send_event_; }

  // The application is modal while a nested loop waits for the user to answer a question.
  void set_modal(bool is_modal) { is_modal_ = is_modal; }
  bool is_modal() const { return is_modal_; }

 private:
  NativeApplication();

  std::deque<Event> events_;
  // `PostEvent` and `Stop` signal this source, which ends the current run of the run loop.
  NativeRunLoop::Source source_;
  bool is_running_ = false;
  bool should_stop_ = false;
  bool is_handling_send_event_ = false;
  bool is_modal_ = false;
};

}  // namespace platform

#endif  // PLATFORM_RUN_LOOP_NATIVE_APPLICATION_H_
