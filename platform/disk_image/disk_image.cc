#include "platform/disk_image/disk_image.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <iterator>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "base/core/scoped_fd.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/process/launch.h"
#include "base/process/process_group.h"
#include "base/strings/string_util.h"
#include "platform/disk_image/iso_image.h"

namespace platform {
namespace {

using base::FileEnumerator;

// Where the Debian package "7zip" installs its program. The name depends on the release of Debian.
constexpr const char* kSevenZips[] = {"/usr/bin/7zz", "/usr/bin/7z"};
constexpr char kDirectoryPrefix[] = "disk_image";
constexpr size_t kMaxOutput = 16 * 1024;

std::string FindSevenZip() {
  const auto found = std::ranges::find_if(
      kSevenZips, [](const char* path) { return base::PathExists(base::FilePath(path)); });
  return found == std::end(kSevenZips) ? kSevenZips[0] : *found;
}

// Runs a program and returns what it has printed. If it fails or is still running at `deadline`,
// logs the output and returns std::nullopt.
std::optional<std::string> RunExtractor(const std::vector<std::string>& argv,
                                        base::TimeTicks deadline) {
  const base::ScopedFD output(memfd_create("output", MFD_CLOEXEC));
  base::LaunchOptions options;
  options.fds_to_remap = {{output.get(), STDOUT_FILENO}, {output.get(), STDERR_FILENO}};
  options.exact_environment = std::vector<std::string>{"LC_ALL=C.UTF-8"};
  options.new_process_group = true;
  const base::Process extractor = base::LaunchProcess(argv, std::move(options));
  if (!extractor.IsValid()) {
    PLOG(ERROR) << "Cannot start " << argv.front();
    return std::nullopt;
  }
  const std::optional<int> exit_code = base::WaitForGroupLeader(extractor, deadline);
  std::string text(kMaxOutput, '\0');
  text.resize(std::max<ssize_t>(pread(output.get(), text.data(), text.size(), 0), 0));
  if (exit_code == 0) return text;
  LOG(ERROR) << argv.front() << " failed: " << exit_code.value_or(-1) << ". Output: " << text;
  return std::nullopt;
}

// Compressed images end with a record of 512 bytes that begins with "koly".
bool IsCompressed(const base::FilePath& path) {
  constexpr int kRecordSize = 512;
  base::File image(path, base::File::FLAG_OPEN | base::File::FLAG_READ);
  std::array<uint8_t, 4> start;
  return image.IsValid() && image.Seek(base::File::FROM_END, -kRecordSize) >= 0 &&
         image.ReadAtCurrentPosAndCheck(start) && base::AsStringView(start) == "koly";
}

std::optional<std::string> RunSevenZip(const base::FilePath& image, const base::FilePath& directory,
                                       const std::vector<std::string>& switches,
                                       base::TimeTicks deadline) {
  std::vector<std::string> argv = {FindSevenZip(), "x", "-y", "-o" + directory.value()};
  argv.insert(argv.end(), switches.begin(), switches.end());
  argv.insert(argv.end(), {"-bsp0", image.value()});
  return RunExtractor(argv, deadline);
}

bool SetTarget(const base::FilePath& link, const std::string& target) {
  // The link's directory may be read-only, as it was in the image. So make it writable first.
  // Afterwards restore the directory's times, which replacing the link changes.
  const base::FilePath directory = link.DirName();
  struct stat info;
  if (base::File::Stat(directory, &info) == 0 &&
      base::SetPosixFilePermissions(directory, info.st_mode | 0200) && base::DeleteFile(link) &&
      base::CreateSymbolicLink(base::FilePath(target), link)) {
    const timespec times[] = {info.st_atim, info.st_mtim};
    utimensat(AT_FDCWD, directory.value().c_str(), times, 0);
    return true;
  }
  PLOG(ERROR) << "Cannot make " << link << " a symbolic link to " << target;
  return false;
}

// Repairs what xorriso has extracted from `image`. The files still have the owners and set-id bits
// that they had on the publisher's machine. This function makes this process's user their owner,
// and removes the set-id bits. (Until then, only the private directory around the files keeps other
// users from running a set-id program.) xorriso could do this too, but needs minutes for a
// directory with many files.
//
// Returns false if the image contains truncated files. ISO 9660 stores sizes in 32 bits. If
// genisoimage is told to accept larger files, it stores only the lower 32 bits of their sizes, and
// xorriso extracts files that are shorter by a multiple of 4 GiB. Their missing content is still in
// the image, which is then at least 4 GiB larger than all extracted files together.
bool MendIso(const base::FilePath& image, const base::FilePath& directory) {
  constexpr int64_t kCutOff = int64_t{1} << 32;
  int64_t in_no_file = base::GetFileSize(image).value_or(0);
  FileEnumerator entries(
      directory, /*recursive=*/true,
      FileEnumerator::FILES | FileEnumerator::DIRECTORIES | FileEnumerator::SHOW_SYM_LINKS);
  for (base::FilePath path = entries.Next(); !path.empty(); path = entries.Next()) {
    const struct stat info = entries.GetInfo().stat();
    if (!S_ISDIR(info.st_mode)) in_no_file -= info.st_size;
    const bool has_set_id = !S_ISLNK(info.st_mode) && (info.st_mode & (S_ISUID | S_ISGID));
    if (lchown(path.value().c_str(), geteuid(), getegid()) != 0 ||
        (has_set_id && chmod(path.value().c_str(), info.st_mode & 0777) != 0)) {
      PLOG(ERROR) << "Cannot change the owner or mode of " << path;
      return false;
    }
  }
  LOG_IF(ERROR, in_no_file >= kCutOff) << "The disk image contains truncated files.";
  return in_no_file < kCutOff;
}

// Extracts an ISO image into `directory`. Symbolic links in the image can't make xorriso write
// outside of `directory`. The options make xorriso ignore its configuration files and fail at the
// first warning.
bool RunXorriso(const base::FilePath& image, const base::FilePath& directory,
                base::TimeTicks deadline) {
  const std::vector<std::string> argv = {"/usr/bin/xorriso", "-no_rc",
                                         "-report_about",    "WARNING",
                                         "-abort_on",        "WARNING",
                                         "-osirrox",         "on",
                                         "-indev",           "stdio:" + image.value(),
                                         "-extract",         "/",
                                         directory.value(),  "-rollback_end"};
  return RunExtractor(argv, deadline).has_value();
}

// Returns the directory that has the volume's content. This is normally `directory` itself. But
// people often make an image of the folder around an application. So if `directory` contains
// nothing but a folder, returns that folder.
//
// A folder whose name ends with ".app" is the application itself, not a folder around it. There is
// one exception: 7-Zip puts the content of some file systems into a folder with the volume's name,
// which may end with ".app" too. The caller then has to set `has_folder_of_volume`.
base::FilePath FindVolume(const base::FilePath& directory, bool has_folder_of_volume) {
  FileEnumerator entries(directory, /*recursive=*/false, FileEnumerator::NAMES_ONLY);
  const base::FilePath first = entries.Next();
  const bool is_volume = entries.Next().empty() && base::DirectoryExists(first) &&
                         !base::IsLink(first) &&
                         (has_folder_of_volume || first.FinalExtension() != ".app");
  return is_volume ? first : directory;
}

std::optional<base::FilePath> ExtractIso(const base::FilePath& image, IsoKind kind,
                                         const base::FilePath& directory,
                                         base::TimeTicks deadline) {
  if (kind == IsoKind::kWithoutRockRidge) {
    LOG(ERROR) << "The disk image has no Rock Ridge fields, and so no links and no execute bits.";
    return std::nullopt;
  }
  if (!RunXorriso(image, directory, deadline)) return std::nullopt;
  // ISO 9660 allows only eight levels of folders. The tools that create images store deeper folders
  // in a folder called "rr_moved" or ".rr_moved". xorriso has moved them back to their places, so
  // this folder is empty now.
  for (const char* const name : {"rr_moved", ".rr_moved"}) base::DeleteFile(directory.Append(name));
  if (!MendIso(image, directory)) return std::nullopt;
  return FindVolume(directory, /*has_folder_of_volume=*/false);
}

// Restores the targets of absolute symbolic links. 7-Zip extracts a link to "/usr/bin/env" as a
// link to "DIRECTORY/usr/bin/env", where DIRECTORY is the path of `directory`.
//
// Returns false if an application from the image couldn't work:
// - No file is executable. 7-Zip loses the execute bits of UDF images, and some file systems have
//   none.
// - The image has HFS+ files with several hard links. 7-Zip extracts them as empty files, and puts
//   their content into the folder "[HFS+ Private Data]".
bool MendExtracted(const base::FilePath& directory) {
  FileEnumerator files(directory, /*recursive=*/true,
                       FileEnumerator::FILES | FileEnumerator::SHOW_SYM_LINKS);
  bool has_program = false;
  for (base::FilePath path = files.Next(); !path.empty(); path = files.Next()) {
    if (path.DirName().BaseName().value() == "[HFS+ Private Data]") {
      LOG(ERROR) << "The disk image has hard links, which 7-Zip extracts as empty files.";
      return false;
    }
    const mode_t mode = files.GetInfo().stat().st_mode;
    if (!S_ISLNK(mode)) {
      has_program |= (mode & S_IXUSR) != 0;
      continue;
    }
    std::error_code error;
    const std::string target = std::filesystem::read_symlink(path.value(), error);
    if (target.starts_with(directory.value() + "/") &&
        !SetTarget(path, target.substr(directory.value().size())))
      return false;
  }
  LOG_IF(ERROR, !has_program) << "The disk image has no execute bits.";
  return has_program;
}

// Extracts the image into `directory` and returns the top directory of its volume. xorriso extracts
// ISO file systems, from which 7-Zip would lose links, long names and deep folders. 7-Zip extracts
// all other file systems.
//
// A compressed image consists of partitions, and any of them can have an ISO file system. So 7-Zip
// first writes these partitions as files into the directory `partitions`.
std::optional<base::FilePath> Extract(const base::FilePath& image, const base::FilePath& directory,
                                      const base::FilePath& partitions, base::TimeTicks deadline) {
  if (const IsoKind kind = FindIsoKind(image); kind != IsoKind::kNone)
    return ExtractIso(image, kind, directory, deadline);
  if (IsCompressed(image)) {
    if (!RunSevenZip(image, partitions, {"-tDmg", "-x!*.hfs*", "-x!*.apfs"}, deadline))
      return std::nullopt;
    FileEnumerator files(partitions, /*recursive=*/false, FileEnumerator::FILES);
    for (base::FilePath path = files.Next(); !path.empty(); path = files.Next())
      if (const IsoKind kind = FindIsoKind(path); kind != IsoKind::kNone)
        return ExtractIso(path, kind, directory, deadline);
  }
  // "-snld10" keeps symbolic links whose target is reached through another link, as in the
  // frameworks of a Mac. "-sns-" leaves out extended attributes. Every file that was downloaded on
  // a Mac has some of them, and 7-Zip would write each attribute as an additional file.
  const std::optional<std::string> output =
      RunSevenZip(image, directory, {"-snld10", "-sns-"}, deadline);
  if (!output || !MendExtracted(directory)) return std::nullopt;
  return FindVolume(directory,
                    /*has_folder_of_volume=*/output->find("\nType = HFS\n") != std::string::npos);
}

}  // namespace

bool DiskImage::Attach(const base::FilePath& image, base::TimeTicks deadline) {
  if (!directory_.CreateUniqueTempDir(kDirectoryPrefix)) return false;
  const base::FilePath& directory = directory_.GetPath();
  // 7-Zip treats some file names as patterns or switches. So it gets a link with a harmless name
  // instead of the image's own path.
  const base::FilePath link = directory.Append("image.dmg");
  // An image can set the mode of the directory into which it is extracted. So don't extract it into
  // the private directory itself, whose mode keeps other users out.
  const base::FilePath content = directory.Append("content");
  if (!base::CreateSymbolicLink(base::MakeAbsoluteFilePath(image), link) ||
      !base::CreateDirectory(content))
    return false;
  const std::optional<base::FilePath> volume =
      Extract(link, content, directory.Append("partitions"), deadline);
  if (volume) volume_ = *volume;
  return volume.has_value();
}

void DiskImage::DeleteAbandoned(base::TimeDelta max_age) {
  base::FilePath temp_dir;
  if (!base::GetTempDir(&temp_dir)) return;
  const std::string pattern =
      base::FormatTemporaryFileName(base::StrCat({kDirectoryPrefix, ".*"}), /*hidden=*/false);
  FileEnumerator directories(temp_dir, /*recursive=*/false, FileEnumerator::NAMES_ONLY, pattern);
  directories.ForEach([max_age](const base::FilePath& path) {
    base::File::Info info;
    // The temporary directory may be shared with other users. Skip directories that another user
    // has created under a name that matches the pattern.
    if (!base::IsPrivateDirectory(path) || !base::GetFileInfo(path, &info) ||
        (base::Time::Now() - info.creation_time).Magnitude() <= max_age)
      return;
    if (!base::DeletePathRecursively(path)) VPLOG(1) << "Cannot delete " << path;
  });
}

}  // namespace platform
