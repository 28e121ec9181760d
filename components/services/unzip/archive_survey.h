#ifndef COMPONENTS_SERVICES_UNZIP_ARCHIVE_SURVEY_H_
#define COMPONENTS_SERVICES_UNZIP_ARCHIVE_SURVEY_H_

#include <stdint.h>

#include "base/files/file.h"

// What the directory of a zip archive tells before anything is extracted. Both functions block.
namespace unzip {

// The numbers are passed between processes.
enum class Encoding : int32_t { kShiftJis = 11, kUnknown = 23 };

// The name for `zip::ZipExtractOptions`: empty, which stands for UTF-8, if it is unknown.
const char* NameOf(Encoding encoding);

// A guess from the first 100,000 bytes of the entries' names.
Encoding DetectEncoding(const base::File& archive);

struct ExtractedInfo {
  bool operator==(const ExtractedInfo&) const = default;

  // False if the archive can't be read to its end, or states more than a file can hold. The other
  // members are about the entries before that.
  bool size_is_valid = false;
  uint64_t total_size = 0;
  // Whether any entry is.
  bool is_encrypted = false;
  bool uses_aes_encryption = false;
};

ExtractedInfo GetExtractedSize(const base::File& archive);

}  // namespace unzip

#endif  // COMPONENTS_SERVICES_UNZIP_ARCHIVE_SURVEY_H_
