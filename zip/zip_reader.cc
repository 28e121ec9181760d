/*
 * Walks through an archive and copies the content of entries to writers. `Next` loads a header
 * into `stored_entry_` and derives `entry_` from it, with a decoded and rewritten path; `Extract`
 * then works on this pair. Opening sets `ok_`, and a failure in `Next` clears it until the archive
 * is opened again. A failed extraction leaves it set, so `Next` can still be called.
 */
#include "zip/zip_reader.h"

#include <sys/stat.h>

#include <algorithm>
#include <optional>
#include <string_view>
#include <utility>

#include "base/core/scoped_blocking_call.h"
#include "base/strings/codepage.h"
#include "base/strings/string_split.h"
#include "base/strings/utf_string_conversions.h"
#include "zip/redact.h"

namespace zip {

namespace {

constexpr size_t kBufferSize = 256 * 1024;
constexpr base::TimeDelta kProgressPeriod = base::Seconds(1);

void AppendComponent(std::string_view component, std::string* path) {
  constexpr std::string_view kForbidden = "\"*:<>?\\|";
  for (const char c : component) {
    // Without the cast, bytes of non-ASCII characters would be negative where char is signed, and
    // would count as control characters. Checking single bytes works because UTF-8 has no byte
    // below 0x80 inside a longer character.
    if (static_cast<uint8_t>(c) < 0x20 || kForbidden.find(c) != kForbidden.npos) {
      base::WriteUnicodeCharacter(base::kReplacementCharacter, path);
    } else {
      *path += c;
    }
  }
}

void Normalize(std::string_view name, ZipReader::Entry* entry) {
  std::string path = name.starts_with('/') ? "ROOT" : "";
  entry->is_directory = name.ends_with('/');
  entry->is_unsafe = path.empty();
  for (const std::string_view component : base::SplitStringToViews(
           name, "/", base::WhitespaceHandling::kKeep, base::SplitResult::kNonEmpty)) {
    if (!path.empty()) path += '/';
    // Each pass overwrites the flag, so only the last component decides: it is false for "../x"
    // and true for "x/..".
    entry->is_unsafe = component == ".." || component == ".";
    AppendComponent(component == ".." ? "UP" : component == "." ? "DOT" : component, &path);
  }
  // A directory needs no file name, so "a/../" becomes "a/UP/" with the flag cleared.
  if (entry->is_directory) {
    path += '/';
    entry->is_unsafe = false;
  }
  entry->path = base::FilePath(path);
}

std::optional<base::Time> LastModified(const StoredEntry& entry) {
  // For example, a date of 0x5921 has 44, 9 and 1 in its three parts, which means 2024-09-01. A
  // date of 0 has month 0 and is rejected below.
  const base::Time::Exploded date = {.year = 1980 + (entry.date >> 9),
                                     .month = entry.date >> 5 & 15,
                                     .day_of_month = entry.date & 31,
                                     .hour = entry.time >> 11,
                                     .minute = entry.time >> 5 & 63,
                                     .second = 2 * (entry.time & 31)};
  base::Time time;
  const bool has_date = base::Time::FromExploded(/*is_local=*/true, date, &time);
  if (!entry.unix_time) return has_date ? std::optional(time) : std::nullopt;
  // `unix_time` has only the lower 32 bits of the time. Of all times with these lower bits, this
  // returns the one that is nearest to the date in the archive, or to 1970 if the archive has no
  // valid date.
  const int64_t near = has_date ? (time - base::Time::UnixEpoch()).InSeconds() : 0;
  // The subtraction wraps modulo 2^32, and the cast turns the result into a signed distance.
  // Without a valid date, 0xFFFFFFFF becomes -1, one second before 1970.
  const auto difference = static_cast<int32_t>(*entry.unix_time - static_cast<uint32_t>(near));
  return base::Time::UnixEpoch() + base::Seconds(near + difference);
}

}  // namespace

ZipReader::ZipReader(std::string encoding, std::string password)
    : encoding_(encoding.empty() ? "UTF-8" : std::move(encoding)), password_(std::move(password)) {}

ZipReader::~ZipReader() = default;

bool ZipReader::OpenFromPlatformFile(base::PlatformFile fd) {
  const base::ScopedBlockingCall blocking_call(FROM_HERE, base::BlockingType::kMayBlock);
  Close();
  archive_ = Archive::Open(fd);
  ok_ = archive_.has_value();
  LOG_IF(ERROR, !ok_) << "Cannot open ZIP from file handle " << fd;
  return ok_;
}

void ZipReader::Close() {
  archive_.reset();
  ok_ = false;
  entry_ = Entry();
}

const ZipReader::Entry* ZipReader::Next() {
  // The end of the archive leaves `ok_` true, which tells it apart from an error.
  if (!ok_ || archive_->IsAtEnd()) return nullptr;
  ok_ = ReadEntry();
  return ok_ ? &entry_ : nullptr;
}

bool ZipReader::ReadEntry() {
  std::optional<StoredEntry> stored = archive_->ReadEntry();
  if (!stored) {
    LOG(ERROR) << "Cannot get entry from ZIP";
    return false;
  }
  stored_entry_ = std::move(*stored);
  const std::optional<std::u16string> name =
      base::CodepageToUTF16(stored_entry_.name, encoding_.c_str());
  if (!name) {
    LOG(ERROR) << "Cannot convert path from encoding " << encoding_;
    return false;
  }
  // Keeps the file type bits, which `S_ISLNK` needs and the mask 0777 removes.
  const mode_t mode = stored_entry_.attributes >> 16;
  entry_ = {.raw_path = stored_entry_.name,
            .uncompressed_size = static_cast<int64_t>(stored_entry_.size),
            .last_modified = LastModified(stored_entry_),
            .is_encrypted = stored_entry_.is_encrypted(),
            .uses_aes_encryption =
                stored_entry_.is_encrypted() && stored_entry_.method == StoredEntry::kAesMethod,
            .posix_mode = mode & 0777,
            .is_symbolic_link = S_ISLNK(mode)};
  // Must follow the assignment above, which resets the fields that this sets. The name is UTF-8 by
  // now, so no byte of another encoding can pass for a slash.
  Normalize(base::UTF16ToUTF8(*name), &entry_);
  return true;
}

bool ZipReader::ExtractCurrentEntry(WriterDelegate& writer, uint64_t limit) {
  return Extract(writer, limit, nullptr);
}

bool ZipReader::ExtractCurrentEntryWithListener(WriterDelegate& writer,
                                                const ProgressCallback& progress) {
  return Extract(writer, UINT64_MAX, progress);
}

bool ZipReader::ExtractCurrentEntryToString(uint64_t limit, std::string* output) {
  output->clear();
  StringWriterDelegate writer(output);
  // The first two conditions skip `Extract`, so nothing is opened or verified for them. After a
  // failure, `*output` keeps what was written until then.
  return limit == 0 || entry_.is_directory || ExtractCurrentEntry(writer, limit);
}

bool ZipReader::Extract(WriterDelegate& writer, uint64_t limit, const ProgressCallback& progress) {
  CHECK(ok_);
  const base::ScopedBlockingCall blocking_call(FROM_HERE, base::BlockingType::kMayBlock);
  EntryData data(*archive_, stored_entry_, password_);
  if (data.error()) {
    LOG(ERROR) << "Cannot open file " << Redact{entry_.path} << " from ZIP: " << data.error();
    return false;
  }
  // Comes after the check for errors, so that an entry that can't be opened creates no output
  // file.
  if (!writer.PrepareOutput()) return false;

  const bool is_complete = limit > 0 && CopyData(data, writer, limit, progress);
  if (is_complete) {
    writer.SetPosixFilePermissions(entry_.posix_mode);
    // Comes after the last write, because writing would change the time again.
    if (entry_.last_modified) writer.SetTimeModified(*entry_.last_modified);
  } else {
    writer.OnError();
  }
  // Also runs after a failed copy. Reports 0 if `CountProgress` has just reported the last piece.
  if (progress) progress.Run(std::exchange(unreported_bytes_, 0));
  return is_complete;
}

bool ZipReader::CopyData(EntryData& data, WriterDelegate& writer, uint64_t limit,
                         const ProgressCallback& progress) {
  buffer_.resize(kBufferSize);
  while (const size_t count = data.Read(buffer_)) {
    if (progress) CountProgress(count, progress);
    // With 5 bytes and a limit of 4, this writes 4 bytes and fails. With a limit of 5, `limit`
    // drops to 0, but the next `Read` returns 0 and the loop ends normally.
    const size_t allowed = std::min<uint64_t>(count, limit);
    limit -= allowed;
    if (!writer.WriteBytes(std::span(buffer_).first(allowed)) || allowed < count) return false;
  }
  // `Read` returns 0 at the end as well as after an error.
  if (!data.error()) return true;
  LOG(ERROR) << "Cannot read file " << Redact{entry_.path} << " from ZIP: " << data.error();
  return false;
}

void ZipReader::CountProgress(uint64_t bytes, const ProgressCallback& progress) {
  unreported_bytes_ += bytes;
  const base::TimeTicks now = base::TimeTicks::Now();
  // The first piece is reported at once, since the time starts at the reader's construction. It
  // carries over from entry to entry.
  if (now < next_report_time_) return;
  next_report_time_ = now + kProgressPeriod;
  progress.Run(std::exchange(unreported_bytes_, 0));
}

}  // namespace zip
