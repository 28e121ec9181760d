#ifndef ZIP_ARCHIVE_START_H_
#define ZIP_ARCHIVE_START_H_

#include <stdint.h>

#include <optional>

namespace zip {

// The place in a file from which the offsets of its zip archive count: behind the header of a
// package, for example. Only the archive's own end records decide it. Nothing if there are none, or
// if they can't be right.
std::optional<uint64_t> FindArchiveStart(int fd);

}  // namespace zip

#endif  // ZIP_ARCHIVE_START_H_
