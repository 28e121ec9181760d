#include "base/files/file_util.h"

#include <unistd.h>

#include <algorithm>

#include "base/core/scoped_blocking_call.h"
#include "base/files/file.h"

namespace base {
namespace {

// Appends the rest of the file to `text`, up to `max_size` bytes; false when there are more or
// reading fails. The length that the file states is only a hint: some state none.
bool ReadToEnd(File& file, size_t max_size, std::string& text) {
  constexpr size_t kSmallFile = 4095, kLargeFile = 1 << 30, kNextChunk = 1 << 16;
  const int64_t length = file.GetLength();
  const size_t hint = length > 0 ? static_cast<size_t>(length) : kSmallFile;
  // One byte more than is wanted tells a file that is too long.
  size_t chunk = std::min({hint, max_size, kLargeFile}) + 1;
  while (true) {
    const size_t before = text.size();
    text.resize(before + chunk);
    const int count = file.ReadAtCurrentPos(text.data() + before, static_cast<int>(chunk));
    text.resize(before + std::max(count, 0));
    if (text.size() > max_size) {
      text.resize(max_size);
      return false;
    }
    if (count <= 0) return count == 0;
    chunk = kNextChunk;
  }
}

}  // namespace

bool PathExists(const FilePath& path) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  return access(path.value().c_str(), F_OK) == 0;
}

bool ReadFileToString(const FilePath& path, std::string* contents) {
  return ReadFileToStringWithMaxSize(path, contents, std::string::npos);
}

bool ReadFileToStringWithMaxSize(const FilePath& path, std::string* contents, size_t max_size) {
  std::string text;
  File file(path, File::FLAG_OPEN | File::FLAG_READ);
  const bool complete = file.IsValid() && ReadToEnd(file, max_size, text);
  if (contents) *contents = std::move(text);
  return complete;
}

}  // namespace base
