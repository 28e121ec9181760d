// Measures how long `test_updater` takes to start and end, with this project's heap and with the C
// library's.

#include <stdio.h>
#include <sys/prctl.h>

#include <filesystem>
#include <fstream>

#include "base/allocator/bench/run_program.h"
#include "testing/bench.h"
#include "testing/scoped_dir.h"

int main() {
  // A crash handler outlives the process that has started it. This call makes the kernel give it to
  // this process as a child, so that `wait` waits for it.
  prctl(PR_SET_CHILD_SUBREAPER, 1);
  const testing::ScopedDir scratch;
  const std::filesystem::path& root = scratch.path();
  std::filesystem::copy_file(WITH_SHIM, root / "ours");
  std::filesystem::copy_file(WITHOUT_SHIM, root / "other");
  std::ofstream(root / "test_settings.json") << "{\"root\": " << root << "}";

  // Root runs the updater of the System scope, and other users run that of the User scope.
  const char* const scope = geteuid() == 0 ? "--system" : nullptr;
  const auto run = [&](const char* name) {
    const long peak = partition_arena::RunProgram((root / name).c_str(), "--test-exit", scope);
    while (wait(nullptr) > 0) continue;
    return peak;
  };
  printf("peak of resident memory: ours %ld KiB, C library %ld KiB\n", run("ours"), run("other"));
  testing::CompareWith(
      "C library", [&] { run("ours"); }, [&] { run("other"); }, /*rounds=*/51);
}
