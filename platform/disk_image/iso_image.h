#ifndef PLATFORM_DISK_IMAGE_ISO_IMAGE_H_
#define PLATFORM_DISK_IMAGE_ISO_IMAGE_H_

#include "base/files/file_path.h"

namespace platform {

// Whether an image has an ISO 9660 file system, and whether it has Rock Ridge fields. Without these
// fields, ISO 9660 has only short names, eight levels of folders, and neither links nor execute
// bits, so an application in the image couldn't work. Most tools write the fields only if they are
// asked to.
enum class IsoKind { kNone, kWithRockRidge, kWithoutRockRidge };

// Finds the kind by the image's content, not by the file's name. Doesn't notice if the image is
// truncated. Blocks.
IsoKind FindIsoKind(const base::FilePath& image);

}  // namespace platform

#endif  // PLATFORM_DISK_IMAGE_ISO_IMAGE_H_
