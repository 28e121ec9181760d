#ifndef COMPONENTS_EXE_DELTA_EXE_DELTA_APPLY_H_
#define COMPONENTS_EXE_DELTA_EXE_DELTA_APPLY_H_

#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/disassembler.h"
#include "components/exe_delta/patch_reader.h"

namespace exe_delta {

// The result of applying a patch. These numbers are sent to other processes.
enum class PatchStatus {
  kOk = 0,
  kFileReadError = 2,
  kFileWriteError = 3,
  kPatchReadError = 4,
  kInvalidOldImage = 6,
  kInvalidNewImage = 7,
  kElementFailed = 10,
};

// Applies a patch to `old_image` and writes the result to `new_image`. The two must not overlap,
// and `new_image` must have the size that the patch states.
//
// If `old_image` isn't the image for which the patch was made, or if `new_image` has the wrong
// size, nothing is written. After any other failure, `new_image` contains an unfinished image. Each
// failure is logged.
PatchStatus ApplyImage(ByteView old_image, const PatchReader& patch, MutableByteView new_image);

// Builds one element of the new image by calling the three functions below, one after the other.
// Each of them logs the reason if it fails.
bool ApplyElement(ExecutableType type, ByteView old_element, const PatchElementReader& element,
                  MutableByteView new_element);

// Copies pieces of the old element, and fills the gaps between them with extra data from the patch.
bool ApplyEquivalenceAndExtraData(ByteView old_element, const PatchElementReader& element,
                                  MutableByteView new_element);
// Corrects single bytes in the copied pieces.
bool ApplyRawDelta(const PatchElementReader& element, MutableByteView new_element);
// Corrects the references in the copied pieces, so that they point to the new positions of their
// targets.
bool CorrectReferences(ExecutableType type, ByteView old_element, const PatchElementReader& element,
                       MutableByteView new_element);

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_EXE_DELTA_APPLY_H_
