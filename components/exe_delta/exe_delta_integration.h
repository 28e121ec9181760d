#ifndef COMPONENTS_EXE_DELTA_EXE_DELTA_INTEGRATION_H_
#define COMPONENTS_EXE_DELTA_EXE_DELTA_INTEGRATION_H_

#include <stddef.h>

#include <string>

#include "base/files/file.h"
#include "base/files/file_path.h"
#include "base/files/memory_mapped_file.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/exe_delta_apply.h"

// Applies patches to files. All files are mapped into memory, so their content isn't copied to
// buffers. All functions here may block.
namespace exe_delta {

// Applies the patch to `old_file`, and writes the result to `new_file`, which must be open for
// reading and writing. If `new_file` is longer than the result, its last bytes stay as they are.
//
// After a failure, the content of `new_file` is undefined, and the caller should delete the file.
// This function can't do that, because it doesn't know the path. So `keep_new_file_on_error` has no
// effect here.
PatchStatus ApplyExeDeltaFiles(base::File old_file, base::File patch_file, base::File new_file,
                               bool keep_new_file_on_error);

// The names of the files in log messages.
struct PatchFileNames {
  base::FilePath old_name = base::FilePath("old_name");
  base::FilePath new_name = base::FilePath("new_name");
  base::FilePath patch_name = base::FilePath("patch_name");
  // True if the names above aren't the paths of the files.
  bool placeholders = true;
};

// Applies a patch like `ApplyExeDeltaFiles`. If `names` contains the paths of the files, deletes
// the new file after most failures, unless `keep_new_file_on_error` is true.
PatchStatus ApplyExeDeltaMappedFiles(base::File old_file, base::File patch_file,
                                     base::File new_file, const PatchFileNames& names,
                                     bool keep_new_file_on_error);

// Maps a whole file into memory for reading.
class MappedInputFile {
 public:
  explicit MappedInputFile(base::File file);

  bool HasError() const { return !error_.empty(); }
  const std::string& error() const { return error_; }
  // Returns an empty view if there was an error.
  ByteView region() const { return mapping_.bytes(); }

 private:
  base::MemoryMappedFile mapping_;
  std::string error_;
};

// Maps the first `length` bytes of a file into memory for writing. The destructor deletes a mapped
// file, unless `path` is empty or `Keep` was called.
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
