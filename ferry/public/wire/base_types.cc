/*
 * Moves open files into records as wrapped descriptors, and builds files from received records.
 */
#include "ferry/public/wire/base_types.h"

#include <fcntl.h>

#include <utility>

#include "base/core/check.h"
#include "ferry/public/system/wrapped_handles.h"

namespace ferry {

wire::FileRecord Wire<base::File>::ToRecord(base::File& file) {
  // Takes the descriptor out of `file`, which no longer owns it afterwards.
  return {WrapPlatformHandle(PlatformHandle(base::ScopedFD(file.TakePlatformFile()))),
          file.async()};
}

bool Wire<base::File>::FromRecord(wire::FileRecord record, base::File* file) {
  base::ScopedFD descriptor;
  if (record.descriptor) descriptor = UnwrapPlatformHandle(std::move(*record.descriptor)).TakeFD();
  *file = descriptor.is_valid() ? base::File(std::move(descriptor), record.async) : base::File();
  // A missing or unusable descriptor gives an invalid file and doesn't make the conversion fail.
  return true;
}

wire::FileRecord Wire<ReadOnlyFile>::ToRecord(ReadOnlyFile& read_only) {
  const int flags = fcntl(read_only.file.GetPlatformFile(), F_GETFL);
  // The mask leaves only the access mode: O_RDONLY with O_APPEND passes, O_RDWR doesn't. For an
  // invalid file, `fcntl` returns -1.
  CHECK(flags != -1 && (flags & O_ACCMODE) == O_RDONLY);
  return Wire<base::File>::ToRecord(read_only.file);
}

bool Wire<ReadOnlyFile>::FromRecord(wire::FileRecord record, ReadOnlyFile* read_only) {
  return Wire<base::File>::FromRecord(std::move(record), &read_only->file);
}

}  // namespace ferry
