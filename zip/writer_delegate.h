#ifndef ZIP_WRITER_DELEGATE_H_
#define ZIP_WRITER_DELEGATE_H_

#include <stdint.h>

#include <span>
#include <string>

#include "base/files/file.h"
#include "base/files/file_path.h"
#include "base/time/time.h"

namespace zip {

// Receives the content of one entry of an archive. `ZipReader` first calls `PrepareOutput` and then
// `WriteBytes` for each piece. At the end, `ZipReader` calls `SetPosixFilePermissions` and, if the
// archive has a time, `SetTimeModified`. If anything fails after `PrepareOutput`, `ZipReader` calls
// `OnError` instead. The extraction fails if a function returns false.
class WriterDelegate {
 public:
  virtual ~WriterDelegate() = default;

  virtual bool PrepareOutput() { return true; }
  virtual bool WriteBytes(std::span<const uint8_t> bytes) = 0;
  virtual void SetTimeModified(base::Time time) {}
  virtual void SetPosixFilePermissions(int mode) {}
  virtual void OnError() {}
};

// Writes to an open file, and truncates the file to zero bytes after an error. If the entry is
// executable for its owner, group or others, makes the file executable for them as well, but only
// for those who may read the file. Ignores the entry's other permissions.
class FileWriterDelegate : public WriterDelegate {
 public:
  // `file` must outlive the writer.
  explicit FileWriterDelegate(base::File* file) : file_(*file) {}
  explicit FileWriterDelegate(base::File file = {}) : owned_file_(std::move(file)) {}
  FileWriterDelegate(const FileWriterDelegate&) = delete;
  FileWriterDelegate& operator=(const FileWriterDelegate&) = delete;

  bool PrepareOutput() override;
  bool WriteBytes(std::span<const uint8_t> bytes) override;
  void SetTimeModified(base::Time time) override;
  void SetPosixFilePermissions(int mode) override;
  void OnError() override;

 protected:
  base::File& file() { return file_; }

 private:
  base::File owned_file_;
  base::File& file_ = owned_file_;
};

// Creates a new file and its missing parent directories. Deletes the file after an error. Fails if
// the path already exists.
class FilePathWriterDelegate : public FileWriterDelegate {
 public:
  explicit FilePathWriterDelegate(base::FilePath path) : path_(std::move(path)) {}

  bool PrepareOutput() override;
  void OnError() override;

 private:
  const base::FilePath path_;
};

// Appends to a string, which must outlive the writer.
class StringWriterDelegate : public WriterDelegate {
 public:
  explicit StringWriterDelegate(std::string* output) : output_(*output) {}

  bool WriteBytes(std::span<const uint8_t> bytes) override;

 private:
  std::string& output_;
};

}  // namespace zip

#endif  // ZIP_WRITER_DELEGATE_H_
