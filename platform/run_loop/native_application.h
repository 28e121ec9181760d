#ifndef PLATFORM_RUN_LOOP_NATIVE_APPLICATION_H_
#define PLATFORM_RUN_LOOP_NATIVE_APPLICATION_H_

#include <deque>
#include <optional>

#include "base/functional/callback.h"
#include "platform/run_loop/native_run_loop.h"

namespace platform {

// The application object of macOS, without windows: a queue of events on top of the main thread's
// run loop. There is one for the process, and it belongs to that thread.
class NativeApplication {
 public:
  struct Event {
    // What sending it does. Null for an event that only wakes whoever waits for one.
    base::OnceClosure action;
  };

  // Made on first use, and never destroyed.
  static NativeApplication& Shared();

  // Sends events as they come until `Stop`. Must not be running already.
  void Run();
  // Ends `Run` when control is back there. Does nothing outside of it.
  void Stop();
  bool is_running() const { return is_running_; }

  void PostEvent(Event event, bool at_start = false);
  // Runs the thread's loop once, which sleeps only if no event waits, and takes the first event.
  // There may be none: the loop also ends for other sources.
  std::optional<Event> NextEvent();
  void SendEvent(Event event);
  bool is_handling_send_event() const { return is_handling_send_event_; }

  // Set by whoever runs a loop for a question that the user has to answer first.
  void set_modal(bool is_modal) { is_modal_ = is_modal; }
  bool is_modal() const { return is_modal_; }

 private:
  NativeApplication();

  std::deque<Event> events_;
  // Ends the current run of the loop.
  NativeRunLoop::Source source_;
  bool is_running_ = false;
  bool should_stop_ = false;
  bool is_handling_send_event_ = false;
  bool is_modal_ = false;
};

}  // namespace platform

#endif  // PLATFORM_RUN_LOOP_NATIVE_APPLICATION_H_
