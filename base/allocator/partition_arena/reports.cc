/*
 * Keeps named numbers in a fixed global table and on the stack, then stops the process with a
 * trap. The out-of-memory reports call one another from the specific to the general, and each
 * level may add its own records. The table needs no heap memory, so it can be filled even when the
 * heap is exhausted or damaged.
 */
#include "base/allocator/partition_arena/reports.h"

#include <string.h>

#include <algorithm>
#include <atomic>

#include "base/allocator/partition_arena/heap_log.h"

// Prevents the compiler from inlining a report function, and from merging two functions that have
// the same code.
#if defined(__clang__)
#define OWN_FRAME [[gnu::noinline, gnu::cold]]
#else
#define OWN_FRAME [[gnu::noipa, gnu::cold]]
#endif

namespace partition_arena {
namespace {

constinit ReportedValue g_values[16] = {};
// Also counts records that found no free entry, so it can exceed the size of the table.
constinit std::atomic<size_t> g_value_count = 0;

}  // namespace

std::span<const ReportedValue> ReportedValues() {
  return {g_values, std::min(g_value_count.load(), std::size(g_values))};
}

DebugKeyValue::DebugKeyValue(const char* name, uint64_t value) : value_(value) {
  // The name needn't end with a zero byte: "slotsize" fills all 8 bytes, while "size" is followed
  // by a zero and three spaces.
  memset(name_, ' ', sizeof(name_));
  memcpy(name_, name, std::min(strlen(name) + 1, sizeof(name_)));
  // The atomic increment gives each record its own index, so threads that fail at the same time
  // don't overwrite each other's entries.
  const size_t index = g_value_count++;
  if (index < std::size(g_values)) g_values[index] = {name, value};
  // Makes the compiler assume that the object is read here, so it can't drop the writes to the
  // stack.
  asm volatile("" : : "r"(this) : "memory");
}

OWN_FRAME void TerminateOutOfMemory(size_t size) {
  const DebugKeyValue record("oom_size", size);
  __builtin_trap();
}

OWN_FRAME void ReportExcessiveSize(size_t size) { TerminateOutOfMemory(size); }

OWN_FRAME void ReportPartitionOutOfMemory(const PartitionUsage& usage, size_t size) {
  [[maybe_unused]] const DebugKeyValue records[] = {{"va_size", usage.reserved},
                                                    {"alloc", usage.allocated},
                                                    {"commit", usage.committed},
                                                    {"size", size}};
  // Adds "oom_size" as a fifth record with the same number as "size".
  TerminateOutOfMemory(size);
}

OWN_FRAME void ReportCommitFailure(const PartitionUsage& usage, size_t size) {
  ReportPartitionOutOfMemory(usage, size);
}

OWN_FRAME void ReportMappingFailure(const PartitionUsage& usage, size_t size) {
  ReportPartitionOutOfMemory(usage, size);
}

OWN_FRAME void ReportFreelistCorruption(size_t slot_size, uint64_t first, uint64_t second) {
  [[maybe_unused]] const DebugKeyValue records[] = {
      {"first", first}, {"second", second}, {"slotsize", slot_size}};
  __builtin_trap();
}

OWN_FRAME void ReportDoubleFree(size_t slot_size, size_t position) {
  [[maybe_unused]] const DebugKeyValue records[] = {{"slotsize", slot_size},
                                                    {"entrypos", position}};
  __builtin_trap();
}

OWN_FRAME void ReportUnspecifiedCorruption(size_t slot_size) {
  const DebugKeyValue record("slotsize", slot_size);
  __builtin_trap();
}

OWN_FRAME void ReportPoolReservationFailure(int error) {
  HeapMachLogMessage(__FILE__, __LINE__, kLogError, error)
      << "Cannot reserve 48 GiB of address space for the heap (see ulimit -v)";
  ReportSystemCallFailure(error);
}

OWN_FRAME void ReportSystemCallFailure(int error) {
  const DebugKeyValue record("error", static_cast<uint64_t>(error));
  __builtin_trap();
}

}  // namespace partition_arena
