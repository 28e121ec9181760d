/*
 * Turns payloads into framed messages on the way out, and checks and unwraps frames on the way in.
 * `Write` hands each new message to the subclass's `WriteMessage`, which sends or queues it. The
 * subclass later passes received bytes to `TryDispatchMessage`, which gives the payload and
 * handles to the delegate. Both directions record sampled metrics.
 */
#include "ferry/core/channel/channel.h"

#include <string.h>

#include "base/core/histogram_functions.h"
#include "base/core/time_ticks.h"
#include "base/core/trace_event.h"
#include "base/metrics/current_process.h"
#include "base/system/random.h"

namespace ferry::core {
namespace {

constexpr double kMetricsProbability = 0.001;

void RecordWriteMetrics(size_t total_size) {
  if (!base::ShouldRecordSubsampledMetric(kMetricsProbability)) return;
  base::UmaHistogramCustomCounts("Ferry.Channel.WriteMessageSize", total_size, 1, 100'000, 50);
  base::UmaHistogramExactLinear("Ferry.Channel.WriteSendMessageProcessType",
                                base::CurrentProcess::GetInstance().GetShortType(),
                                base::CurrentProcess::kShortTypeCount);
}

void RecordReadMetrics(std::span<const uint8_t> header_bytes) {
  FrameHeader header;
  // A peer's header may be as short as `kMinSize`. Without this size check, the copy below could
  // read past it.
  if (header_bytes.size() < sizeof(header) ||
      !base::ShouldRecordSubsampledMetric(kMetricsProbability)) {
    return;
  }
  memcpy(&header, header_bytes.data(), sizeof(header));
  const base::TimeDelta now = base::TimeTicks::Now() - base::TimeTicks();
  base::UmaHistogramCustomMicrosecondsTimes("Ferry.Channel.WriteToReadLatencyUs",
                                            now - base::Microseconds(header.created_at),
                                            base::Microseconds(1), base::Seconds(1), 100);
}

}  // namespace

// The subclass's members are destroyed before this runs, so its ports are already closed when the
// delegate is told.
Channel::~Channel() { delegate_->OnChannelDestroyed(); }

void Channel::Write(std::span<const uint8_t> payload, std::vector<PlatformHandle> handles) {
  // Counts the frame even if `WriteMessage` then drops it.
  RecordWriteMetrics(sizeof(FrameHeader) + payload.size());
  WriteMessage(ChannelMessage(payload, std::move(handles)));
}

Channel::FrameParseResult Channel::TryDispatchMessage(std::span<const uint8_t> buffer,
                                                      std::vector<platform::MachHandle>* handles,
                                                      uint64_t* size_hint) {
  const base::ScopedTraceSlice slice("disabled-by-default-toplevel.ipc", "Ferry dispatch message");
  if (buffer.size() < FrameHeader::kMinSize) {
    *size_hint = FrameHeader::kMinSize - buffer.size();
    return FrameParseResult::kNeedMoreData;
  }
  FrameHeader header;
  memcpy(static_cast<void*>(&header), buffer.data(), FrameHeader::kMinSize);
  // Keeps the `subspan` below in range. With a `header_size` of 32 and a `total_size` of 100, the
  // payload is 68 bytes.
  if (header.header_size < FrameHeader::kMinSize || header.total_size < header.header_size)
    return FrameParseResult::kInvalid;
  if (buffer.size() < header.total_size) {
    *size_hint = header.total_size - buffer.size();
    return FrameParseResult::kNeedMoreData;
  }

  std::vector<PlatformHandle> announced;
  if (header.handle_count > 0) {
    // On a mismatch, the handles stay with the caller.
    if (handles->size() != header.handle_count) return FrameParseResult::kInvalid;
    for (platform::MachHandle& handle : *handles) announced.emplace_back(std::move(handle));
    handles->clear();
  }
  RecordReadMetrics(buffer.first(header.header_size));
  // `first` cuts off bytes that follow the frame in `buffer`.
  delegate_->OnChannelMessage(buffer.first(header.total_size).subspan(header.header_size),
                              std::move(announced));
  *size_hint = header.total_size;
  return FrameParseResult::kDispatched;
}

}  // namespace ferry::core
