#ifndef COMPONENTS_PUFF_PUFF_PATCH_H_
#define COMPONENTS_PUFF_PUFF_PATCH_H_

#include <stdint.h>

#include <span>

#include "base/files/file.h"
#include "components/puff/bits.h"

// Patches files that contain deflate streams, such as packages. A patch turns the image of the old
// file into the image of the new file. The image of a file is a copy of the file in which some of
// the deflate streams are expanded (see deflate_stream.h).
//
// A patch consists of the following fields. All numbers have 32 bits and are little-endian.
//
//   `kPatchMagic`, `kPatchVersion`
//   the number of expanded streams in the old file, and a `Stream` for each
//   the number of expanded streams in the new file, and a `Stream` for each
//   the uncompressed size of an `exe_delta` patch from the old image to the new one
//   that `exe_delta` patch, compressed with brotli
namespace puff {

inline constexpr uint8_t kPatchMagic[] = {'T', 'P', 'u', 'f'};
inline constexpr uint32_t kPatchVersion = 1;

// A deflate stream that is expanded in the image. The streams of a file are sorted by offset and
// don't overlap.
struct Stream {
  uint32_t offset = 0;  // From the start of the file.
  uint32_t packed_size = 0;
  uint32_t expanded_size = 0;
};

// The result of `ApplyPuffPatch`. These numbers are sent to other processes.
enum class PatchStatus {
  kOk = 0,
  kFileReadError = 1,
  kFileWriteError = 2,
  kInvalidPatch = 3,
  kWrongOldFile = 4,
  kInvalidNewImage = 5,
};

// Applies a patch to `old_file` and writes the new file to `output`, which needn't be open for
// reading. The patch may come from an attacker.
//
// After a failure, `output` contains a part of the new file. Both images are held in memory, and
// patches are refused if an image has more than 2,000,000,000 bytes. Blocks.
PatchStatus ApplyPuffPatch(base::File old_file, base::File patch_file, base::File output);

// Writes the image of `file` to `*image`, which must be empty. Returns false if `file` doesn't
// contain all of `streams`, or if the image has more than 2,000,000,000 bytes.
bool MakeImage(ByteSpan file, std::span<const Stream> streams, Bytes* image);

}  // namespace puff

#endif  // COMPONENTS_PUFF_PUFF_PATCH_H_
