#ifndef ZIP_TESTING_ARCHIVE_BUILDER_H_
#define ZIP_TESTING_ARCHIVE_BUILDER_H_

#include <stdint.h>
#include <sys/stat.h>

#include <optional>
#include <string>
#include <vector>

// Builds zip archives for tests, including malformed ones that no packer would write.
namespace zip::testing {

struct TestEntry {
  std::string name;
  std::string content;
  uint32_t mode = S_IFREG | 0644;
  // If set, the archive states these values instead of the true size and checksum.
  std::optional<uint32_t> stated_size;
  std::optional<uint32_t> stated_checksum;
  std::string extra_field;
};

inline TestEntry Link(std::string name, std::string target) {
  return {std::move(name), std::move(target), S_IFLNK | 0777};
}

// Builds an archive whose entries are all compressed with deflate and have no date.
std::string BuildArchive(const std::vector<TestEntry>& entries);

// Compresses `content` with zlib, whose documentation explains the numbers. `window_bits` decides
// the format: -15 gives a raw deflate stream, 15 a zlib stream and 31 a gzip stream.
std::string Deflate(const std::string& content, int level = 6, int strategy = 0,
                    int window_bits = -15);

// Returns the lowest `size` bytes of `value`, the lowest byte first.
std::string LittleEndian(uint64_t value, int size);

}  // namespace zip::testing

#endif  // ZIP_TESTING_ARCHIVE_BUILDER_H_
