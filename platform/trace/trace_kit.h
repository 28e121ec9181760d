#ifndef PLATFORM_TRACE_TRACE_KIT_H_
#define PLATFORM_TRACE_TRACE_KIT_H_

#include <stddef.h>

#include <string>
#include <string_view>
#include <vector>

#include "base/core/time_ticks.h"
#include "platform/trace/incremental_state.h"
#include "platform/trace/proto_writer.h"

// Collects the packets of all threads into one trace, a `Trace` message of trace.proto. A process
// records one trace at a time. Any thread may call anything, at any time.
namespace platform {

// Switches these categories on (base/core/trace_event.h); unknown ones mean nothing. The packet
// that would make the trace longer than `max_bytes` is dropped and counted, and so are all after
// it. False when a trace is being recorded already.
[[nodiscard]] bool StartTrace(const std::vector<std::string_view>& categories, size_t max_bytes);

// Switches all categories off and hands the trace over, without the packets that are still being
// written. Empty when none was started.
std::string StopTrace();

class TraceWriter;

// A packet of the calling thread's writer, added to the trace when it goes.
class [[nodiscard]] TracePacket {
 public:
  TracePacket();
  ~TracePacket();
  TracePacket(const TracePacket&) = delete;
  TracePacket& operator=(const TracePacket&) = delete;

  // False when no trace is being recorded, and inside another packet of this thread, which counts
  // as a dropped one. Nothing else may be called then.
  bool is_valid() const { return writer_; }

  // In the place of the time at which the packet was begun.
  void set_time(base::TimeTicks time) { time_ = time; }

  ProtoWriter& event();
  // The definitions of the ids that this packet is the first to use.
  ProtoWriter& interned_data();
  // A new one for each thread and each trace.
  IncrementalState& incremental_state();

 private:
  TraceWriter* writer_ = nullptr;
  base::TimeTicks time_;
};

}  // namespace platform

#endif  // PLATFORM_TRACE_TRACE_KIT_H_
