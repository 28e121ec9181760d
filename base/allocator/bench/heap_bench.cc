// The same program with the shim and with the C library's heap: see heap_work.cc.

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
