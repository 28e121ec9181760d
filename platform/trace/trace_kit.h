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
// categories. When a packet would make the trace longer than `max_bytes`, this packet and all later
// ones are dropped. The trace contains the number of dropped packets. Returns false if a trace is
// already being recorded.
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

  // Sets the time of the packet. By default, this is the time at which the packet was constructed.
  void set_time(base::TimeTicks time) { time_ = time; }

  ProtoWriter& event();
  // An event can refer to a value, such as a source location, by an id. If this packet is the first
  // of its thread that uses an id, the id has to be defined here.
  ProtoWriter& interned_data();
  // Remembers which ids this thread has already defined. Each thread gets a new state for each
  // trace.
  IncrementalState& incremental_state();

 private:
  TraceWriter* writer_ = nullptr;
  base::TimeTicks time_;
};

}  // namespace platform

#endif  // PLATFORM_TRACE_TRACE_KIT_H_
