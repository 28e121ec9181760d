#ifndef COMPONENTS_EXE_DELTA_TESTING_PATCH_MAKER_H_
#define COMPONENTS_EXE_DELTA_TESTING_PATCH_MAKER_H_

#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/disassembler.h"
#include "components/exe_delta/testing/patch_writer.h"

namespace exe_delta::testing {

// A patch from one image to the other. References count as equal wherever they point when pieces
// to copy are looked for, so moved code is copied and its references are corrected. What follows
// the executable in either file is patched as raw bytes. Ends the process if one of the images
// is not of this type.
Bytes MakePatch(ByteView old_image, ByteView new_image, ExecutableType type);

// The same, with what the patch is made of, for benchmarks and for tests that want to know
// whether references were really corrected.
struct PatchStatistics {
  size_t equivalences = 0;
  size_t extra_bytes = 0;
  size_t raw_deltas = 0;
  size_t references = 0;
  // References whose target differs from the predicted one.
  size_t corrected_references = 0;
  size_t extra_targets = 0;
};
Bytes MakePatch(ByteView old_image, ByteView new_image, ExecutableType type,
                PatchStatistics& statistics);

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_PATCH_MAKER_H_
