#ifndef BASE_TRACE_EVENT_TRACE_RECORDING_H_
#define BASE_TRACE_EVENT_TRACE_RECORDING_H_

#include <stddef.h>

#include <string>
#include <string_view>
#include <vector>

namespace base::trace_event {

// Records the trace events (base/core/trace_event.h) of all threads, from its construction until it
// is stopped or destroyed. The threads need not be at rest for either. A second recording at the
// same time ends the process.
class [[nodiscard]] TraceRecording {
 public:
  // Only the named categories are on. Events beyond `max_bytes` are dropped and counted.
  explicit TraceRecording(const std::vector<std::string_view>& categories,
                          size_t max_bytes = 16 << 20);
  ~TraceRecording() { Stop(); }
  TraceRecording(const TraceRecording&) = delete;
  TraceRecording& operator=(const TraceRecording&) = delete;

  // A `Trace` message of platform/trace/trace.proto. Empty the second time.
  std::string Stop();

 private:
  bool is_stopped_ = false;
};

}  // namespace base::trace_event

#endif  // BASE_TRACE_EVENT_TRACE_RECORDING_H_
