#ifndef ZIP_UNZIP_H_
#define ZIP_UNZIP_H_

#include <memory>
#include <string>

#include "base/files/file.h"
#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "zip/writer_delegate.h"
#include "zip/zip_reader.h"

// Extracts whole archives, which may be untrusted. Each entry is written to its
// `ZipReader::Entry::path`, and nothing is written through a symbolic link. If an entry fails, the
// extraction ends and returns false, unless `continue_on_error` is set. Entries that were already
// extracted stay. Every failure is logged. Both functions block.
namespace zip {

struct ZipExtractOptions {
  std::string encoding;  // The encoding of the names. Empty means UTF-8.
  // Called with the path of each entry. Entries for which it returns false are skipped. May be
  // null.
  base::RepeatingCallback<bool(const base::FilePath&)> filter;
  // Called during the extraction of each file. May be null.
  ProgressCallback progress;
  std::string password;
  // If true, entries that fail are skipped, and don't make the result false. The functions then
  // only return false if the archive itself can't be read.
  bool continue_on_error = false;
};

// Creates the writer for a file, whose path is relative. The entry fails if this returns null.
using WriterFactory =
    base::RepeatingCallback<std::unique_ptr<WriterDelegate>(const base::FilePath&)>;
using DirectoryCreator = base::RepeatingCallback<bool(const base::FilePath&)>;

// Extracts an archive. The caller's functions create the files and directories. Symbolic links
// aren't supported, so their entries fail.
bool UnzipWithWriters(base::PlatformFile archive, WriterFactory writer_factory,
                      DirectoryCreator directory_creator, const ZipExtractOptions& options = {});

// Extracts an archive into the directory `destination`. Only the current user gets access to the
// new files and directories, and existing files are not overwritten.
//
// With `create_links`, creates a symbolic link if its target is relative, has ".." only at the
// start, and lies inside `destination`. The entries of all other links fail. If something couldn't
// be written, errno has the reason.
bool UnzipToDirectory(const base::FilePath& archive, const base::FilePath& destination,
                      const ZipExtractOptions& options, bool create_links);

}  // namespace zip

#endif  // ZIP_UNZIP_H_
