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

// Gets the number of bytes that were extracted since its last call: about once a second, and at
// the end of each entry.
using ProgressCallback = base::RepeatingCallback<void(uint64_t bytes)>;

// Walks once through the entries of a zip archive, which may stand behind other data:
//
//   ZipReader reader;
//   if (!reader.OpenFromPlatformFile(fd)) return false;
//   while (const ZipReader::Entry* entry = reader.Next()) ...
//   return reader.ok();
//
// The archive may be hostile. Every failure is logged. Blocks; used by one sequence at a time.
class ZipReader {
 public:
  struct Entry {
    // As stored, in the archive's encoding.
    std::string raw_path;
    // Can't lead out of a directory: a leading "/" becomes "ROOT", ".." becomes "UP" and "."
    // becomes "DOT". Control characters and those of "*:<>?\| become U+FFFD.
    base::FilePath path;
    // Negative if the archive states more than a file can hold.
    int64_t uncompressed_size = 0;
    // Nothing if the archive has no usable time.
    std::optional<base::Time> last_modified;
    bool is_directory = false;
    // A file without a name of its own: "", "a/." or "a/..".
    bool is_unsafe = false;
    bool is_encrypted = false;
    bool uses_aes_encryption = false;
    uint32_t posix_mode = 0;  // The nine permission bits.
    bool is_symbolic_link = false;
  };

  // `encoding` is that of the names, UTF-8 if empty.
  explicit ZipReader(std::string encoding = {}, std::string password = {});
  ZipReader(const ZipReader&) = delete;
  ZipReader& operator=(const ZipReader&) = delete;
  ~ZipReader();

  // The descriptor stays the caller's, and so does its position.
  bool OpenFromPlatformFile(base::PlatformFile fd);
  void Close();

  // Makes the next entry the current one, until the next call. Null at the end and after an error.
  const Entry* Next();
  // Whether the archive is open and `Next` has met no error.
  bool ok() const { return ok_; }

  // These succeed only if the whole entry was written, with the length and the checksum that the
  // archive states; more than that length is never written. An entry that is longer than `limit`
  // fails after so many bytes, and every entry fails with a limit of 0.
  bool ExtractCurrentEntry(WriterDelegate& writer, uint64_t limit = UINT64_MAX);
  bool ExtractCurrentEntryWithListener(WriterDelegate& writer, const ProgressCallback& progress);
  // Here a directory, and a limit of 0, give the empty string and true.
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
