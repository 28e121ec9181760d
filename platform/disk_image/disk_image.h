#ifndef PLATFORM_DISK_IMAGE_DISK_IMAGE_H_
#define PLATFORM_DISK_IMAGE_DISK_IMAGE_H_

#include "base/core/time_delta.h"
#include "base/core/time_ticks.h"
#include "base/files/file_path.h"
#include "base/files/scoped_temp_dir.h"

namespace platform {

// Extracts the files of a disk image, and deletes them when the object is destroyed. Nothing is
// mounted: xorriso and 7-Zip write the files into a private temporary directory, with their execute
// bits, times and links, but without their owners, set-id bits and extended attributes. All
// functions block, also the destructor.
class DiskImage {
 public:
  // Extracts `image`. May be called only once. Returns false in these cases:
  // - The image is damaged or has an unsupported format.
  // - Something that an application needs would get lost, such as links or execute bits.
  // - The extraction isn't complete by `deadline`.
  bool Attach(const base::FilePath& image, base::TimeTicks deadline);

  // The top directory of the extracted volume.
  const base::FilePath& volume() const { return volume_; }

  // Deletes extracted files that are older than `max_age`. Such files stay in the temporary
  // directory if a process was killed while it used them. Leaves the files of other users alone.
  static void DeleteAbandoned(base::TimeDelta max_age);

 private:
  base::ScopedTempDir directory_;
  base::FilePath volume_;
};

}  // namespace platform

#endif  // PLATFORM_DISK_IMAGE_DISK_IMAGE_H_
