#ifndef BASE_ALLOCATOR_BENCH_RUN_PROGRAM_H_
#define BASE_ALLOCATOR_BENCH_RUN_PROGRAM_H_

#include <fcntl.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/core/check.h"

namespace partition_arena {

// Runs a program, which must succeed, and returns its peak memory use in KiB. Discards what the
// program writes to standard error, such as the log of an updater.
inline long RunProgram(const char* path, const char* argument, const char* second = nullptr) {
  const char* const argv[] = {path, argument, second, nullptr};
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
  pid_t child;
  CHECK(posix_spawn(&child, path, &actions, nullptr, const_cast<char**>(argv), environ) == 0);
  posix_spawn_file_actions_destroy(&actions);
  int status;
  rusage usage;
  CHECK(wait4(child, &status, 0, &usage) == child && status == 0);
  return usage.ru_maxrss;
}

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_BENCH_RUN_PROGRAM_H_
