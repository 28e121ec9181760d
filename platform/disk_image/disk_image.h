#ifndef PLATFORM_DISK_IMAGE_DISK_IMAGE_H_
#define PLATFORM_DISK_IMAGE_DISK_IMAGE_H_

#include "base/core/time_delta.h"
#include "base/core/time_ticks.h"
#include "base/files/file_path.h"
#include "base/files/scoped_temp_dir.h"

namespace platform {

// The files of a disk image, for as long as the object lives. Nothing is mounted: xorriso and
// 7-Zip extract them into a private temporary directory, with their execute bits, times and links,
// but without their owners, set-id bits and extended attributes. An image that can't arrive whole
// is refused. Everything blocks, also the destructor.
class DiskImage {
 public:
  // False if anything is wrong with the image, or if it isn't done by `deadline`. Called once.
  bool Attach(const base::FilePath& image, base::TimeTicks deadline);

  // The top directory of the attached image's volume.
  const base::FilePath& volume() const { return volume_; }

  // Deletes what killed processes of this user have left of images attached more than `max_age`
  // ago.
  static void DeleteAbandoned(base::TimeDelta max_age);

 private:
  base::ScopedTempDir directory_;
  base::FilePath volume_;
};

}  // namespace platform

#endif  // PLATFORM_DISK_IMAGE_DISK_IMAGE_H_
