#ifndef COMPONENTS_EXE_DELTA_TESTING_FORMAT_CHECKS_H_
#define COMPONENTS_EXE_DELTA_TESTING_FORMAT_CHECKS_H_

#include <stddef.h>
#include <stdint.h>

#include <string>
#include <vector>

#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/disassembler.h"
#include "components/exe_delta/testing/patch_maker.h"

// What holds for every executable format. Failures are those of the current test.
namespace exe_delta::testing {

// References of each group, by type tag.
std::vector<std::vector<Reference>> ReadAllReferences(Disassembler& disassembler);

// The width and the pool of each group, like "4/0 8/1". Patches rely on them and on the order.
std::string DescribeGroups(Disassembler& disassembler);

// Every group reads its references by ascending location, the same ones in one go and in
// pieces. Written with other targets and then with the right ones, they give the same image. One
// that would cross the end is left out.
void ExpectReferencesCanBeWrittenBack(ByteView image, ExecutableType type);

// The first two groups are relocations and the addresses that these name. `addresses` are where
// another tool finds relocated addresses, in its order.
void ExpectRelocatedAddresses(ByteView image, ExecutableType type, uint32_t address_width,
                              uint64_t image_base, std::vector<Rva> addresses);

// A patch between the two images gives the new one, and many damaged patches do no harm.
PatchStatistics ExpectPatchRebuilds(ByteView old_image, ByteView new_image, ExecutableType type);

// Meant for builds with sanitizers: whatever the bytes at `offsets` are, one at a time, all
// references that an image then has can be read and written.
void ExpectDamageDoesNoHarm(ByteView image, ExecutableType type,
                            const std::vector<size_t>& offsets);

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_FORMAT_CHECKS_H_
