#include "platform/disk_image/disk_image.h"

#include <sys/mman.h>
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
#include "base/strings/string_number_conversions.h"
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

// What the program prints goes into the log, and only if it fails.
bool RunExtractor(const std::vector<std::string>& argv, base::TimeTicks deadline) {
  const base::ScopedFD output(memfd_create("output", MFD_CLOEXEC));
  base::LaunchOptions options;
  options.fds_to_remap = {{output.get(), STDOUT_FILENO}, {output.get(), STDERR_FILENO}};
  options.exact_environment = std::vector<std::string>{"LC_ALL=C.UTF-8"};
  options.new_process_group = true;
  const base::Process extractor = base::LaunchProcess(argv, std::move(options));
  if (!extractor.IsValid()) {
    PLOG(ERROR) << "Cannot start " << argv.front();
    return false;
  }
  const std::optional<int> exit_code = base::WaitForGroupLeader(extractor, deadline);
  if (exit_code == 0) return true;
  char text[4096];
  const ssize_t size = pread(output.get(), text, sizeof(text), 0);
  LOG(ERROR) << argv.front() << " failed: " << exit_code.value_or(-1)
             << ". Output: " << std::string_view(text, std::max<ssize_t>(size, 0));
  return false;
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
  argv.insert(argv.end(), {"-bso0", "-bsp0", image.value()});  // Prints nothing but errors.
  return RunExtractor(argv, deadline);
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

// Sizes have 32 bits. Told to take larger files all the same, genisoimage notes the lower bits of
// theirs, and so they come out 4 GiB shorter, or a multiple of that.
bool HasWholeFiles(const base::FilePath& image, const base::FilePath& directory) {
  constexpr int64_t kCutOff = int64_t{1} << 32;
  int64_t in_no_file = base::GetFileSize(image).value_or(0);
  FileEnumerator files(directory, /*recursive=*/true,
                       FileEnumerator::FILES | FileEnumerator::SHOW_SYM_LINKS);
  files.ForEach([&](const base::FilePath&) { in_no_file -= files.GetInfo().stat().st_size; });
  LOG_IF(ERROR, in_no_file >= kCutOff) << "The disk image has large files that are cut off.";
  return in_no_file < kCutOff;
}

// Nothing in the image leads xorriso out of `directory`. It reads no configuration, and gives up at
// the first doubt.
bool RunXorriso(const base::FilePath& image, const base::FilePath& directory,
                base::TimeTicks deadline) {
  std::vector<std::string> argv = {"/usr/bin/xorriso", "-no_rc"};
  const auto add = [&](std::initializer_list<std::string> words) {
    argv.insert(argv.end(), words);
  };
  add({"-report_about", "WARNING", "-abort_on", "WARNING"});
  add({"-osirrox", "on", "-indev", "stdio:" + image.value()});
  // Some files would keep the owners that they had at the publisher's, and all their set-id bits.
  add({"-chown_r", base::NumberToString(geteuid()), "/", "--"});
  add({"-chgrp_r", base::NumberToString(getegid()), "/", "--"});
  add({"-chmod_r", "a-s", "/", "--"});
  add({"-cp_rx", "/", directory.value(), "--", "-rollback_end"});
  return RunExtractor(argv, deadline);
}

bool ExtractIso(const base::FilePath& image, IsoKind kind, const base::FilePath& directory,
                base::TimeTicks deadline) {
  if (kind == IsoKind::kWithoutRockRidge) {
    LOG(ERROR) << "The disk image has no Rock Ridge fields, and so no links and no execute bits.";
    return false;
  }
  if (!RunXorriso(image, directory, deadline)) return false;
  // Folders below the eighth level were in one of these, and are back in their places.
  for (const char* const name : {"rr_moved", ".rr_moved"}) base::DeleteFile(directory.Append(name));
  return HasWholeFiles(image, directory);
}

// 7-Zip has absolute links lead into the directory where it puts them, which is deleted soon. Of
// UDF it loses the execute bits, and other file systems have none: no application works like that.
// Files of HFS+ with several names come out empty, and their content in a folder of its own.
bool MendExtracted(const base::FilePath& directory) {
  FileEnumerator files(directory, /*recursive=*/true,
                       FileEnumerator::FILES | FileEnumerator::SHOW_SYM_LINKS);
  bool has_program = false;
  for (base::FilePath path = files.Next(); !path.empty(); path = files.Next()) {
    if (path.DirName().BaseName().value() == "[HFS+ Private Data]") {
      LOG(ERROR) << "The disk image has hard links, which would arrive as empty files.";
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
