#ifndef BASE_TRACE_EVENT_INTERNED_DATA_H_
#define BASE_TRACE_EVENT_INTERNED_DATA_H_

#include <stdint.h>

#include <optional>
#include <string_view>

#include "base/profiler/module_cache.h"
#include "platform/trace/trace_kit.h"

// Long values that recur are written once for each incremental state, and events carry their ids.
// The ids of each kind count from 1. `Get` answers a value's id, and for a new value calls `Add`,
// which writes the definition.
namespace base::trace_event {

struct InternedSourceLocation {
  // Its texts are constants, or null, and are told apart by their addresses.
  struct Value {
    const char* function_name;
    const char* file_name;
    int line_number;

    friend bool operator==(const Value&, const Value&) = default;
  };

  static uint64_t Get(platform::TracePacket& packet, const Value& location);
  static void Add(platform::ProtoWriter& interned_data, uint64_t id, const Value& location);
};

template <uint32_t field>
struct InternedText {
  static uint64_t Get(platform::TracePacket& packet, std::string_view text);
  static void Add(platform::ProtoWriter& interned_data, uint64_t id, std::string_view text);
};
using InternedBuildId = InternedText<16>;
using InternedMappingPath = InternedText<17>;
using InternedLogMessage = InternedText<20>;

// The module lives as long as the incremental state.
struct InternedMapping {
  static uint64_t Get(platform::TracePacket& packet, const ModuleCache::Module* module);
  static void Add(platform::TracePacket& packet, uint64_t id, const ModuleCache::Module* module);
};

// A code address, as a mapping and an offset into it.
struct InternedUnsymbolizedSourceLocation {
  // Nothing when the address lies in no module.
  static std::optional<uint64_t> Get(platform::TracePacket& packet, uintptr_t address);
};

}  // namespace base::trace_event

#endif  // BASE_TRACE_EVENT_INTERNED_DATA_H_
