#ifndef COMPONENTS_EXE_DELTA_TESTING_PATCH_MAKER_H_
#define COMPONENTS_EXE_DELTA_TESTING_PATCH_MAKER_H_

#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/disassembler.h"
#include "components/exe_delta/testing/patch_writer.h"

namespace exe_delta::testing {

// Makes a patch from `old_image` to `new_image`. Ends the process if one of them doesn't have the
// format `type`.
//
// The comparison of the images ignores the targets of references. So code that has only moved
// counts as equal: the patch copies it and corrects its references. Bytes after the end of the
// executable are treated as raw bytes, without references.
Bytes MakePatch(ByteView old_image, ByteView new_image, ExecutableType type);

// Counts the records of each kind in a patch. Used by benchmarks, and by tests that check whether
// references were corrected.
struct PatchStatistics {
  size_t equivalences = 0;
  size_t extra_bytes = 0;
  size_t raw_deltas = 0;
  size_t references = 0;
  // The number of references whose target isn't the predicted one.
  size_t corrected_references = 0;
  size_t extra_targets = 0;
};
Bytes MakePatch(ByteView old_image, ByteView new_image, ExecutableType type,
                PatchStatistics& statistics);

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_PATCH_MAKER_H_
