#ifndef TESTING_OUTPUT_H_
#define TESTING_OUTPUT_H_

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

// What the tested code and its processes write.
namespace testing {

// What `action` writes to standard error, which is where log records go in tests.
template <typename Action>
std::string StderrOf(Action action) {
  internal::CaptureStderr();
  action();
  return internal::GetCapturedStderr();
}

// All that comes through a pipe until nobody can write to it any more. Gives up, and says so in the
// text, once nothing has come for a minute.
std::string ReadAll(int fd);

// The lines of `text`, without the empty ones.
std::vector<std::string> LinesOf(std::string_view text);

}  // namespace testing

#endif  // TESTING_OUTPUT_H_
