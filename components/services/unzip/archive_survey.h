#ifndef COMPONENTS_SERVICES_UNZIP_ARCHIVE_SURVEY_H_
#define COMPONENTS_SERVICES_UNZIP_ARCHIVE_SURVEY_H_

#include <stdint.h>

#include "base/files/file.h"

// Examines a zip archive before anything is extracted. All functions that read an archive block.
namespace unzip {

// The encoding of the names in an archive. The numbers are passed between processes.
enum class Encoding : int32_t { kShiftJis = 11, kUnknown = 23 };

// Returns the encoding's name for `zip::ZipExtractOptions`. For `kUnknown`, returns an empty
// string, which stands for UTF-8.
const char* NameOf(Encoding encoding);

// Guesses the encoding from the first 100,000 bytes of the entries' names.
Encoding DetectEncoding(const base::File& archive);

struct ExtractedInfo {
  bool operator==(const ExtractedInfo&) const = default;

  // False if the archive can't be read to its end, or if it states a total size above the largest
  // possible file size. The other members then describe only the entries before the error.
  bool size_is_valid = false;
  uint64_t total_size = 0;
  // Whether at least one entry is encrypted.
  bool is_encrypted = false;
  bool uses_aes_encryption = false;
};

ExtractedInfo GetExtractedSize(const base::File& archive);

}  // namespace unzip

#endif  // COMPONENTS_SERVICES_UNZIP_ARCHIVE_SURVEY_H_
