#ifndef BASE_TRACE_EVENT_MEMORY_DUMP_PROCESS_MEMORY_DUMP_H_
#define BASE_TRACE_EVENT_MEMORY_DUMP_PROCESS_MEMORY_DUMP_H_

#include <stddef.h>
#include <stdint.h>

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/system/identifiers.h"

namespace base::trace_event {

enum class MemoryDumpLevelOfDetail { kBackground = 0, kDetailed = 1 };

using MemoryAllocatorDumpId = uint64_t;

// The part of a memory dump that describes one piece of memory: its name, and values such as its
// size.
class MemoryAllocatorDump {
 public:
  // A dump with this flag is ignored unless another process has a dump with the same id and without
  // the flag.
  static constexpr uint32_t kWeak = 1;

  struct Entry {
    std::string name;
    std::string units;
    uint64_t value;

    friend bool operator==(const Entry&, const Entry&) = default;
  };

  MemoryAllocatorDump(std::string absolute_name, MemoryDumpLevelOfDetail level_of_detail,
                      MemoryAllocatorDumpId id)
      : absolute_name_(std::move(absolute_name)), level_of_detail_(level_of_detail), id_(id) {}

  const std::string& absolute_name() const { return absolute_name_; }
  MemoryDumpLevelOfDetail level_of_detail() const { return level_of_detail_; }
  MemoryAllocatorDumpId id() const { return id_; }

  uint32_t flags() const { return flags_; }
  void set_flags(uint32_t flags) { flags_ |= flags; }
  void clear_flags(uint32_t flags) { flags_ &= ~flags; }

  const std::vector<Entry>& entries() const { return entries_; }
  void AddScalar(std::string name, std::string units, uint64_t value) {
    entries_.push_back({std::move(name), std::move(units), value});
  }

 private:
  const std::string absolute_name_;
  const MemoryDumpLevelOfDetail level_of_detail_;
  const MemoryAllocatorDumpId id_;
  uint32_t flags_ = 0;
  std::vector<Entry> entries_;
};

// Describes the memory of this process at one moment. The dump providers add a
// `MemoryAllocatorDump` for each piece of memory. If the memory of one dump belongs to another
// dump, they also add an ownership edge. For example, the dump of a mapping owns the dump of the
// shared memory.
//
// The names of the dumps form a tree, as paths do. The object owns all dumps that it returns, and
// is not thread-safe.
class ProcessMemoryDump {
 public:
  struct OwnershipEdge {
    MemoryAllocatorDumpId source;
    MemoryAllocatorDumpId target;
    // If a dump has several owners, its memory is charged to the one with the highest importance.
    int importance;
    bool overridable;

    friend bool operator==(const OwnershipEdge&, const OwnershipEdge&) = default;
  };
  using AllocatorDumps = std::map<std::string, std::unique_ptr<MemoryAllocatorDump>, std::less<>>;

  // The ids of dumps are made from `process_token`, so that different processes have different ids.
  ProcessMemoryDump(const Token& process_token, MemoryDumpLevelOfDetail level_of_detail)
      : process_token_(process_token), level_of_detail_(level_of_detail) {}

  // Returns the size of those pages in the given range that are in physical memory. Returns 0 if
  // the range isn't mapped. If the kernel can't tell, logs an error and returns std::nullopt.
  static std::optional<size_t> CountResidentBytesInSharedMemory(const void* start, size_t size);

  // Returns the dump with this name, and creates it if there is none. In a background dump, some
  // names aren't allowed (see allow_lists.h). For these, returns a dump that is called "discarded"
  // and isn't in `allocator_dumps()`.
  MemoryAllocatorDump* CreateAllocatorDump(std::string_view absolute_name);
  // Returns null if there is no dump with this name.
  MemoryAllocatorDump* GetAllocatorDump(std::string_view absolute_name) const;

  // Return the dump of memory that several processes share. `id` is the same in all of these
  // processes. `CreateSharedGlobalAllocatorDump` creates the dump if there is none, and clears its
  // flag `kWeak`. `GetSharedGlobalAllocatorDump` returns null if there is none.
  MemoryAllocatorDump* CreateSharedGlobalAllocatorDump(MemoryAllocatorDumpId id);
  MemoryAllocatorDump* GetSharedGlobalAllocatorDump(MemoryAllocatorDumpId id) const;

  // Makes `source` the owner of `target`. Does nothing if `source` already owns a dump.
  void AddOverridableOwnershipEdge(MemoryAllocatorDumpId source, MemoryAllocatorDumpId target,
                                   int importance);

  const AllocatorDumps& allocator_dumps() const { return allocator_dumps_; }
  // The ownership edges. The key of each edge is the id of the dump that owns the other one.
  const std::map<MemoryAllocatorDumpId, OwnershipEdge>& edges() const { return edges_; }

 private:
  MemoryAllocatorDumpId GetDumpId(std::string_view absolute_name) const;
  MemoryAllocatorDump* AddAllocatorDumpInternal(std::string absolute_name,
                                                MemoryAllocatorDumpId id);
  MemoryAllocatorDump* GetBlackHoleDump();

  const Token process_token_;
  const MemoryDumpLevelOfDetail level_of_detail_;
  AllocatorDumps allocator_dumps_;
  std::map<MemoryAllocatorDumpId, OwnershipEdge> edges_;
  std::optional<MemoryAllocatorDump> black_hole_dump_;
};

}  // namespace base::trace_event

#endif  // BASE_TRACE_EVENT_MEMORY_DUMP_PROCESS_MEMORY_DUMP_H_
