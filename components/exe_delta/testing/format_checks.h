#ifndef COMPONENTS_EXE_DELTA_TESTING_FORMAT_CHECKS_H_
#define COMPONENTS_EXE_DELTA_TESTING_FORMAT_CHECKS_H_

#include <stddef.h>
#include <stdint.h>

#include <string>
#include <vector>

#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/disassembler.h"
#include "components/exe_delta/testing/patch_maker.h"

// Checks for the tests of all executable formats. If a check fails, the current test fails.
namespace exe_delta::testing {

// Returns the references of each group. The index is the type tag.
std::vector<std::vector<Reference>> ReadAllReferences(Disassembler& disassembler);

// Returns the width and the pool of each group, such as "4/0 8/1". Patches rely on these numbers
// and on the order of the groups.
std::string DescribeGroups(Disassembler& disassembler);

// Checks readers and writers for each group of references:
//
// - Readers return the references sorted by location. If the image is read in pieces, they return
//   the same references.
// - If writers replace the targets of all references and then restore them, the image is the same
//   as before.
// - A reference that would extend beyond the end of the image isn't written.
void ExpectReferencesCanBeWrittenBack(ByteView image, ExecutableType type);

// Checks that the disassembler finds all relocations (the first group of references) and the
// absolute addresses that they list (the second group). `addresses` must contain the addresses that
// llvm-readobj prints for the relocations.
void ExpectRelocatedAddresses(ByteView image, ExecutableType type, uint32_t address_width,
                              uint64_t image_base, std::vector<Rva> addresses);

// Makes a patch from `old_image` to `new_image` and checks that it works. Also applies many damaged
// patches, which must not crash.
PatchStatistics ExpectPatchRebuilds(ByteView old_image, ByteView new_image, ExecutableType type);

// Damages the byte at each of `offsets`, one at a time, and then reads and writes all references of
// the image. Only builds with sanitizers notice if this accesses memory outside of the image.
void ExpectDamageDoesNoHarm(ByteView image, ExecutableType type,
                            const std::vector<size_t>& offsets);

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_FORMAT_CHECKS_H_
