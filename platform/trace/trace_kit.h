#ifndef PLATFORM_TRACE_TRACE_KIT_H_
#define PLATFORM_TRACE_TRACE_KIT_H_

#include <stddef.h>

#include <string>
#include <string_view>
#include <vector>

#include "base/core/time_ticks.h"
#include "platform/trace/incremental_state.h"
#include "platform/trace/proto_writer.h"

// Collects the packets of all threads in one trace, which is a `Trace` message of trace.proto. A
// process can record one trace at a time. Thread-safe.
namespace platform {

// Starts a trace and enables the given categories (see base/core/trace_event.h). Ignores unknown
// categories. The first packet that would make the trace longer than `max_bytes` is dropped, and so
// are all later ones. The trace contains their number. Returns false if a trace is already being
// recorded.
[[nodiscard]] bool StartTrace(const std::vector<std::string_view>& categories, size_t max_bytes);

// Disables all categories and returns the trace, without packets that are still being written.
// Returns an empty string if no trace is being recorded.
std::string StopTrace();

class TraceWriter;

// A packet of the current thread, which holds one event. The destructor adds the packet to the
// trace.
class [[nodiscard]] TracePacket {
 public:
  TracePacket();
  ~TracePacket();
  TracePacket(const TracePacket&) = delete;
  TracePacket& operator=(const TracePacket&) = delete;

  // Returns false if no trace is being recorded. Also returns false if this thread is already
  // writing a packet; the new one then counts as dropped. No other function of an invalid packet
  // may be called.
  bool is_valid() const { return writer_; }

  // Replaces the time of the packet, which is that of its construction.
  void set_time(base::TimeTicks time) { time_ = time; }

  ProtoWriter& event();
  // The definitions of ids that no earlier packet of this thread has used.
  ProtoWriter& interned_data();
  // Each thread gets a new state for each trace.
  IncrementalState& incremental_state();

 private:
  TraceWriter* writer_ = nullptr;
  base::TimeTicks time_;
};

}  // namespace platform

#endif  // PLATFORM_TRACE_TRACE_KIT_H_
