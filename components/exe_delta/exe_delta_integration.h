#ifndef COMPONENTS_EXE_DELTA_EXE_DELTA_INTEGRATION_H_
#define COMPONENTS_EXE_DELTA_EXE_DELTA_INTEGRATION_H_

#include <stddef.h>

#include <string>

#include "base/files/file.h"
#include "base/files/file_path.h"
#include "base/files/memory_mapped_file.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/exe_delta_apply.h"

// Patches files in place of images in memory: all three files are mapped, so nothing is read into
// buffers. Everything here may block.
namespace exe_delta {

// Builds the new file from the old one. `new_file` must be open for reading and writing; it is
// lengthened to the new size, and what lies beyond that stays. After a failure its content is
// undefined and deleting it is up to the caller, who alone knows its name.
PatchStatus ApplyExeDeltaFiles(base::File old_file, base::File patch_file, base::File new_file,
                               bool keep_new_file_on_error);

// What the files are called in messages.
struct PatchFileNames {
  base::FilePath old_name = base::FilePath("old_name");
  base::FilePath new_name = base::FilePath("new_name");
  base::FilePath patch_name = base::FilePath("patch_name");
  // Whether these are no real paths.
  bool placeholders = true;
};

// The same for files whose names are known. The new file is deleted after a failure, unless it is
// to be kept.
PatchStatus ApplyExeDeltaMappedFiles(base::File old_file, base::File patch_file,
                                     base::File new_file, const PatchFileNames& names,
                                     bool keep_new_file_on_error);

// The whole content of a file.
class MappedInputFile {
 public:
  explicit MappedInputFile(base::File file);

  bool HasError() const { return !error_.empty(); }
  const std::string& error() const { return error_; }
  // Empty after an error.
  ByteView region() const { return mapping_.bytes(); }

 private:
  base::MemoryMappedFile mapping_;
  std::string error_;
};

// The first `length` bytes of a file that is being written. It is deleted in the end if it has a
// path and nobody wants to keep it.
class MappedOutputFile {
 public:
  MappedOutputFile(const base::FilePath& path, base::File file, size_t length);
  MappedOutputFile(const MappedOutputFile&) = delete;
  MappedOutputFile& operator=(const MappedOutputFile&) = delete;
  ~MappedOutputFile();

  bool HasError() const { return !error_.empty(); }
  const std::string& error() const { return error_; }
  MutableByteView region() { return {mapping_.data(), mapping_.length()}; }

  void Keep() { delete_on_close_ = false; }

 private:
  const base::FilePath path_;
  base::MemoryMappedFile mapping_;
  std::string error_;
  bool delete_on_close_ = true;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_EXE_DELTA_INTEGRATION_H_
