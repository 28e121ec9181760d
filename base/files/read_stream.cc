#include "base/files/read_stream.h"

#include <sys/stat.h>

#include <algorithm>

#include "base/core/scoped_blocking_call.h"

namespace base {

bool ReadStreamToSpanWithMaxSize(FILE* stream, size_t max_size,
                                 const std::function<std::span<uint8_t>(size_t)>& resize) {
  constexpr size_t kSmallFile = 4095, kLargeFile = 1 << 30, kNextChunk = 1 << 16;
  if (!stream) return false;
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  fseek(stream, 0, SEEK_SET);
  struct stat info;
  const bool has_size = fstat(fileno(stream), &info) == 0 && info.st_size > 0;
  const size_t hint = has_size ? static_cast<size_t>(info.st_size) : kSmallFile;

  size_t size = 0;
  // Reads one byte more than `max_size` allows, to notice a stream that is too long.
  for (size_t chunk = std::min({hint, max_size, kLargeFile}) + 1;; chunk = kNextChunk) {
    const size_t count = fread(resize(size + chunk).subspan(size).data(), 1, chunk, stream);
    size += count;
    if (count < chunk || size > max_size) break;
  }
  resize(std::min(size, max_size));
  return size <= max_size && !ferror(stream);
}

}  // namespace base
