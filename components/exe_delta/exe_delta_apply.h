#ifndef COMPONENTS_EXE_DELTA_EXE_DELTA_APPLY_H_
#define COMPONENTS_EXE_DELTA_EXE_DELTA_APPLY_H_

#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/disassembler.h"
#include "components/exe_delta/patch_reader.h"

namespace exe_delta {

// What became of a patch. The values are passed between processes.
enum class PatchStatus {
  kOk = 0,
  kFileReadError = 2,
  kFileWriteError = 3,
  kPatchReadError = 4,
  kInvalidOldImage = 6,
  kInvalidNewImage = 7,
  kElementFailed = 10,
};

// Builds the new image from the old one in `new_image`, which must have exactly the size that
// the patch names and must not overlap `old_image`. Nothing is written if either does not fit
// the patch; after a later failure `new_image` holds an unfinished image. Every failure is logged.
PatchStatus ApplyImage(ByteView old_image, const PatchReader& patch, MutableByteView new_image);

// Builds one element, in the order of the three steps below. They log why they fail.
bool ApplyElement(ExecutableType type, ByteView old_element, const PatchElementReader& element,
                  MutableByteView new_element);

// Copies pieces of the old element and fills the gaps with extra data.
bool ApplyEquivalenceAndExtraData(ByteView old_element, const PatchElementReader& element,
                                  MutableByteView new_element);
// Corrects single bytes of what was copied.
bool ApplyRawDelta(const PatchElementReader& element, MutableByteView new_element);
// Lets the references in what was copied point to where their targets are now.
bool CorrectReferences(ExecutableType type, ByteView old_element, const PatchElementReader& element,
                       MutableByteView new_element);

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_EXE_DELTA_APPLY_H_
