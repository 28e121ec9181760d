#include "zip/archive_start.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <string_view>

namespace zip {
namespace {

// An archive ends with its directory, for zip64 a record and a locator, the end record, a comment.
struct Record {
  std::string_view signature;
  size_t size;
};
constexpr Record kZip64End = {"PK\6\6", 56};
constexpr Record kZip64Locator = {"PK\6\7", 20};
constexpr Record kEnd = {"PK\5\6", 22};
constexpr size_t kMaxCommentSize = 0xFFFF;

uint64_t ReadNumber(std::string_view bytes, size_t offset, size_t size) {
  uint64_t number = 0;
  while (size-- > 0) number = number << 8 | static_cast<uint8_t>(bytes[offset + size]);
  return number;
}

// The last one that has room for its comment.
std::optional<size_t> FindEndRecord(std::string_view tail) {
  if (tail.size() < kEnd.size) return std::nullopt;
  for (size_t at = tail.size() - kEnd.size + 1; at-- > 0;) {
    if (tail.substr(at).starts_with(kEnd.signature) &&
        ReadNumber(tail, at + 20, 2) <= tail.size() - at - kEnd.size)
      return at;
  }
  return std::nullopt;
}

bool EndsAt(std::string_view tail, size_t end, const Record& record) {
  return end >= record.size && tail.substr(end - record.size).starts_with(record.signature);
}

}  // namespace

std::optional<uint64_t> FindArchiveStart(int fd) {
  struct stat info;
  if (fstat(fd, &info) != 0) return std::nullopt;
  constexpr off_t kMaxTailSize = kZip64End.size + kZip64Locator.size + kEnd.size + kMaxCommentSize;
  std::string tail(std::min(info.st_size, kMaxTailSize), '\0');
  const uint64_t tail_start = info.st_size - tail.size();
  if (TEMP_FAILURE_RETRY(pread(fd, tail.data(), tail.size(), tail_start)) != std::ssize(tail))
    return std::nullopt;
  const std::optional<size_t> end = FindEndRecord(tail);
  if (!end) return std::nullopt;

  // Where the directory ends in the file, and where the archive says that it does.
  uint64_t actual = tail_start + *end;
  uint64_t stated = ReadNumber(tail, *end + 12, 4) + ReadNumber(tail, *end + 16, 4);
  if (EndsAt(tail, *end, kZip64Locator) && EndsAt(tail, *end - kZip64Locator.size, kZip64End)) {
    actual -= kZip64Locator.size + kZip64End.size;
    stated = ReadNumber(tail, *end - kZip64Locator.size + 8, 8);
  }
  if (stated > actual) return std::nullopt;
  return actual - stated;
}

}  // namespace zip
