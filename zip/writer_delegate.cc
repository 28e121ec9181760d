/*
 * Stores extracted content in an open file, in a file created for a path, or in a string. The path
 * variant changes only how the file is opened and discarded. It inherits writing, times and
 * permissions, and shares one `base::File` with its base class through `file()`.
 */
#include "zip/writer_delegate.h"

#include <sys/stat.h>

#include "base/files/file_util.h"
#include "base/strings/string_util.h"
#include "zip/redact.h"

namespace zip {

bool FileWriterDelegate::PrepareOutput() {
  if (!file_.IsValid()) {
    LOG(ERROR) << "File is not valid";
    return false;
  }
  const int64_t length = file_.GetLength();
  PLOG_IF(ERROR, length < 0) << "Cannot get length of file handle " << file_.GetPlatformFile();
  LOG_IF(WARNING, length > 0) << "File handle " << file_.GetPlatformFile()
                              << " is not empty: Its length is " << length << " bytes";
  return length >= 0;
}

bool FileWriterDelegate::WriteBytes(std::span<const uint8_t> bytes) {
  return file_.WriteAtCurrentPosAndCheck(bytes);
}

void FileWriterDelegate::SetTimeModified(base::Time time) {
  file_.SetTimes(base::Time::Now(), time);
}

void FileWriterDelegate::SetPosixFilePermissions(int mode) {
  struct stat info;
  if ((mode & 0111) == 0 || fstat(file_.GetPlatformFile(), &info) != 0) return;
  // Moves the read bits onto the execute bits. For an entry with 0755 and a file with 0640, this
  // is 0110, so the file becomes 0750.
  const mode_t execute_for_readers = (info.st_mode & 0444) >> 2;
  const mode_t wanted = info.st_mode | (mode & execute_for_readers);
  if (wanted != info.st_mode) fchmod(file_.GetPlatformFile(), wanted & 07777);
}

void FileWriterDelegate::OnError() { file_.SetLength(0); }

bool FilePathWriterDelegate::PrepareOutput() {
  if (const base::FilePath directory = path_.DirName(); !base::CreateDirectory(directory)) {
    PLOG(ERROR) << "Cannot create directory " << Redact{directory};
    return false;
  }
  // After a failure here, `ZipReader` doesn't call `OnError`, which would delete a file that
  // already existed at `path_`.
  file().Initialize(path_, base::File::FLAG_CREATE | base::File::FLAG_WRITE);
  PLOG_IF(ERROR, !file().IsValid()) << "Cannot create file " << Redact{path_} << ": "
                                    << base::File::ErrorToString(file().error_details());
  return file().IsValid();
}

void FilePathWriterDelegate::OnError() {
  // Needs the open file. If the deletion below fails, the truncated file holds no partial content.
  FileWriterDelegate::OnError();
  file().Close();
  if (!base::DeleteFile(path_))
    LOG(ERROR) << "Cannot delete partially extracted file " << Redact{path_};
}

bool StringWriterDelegate::WriteBytes(std::span<const uint8_t> bytes) {
  output_ += base::AsStringView(bytes);
  return true;
}

}  // namespace zip
