#ifndef BASE_CORE_TRACE_EVENT_H_
#define BASE_CORE_TRACE_EVENT_H_

#include <stdint.h>

// Trace events. Every category is off: nothing is recorded, and arguments are not evaluated
// beyond what the call itself needs.
namespace base {

// Writes one dictionary argument of a trace event.
class TracedDictionary {
 public:
  void Add(const char* key, const char* value) {}
  void Add(const char* key, int value) {}
};

constexpr bool TraceCategoryEnabled(const char* category) { return false; }

// Named arguments are pairs of a constant name and a value.
template <typename... Arguments>
constexpr void TraceSliceBegin(const char* category, const char* name, const Arguments&...) {}
constexpr void TraceSliceEnd(const char* category) {}

template <typename... Arguments>
constexpr void TraceInstantEvent(const char* category, const char* name, const Arguments&...) {}
constexpr void TraceInstantWithFlow(const char* category, const char* name, uint64_t flow_id) {}

constexpr void TraceObjectCreated(const char* category, const char* name, const void* id) {}
constexpr void TraceObjectDeleted(const char* category, const char* name, const void* id) {}

// A slice that lasts as long as the object.
class [[nodiscard]] ScopedTraceSlice {
 public:
  template <typename... Arguments>
  ScopedTraceSlice(const char* category, const char* name, const Arguments&... arguments)
      : category_(category) {
    TraceSliceBegin(category, name, arguments...);
  }
  ~ScopedTraceSlice() { TraceSliceEnd(category_); }
  ScopedTraceSlice(const ScopedTraceSlice&) = delete;
  ScopedTraceSlice& operator=(const ScopedTraceSlice&) = delete;

 private:
  const char* category_;
};

}  // namespace base

#endif  // BASE_CORE_TRACE_EVENT_H_
