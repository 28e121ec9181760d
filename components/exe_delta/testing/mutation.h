#ifndef COMPONENTS_EXE_DELTA_TESTING_MUTATION_H_
#define COMPONENTS_EXE_DELTA_TESTING_MUTATION_H_

#include "components/exe_delta/byte_view.h"

namespace exe_delta::testing {

// Applies `patch` to `old_image` again and again, each time after damaging one of the two in a
// few places. Checksums of the old image are mended, so that the damage gets as far as it can.
// Every outcome is fine but a crash; meant for builds with sanitizers. Repeatable: the damage
// depends on `seed` alone.
void ApplyDamagedPatches(ByteView old_image, ByteView patch, int rounds, unsigned seed = 1);

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_MUTATION_H_
