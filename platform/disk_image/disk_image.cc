#include "platform/disk_image/disk_image.h"

#include <fcntl.h>
#include <unistd.h>

#include <optional>

#include "base/diagnostics/logging.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/process/launch.h"
#include "base/process/process_group.h"

namespace platform {
namespace {

using base::FileEnumerator;

constexpr char kExtractor[] = "/usr/bin/7zz";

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

DiskImage::~DiskImage() {
  if (!directory_.IsValid()) return;
  // Only root could empty the directories of an image that has them read-only.
  FileEnumerator(directory_.GetPath(), /*recursive=*/true,
                 FileEnumerator::DIRECTORIES | FileEnumerator::SHOW_SYM_LINKS)
      .ForEach([](const base::FilePath& path) { base::SetPosixFilePermissions(path, 0700); });
}

bool DiskImage::Attach(const base::FilePath& image, base::TimeTicks deadline) {
  if (!directory_.CreateUniqueTempDir("disk_image")) return false;
  // One level down, so that nothing in the image can change the private directory's mode.
  const base::FilePath content = directory_.GetPath().Append("content");
  if (!base::CreateDirectory(content) || !Extract(image, content, deadline)) return false;
  volume_ = FindVolume(content);
  return true;
}

}  // namespace platform
