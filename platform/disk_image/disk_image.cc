#include "platform/disk_image/disk_image.h"

#include <optional>

#include "base/diagnostics/logging.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/process/launch.h"
#include "base/process/process_group.h"
#include "base/strings/string_util.h"

namespace platform {
namespace {

using base::FileEnumerator;

constexpr char kExtractor[] = "/usr/bin/7zz";
constexpr char kDirectoryPrefix[] = "disk_image";

bool Extract(const base::FilePath& image, const base::FilePath& directory,
             base::TimeTicks deadline) {
  base::LaunchOptions options;
  options.exact_environment = std::vector<std::string>{"LC_ALL=C.UTF-8"};
  options.new_process_group = true;
  const base::Process extractor = base::LaunchProcess(
      {kExtractor, "x",
       "-snld10",         // Keeps links that lead through other links, as those of frameworks do.
       "-spd",            // The image's name is no pattern.
       "-bso0", "-bsp0",  // Tells nothing but errors.
       "-y", "-o" + directory.value(), "--", image.value()},
      std::move(options));
  if (!extractor.IsValid()) {
    PLOG(ERROR) << "Cannot start " << kExtractor;
    return false;
  }
  const std::optional<int> exit_code = base::WaitForGroupLeader(extractor, deadline);
  LOG_IF(ERROR, exit_code != 0) << "Cannot extract " << image << ": " << exit_code.value_or(-1);
  return exit_code == 0;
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
  // One level down, so that nothing in the image can change the private directory's mode.
  const base::FilePath content = directory_.GetPath().Append("content");
  if (!base::CreateDirectory(content) || !Extract(image, content, deadline)) return false;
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
        base::Time::Now() - info.creation_time <= max_age)
      return;
    if (!base::DeletePathRecursively(path)) VPLOG(1) << "Cannot delete " << path;
  });
}

}  // namespace platform
