/*
 * Collects the allocator dumps of one process and the ownership edges between them. Both ways of
 * creating a dump end in `AddAllocatorDumpInternal`, which filters names in background mode and
 * makes sure that a name has only one dump. They differ in the id: an ordinary dump gets a hash of
 * process token and name, while a shared dump gets the id that the caller passes in.
 */
#include "base/trace_event/memory_dump/process_memory_dump.h"

#include "base/diagnostics/logging.h"
#include "base/hash/hash.h"
#include "base/system/sys_info.h"
#include "base/system/vm_region.h"
#include "base/trace_event/memory_dump/allow_lists.h"

namespace base::trace_event {
namespace {

// For the id 0xAB this gives "global/ab", a form that background dumps allow.
std::string GlobalDumpName(MemoryAllocatorDumpId id) { return "global/" + Uint64ToHexString(id); }

}  // namespace

std::optional<size_t> ProcessMemoryDump::CountResidentBytesInSharedMemory(const void* start,
                                                                          size_t size) {
  // Asks the kernel instead of reading the pages, since reading a page would load it into memory.
  const VMRegionTopInfo info = GetVMRegionTopInfo(reinterpret_cast<uintptr_t>(start), size);
  if (info.result == VMRegionResult::kError) {
    LOG(ERROR) << "CountResidentBytesInSharedMemory failed. The resident size is invalid";
    return std::nullopt;
  }
  // Counts whole pages, even if the range covers only a few bytes of them.
  return info.resident_pages * GetPageSize();
}

MemoryAllocatorDump* ProcessMemoryDump::CreateAllocatorDump(std::string_view absolute_name) {
  return AddAllocatorDumpInternal(std::string(absolute_name), GetDumpId(absolute_name));
}

MemoryAllocatorDump* ProcessMemoryDump::GetAllocatorDump(std::string_view absolute_name) const {
  const auto found = allocator_dumps_.find(absolute_name);
  return found == allocator_dumps_.end() ? nullptr : found->second.get();
}

MemoryAllocatorDump* ProcessMemoryDump::CreateSharedGlobalAllocatorDump(MemoryAllocatorDumpId id) {
  MemoryAllocatorDump* const dump = AddAllocatorDumpInternal(GlobalDumpName(id), id);
  // Also applies to a dump that already existed, so one call without the flag is enough to make
  // the dump count.
  dump->clear_flags(MemoryAllocatorDump::kWeak);
  return dump;
}

MemoryAllocatorDump* ProcessMemoryDump::GetSharedGlobalAllocatorDump(
    MemoryAllocatorDumpId id) const {
  return GetAllocatorDump(GlobalDumpName(id));
}

void ProcessMemoryDump::AddOverridableOwnershipEdge(MemoryAllocatorDumpId source,
                                                    MemoryAllocatorDumpId target, int importance) {
  // `try_emplace` leaves an existing edge of `source` as it is, so the first one wins.
  edges_.try_emplace(source, OwnershipEdge{source, target, importance, /*overridable=*/true});
}

MemoryAllocatorDumpId ProcessMemoryDump::GetDumpId(std::string_view absolute_name) const {
  return HashStringToUint64(process_token_.ToString().append(":").append(absolute_name));
}

MemoryAllocatorDump* ProcessMemoryDump::AddAllocatorDumpInternal(std::string absolute_name,
                                                                 MemoryAllocatorDumpId id) {
  // Comes before the map is touched, so a refused name leaves no entry behind.
  if (level_of_detail_ == MemoryDumpLevelOfDetail::kBackground &&
      !IsMemoryAllocatorDumpNameInAllowList(absolute_name))
    return GetBlackHoleDump();
  // The key is a copy of the name, which can therefore be moved into the dump below. An existing
  // dump keeps its id, and `id` is ignored.
  std::unique_ptr<MemoryAllocatorDump>& dump = allocator_dumps_[absolute_name];
  if (!dump)
    dump = std::make_unique<MemoryAllocatorDump>(std::move(absolute_name), level_of_detail_, id);
  return dump.get();
}

MemoryAllocatorDump* ProcessMemoryDump::GetBlackHoleDump() {
  constexpr char kName[] = "discarded";
  // All refused names share this one dump. Callers can fill it like any other and need no check
  // for null.
  if (!black_hole_dump_) black_hole_dump_.emplace(kName, level_of_detail_, GetDumpId(kName));
  return &*black_hole_dump_;
}

}  // namespace base::trace_event
