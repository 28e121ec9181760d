#ifndef COMPONENTS_PUFF_PUFF_PATCH_H_
#define COMPONENTS_PUFF_PUFF_PATCH_H_

#include <stdint.h>

#include <span>

#include "base/files/file.h"
#include "components/puff/bits.h"

// Patches for files with deflate streams in them, such as packages. The image of a file is the file
// with some of its streams expanded (deflate_stream.h), and a patch leads from the old image to the
// new one. It consists of these, with all numbers in 32 bits, little-endian:
//
//   `kPatchMagic`, `kPatchVersion`
//   the number of the old file's expanded streams, and a `Stream` for each
//   the same for the new file
//   the length of an `exe_delta` patch between the images
//   that patch, compressed with brotli
namespace puff {

inline constexpr uint8_t kPatchMagic[] = {'T', 'P', 'u', 'f'};
inline constexpr uint32_t kPatchVersion = 1;

// The streams of a file ascend and don't overlap.
struct Stream {
  uint32_t offset = 0;  // In the file.
  uint32_t packed_size = 0;
  uint32_t expanded_size = 0;
};

// The values are passed between processes.
enum class PatchStatus {
  kOk = 0,
  kFileReadError = 1,
  kFileWriteError = 2,
  kInvalidPatch = 3,
  kWrongOldFile = 4,
  kInvalidNewImage = 5,
};

// Writes the new file to `output`, which may be open for writing only and holds a part of it after
// a failure. The patch may be hostile. Both images are in memory meanwhile; patches with an image
// of more than 2,000,000,000 bytes are refused. Blocks.
PatchStatus ApplyPuffPatch(base::File old_file, base::File patch_file, base::File output);

// Writes the image of `file` to `*image`, which must be empty. Returns false if the streams aren't
// what and where they are said to be, or if the image has more than 2,000,000,000 bytes.
bool MakeImage(ByteSpan file, std::span<const Stream> streams, Bytes* image);

}  // namespace puff

#endif  // COMPONENTS_PUFF_PUFF_PATCH_H_
