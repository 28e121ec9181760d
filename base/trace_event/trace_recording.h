#ifndef BASE_TRACE_EVENT_TRACE_RECORDING_H_
#define BASE_TRACE_EVENT_TRACE_RECORDING_H_

#include <stddef.h>

#include <string>
#include <string_view>
#include <vector>

namespace base::trace_event {

// Records the trace events (see base/core/trace_event.h) of all threads, from the constructor until
// `Stop` or the destructor. Other threads may emit events while a recording begins or ends. Only
// one recording can run at a time: the constructor of a second one terminates the process.
class [[nodiscard]] TraceRecording {
 public:
  // Records only events of the given categories. The first event that doesn't fit into `max_bytes`
  // is dropped, and so are all later ones. The recording contains the number of dropped events.
  explicit TraceRecording(const std::vector<std::string_view>& categories,
                          size_t max_bytes = 16 << 20);
  ~TraceRecording() { Stop(); }
  TraceRecording(const TraceRecording&) = delete;
  TraceRecording& operator=(const TraceRecording&) = delete;

  // Ends the recording and returns it as a `Trace` message of platform/trace/trace.proto. Returns
  // an empty string if the recording has already ended.
  std::string Stop();

 private:
  bool is_stopped_ = false;
};

}  // namespace base::trace_event

#endif  // BASE_TRACE_EVENT_TRACE_RECORDING_H_
