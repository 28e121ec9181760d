#ifndef BASE_ALLOCATOR_PARTITION_ARENA_TESTING_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_TESTING_H_

#include <signal.h>
#include <stdio.h>
#include <string.h>
#include <unistd.h>

#include "base/allocator/partition_arena/partition.h"
#include "base/allocator/partition_arena/reports.h"

// Helpers for the tests of the heap.
namespace partition_arena {

inline Partition& NewPartition(const PartitionConfig& config = {}) {
  return *new Partition(config);
}

inline bool IsFilledWith(const void* memory, size_t size, uint8_t byte) {
  const auto* const bytes = static_cast<const uint8_t*>(memory);
  return size == 0 || (bytes[0] == byte && memcmp(bytes, bytes + 1, size - 1) == 0);
}

// For death tests: when the process traps, writes "name=value " for each of `ReportedValues` to
// standard error, and then "end".
inline void ShowReportOnTrap() {
  for (const int trap : {SIGILL, SIGTRAP}) {
    signal(trap, [](int) {
      for (const auto& [name, value] : ReportedValues()) fprintf(stderr, "%s=%lu ", name, value);
      fprintf(stderr, "end\n");
      _exit(1);
    });
  }
}

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_TESTING_H_
