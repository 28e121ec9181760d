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

// What is known about one piece of memory.
class MemoryAllocatorDump {
 public:
  // Counts only if another process has the same dump without this flag.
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

// The memory of this process at one moment, as the dump providers describe it: dumps whose names
// form a tree, and who owns what. It owns the dumps that it hands out, and is used by one thread at
// a time.
class ProcessMemoryDump {
 public:
  struct OwnershipEdge {
    MemoryAllocatorDumpId source;
    MemoryAllocatorDumpId target;
    // Of several owners the most important one is charged.
    int importance;
    bool overridable;

    friend bool operator==(const OwnershipEdge&, const OwnershipEdge&) = default;
  };
  using AllocatorDumps = std::map<std::string, std::unique_ptr<MemoryAllocatorDump>, std::less<>>;

  // The token keeps the ids of this process's dumps apart from those of others.
  ProcessMemoryDump(const Token& process_token, MemoryDumpLevelOfDetail level_of_detail)
      : process_token_(process_token), level_of_detail_(level_of_detail) {}

  // How much is in memory of the pages that these bytes lie on: 0 when they aren't mapped, and
  // nothing, with an error in the log, when the system won't say.
  static std::optional<size_t> CountResidentBytesInSharedMemory(const void* start, size_t size);

  // The dump of that name, which is made unless it exists. In the background a name that isn't
  // allowed (allow_lists.h) gets a dump "discarded" that is listed nowhere.
  MemoryAllocatorDump* CreateAllocatorDump(std::string_view absolute_name);
  // Null when there is none.
  MemoryAllocatorDump* GetAllocatorDump(std::string_view absolute_name) const;

  // The same for memory that has this id in all processes. Creating it ends its being weak.
  MemoryAllocatorDump* CreateSharedGlobalAllocatorDump(MemoryAllocatorDumpId id);
  MemoryAllocatorDump* GetSharedGlobalAllocatorDump(MemoryAllocatorDumpId id) const;

  // Does nothing when `source` owns something already.
  void AddOverridableOwnershipEdge(MemoryAllocatorDumpId source, MemoryAllocatorDumpId target,
                                   int importance);

  const AllocatorDumps& allocator_dumps() const { return allocator_dumps_; }
  // By their sources.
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
