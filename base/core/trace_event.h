#ifndef BASE_CORE_TRACE_EVENT_H_
#define BASE_CORE_TRACE_EVENT_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/core/location.h"
#include "base/core/time_ticks.h"

// Trace events show what the threads of a process do, while a recording runs
// (base/trace_event/trace_recording.h). When no recording runs, an event only costs the check of
// one byte.
//
//   const ScopedTraceSlice slice("base", "Unpack", "files", count, TraceFlowEnd{this});
//
// After its category and its name, an event takes any number of these arguments:
//
// - a constant name and a value. `TracedDictionary::Add` lists the possible types of the value
// - a `TraceFlowStart` or a `TraceFlowEnd`
// - a function with a parameter `TraceEventContext&`, for everything else and for values that take
//   long to compute. It is only called if the event is recorded. Events that this function itself
//   causes are dropped
//
// Any thread may emit events, also while it holds locks. Events leave errno unchanged.
namespace base {

// All categories. A name with commas is a group, which is enabled when one of its members is.
inline constexpr std::string_view kTraceCategories[] = {
    "base",
    "config.scheduler.record_task_post_time",
    "disabled-by-default-base",
    "disabled-by-default-cpu_profiler",
    "disabled-by-default-devtools.timeline",
    "disabled-by-default-file",
    "disabled-by-default-idl",
    "disabled-by-default-lifecycles",
    "disabled-by-default-sequence_manager",
    "disabled-by-default-sequence_manager.debug",
    "disabled-by-default-sequence_manager.verbose_snapshots",
    "disabled-by-default-toplevel.ipc",
    "flimr",
    "ipc",
    "log",
    "scheduler",
    "scheduler.long_tasks",
    "sequence_manager",
    "test",
    "toplevel",
    "toplevel,idl",
    "toplevel.flow",
    "toplevel.flow,idl.flow",
    "update_client",
    "wakeup.flow",
    "wakeup.flow,toplevel.flow",
};
inline constexpr size_t kTraceCategoryCount = std::size(kTraceCategories);

// Whether each category is enabled. The code that makes the recording sets this.
extern std::atomic<bool> g_trace_category_enabled[kTraceCategoryCount];

// A category, which is looked up by its name at compile time. An unknown name doesn't compile.
class TraceCategory {
 public:
  consteval TraceCategory(const char* name) {
    while (kTraceCategories[index_] != name) ++index_;
  }

  bool enabled() const { return g_trace_category_enabled[index_].load(std::memory_order_relaxed); }
  std::string_view name() const { return kTraceCategories[index_]; }

 private:
  uint8_t index_ = 0;
};

inline bool TraceCategoryEnabled(TraceCategory category) { return category.enabled(); }

// Returns a random number that stays the same as long as the process runs. It is combined with ids
// that are only unique in this process, so that they differ from the ids of other processes.
uint64_t TraceIdMask();

// The id of a flow. Viewers show a flow as an arrow from the events that start it to the event that
// ends it.
class TraceFlowId {
 public:
  TraceFlowId(const void* object) : TraceFlowId(reinterpret_cast<uintptr_t>(object), true) {}
  static TraceFlowId InProcess(uint64_t id) { return {id, true}; }
  // This id stands for the same flow in every process.
  static TraceFlowId Global(uint64_t id) { return {id, false}; }

  uint64_t value() const { return masked_ ? id_ ^ TraceIdMask() : id_; }

 private:
  TraceFlowId(uint64_t id, bool masked) : id_(id), masked_(masked) {}

  uint64_t id_;
  bool masked_;
};

struct TraceFlowStart {
  TraceFlowId id;
};
struct TraceFlowEnd {
  TraceFlowId id;
};

// A value that is only converted to text if its event is recorded.
class TraceValueHolder {
 public:
  // Appends the value as JSON.
  virtual void AppendAsTraceFormat(std::string* out) const = 0;

 protected:
  ~TraceValueHolder() = default;
};

// Receives the named values of an event, or those of a dictionary inside an event.
class TracedDictionary {
 public:
  // `value` is a number, an enumerator, a text (null is left out), a duration (written in
  // microseconds), a `TraceValueHolder`, or an object that has a function
  // `WriteIntoTrace(TracedDictionary&)`.
  template <typename T>
  void Add(const char* key, const T& value) {
    if constexpr (std::is_same_v<T, bool>) {
      AddBool(key, value);
    } else if constexpr (std::is_unsigned_v<T>) {
      AddUnsigned(key, value);
    } else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
      AddSigned(key, static_cast<int64_t>(value));
    } else if constexpr (std::is_floating_point_v<T>) {
      AddDouble(key, value);
    } else if constexpr (std::is_pointer_v<T>) {
      if (value) AddText(key, value);
    } else if constexpr (std::is_convertible_v<T, std::string_view>) {
      AddText(key, value);
    } else if constexpr (std::is_same_v<T, TimeDelta>) {
      AddSigned(key, value.InMicroseconds());
    } else if constexpr (std::is_base_of_v<TraceValueHolder, T>) {
      AddJson(key, value);
    } else {
      BeginDictionary(key);
      value.WriteIntoTrace(*this);
      EndDictionary();
    }
  }

 protected:
  ~TracedDictionary() = default;

 private:
  virtual void AddBool(const char* key, bool value) = 0;
  virtual void AddUnsigned(const char* key, uint64_t value) = 0;
  virtual void AddSigned(const char* key, int64_t value) = 0;
  virtual void AddDouble(const char* key, double value) = 0;
  virtual void AddText(const char* key, std::string_view value) = 0;
  virtual void AddJson(const char* key, const TraceValueHolder& value) = 0;
  virtual void BeginDictionary(const char* key) = 0;
  virtual void EndDictionary() = 0;
};

// The numbers in these two enumerations are also in platform/trace/trace.proto.
enum class TracePhase : uint8_t {
  kSliceBegin = 1,
  kSliceEnd = 2,
  kInstant = 3,
  kCounter = 4,
  kObjectCreated = 5,
  kObjectSnapshot = 6,
  kObjectDeleted = 7,
};
enum class TraceSubRecordNumber : uint32_t { kSequenceManagerTask = 10, kFerryEvent = 38 };

// The event that is being written.
class TraceEventContext : public TracedDictionary {
 public:
  // Sets the time of the event. By default that is the present time.
  virtual void SetTime(TimeTicks time) = 0;
  virtual void SetObject(const void* id) = 0;
  virtual void StartFlow(TraceFlowId id) = 0;
  virtual void EndFlow(TraceFlowId id) = 0;
  // For the event of a task: sets the place in the source code that has posted the task.
  virtual void SetPostedFrom(const Location& location) = 0;
  // `file` must be a string literal.
  virtual void SetLogMessage(const char* file, int line, std::string_view text) = 0;

 protected:
  ~TraceEventContext() = default;

 private:
  friend class TrackEventSubRecord;

  virtual void BeginSubRecord(TraceSubRecordNumber number) = 0;
  virtual void AddIntegerField(uint32_t field, uint64_t value) = 0;
  virtual void AddTextField(uint32_t field, std::string_view text) = 0;
  virtual void AddCodeAddressField(uint32_t field, uintptr_t address) = 0;
  virtual void EndSubRecord() = 0;
};

// A record of numbered fields inside an event. While this object exists, nothing else may be added
// to the event.
class TrackEventSubRecord {
 public:
  TrackEventSubRecord(TraceEventContext& context, TraceSubRecordNumber number) : context_(context) {
    context_.BeginSubRecord(number);
  }
  ~TrackEventSubRecord() { context_.EndSubRecord(); }
  TrackEventSubRecord(const TrackEventSubRecord&) = delete;
  TrackEventSubRecord& operator=(const TrackEventSubRecord&) = delete;

  void AddInteger(uint32_t field, uint64_t value) { context_.AddIntegerField(field, value); }
  // Null texts are left out, and so are addresses that lie in no program or library.
  void AddText(uint32_t field, const char* text) {
    if (text) context_.AddTextField(field, text);
  }
  void AddCodeAddress(uint32_t field, uintptr_t address) {
    context_.AddCodeAddressField(field, address);
  }

 private:
  TraceEventContext& context_;
};

// An event as it is passed to the recording. `describe(details, context)` adds everything but the
// name.
struct PendingTraceEvent {
  TraceCategory category;
  TracePhase phase;
  const char* name;  // Null at the end of a slice.
  void (*describe)(const void* details, TraceEventContext& context);
  const void* details;
};

// Sets the function that receives the events of enabled categories. It is called on the thread that
// emits the event. After a category has been disabled, a few more of its events may arrive.
using TraceListener = void (*)(const PendingTraceEvent& event);
void SetTraceListener(TraceListener listener);

namespace internal {

void DeliverTraceEvent(const PendingTraceEvent& event);

inline void AddTraceArguments(TraceEventContext& context) {}

template <typename First, typename... Rest>
void AddTraceArguments(TraceEventContext& context, const First& first, const Rest&... rest) {
  if constexpr (std::is_convertible_v<First, const char*>) {
    [&](const auto& value, const auto&... others) {
      context.Add(first, value);
      AddTraceArguments(context, others...);
    }(rest...);
  } else {
    if constexpr (std::is_same_v<First, TraceFlowStart>) {
      context.StartFlow(first.id);
    } else if constexpr (std::is_same_v<First, TraceFlowEnd>) {
      context.EndFlow(first.id);
    } else {
      first(context);
    }
    AddTraceArguments(context, rest...);
  }
}

template <typename... Arguments>
[[gnu::cold, gnu::noinline]] void EmitTraceEvent(TraceCategory category, TracePhase phase,
                                                 const char* name, const Arguments&... arguments) {
  const auto add = [&](TraceEventContext& context) { AddTraceArguments(context, arguments...); };
  const auto describe = [](const void* details, TraceEventContext& context) {
    (*static_cast<decltype(&add)>(details))(context);
  };
  DeliverTraceEvent({category, phase, name, describe, &add});
}

template <typename... Arguments>
[[gnu::always_inline]] inline bool Trace(TraceCategory category, TracePhase phase, const char* name,
                                         const Arguments&... arguments) {
  if (!category.enabled()) return false;
  EmitTraceEvent(category, phase, name, arguments...);
  return true;
}

inline auto TraceObject(const void* id) {
  return [id](TraceEventContext& context) { context.SetObject(id); };
}

}  // namespace internal

// Begin and end a slice, which is a span of time on the calling thread. Slices may be nested. A
// recording may contain the end of a slice without its beginning, if the slice began earlier.
template <typename... Arguments>
void TraceSliceBegin(TraceCategory category, const char* name, const Arguments&... arguments) {
  internal::Trace(category, TracePhase::kSliceBegin, name, arguments...);
}
template <typename... Arguments>
void TraceSliceEnd(TraceCategory category, const Arguments&... arguments) {
  internal::Trace(category, TracePhase::kSliceEnd, nullptr, arguments...);
}

template <typename... Arguments>
void TraceInstantEvent(TraceCategory category, const char* name, const Arguments&... arguments) {
  internal::Trace(category, TracePhase::kInstant, name, arguments...);
}
// `flow_id` stands for the same flow in every process.
inline void TraceInstantWithFlow(TraceCategory category, const char* name, uint64_t flow_id) {
  TraceInstantEvent(category, name, TraceFlowStart{TraceFlowId::Global(flow_id)});
}

inline void TraceCounter(TraceCategory category, const char* name, int32_t value) {
  internal::Trace(category, TracePhase::kCounter, name, "value", value);
}

inline void TraceObjectCreated(TraceCategory category, const char* name, const void* id) {
  internal::Trace(category, TracePhase::kObjectCreated, name, internal::TraceObject(id));
}
inline void TraceObjectSnapshot(TraceCategory category, const char* name, const void* id,
                                const char* key, const TraceValueHolder& value) {
  internal::Trace(category, TracePhase::kObjectSnapshot, name, internal::TraceObject(id), key,
                  value);
}
inline void TraceObjectDeleted(TraceCategory category, const char* name, const void* id) {
  internal::Trace(category, TracePhase::kObjectDeleted, name, internal::TraceObject(id));
}

// A slice that lasts as long as this object.
class [[nodiscard]] ScopedTraceSlice {
 public:
  template <typename... Arguments>
  ScopedTraceSlice(TraceCategory category, const char* name, const Arguments&... arguments)
      : category_(category),
        begun_(internal::Trace(category, TracePhase::kSliceBegin, name, arguments...)) {}
  ~ScopedTraceSlice() {
    if (begun_) TraceSliceEnd(category_);
  }
  ScopedTraceSlice(const ScopedTraceSlice&) = delete;
  ScopedTraceSlice& operator=(const ScopedTraceSlice&) = delete;

 private:
  const TraceCategory category_;
  const bool begun_;
};

}  // namespace base

#endif  // BASE_CORE_TRACE_EVENT_H_
