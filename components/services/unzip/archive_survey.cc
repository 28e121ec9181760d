/*
 * Walks through the entries of a zip archive to learn the encoding of their names and their total
 * size, without extracting them. For the encoding, the raw names are joined into one sample for
 * ICU's charset detector, which has more to go on than with a single name. The size is the sum of
 * what the entries state.
 */
#include "components/services/unzip/archive_survey.h"

#include <unicode/ucsdet.h>

#include <string>
#include <string_view>

#include "base/diagnostics/logging.h"
#include "zip/zip_reader.h"

namespace unzip {
namespace {

using zip::ZipReader;

constexpr size_t kMaxSampleSize = 100'000;

bool Open(const base::File& archive, ZipReader& reader) {
  if (reader.OpenFromPlatformFile(archive.GetPlatformFile())) return true;
  LOG(ERROR) << "Cannot decode ZIP archive from file handle " << archive.GetPlatformFile();
  return false;
}

std::string CollectNames(const base::File& archive) {
  std::string names;
  ZipReader reader;
  if (!Open(archive, reader)) return names;
  while (const ZipReader::Entry* entry = reader.Next()) {
    // Takes whole names only: after 99,990 bytes, a name of 10 bytes still fits, but one of 11
    // ends the sample. `names` never exceeds the limit, so the subtraction can't wrap.
    if (entry->raw_path.size() > kMaxSampleSize - names.size()) break;
    names += entry->raw_path;
  }
  LOG_IF(ERROR, names.empty()) << "Cannot extract filenames from ZIP archive";
  return names;
}

Encoding GuessEncoding(std::string_view text) {
  constexpr int kReliableConfidence = 50;
  // The ICU functions do nothing if `status` is already an error.
  UErrorCode status = U_ZERO_ERROR;
  const icu::LocalUCharsetDetectorPointer detector(ucsdet_open(&status));
  // The detector doesn't copy the text, which must stay unchanged until the detection is done.
  ucsdet_setText(detector.getAlias(), text.data(), static_cast<int32_t>(text.size()), &status);
  // The match belongs to the detector and must not be closed here.
  const UCharsetMatch* const match = ucsdet_detect(detector.getAlias(), &status);
  if (!match || U_FAILURE(status)) return Encoding::kUnknown;
  const std::string_view name = ucsdet_getName(match, &status);
  // Every other charset counts as unknown, however well it matches. The confidence is only logged
  // and doesn't change the result.
  const Encoding encoding =
      name == NameOf(Encoding::kShiftJis) ? Encoding::kShiftJis : Encoding::kUnknown;
  VLOG(1) << "Detected encoding: " << name << " (" << static_cast<int32_t>(encoding)
          << "), reliable: " << (ucsdet_getConfidence(match, &status) >= kReliableConfidence)
          << ", consumed bytes: " << text.size();
  return encoding;
}

}  // namespace

const char* NameOf(Encoding encoding) { return encoding == Encoding::kShiftJis ? "Shift_JIS" : ""; }

Encoding DetectEncoding(const base::File& archive) {
  const std::string names = CollectNames(archive);
  if (names.empty()) return Encoding::kUnknown;
  const Encoding encoding = GuessEncoding(names);
  LOG_IF(ERROR, encoding == Encoding::kUnknown)
      << "Cannot detect encoding of filenames in ZIP archive";
  return encoding;
}

ExtractedInfo GetExtractedSize(const base::File& archive) {
  ExtractedInfo info;
  ZipReader reader;
  if (!Open(archive, reader)) return info;
  while (const ZipReader::Entry* entry = reader.Next()) {
    // A negative size becomes a huge unsigned number, which is refused as well.
    const auto size = static_cast<uint64_t>(entry->uncompressed_size);
    // The total never exceeds `INT64_MAX`, so neither this subtraction nor the sum can overflow.
    // After an entry of 3 bytes, one that states `INT64_MAX` is refused and the total stays 3.
    if (size > INT64_MAX - info.total_size) {
      LOG(ERROR) << "ZIP bad size info from file handle " << archive.GetPlatformFile();
      return info;
    }
    info.total_size += size;
    info.is_encrypted |= entry->is_encrypted;
    info.uses_aes_encryption |= entry->uses_aes_encryption;
  }
  // `Next` returns null at the end as well as after an error, and `ok` tells them apart.
  info.size_is_valid = reader.ok();
  return info;
}

}  // namespace unzip
