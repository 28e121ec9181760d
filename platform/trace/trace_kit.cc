#include "platform/trace/trace_kit.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>

#include "base/core/check.h"
#include "base/core/lock.h"
#include "base/core/platform_thread_id.h"
#include "base/core/trace_event.h"

namespace platform {
namespace {

enum TraceField { kPackets = 1, kDroppedPackets = 2 };
enum PacketField { kWriterId = 1, kThreadId = 2, kTime = 3, kInternedData = 4, kEvent = 5 };

struct Recording {
  const size_t max_bytes;
  std::string bytes;
  // Set when a packet doesn't fit. This packet and all later ones are dropped. A later one might
  // fit, but it may use ids that are defined in a dropped packet.
  bool is_full = false;
};

constinit base::Lock g_lock;
constinit Recording* g_recording = nullptr;
constinit uint64_t g_traces_started = 0;
// The number of the trace that is being recorded, or 0. Changes only while `g_lock` is held.
constinit std::atomic<uint64_t> g_trace_number = 0;

constinit std::atomic<uint64_t> g_dropped_packets = 0;
constinit std::atomic<uint64_t> g_writers_made = 0;
constinit thread_local bool t_in_packet = false;

bool HasMemberIn(std::string_view group, const std::vector<std::string_view>& categories) {
  const size_t comma = group.find(',');
  return std::ranges::count(categories, group.substr(0, comma)) > 0 ||
         (comma != group.npos && HasMemberIn(group.substr(comma + 1), categories));
}

void EnableOnly(const std::vector<std::string_view>& categories) {
  for (size_t i = 0; i < base::kTraceCategoryCount; ++i)
    base::g_trace_category_enabled[i] = HasMemberIn(base::kTraceCategories[i], categories);
}

void AddToTrace(uint64_t trace_number, std::string_view packet) {
  const base::AutoLock hold(g_lock);
  if (g_trace_number != trace_number) return;
  Recording& recording = *g_recording;
  if (packet.size() > recording.max_bytes - recording.bytes.size()) recording.is_full = true;
  if (recording.is_full) {
    ++g_dropped_packets;
  } else {
    recording.bytes.append(packet);
  }
}

}  // namespace

// Writes the packets of one thread for one trace. `StopTrace` doesn't touch this object, because
// the thread may be writing a packet at the same time.
class TraceWriter {
 public:
  static TraceWriter& ForCurrentThread(uint64_t trace_number) {
    // A thread can still emit trace events while it ends. A `thread_local` writer may be destroyed
    // by then, but a writer that belongs to a pthread key can be created again.
    static const pthread_key_t key = [] {
      pthread_key_t made;
      CHECK(pthread_key_create(&made, [](void* w) { delete static_cast<TraceWriter*>(w); }) == 0);
      return made;
    }();
    auto* writer = static_cast<TraceWriter*>(pthread_getspecific(key));
    if (writer && writer->trace_number_ == trace_number) return *writer;
    delete writer;
    writer = new TraceWriter(trace_number);
    CHECK(pthread_setspecific(key, writer) == 0);
    return *writer;
  }

  void FinishPacket(base::TimeTicks time) {
    packet_.BeginMessage(kPackets);
    packet_.AppendVarint(kWriterId, id_);
    packet_.AppendVarint(kThreadId, base::PlatformThreadIdentity::CurrentId());
    packet_.AppendVarint(kTime, time.ToInternalValue());
    if (!interned_data.bytes().empty()) packet_.AppendString(kInternedData, interned_data.bytes());
    packet_.AppendString(kEvent, event.bytes());
    packet_.EndMessage();
    AddToTrace(trace_number_, packet_.bytes());
    for (ProtoWriter* part : {&packet_, &interned_data, &event}) part->Clear();
  }

  ProtoWriter event;
  ProtoWriter interned_data;
  IncrementalState incremental_state;

 private:
  explicit TraceWriter(uint64_t trace_number) : trace_number_(trace_number) {}

  const uint64_t trace_number_;
  const uint64_t id_ = ++g_writers_made;
  ProtoWriter packet_;
};

bool StartTrace(const std::vector<std::string_view>& categories, size_t max_bytes) {
  const base::AutoLock hold(g_lock);
  if (g_recording) return false;
  g_recording = new Recording{max_bytes};
  g_dropped_packets = 0;
  g_trace_number = ++g_traces_started;
  EnableOnly(categories);
  return true;
}

std::string StopTrace() {
  const base::AutoLock hold(g_lock);
  EnableOnly({});
  g_trace_number = 0;
  const std::unique_ptr<Recording> recording(std::exchange(g_recording, nullptr));
  if (!recording) return {};
  ProtoWriter ending;
  ending.AppendVarint(kDroppedPackets, g_dropped_packets);
  return std::move(recording->bytes.append(ending.bytes()));
}

TracePacket::TracePacket() {
  const uint64_t trace_number = g_trace_number;
  if (trace_number == 0) return;
  if (std::exchange(t_in_packet, true)) {
    ++g_dropped_packets;
    return;
  }
  time_ = base::TimeTicks::Now();
  writer_ = &TraceWriter::ForCurrentThread(trace_number);
}

TracePacket::~TracePacket() {
  if (!writer_) return;
  writer_->FinishPacket(time_);
  t_in_packet = false;
}

ProtoWriter& TracePacket::event() { return writer_->event; }

ProtoWriter& TracePacket::interned_data() { return writer_->interned_data; }

IncrementalState& TracePacket::incremental_state() { return writer_->incremental_state; }

}  // namespace platform
