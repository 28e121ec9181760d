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

// Reads the format of zip archives. An archive may be untrusted, so every size and offset in it is
// checked before it is used.
namespace zip {

// An entry (a file, directory or link) as the archive's central directory describes it.
struct StoredEntry {
  static constexpr uint16_t kAesMethod = 99;

  bool is_encrypted() const { return flags & 1; }

  // The path. It is in UTF-8 if the archive has a separate Unicode name for the entry, and
  // otherwise in the archive's encoding.
  std::string name;
  uint16_t flags = 0;
  uint16_t method = 0;
  // The local time and date of the last change, in the format of FAT file systems.
  uint16_t time = 0;
  uint16_t date = 0;
  // The lower 32 bits of the Unix time of the last change, which most packers store. The upper bits
  // can be derived from `date`.
  std::optional<uint32_t> unix_time;
  uint32_t checksum = 0;
  uint64_t packed_size = 0;
  uint64_t size = 0;
  uint32_t attributes = 0;
  uint64_t offset = 0;
};

class Archive {
 public:
  // Finds the central directory at the end of the file `fd`. There may be other data before the
  // archive, such as the header of a package: the start of the archive is computed from the records
  // at its end. Duplicates `fd`, so the caller may close it. Returns std::nullopt if there is no
  // archive or its end records contradict each other.
  static std::optional<Archive> Open(int fd);

  // Returns whether all entries of the central directory have been read.
  bool IsAtEnd() const;
  // Reads the next entry of the central directory. Returns std::nullopt if the entry is damaged or
  // missing.
  std::optional<StoredEntry> ReadEntry();

 private:
  friend class EntryData;

  base::ScopedFD fd_;
  uint64_t start_ = 0;  // The position in the file from which the archive counts its offsets.
  uint64_t directory_start_ = 0;  // The contents of all entries end before this position.
  uint64_t directory_end_ = 0;
  // The position of the next entry in the central directory.
  uint64_t next_ = 0;
  uint64_t entries_read_ = 0;
  uint64_t entry_count_ = 0;  // As the archive states it. See `IsAtEnd`.
};

// Reads the content of one entry, decrypted and decompressed. The archive must outlive this object.
class EntryData {
 public:
  EntryData(const Archive& archive, const StoredEntry& entry, std::string_view password);
  EntryData(const EntryData&) = delete;
  EntryData& operator=(const EntryData&) = delete;
  ~EntryData();

  // Writes the next bytes of the content to `output` and returns their number. Returns 0 at the end
  // of the entry and after an error. In total, never returns more than `StoredEntry::size` bytes.
  size_t Read(std::span<uint8_t> output);
  // Returns a description of the error, or null if there was none. Once `Read` has returned 0
  // without an error, the size and the checksum of the content have been verified.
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
