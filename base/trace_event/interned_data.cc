/*
 * Replaces long values in trace events by small ids. Each `Get` looks its value up in an index
 * that belongs to the packet's incremental state, and only a value that is new there is written to
 * the packet's interned data. Some values refer to others: an unsymbolized location needs a
 * mapping, and a mapping needs a build id and a path. The inner values are interned before the
 * outer message begins, since all of them go through the same writer.
 */
#include "base/trace_event/interned_data.h"

#include <string>
#include <unordered_map>
#include <utility>

#include "base/hash/hash.h"

namespace base::trace_event {
namespace {

using platform::ProtoWriter;
using platform::TracePacket;

// These are field numbers in the trace format, so they can't be renumbered freely. The same number
// also selects the index that holds the ids of that kind.
enum InternedDataField { kSourceLocations = 4, kMappings = 19, kUnsymbolizedSourceLocations = 28 };
enum EntryField { kId = 1, kText = 2 };
enum SourceLocationField { kFileName = 2, kFunctionName = 3, kLineNumber = 4 };
enum MappingField { kBuildIdId = 2, kPathId = 7 };
enum UnsymbolizedSourceLocationField { kMappingId = 2, kOffset = 3 };

// Leaves out the function name. Locations that differ only there share a hash, but `operator==`
// still tells them apart.
struct LocationHash {
  size_t operator()(const InternedSourceLocation::Value& location) const {
    return HashInts64(reinterpret_cast<uintptr_t>(location.file_name), location.line_number);
  }
};

// Returns the id of the value `key`. Each `field` has its own ids. If the trace writer hasn't
// written the value yet, first calls `add(id)` to write it.
template <typename Key, typename Hash = std::hash<Key>>
uint64_t Intern(TracePacket& packet, uint32_t field, Key key, const auto& add) {
  using Index = std::unordered_map<Key, uint64_t, Hash>;
  // A field must always be used with the same key and hash types, since they determine the type of
  // its index.
  Index& index = packet.incremental_state().InternedIndex<Index>(field);
  // The size is read before the insertion, so the first value gets 1 and the third gets 3. For a
  // known value, `try_emplace` changes nothing and the old id stays.
  const auto [entry, is_new] = index.try_emplace(std::move(key), index.size() + 1);
  // `add` may intern values of other fields, but not of this one: an insertion into `index` could
  // rehash it and invalidate `entry`, which is read again below.
  if (is_new) add(entry->second);
  return entry->second;
}

}  // namespace

uint64_t InternedSourceLocation::Get(TracePacket& packet, const Value& location) {
  return Intern<Value, LocationHash>(packet, kSourceLocations, location, [&](uint64_t id) {
    Add(packet.interned_data(), id, location);
  });
}

void InternedSourceLocation::Add(ProtoWriter& interned_data, uint64_t id, const Value& location) {
  interned_data.BeginMessage(kSourceLocations);
  interned_data.AppendVarint(kId, id);
  // Null texts and the line number 0 are left out of the message.
  if (location.file_name) interned_data.AppendString(kFileName, location.file_name);
  if (location.function_name) interned_data.AppendString(kFunctionName, location.function_name);
  if (location.line_number != 0) interned_data.AppendVarint(kLineNumber, location.line_number);
  interned_data.EndMessage();
}

template <uint32_t field>
uint64_t InternedText<field>::Get(TracePacket& packet, std::string_view text) {
  // The key is a copy of the text, because the index outlives the characters that `text` points
  // to.
  return Intern(packet, field, std::string(text),
                [&](uint64_t id) { Add(packet.interned_data(), id, text); });
}

template <uint32_t field>
void InternedText<field>::Add(ProtoWriter& interned_data, uint64_t id, std::string_view text) {
  interned_data.BeginMessage(field);
  interned_data.AppendVarint(kId, id);
  interned_data.AppendString(kText, text);
  interned_data.EndMessage();
}

// The templates are defined in this file, so other files can link only against these instances. A
// new alias in the header needs its own line here.
template struct InternedText<16>;
template struct InternedText<17>;
template struct InternedText<20>;

uint64_t InternedMapping::Get(TracePacket& packet, const ModuleCache::Module* module) {
  return Intern(packet, kMappings, module, [&](uint64_t id) { Add(packet, id, module); });
}

void InternedMapping::Add(TracePacket& packet, uint64_t id, const ModuleCache::Module* module) {
  // Both calls may write messages of their own, so they must come before `BeginMessage`.
  const uint64_t build_id_id = InternedBuildId::Get(packet, module->GetId());
  const uint64_t path_id = InternedMappingPath::Get(packet, module->GetDebugBasename().value());
  ProtoWriter& interned_data = packet.interned_data();
  interned_data.BeginMessage(kMappings);
  interned_data.AppendVarint(kId, id);
  interned_data.AppendVarint(kBuildIdId, build_id_id);
  interned_data.AppendVarint(kPathId, path_id);
  interned_data.EndMessage();
}

std::optional<uint64_t> InternedUnsymbolizedSourceLocation::Get(TracePacket& packet,
                                                                uintptr_t address) {
  const ModuleCache::Module* const module =
      packet.incremental_state().UserData<ModuleCache>().GetModuleForAddress(address);
  // Returns before the index is touched, so an unknown address uses up no id.
  if (!module) return std::nullopt;
  return Intern(packet, kUnsymbolizedSourceLocations, address, [&](uint64_t id) {
    // Runs only for a new address, and must finish before the message below begins.
    const uint64_t mapping_id = InternedMapping::Get(packet, module);
    ProtoWriter& interned_data = packet.interned_data();
    interned_data.BeginMessage(kUnsymbolizedSourceLocations);
    interned_data.AppendVarint(kId, id);
    interned_data.AppendVarint(kMappingId, mapping_id);
    // With a base address of 0x5000, the address 0x5120 is written as 0x120, which doesn't depend
    // on where the module was loaded.
    interned_data.AppendVarint(kOffset, address - module->GetBaseAddress());
    interned_data.EndMessage();
  });
}

}  // namespace base::trace_event
