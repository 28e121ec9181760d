#ifndef ZIP_ARCHIVE_H_
#define ZIP_ARCHIVE_H_

#include <stdint.h>
#include <zlib.h>

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/core/scoped_fd.h"

// The format of zip archives. An archive may be hostile: whatever it states is only compared, and
// nothing outside its file is ever read.
namespace zip {

// What the archive's directory states of an entry.
struct StoredEntry {
  static constexpr uint16_t kAesMethod = 99;

  bool is_encrypted() const { return flags & 1; }

  std::string name;  // In the archive's encoding; its Unicode form, if that is given as well.
  uint16_t flags = 0;
  uint16_t method = 0;
  uint16_t time = 0;  // As of a FAT file system, like the date: local time.
  uint16_t date = 0;
  // The lower bits of the Unix time, which most packers add: the others follow from the date.
  std::optional<uint32_t> unix_time;
  uint32_t checksum = 0;
  uint64_t packed_size = 0;
  uint64_t size = 0;
  uint32_t attributes = 0;
  uint64_t offset = 0;
};

class Archive {
 public:
  // Finds the directory at the end of a file, of which it keeps a descriptor of its own. The
  // archive may stand behind other data, the header of a package for example: only its own end
  // records decide where it begins. Nothing if there are none, or if they can't be right.
  static std::optional<Archive> Open(int fd);

  // Whether all entries of the directory have been read.
  bool IsAtEnd() const;
  // Reads the next one; nothing if it is damaged or missing.
  std::optional<StoredEntry> ReadEntry();

 private:
  friend class EntryData;

  base::ScopedFD fd_;
  uint64_t start_ = 0;            // Offsets count from here.
  uint64_t directory_start_ = 0;  // All data ends before it.
  uint64_t directory_end_ = 0;
  uint64_t next_ = 0;
  uint64_t entries_read_ = 0;
  uint64_t entry_count_ = 0;  // As the archive states it.
};

// The content of an entry. The archive must outlive it.
class EntryData {
 public:
  EntryData(const Archive& archive, const StoredEntry& entry, std::string_view password);
  EntryData(const EntryData&) = delete;
  EntryData& operator=(const EntryData&) = delete;
  ~EntryData();

  // Writes the next bytes into `output` and tells how many they are: 0 at the end of the entry, and
  // after an error. Never gives more than the length that the archive states.
  size_t Read(std::span<uint8_t> output);
  // Null if all went well so far: at the end, the length and the checksum are right too.
  const char* error() const { return error_; }

 private:
  class Cipher;

  void FindData(const Archive& archive, const StoredEntry& entry);
  size_t ReadPacked(std::span<uint8_t> output);
  size_t Inflate(std::span<uint8_t> output);

  const int fd_;
  uint64_t position_ = 0;
  uint64_t packed_left_ = 0;
  uint64_t left_;
  const uint32_t stated_checksum_;
  uint32_t checksum_ = 0;
  std::unique_ptr<Cipher> cipher_;  // Null if the entry isn't encrypted.
  z_stream stream_ = {};
  std::unique_ptr<uint8_t[]> packed_;  // Null if the entry isn't compressed.
  bool stream_has_ended_ = false;
  const char* error_ = nullptr;
};

}  // namespace zip

#endif  // ZIP_ARCHIVE_H_
