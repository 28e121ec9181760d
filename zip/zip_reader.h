#ifndef ZIP_ZIP_READER_H_
#define ZIP_ZIP_READER_H_

#include <stdint.h>

#include <optional>
#include <string>
#include <vector>

#include "base/core/time_ticks.h"
#include "base/files/file.h"
#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "base/time/time.h"
#include "zip/archive.h"
#include "zip/writer_delegate.h"

namespace zip {

// Receives the number of bytes that were extracted since the previous call. It is called about once
// a second and at the end of each entry.
using ProgressCallback = base::RepeatingCallback<void(uint64_t bytes)>;

// Reads the entries of a zip archive one after another:
//
//   ZipReader reader;
//   if (!reader.OpenFromPlatformFile(fd)) return false;
//   while (const ZipReader::Entry* entry = reader.Next()) ...
//   return reader.ok();
//
// The archive may be untrusted. The file may have other data before the archive, such as the header
// of a package. Every error in the archive is logged. The functions block. Not thread-safe.
class ZipReader {
 public:
  struct Entry {
    // The path as the archive stores it.
    std::string raw_path;
    // The path in a safe form: appended to a directory, it never leads out of that directory. A
    // leading "/" becomes "ROOT", ".." becomes "UP" and "." becomes "DOT". Control characters
    // become U+FFFD, and so does each of the characters `"*:<>?\|`.
    base::FilePath path;
    // Negative if the archive states a size above the largest possible file size.
    int64_t uncompressed_size = 0;
    // std::nullopt if the archive has no valid time for this entry.
    std::optional<base::Time> last_modified;
    bool is_directory = false;
    // Whether this is a file whose path has no usable file name, such as "", "a/." or "a/..".
    bool is_unsafe = false;
    bool is_encrypted = false;
    bool uses_aes_encryption = false;
    uint32_t posix_mode = 0;  // Only the nine permission bits.
    bool is_symbolic_link = false;
  };

  // All names in the archive are decoded as `encoding`. Empty means UTF-8.
  explicit ZipReader(std::string encoding = {}, std::string password = {});
  ZipReader(const ZipReader&) = delete;
  ZipReader& operator=(const ZipReader&) = delete;
  ~ZipReader();

  // Opens the archive in the file `fd`. The caller keeps `fd` and may close it afterwards; its file
  // position doesn't change.
  bool OpenFromPlatformFile(base::PlatformFile fd);
  void Close();

  // Reads the next entry and makes it the current one. The result is valid until the next call.
  // Returns null at the end of the archive and after an error.
  const Entry* Next();
  // Returns whether the archive is open and `Next` has met no error.
  bool ok() const { return ok_; }

  // Writes the content of the current entry to `writer`. Returns true only if the content is
  // complete and has the size and the checksum that the archive states. Never writes more bytes
  // than that size.
  //
  // An entry that is longer than `limit` fails after `limit` bytes. With a limit of 0, every entry
  // fails.
  bool ExtractCurrentEntry(WriterDelegate& writer, uint64_t limit = UINT64_MAX);
  bool ExtractCurrentEntryWithListener(WriterDelegate& writer, const ProgressCallback& progress);
  // Replaces `*output` with the content of the current entry. Unlike `ExtractCurrentEntry`, it
  // returns true with an empty string for directories and if `limit` is 0.
  bool ExtractCurrentEntryToString(uint64_t limit, std::string* output);

 private:
  bool ReadEntry();
  bool Extract(WriterDelegate& writer, uint64_t limit, const ProgressCallback& progress);
  bool CopyData(EntryData& data, WriterDelegate& writer, uint64_t limit,
                const ProgressCallback& progress);
  void CountProgress(uint64_t bytes, const ProgressCallback& progress);

  const std::string encoding_;
  const std::string password_;
  std::optional<Archive> archive_;
  bool ok_ = false;
  StoredEntry stored_entry_;
  Entry entry_;
  std::vector<uint8_t> buffer_;
  base::TimeTicks next_report_time_ = base::TimeTicks::Now();
  uint64_t unreported_bytes_ = 0;
};

}  // namespace zip

#endif  // ZIP_ZIP_READER_H_
