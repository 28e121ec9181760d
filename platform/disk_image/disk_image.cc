#include "platform/disk_image/disk_image.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <iterator>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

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

// The package "7zip" has the one or the other, depending on the release of Debian.
constexpr const char* kSevenZips[] = {"/usr/bin/7zz", "/usr/bin/7z"};
constexpr char kDirectoryPrefix[] = "disk_image";

std::string FindSevenZip() {
  const auto found = std::ranges::find_if(
      kSevenZips, [](const char* path) { return base::PathExists(base::FilePath(path)); });
  return found == std::end(kSevenZips) ? kSevenZips[0] : *found;
}

bool RunExtractor(const std::vector<std::string>& argv, base::TimeTicks deadline) {
  base::LaunchOptions options;
  options.exact_environment = std::vector<std::string>{"LC_ALL=C.UTF-8"};
  options.new_process_group = true;
  const base::Process extractor = base::LaunchProcess(argv, std::move(options));
  if (!extractor.IsValid()) {
    PLOG(ERROR) << "Cannot start " << argv.front();
    return false;
  }
  const std::optional<int> exit_code = base::WaitForGroupLeader(extractor, deadline);
  LOG_IF(ERROR, exit_code != 0) << argv.front() << " failed: " << exit_code.value_or(-1);
  return exit_code == 0;
}

// Compressed images end with a record of their own.
bool IsCompressed(const base::FilePath& path) {
  constexpr int kRecordSize = 512;
  base::File image(path, base::File::FLAG_OPEN | base::File::FLAG_READ);
  std::array<uint8_t, 4> start;
  return image.IsValid() && image.Seek(base::File::FROM_END, -kRecordSize) >= 0 &&
         image.ReadAtCurrentPosAndCheck(start) && base::AsStringView(start) == "koly";
}

bool RunSevenZip(const base::FilePath& image, const base::FilePath& directory,
                 const std::vector<std::string>& switches, base::TimeTicks deadline) {
  std::vector<std::string> argv = {FindSevenZip(), "x", "-y", "-o" + directory.value()};
  argv.insert(argv.end(), switches.begin(), switches.end());
  argv.insert(argv.end(), {"-bso0", "-bsp0", image.value()});  // Tells nothing but errors.
  return RunExtractor(argv, deadline);
}

std::string TargetOf(const base::FilePath& link) {
  std::error_code error;
  return std::filesystem::read_symlink(link.value(), error);
}

bool SetTarget(const base::FilePath& link, const std::string& target) {
  int mode = 0;  // The directory may have come read-only.
  if (base::GetPosixFilePermissions(link.DirName(), &mode) &&
      base::SetPosixFilePermissions(link.DirName(), mode | 0200) && base::DeleteFile(link) &&
      base::CreateSymbolicLink(base::FilePath(target), link))
    return true;
  PLOG(ERROR) << "Cannot have " << link << " lead to " << target;
  return false;
}

// A target of more than some 50 characters may stand in two fields. Where the second begins with a
// new name, bsdtar loses the slash before it, and the link leads nowhere.
bool MendLongLinks(const base::FilePath& directory) {
  constexpr size_t kMinSplitSize = 40;
  FileEnumerator files(directory, /*recursive=*/true,
                       FileEnumerator::FILES | FileEnumerator::SHOW_SYM_LINKS);
  for (base::FilePath path = files.Next(); !path.empty(); path = files.Next()) {
    if (!S_ISLNK(files.GetInfo().stat().st_mode) || base::PathExists(path)) continue;
    const std::string target = TargetOf(path);
    if (target.size() < kMinSplitSize || target.starts_with('/')) continue;
    for (size_t at = 1; at < target.size(); ++at) {
      const std::string whole = base::StrCat({target.substr(0, at), "/", target.substr(at)});
      if (!base::PathExists(path.DirName().Append(whole))) continue;
      if (!SetTarget(path, whole)) return false;
      break;
    }
  }
  return true;
}

// Sizes have 32 bits. Told to take larger files all the same, genisoimage notes the lower bits of
// theirs, and so they come out 4 GiB shorter, or a multiple of that.
bool HasWholeFiles(const base::FilePath& image, const base::FilePath& directory) {
  constexpr int64_t kCutOff = int64_t{1} << 32;
  int64_t in_no_file = base::GetFileSize(image).value_or(0);
  FileEnumerator files(directory, /*recursive=*/true,
                       FileEnumerator::FILES | FileEnumerator::SHOW_SYM_LINKS);
  files.ForEach([&](const base::FilePath&) {
    const struct stat info = files.GetInfo().stat();
    in_no_file -= info.st_size / std::max<int64_t>(info.st_nlink, 1);
  });
  LOG_IF(ERROR, in_no_file >= kCutOff) << "The disk image has large files that are cut off.";
  return in_no_file < kCutOff;
}

// Folders below the eighth level are stored in one of their own, from which bsdtar brings them
// back. It fails to do so where their names are long.
bool HasAllFoldersInPlace(const base::FilePath& directory) {
  const bool is_complete = base::DeleteFile(directory.Append("rr_moved")) &&
                           base::DeleteFile(directory.Append(".rr_moved"));
  LOG_IF(ERROR, !is_complete)
      << "The disk image has folders out of place: genisoimage needs \"-D\".";
  return is_complete;
}

bool ExtractIso(const base::FilePath& image, IsoKind kind, const base::FilePath& directory,
                base::TimeTicks deadline) {
  LOG_IF(ERROR, kind == IsoKind::kCutOff) << "The disk image is cut off.";
  LOG_IF(ERROR, kind == IsoKind::kWithoutRockRidge)
      << "The disk image has no Rock Ridge fields, and so no links and no execute bits.";
  return kind == IsoKind::kWhole &&
         RunExtractor({"/usr/bin/bsdtar", "-x", "--no-same-owner", "--no-same-permissions", "-C",
                       directory.value(), "-f", image.value()},
                      deadline) &&
         HasAllFoldersInPlace(directory) && HasWholeFiles(image, directory) &&
         MendLongLinks(directory);
}

// 7-Zip has absolute links lead into the directory where it puts them, which is deleted soon. Of
// UDF it loses the execute bits, and other file systems have none: no application works like that.
bool MendExtracted(const base::FilePath& directory) {
  FileEnumerator files(directory, /*recursive=*/true,
                       FileEnumerator::FILES | FileEnumerator::SHOW_SYM_LINKS);
  bool has_program = false;
  for (base::FilePath path = files.Next(); !path.empty(); path = files.Next()) {
    const mode_t mode = files.GetInfo().stat().st_mode;
    if (!S_ISLNK(mode)) {
      has_program |= (mode & S_IXUSR) != 0;
      continue;
    }
    const std::string target = TargetOf(path);
    if (target.starts_with(directory.value() + "/") &&
        !SetTarget(path, target.substr(directory.value().size())))
      return false;
  }
  LOG_IF(ERROR, !has_program) << "The disk image has no execute bits.";
  return has_program;
}

// 7-Zip reads many formats, but loses links, names and whole levels of ISO file systems, which may
// also lie within a compressed image, under any name.
bool Extract(const base::FilePath& image, const base::FilePath& directory,
             const base::FilePath& partitions, base::TimeTicks deadline) {
  if (const IsoKind kind = FindIsoKind(image); kind != IsoKind::kNone)
    return ExtractIso(image, kind, directory, deadline);
  if (IsCompressed(image)) {
    if (!RunSevenZip(image, partitions, {"-tDmg", "-x!*.hfs*", "-x!*.apfs"}, deadline))
      return false;
    FileEnumerator files(partitions, /*recursive=*/false, FileEnumerator::FILES);
    for (base::FilePath path = files.Next(); !path.empty(); path = files.Next())
      if (const IsoKind kind = FindIsoKind(path); kind != IsoKind::kNone)
        return ExtractIso(path, kind, directory, deadline);
  }
  // Links that lead through other links, as those of frameworks do, are kept.
  return RunSevenZip(image, directory, {"-snld10"}, deadline) && MendExtracted(directory);
}

// Some kinds of image come out inside a directory with the volume's name.
base::FilePath FindVolume(const base::FilePath& directory) {
  FileEnumerator entries(directory, /*recursive=*/false, FileEnumerator::NAMES_ONLY);
  const base::FilePath first = entries.Next();
  const bool is_volume = entries.Next().empty() && base::DirectoryExists(first) &&
                         !base::IsLink(first) && first.FinalExtension() != ".app";
  return is_volume ? first : directory;
}

}  // namespace

bool DiskImage::Attach(const base::FilePath& image, base::TimeTicks deadline) {
  if (!directory_.CreateUniqueTempDir(kDirectoryPrefix)) return false;
  const base::FilePath& directory = directory_.GetPath();
  // 7-Zip takes some names for patterns or switches.
  const base::FilePath link = directory.Append("image.dmg");
  // One level down, so that nothing in the image can change the private directory's mode.
  const base::FilePath content = directory.Append("content");
  if (!base::CreateSymbolicLink(base::MakeAbsoluteFilePath(image), link) ||
      !base::CreateDirectory(content) ||
      !Extract(link, content, directory.Append("partitions"), deadline))
    return false;
  volume_ = FindVolume(content);
  return true;
}

void DiskImage::DeleteAbandoned(base::TimeDelta max_age) {
  base::FilePath temp_dir;
  if (!base::GetTempDir(&temp_dir)) return;
  const std::string pattern =
      base::FormatTemporaryFileName(base::StrCat({kDirectoryPrefix, ".*"}), /*hidden=*/false);
  FileEnumerator directories(temp_dir, /*recursive=*/false, FileEnumerator::NAMES_ONLY, pattern);
  directories.ForEach([max_age](const base::FilePath& path) {
    base::File::Info info;
    // The temporary directory may be one that others can write to.
    if (!base::IsPrivateDirectory(path) || !base::GetFileInfo(path, &info) ||
        (base::Time::Now() - info.creation_time).Magnitude() <= max_age)
      return;
    if (!base::DeletePathRecursively(path)) VPLOG(1) << "Cannot delete " << path;
  });
}

}  // namespace platform
