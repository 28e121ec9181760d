#ifndef TESTING_OUTPUT_H_
#define TESTING_OUTPUT_H_

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

// Functions that collect what the tested code and its processes write.
namespace testing {

// Returns what `action` writes to standard error. In tests, this includes the log.
template <typename Action>
std::string StderrOf(Action action) {
  internal::CaptureStderr();
  action();
  return internal::GetCapturedStderr();
}

// Reads a pipe until all of its writers have closed it. Gives up when nothing has arrived for a
// minute, and then adds a note to the text.
std::string ReadAll(int fd);

// Returns the lines of `text`, without the empty ones.
std::vector<std::string> LinesOf(std::string_view text);

}  // namespace testing

#endif  // TESTING_OUTPUT_H_
