#include "zip/zip_reader.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>

// libzip has a structure with the name of our namespace.
#define zip libzip_archive
#include <zip.h>
#undef zip

#include <algorithm>
#include <optional>
#include <string_view>
#include <utility>

#include "base/core/scoped_blocking_call.h"
#include "base/strings/codepage.h"
#include "base/strings/string_split.h"
#include "base/strings/utf_string_conversions.h"
#include "zip/archive_start.h"
#include "zip/redact.h"

namespace zip {

struct ZipReader::Archive {
  ~Archive() { zip_discard(handle); }
  zip_t* handle = nullptr;
};

struct ZipReader::EntryData {
  ~EntryData() {
    if (handle) zip_fclose(handle);
  }
  zip_file_t* handle = nullptr;
};

namespace {

constexpr size_t kBufferSize = 256 * 1024;
constexpr base::TimeDelta kProgressPeriod = base::Seconds(1);

// The part of the file that the archive takes, through a descriptor of its own.
zip_source_t* OpenSource(int fd, zip_error_t* error) {
  const std::optional<uint64_t> start = FindArchiveStart(fd);
  if (!start) {
    zip_error_set(error, ZIP_ER_NOZIP, 0);
    return nullptr;
  }
  base::ScopedFD copy(fcntl(fd, F_DUPFD_CLOEXEC, 0));
  FILE* const stream = copy.is_valid() ? fdopen(copy.get(), "rb") : nullptr;
  if (!stream) {
    zip_error_set(error, ZIP_ER_OPEN, errno);
    return nullptr;
  }
  std::ignore = copy.release();
  zip_source_t* const source = zip_source_filep_create(stream, *start, /*len=*/-1, error);
  if (!source) fclose(stream);
  return source;
}

void AppendComponent(std::string_view component, std::string* path) {
  constexpr std::string_view kForbidden = "\"*:<>?\\|";
  for (const char c : component) {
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
    entry->is_unsafe = component == ".." || component == ".";
    AppendComponent(component == ".." ? "UP" : component == "." ? "DOT" : component, &path);
  }
  if (entry->is_directory) {
    path += '/';
    entry->is_unsafe = false;
  }
  entry->path = base::FilePath(path);
}

// An archive's calendar begins with 1980. libzip makes an earlier day of a date that is all zero.
base::Time ToTime(time_t seconds) {
  const base::Time time = base::Time::UnixEpoch() + base::Seconds(seconds);
  base::Time::Exploded date;
  time.Explode(/*is_local=*/true, &date);
  return date.year < 1980 ? base::Time::UnixEpoch() : time;
}

}  // namespace

ZipReader::ZipReader(std::string encoding, std::string password)
    : encoding_(encoding.empty() ? "UTF-8" : std::move(encoding)), password_(std::move(password)) {}

ZipReader::~ZipReader() = default;

bool ZipReader::OpenFromPlatformFile(base::PlatformFile fd) {
  const base::ScopedBlockingCall blocking_call(FROM_HERE, base::BlockingType::kMayBlock);
  Close();
  zip_error_t error;
  zip_error_init(&error);
  zip_source_t* const source = OpenSource(fd, &error);
  if (zip_t* const handle = source ? zip_open_from_source(source, ZIP_RDONLY, &error) : nullptr) {
    archive_ = std::make_unique<Archive>();
    archive_->handle = handle;
    entry_count_ = zip_get_num_entries(handle, 0);
    ok_ = true;
  } else {
    LOG(ERROR) << "Cannot open ZIP from file handle " << fd << ": " << zip_error_strerror(&error);
    zip_source_free(source);
  }
  zip_error_fini(&error);
  return ok_;
}

void ZipReader::Close() {
  archive_.reset();
  entry_count_ = next_index_ = 0;
  ok_ = false;
  entry_ = Entry();
}

const ZipReader::Entry* ZipReader::Next() {
  if (!ok_ || next_index_ == entry_count_) return nullptr;
  ok_ = OpenEntry(next_index_++);
  return ok_ ? &entry_ : nullptr;
}

bool ZipReader::OpenEntry(uint64_t index) {
  zip_stat_t info;
  uint32_t attributes = 0;
  if (zip_stat_index(archive_->handle, index, ZIP_FL_ENC_RAW, &info) != 0 ||
      zip_file_get_external_attributes(archive_->handle, index, 0, nullptr, &attributes) != 0) {
    LOG(ERROR) << "Cannot get entry from ZIP: " << zip_strerror(archive_->handle);
    return false;
  }
  const std::optional<std::u16string> name = base::CodepageToUTF16(info.name, encoding_.c_str());
  if (!name) {
    LOG(ERROR) << "Cannot convert path from encoding " << encoding_;
    return false;
  }
  can_decrypt_entry_ = zip_encryption_method_supported(info.encryption_method, /*encode=*/0);
  const mode_t mode = attributes >> 16;
  entry_ = {.raw_path = info.name,
            .uncompressed_size = static_cast<int64_t>(info.size),
            .last_modified = ToTime(info.mtime),
            .is_encrypted = info.encryption_method != ZIP_EM_NONE,
            .uses_aes_encryption = info.encryption_method >= ZIP_EM_AES_128 &&
                                   info.encryption_method <= ZIP_EM_AES_256,
            .posix_mode = mode & 0777,
            .is_symbolic_link = S_ISLNK(mode)};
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
  return limit == 0 || entry_.is_directory || ExtractCurrentEntry(writer, limit);
}

bool ZipReader::Extract(WriterDelegate& writer, uint64_t limit, const ProgressCallback& progress) {
  CHECK(ok_ && next_index_ > 0);
  const base::ScopedBlockingCall blocking_call(FROM_HERE, base::BlockingType::kMayBlock);
  // libzip 1.7 refuses such an entry too, but loses memory over it.
  if (!can_decrypt_entry_) {
    LOG(ERROR) << "Cannot open file " << Redact{entry_.path} << " from ZIP: Unknown encryption";
    return false;
  }
  EntryData data{zip_fopen_index_encrypted(archive_->handle, next_index_ - 1, 0,
                                           entry_.is_encrypted ? password_.c_str() : nullptr)};
  if (!data.handle) {
    LOG(ERROR) << "Cannot open file " << Redact{entry_.path}
               << " from ZIP: " << zip_strerror(archive_->handle);
    return false;
  }
  if (!writer.PrepareOutput()) return false;

  const bool is_complete = limit > 0 && CopyData(data, writer, limit, progress);
  if (is_complete) {
    writer.SetPosixFilePermissions(entry_.posix_mode);
    if (entry_.last_modified != base::Time::UnixEpoch())
      writer.SetTimeModified(entry_.last_modified);
  } else {
    writer.OnError();
  }
  if (progress) progress.Run(std::exchange(unreported_bytes_, 0));
  return is_complete;
}

bool ZipReader::CopyData(EntryData& data, WriterDelegate& writer, uint64_t limit,
                         const ProgressCallback& progress) {
  const auto fail = [&](const char* reason) {
    LOG(ERROR) << "Cannot read file " << Redact{entry_.path} << " from ZIP: " << reason;
    return false;
  };
  buffer_.resize(kBufferSize);
  // libzip compares the checksum at the end, but not the length.
  int64_t missing = entry_.uncompressed_size;
  while (const int64_t count = zip_fread(data.handle, buffer_.data(), buffer_.size())) {
    if (count < 0) return fail(zip_file_strerror(data.handle));
    if (count > missing) return fail("Longer than stated");
    missing -= count;
    if (progress) CountProgress(count, progress);
    const size_t allowed = std::min<uint64_t>(count, limit);
    limit -= allowed;
    if (!writer.WriteBytes(std::span(buffer_).first(allowed)) || std::cmp_less(allowed, count))
      return false;
  }
  return missing == 0 || fail("Shorter than stated");
}

void ZipReader::CountProgress(uint64_t bytes, const ProgressCallback& progress) {
  unreported_bytes_ += bytes;
  const base::TimeTicks now = base::TimeTicks::Now();
  if (now < next_report_time_) return;
  next_report_time_ = now + kProgressPeriod;
  progress.Run(std::exchange(unreported_bytes_, 0));
}

}  // namespace zip
