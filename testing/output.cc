/*
 * Reads what processes write to a pipe, and splits text into lines that tests can compare.
 */
#include "testing/output.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>

namespace testing {

std::string ReadAll(int fd) {
  constexpr int kPatienceInMilliseconds = 60'000;
  std::string text;
  while (true) {
    pollfd ready = {fd, POLLIN, 0};
    // The wait starts anew for each chunk, so a slow writer can take longer than this in total.
    if (poll(&ready, 1, kPatienceInMilliseconds) <= 0) return text + "(timed out)";
    char chunk[4096];
    const ssize_t size = read(fd, chunk, sizeof(chunk));
    if (size <= 0) return text;
    text.append(chunk, static_cast<size_t>(size));
  }
}

std::vector<std::string> LinesOf(std::string_view text) {
  std::vector<std::string> lines;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    if (!line.empty()) lines.emplace_back(line);
    // The last line may lack a newline: for "ab", 3 is limited to 2.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
  }
  return lines;
}

}  // namespace testing
