#ifndef TESTING_EVENTUALLY_H_
#define TESTING_EVENTUALLY_H_

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <iostream>

namespace testing {

// Waits until `condition` returns true. Use this for conditions that depend on other threads or
// processes:
//
//   ASSERT_TRUE(Eventually([&] { return server.downloads().size() == 2; }));
//
// Times out after five minutes, which is more than a build with sanitizers needs on a busy machine.
// Then returns false and prints the line of the call, since a caller in a child process or on
// another thread may not be able to report the failure.
template <typename Condition>
[[nodiscard]] bool Eventually(Condition condition, const char* file = __builtin_FILE(),
                              int line = __builtin_LINE()) {
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(5);
  for (useconds_t pause = 1; !condition(); pause = std::min<useconds_t>(2 * pause, 10'000)) {
    if (std::chrono::steady_clock::now() > deadline) {
      std::cerr << file << ":" << line << ": timed out" << std::endl;
      return false;
    }
    usleep(pause);
  }
  return true;
}

}  // namespace testing

#endif  // TESTING_EVENTUALLY_H_
