#ifndef PLATFORM_DISK_IMAGE_ISO_IMAGE_H_
#define PLATFORM_DISK_IMAGE_ISO_IMAGE_H_

#include "base/files/file_path.h"

namespace platform {

// What an image of an ISO 9660 file system would give. By itself that format has short names, no
// links, no execute bits and eight levels: applications need the Rock Ridge fields that most tools
// add when they are asked to.
enum class IsoKind { kNone, kWithRockRidge, kWithoutRockRidge };

// Decides by the content, without a look at whether it is whole. Blocks.
IsoKind FindIsoKind(const base::FilePath& image);

}  // namespace platform

#endif  // PLATFORM_DISK_IMAGE_ISO_IMAGE_H_
