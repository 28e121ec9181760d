#ifndef PLATFORM_DISK_IMAGE_ISO_IMAGE_H_
#define PLATFORM_DISK_IMAGE_ISO_IMAGE_H_

#include "base/files/file_path.h"

namespace platform {

// Whether an image has an ISO 9660 file system, and whether an application in it would work. ISO
// 9660 by itself has only short names, eight levels of folders, and neither links nor execute bits.
// Most tools can add these in Rock Ridge fields, but do so only if they are asked to.
enum class IsoKind { kNone, kWithRockRidge, kWithoutRockRidge };

// Looks at the content, not at the file's name. Doesn't notice if the image is truncated. Blocks.
IsoKind FindIsoKind(const base::FilePath& image);

}  // namespace platform

#endif  // PLATFORM_DISK_IMAGE_ISO_IMAGE_H_
