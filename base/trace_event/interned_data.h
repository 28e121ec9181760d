#ifndef BASE_TRACE_EVENT_INTERNED_DATA_H_
#define BASE_TRACE_EVENT_INTERNED_DATA_H_

#include <stdint.h>

#include <optional>
#include <string_view>

#include "base/profiler/module_cache.h"
#include "platform/trace/trace_kit.h"

// Interned data are long values that many trace events refer to, such as source locations. Each
// trace writer (there is one for each thread and trace) writes a value once, together with an id.
// The events only contain the id. The ids of each kind of value count from 1.
//
// `Get` returns the id of a value. If the writer hasn't written the value yet, `Get` first calls
// `Add` to write it.
namespace base::trace_event {

struct InternedSourceLocation {
  // The texts are constants or null. They are compared by their addresses.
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

// A program file or library that is mapped into the process. `packet.incremental_state()` remembers
// `module` by its address, so `module` must live as long as this state.
struct InternedMapping {
  static uint64_t Get(platform::TracePacket& packet, const ModuleCache::Module* module);
  static void Add(platform::TracePacket& packet, uint64_t id, const ModuleCache::Module* module);
};

// A code address, written as an `InternedMapping` and the offset from the module's base address.
struct InternedUnsymbolizedSourceLocation {
  // Returns std::nullopt if no module contains the address.
  static std::optional<uint64_t> Get(platform::TracePacket& packet, uintptr_t address);
};

}  // namespace base::trace_event

#endif  // BASE_TRACE_EVENT_INTERNED_DATA_H_
