/*
 * Connects the patch code to files: three open files become memory mappings, and `ApplyImage`
 * works on views of them. The patch is mapped and checked first, because its header gives the
 * length to which the new file is mapped. A mapping that fails keeps a message, which is logged
 * with the file's name and turned into a status.
 */
#include "components/exe_delta/exe_delta_integration.h"

#include <optional>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "components/exe_delta/patch_reader.h"

namespace exe_delta {
namespace {

using base::MemoryMappedFile;

// Maps `region` of `file` into memory. Returns an error message, or an empty string if there was no
// error.
std::string Map(base::File file, const MemoryMappedFile::Region& region,
                MemoryMappedFile::Access access, MemoryMappedFile& mapping) {
  if (!file.IsValid()) return "Invalid file.";
  if (!mapping.Initialize(std::move(file), region, access)) return "Can't map file to memory.";
  return {};
}

// Logs `error` and returns true. Returns false if `error` is empty.
bool LogError(const std::string& error, const base::FilePath& name) {
  if (error.empty()) return false;
  LOG(ERROR) << "Error with file " << name.value() << ": " << error;
  return true;
}

}  // namespace

PatchStatus ApplyExeDeltaFiles(base::File old_file, base::File patch_file, base::File new_file,
                               bool keep_new_file_on_error) {
  return ApplyExeDeltaMappedFiles(std::move(old_file), std::move(patch_file), std::move(new_file),
                                  PatchFileNames(), keep_new_file_on_error);
}

PatchStatus ApplyExeDeltaMappedFiles(base::File old_file, base::File patch_file,
                                     base::File new_file, const PatchFileNames& names,
                                     bool keep_new_file_on_error) {
  // Declared before `reader`, so it is destroyed after it. The reader holds views of the mapped
  // bytes.
  const MappedInputFile patch(std::move(patch_file));
  if (LogError(patch.error(), names.patch_name)) return PatchStatus::kFileReadError;
  const std::optional<PatchReader> reader = PatchReader::Create(patch.region());
  if (!reader) {
    LOG(ERROR) << "Error reading patch header.";
    return PatchStatus::kPatchReadError;
  }
  const MappedInputFile old_image(std::move(old_file));
  if (LogError(old_image.error(), names.old_name)) return PatchStatus::kFileReadError;
  // A placeholder name must not reach the destructor as a path. It would be taken as a relative
  // path and could delete an unrelated file.
  MappedOutputFile new_image(names.placeholders ? base::FilePath() : names.new_name,
                             std::move(new_file), reader->header().new_size);
  if (LogError(new_image.error(), names.new_name)) return PatchStatus::kFileWriteError;
  // This has to come before `ApplyImage`, since the return after a failure already runs the
  // destructor.
  if (keep_new_file_on_error) new_image.Keep();

  const PatchStatus status = ApplyImage(old_image.region(), *reader, new_image.region());
  if (status != PatchStatus::kOk) {
    LOG(ERROR) << "Fatal error encountered while applying patch.";
    return status;
  }
  new_image.Keep();
  return PatchStatus::kOk;
}

// `mapping_` is filled while `error_` is being initialized, so it must be declared before `error_`
// in the class. The empty region stands for the whole file.
MappedInputFile::MappedInputFile(base::File file)
    : error_(Map(std::move(file), {}, MemoryMappedFile::READ_ONLY, mapping_)) {}

// A file that is shorter than `length` grows to it. A length of 0 can't be mapped and ends up as
// an error.
MappedOutputFile::MappedOutputFile(const base::FilePath& path, base::File file, size_t length)
    : path_(path),
      error_(Map(std::move(file), {0, length}, MemoryMappedFile::READ_WRITE_EXTEND, mapping_)) {}

MappedOutputFile::~MappedOutputFile() {
  if (!HasError() && delete_on_close_ && !path_.empty()) base::DeleteFile(path_);
}

}  // namespace exe_delta
