#ifndef COMPONENTS_EXE_DELTA_TESTING_MUTATION_H_
#define COMPONENTS_EXE_DELTA_TESTING_MUTATION_H_

#include "components/exe_delta/byte_view.h"

namespace exe_delta::testing {

// Damages `patch` or `old_image` in a few places and applies the patch, `rounds` times. The
// checksum of the old image in the patch is corrected, because otherwise the damaged image would be
// refused at once.
//
// Patches may fail, but must not crash. Builds with sanitizers notice most faults. The damage only
// depends on `seed`, so a failure can be repeated.
void ApplyDamagedPatches(ByteView old_image, ByteView patch, int rounds, unsigned seed = 1);

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_MUTATION_H_
