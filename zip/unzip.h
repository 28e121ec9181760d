#ifndef ZIP_UNZIP_H_
#define ZIP_UNZIP_H_

#include <memory>
#include <string>

#include "base/files/file.h"
#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "zip/writer_delegate.h"
#include "zip/zip_reader.h"

// Extracts whole archives, which may be hostile: paths are those of `ZipReader::Entry`, and nothing
// is written through a link. The first entry that fails ends the extraction with false; what was
// complete by then stays. Every failure is logged. Both functions block.
namespace zip {

struct ZipExtractOptions {
  std::string encoding;  // Of the names; UTF-8 if empty.
  // Entries for which it answers false are skipped. May be null, like `progress`.
  base::RepeatingCallback<bool(const base::FilePath&)> filter;
  ProgressCallback progress;
  std::string password;
  // Skips the entries that fail.
  bool continue_on_error = false;
};

// Both get the relative path of an entry. A null writer is a failure.
using WriterFactory =
    base::RepeatingCallback<std::unique_ptr<WriterDelegate>(const base::FilePath&)>;
using DirectoryCreator = base::RepeatingCallback<bool(const base::FilePath&)>;

// A symbolic link is an entry that fails.
bool UnzipWithWriters(base::PlatformFile archive, WriterFactory writer_factory,
                      DirectoryCreator directory_creator, const ZipExtractOptions& options = {});

// Files and directories are for this user alone, and no file is overwritten. With `create_links`,
// links are made whose targets are relative, have ".." only at their start and lie inside
// `destination`; all others fail. Where something couldn't be written, errno says why.
bool UnzipToDirectory(const base::FilePath& archive, const base::FilePath& destination,
                      const ZipExtractOptions& options, bool create_links);

}  // namespace zip

#endif  // ZIP_UNZIP_H_
