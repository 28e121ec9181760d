#include "zip/unzip.h"

#include <sys/stat.h>
#include <sys/time.h>

#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "base/files/file_util.h"
#include "base/functional/bind.h"
#include "zip/redact.h"

namespace zip {
namespace {

using base::FilePath;

constexpr uint64_t kMaxLinkTargetSize = 8192;

using LinkCreator = base::RepeatingCallback<bool(const FilePath& target, const FilePath& path)>;

// Creates the files, directories and links of an extraction.
struct Destination {
  WriterFactory make_writer;
  DirectoryCreator create_directory;
  LinkCreator create_link;            // Null if links are to fail.
  std::optional<FilePath> directory;  // std::nullopt for `UnzipWithWriters`.
};

class Extraction {
 public:
  Extraction(Destination destination, const ZipExtractOptions& options)
      : destination_(std::move(destination)),
        options_(options),
        reader_(options.encoding, options.password) {}

  bool Run(base::PlatformFile archive) {
    if (!reader_.OpenFromPlatformFile(archive)) return false;
    while (const ZipReader::Entry* entry = reader_.Next())
      if (!ExtractEntry(*entry) && !options_.continue_on_error) return false;
    SetTimes();
    return reader_.ok();
  }

 private:
  bool ExtractEntry(const ZipReader::Entry& entry) {
    if (entry.is_unsafe) {
      LOG(ERROR) << "Found unsafe entry " << Redact{entry.path} << " in ZIP";
      return false;
    }
    if (options_.filter && !options_.filter.Run(entry.path)) {
      VLOG(1) << "Skipped ZIP entry " << Redact{entry.path};
      return true;
    }
    if (const std::optional<FilePath> link = FindLinkAbove(entry.path)) {
      LOG(ERROR) << "Found entry " << Redact{entry.path} << " in symlinked directory "
                 << Redact{*link};
      return false;
    }
    if (!entry.is_directory && !entry.is_symbolic_link) return ExtractFile(entry.path);
    if (entry.last_modified) times_.emplace_back(entry.path, *entry.last_modified);
    return entry.is_directory ? ExtractDirectory(entry.path) : ExtractLink(entry.path);
  }

  // Returns the first symbolic link among the directories above `path`, if there is one. Asks the
  // file system instead of remembering the links that were created: a file system that ignores case
  // finds a link under other names, too.
  std::optional<FilePath> FindLinkAbove(const FilePath& path) const {
    if (!destination_.directory) return std::nullopt;
    const std::string_view text = path.value();
    // If `path` is a directory, it ends with a slash. This last slash is skipped, since only the
    // directories above `path` are checked.
    for (size_t end = text.find('/'); end < text.size() - 1; end = text.find('/', end + 1)) {
      const FilePath above(text.substr(0, end));
      struct stat info;
      if (base::File::Lstat(destination_.directory->Append(above), &info) != 0) break;
      if (S_ISLNK(info.st_mode)) return above;
    }
    return std::nullopt;
  }

  bool ExtractDirectory(const FilePath& path) {
    if (destination_.create_directory.Run(path)) return true;
    LOG(ERROR) << "Cannot create directory " << Redact{path};
    return false;
  }

  bool ExtractLink(const FilePath& path) {
    std::string target;
    if (!destination_.create_link) {
      LOG(ERROR) << "Skipping symbolic link " << Redact{path};
    } else if (!reader_.ExtractCurrentEntryToString(kMaxLinkTargetSize, &target)) {
      LOG(ERROR) << "Failed to read link target " << Redact{path};
    } else if (!destination_.create_link.Run(FilePath(target), path)) {
      LOG(ERROR) << "Failed to create symbolic link " << Redact{path};
    } else {
      return true;
    }
    return false;
  }

  bool ExtractFile(const FilePath& path) {
    const std::unique_ptr<WriterDelegate> writer = destination_.make_writer.Run(path);
    if (writer && reader_.ExtractCurrentEntryWithListener(*writer, options_.progress)) return true;
    LOG(ERROR) << "Cannot extract file " << Redact{path} << " from ZIP";
    return false;
  }

  // Sets the modification times of directories and links. This comes last, since creating a file in
  // a directory changes the directory's time.
  void SetTimes() const {
    if (!destination_.directory) return;
    for (const auto& [path, modified] : times_) {
      const timeval times[] = {base::Time::Now().ToTimeVal(), modified.ToTimeVal()};
      lutimes(destination_.directory->Append(path).StripTrailingSeparators().value().c_str(),
              times);
    }
  }

  const Destination destination_;
  const ZipExtractOptions& options_;
  ZipReader reader_;
  // The modification times of directories and links.
  std::vector<std::pair<FilePath, base::Time>> times_;
};

std::unique_ptr<WriterDelegate> MakeWriterIn(const FilePath& destination, const FilePath& path) {
  return std::make_unique<FilePathWriterDelegate>(destination.Append(path));
}

bool CreateDirectoryIn(const FilePath& destination, const FilePath& path) {
  const FilePath directory = destination.Append(path);
  if (base::CreateDirectory(directory)) return true;
  PLOG(ERROR) << "Cannot create directory " << Redact{directory};
  return false;
}

// Returns whether `target` leads from the symbolic link at `link` to something inside the
// destination. Both paths are relative.
//
// `FindLinkAbove` has made sure that no directory above `link` is itself a link. So each ".." at
// the start of `target` leads up by one directory. A ".." after a name is refused: the name may be
// a link, or become one later, and ".." would then lead to an unknown directory.
bool StaysInside(const FilePath& target, const FilePath& link) {
  size_t depth = link.SplitComponents().size() - 1;
  bool has_name = false;
  for (const std::string& component : target.SplitComponents()) {
    if (component == "..") {
      if (has_name || depth-- == 0) return false;
    } else if (component != ".") {
      has_name = true;
    }
  }
  return has_name || depth > 0;
}

bool CreateLinkIn(const FilePath& destination, const FilePath& target, const FilePath& path) {
  if (target.IsAbsolute()) {
    LOG(ERROR) << "Won't create link with an absolute target " << Redact{target};
    return false;
  }
  if (!StaysInside(target, path)) {
    LOG(ERROR) << "Won't create link with target outside extract dir " << Redact{target};
    return false;
  }
  const FilePath link = destination.Append(path);
  return base::CreateDirectory(link.DirName()) && base::CreateSymbolicLink(target, link);
}

}  // namespace

bool UnzipWithWriters(base::PlatformFile archive, WriterFactory writer_factory,
                      DirectoryCreator directory_creator, const ZipExtractOptions& options) {
  return Extraction({std::move(writer_factory), std::move(directory_creator)}, options)
      .Run(archive);
}

bool UnzipToDirectory(const FilePath& archive, const FilePath& destination,
                      const ZipExtractOptions& options, bool create_links) {
  errno = 0;
  const base::File file(archive, base::File::FLAG_OPEN | base::File::FLAG_READ);
  if (!file.IsValid()) {
    PLOG(ERROR) << "Cannot open " << Redact{archive} << ": "
                << base::File::ErrorToString(file.error_details());
    return false;
  }
  Destination directory = {.make_writer = base::BindRepeating(&MakeWriterIn, destination),
                           .create_directory = base::BindRepeating(&CreateDirectoryIn, destination),
                           .directory = destination};
  if (create_links) directory.create_link = base::BindRepeating(&CreateLinkIn, destination);
  return Extraction(std::move(directory), options).Run(file.GetPlatformFile());
}

}  // namespace zip
