// Compares the project's heap with that of the C library. Runs heap_work.cc once with the shim,
// which replaces `malloc`, and once without it.

#include <stdio.h>

#include "base/allocator/bench/run_program.h"
#include "testing/bench.h"

int main() {
  for (const char* const work : {"buffers", "json"}) {
    printf("%s\n", work);
    testing::CompareWith(
        "C library", [work] { partition_arena::RunProgram(WITH_SHIM, work); },
        [work] { partition_arena::RunProgram(WITHOUT_SHIM, work); });
  }
}
