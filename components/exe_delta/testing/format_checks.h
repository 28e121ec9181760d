#ifndef COMPONENTS_EXE_DELTA_TESTING_FORMAT_CHECKS_H_
#define COMPONENTS_EXE_DELTA_TESTING_FORMAT_CHECKS_H_

#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/disassembler.h"
#include "components/exe_delta/testing/patch_maker.h"

// What holds for every executable format. Failures are those of the current test.
namespace exe_delta::testing {

// References of each group, by type tag.
std::vector<std::vector<Reference>> ReadAllReferences(Disassembler& disassembler);

// Every group reads its references by ascending location, the same ones in one go and in
// pieces. Written with other targets and then with the right ones, they give the same image.
void ExpectReferencesCanBeWrittenBack(ByteView image, ExecutableType type);

// A patch between the two images gives the new one, and many damaged patches do no harm.
PatchStatistics ExpectPatchRebuilds(ByteView old_image, ByteView new_image, ExecutableType type);

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_FORMAT_CHECKS_H_
