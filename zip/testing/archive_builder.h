#ifndef ZIP_TESTING_ARCHIVE_BUILDER_H_
#define ZIP_TESTING_ARCHIVE_BUILDER_H_

#include <stdint.h>
#include <sys/stat.h>

#include <optional>
#include <string>
#include <vector>

// Makes zip archives that no tool would make.
namespace zip::testing {

struct TestEntry {
  std::string name;
  std::string content;
  uint32_t mode = S_IFREG | 0644;
  // In place of the true ones.
  std::optional<uint32_t> stated_size;
  std::optional<uint32_t> stated_checksum;
  std::string extra_field;
};

inline TestEntry Link(std::string name, std::string target) {
  return {std::move(name), std::move(target), S_IFLNK | 0777};
}

// All entries are deflated, and have no date.
std::string BuildArchive(const std::vector<TestEntry>& entries);

// A deflate stream, or with 31 `window_bits` a gzip stream. The numbers are zlib's.
std::string Deflate(const std::string& content, int level = 6, int strategy = 0,
                    int window_bits = -15);

// `value` in so many bytes, the lowest first.
std::string LittleEndian(uint64_t value, int size);

}  // namespace zip::testing

#endif  // ZIP_TESTING_ARCHIVE_BUILDER_H_
