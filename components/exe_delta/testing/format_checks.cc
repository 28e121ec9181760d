/*
 * Checks that tests of different executable formats can share. They take an image, build a
 * disassembler for it and compare what its reference groups read and write with the image itself
 * or with a list from the caller. Two of them go further: one makes a patch and applies it, the
 * other changes single bytes and runs the readers and writers on the result. References are read
 * through the same two helpers, either in one go or in pieces.
 */
#include "components/exe_delta/testing/format_checks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <optional>

#include "components/exe_delta/exe_delta_apply.h"
#include "components/exe_delta/testing/listings.h"
#include "components/exe_delta/testing/log_capture.h"
#include "components/exe_delta/testing/mutation.h"

namespace exe_delta::testing {
namespace {

std::vector<Reference> ReadReferences(const ReferenceGroup& group, ImageOffset lo, ImageOffset hi) {
  std::vector<Reference> references;
  const auto reader = group.MakeReader(lo, hi);
  while (const auto reference = reader->Next()) references.push_back(*reference);
  return references;
}

// Reads the image in pieces that contain 100 references each. A piece ends exactly where the next
// reference begins.
std::vector<Reference> ReadInPieces(const ReferenceGroup& group,
                                    const std::vector<Reference>& references, ImageOffset size) {
  std::vector<Reference> found;
  ImageOffset lo = 0;
  // The first piece ends at the first reference and so contains none. With 250 references, the
  // pieces end at numbers 0, 100 and 200. A reader that included `hi` would return those twice,
  // and one that left out `lo` would lose them.
  for (size_t i = 0; i <= references.size(); i += 100) {
    const ImageOffset hi = i < references.size() ? references[i].location : size;
    std::ranges::copy(ReadReferences(group, lo, hi), std::back_inserter(found));
    lo = hi;
  }
  // Reads what follows the last boundary, in the example the references from number 200 on. If the
  // number of references is a multiple of 100, `lo` is already `size` and this range is empty.
  std::ranges::copy(ReadReferences(group, lo, size), std::back_inserter(found));
  return found;
}

}  // namespace

// The lists are in the order of the groups. `ExpectDamageDoesNoHarm` looks them up by
// `type_tag()`, so the tags must count up from 0 in that order.
std::vector<std::vector<Reference>> ReadAllReferences(Disassembler& disassembler) {
  std::vector<std::vector<Reference>> all;
  for (const ReferenceGroup& group : disassembler.CollectReferenceGroups()) {
    all.push_back(ReadReferences(group, 0, static_cast<ImageOffset>(disassembler.size())));
  }
  return all;
}

// Two groups of width 4 with the pools 0 and 1 give "4/0 4/1".
std::string DescribeGroups(Disassembler& disassembler) {
  std::string text;
  for (const ReferenceGroup& group : disassembler.CollectReferenceGroups()) {
    if (!text.empty()) text += ' ';
    text += std::to_string(group.width()) + "/" + std::to_string(group.pool_tag());
  }
  return text;
}

void ExpectReferencesCanBeWrittenBack(ByteView image, ExecutableType type) {
  const auto disassembler = MakeDisassemblerOfType(image, type);
  ASSERT_TRUE(disassembler);
  const ByteView original = disassembler->image();
  const auto size = static_cast<ImageOffset>(original.size());
  LogCapture discarded_log;  // Not all targets can be encoded.
  for (const ReferenceGroup& group : disassembler->CollectReferenceGroups()) {
    SCOPED_TRACE(::testing::Message() << "Group " << int{group.type_tag()});
    const std::vector<Reference> references = ReadReferences(group, 0, size);
    // Locations must strictly ascend, so a location that occurs twice fails as well.
    EXPECT_EQ(std::ranges::adjacent_find(references, std::greater_equal(), &Reference::location),
              references.end());
    EXPECT_EQ(ReadInPieces(group, references, size), references);

    Bytes changed(original.begin(), original.end());
    const auto writer = group.MakeWriter(changed);
    // Gives each reference the target of the next one, and the last reference that of the first.
    for (size_t i = 0; i < references.size(); ++i) {
      const Reference& next = references[(i + 1) % references.size()];
      writer->Write({references[i].location, next.target});
    }
    // If all targets are equal, the rotation writes back what was there, so the image must stay
    // the same. This also holds for one reference or none.
    const bool all_targets_equal =
        std::ranges::adjacent_find(references, std::ranges::not_equal_to(), &Reference::target) ==
        references.end();
    EXPECT_EQ(std::ranges::equal(changed, original), all_targets_equal);
    for (const Reference& reference : references) writer->Write(reference);
    // Only `width - 1` bytes are left at this location, so the writer must leave the image alone.
    if (!references.empty()) writer->Write({size - group.width() + 1, references[0].target});
    EXPECT_TRUE(std::ranges::equal(changed, original));
  }
}

void ExpectRelocatedAddresses(ByteView image, ExecutableType type, uint32_t address_width,
                              uint64_t image_base, std::vector<Rva> addresses) {
  const auto disassembler = MakeDisassemblerOfType(image, type);
  ASSERT_TRUE(disassembler);
  const AddressMap map = ListSections(image);
  const auto references = ReadAllReferences(*disassembler);
  std::vector<Rva> named, found;
  for (const Reference& reference : references[0]) {
    named.push_back(map.OffsetToRva(reference.target));
  }
  // Compares in the order in which the first group lists the addresses. `addresses` is sorted only
  // afterwards, because the second group is ordered by location.
  EXPECT_EQ(named, addresses);
  for (const Reference& reference : references[1]) {
    found.push_back(map.OffsetToRva(reference.location));
    const uint64_t stored = address_width == 4 ? image.Read<uint32_t>(reference.location)
                                               : image.Read<uint64_t>(reference.location);
    // The image stores absolute addresses: with a base of 0x400000, a target at the RVA 0x3010 is
    // stored as 0x403010.
    EXPECT_EQ(image_base + map.OffsetToRva(reference.target), stored);
  }
  std::ranges::sort(addresses);
  EXPECT_EQ(found, addresses);
}

PatchStatistics ExpectPatchRebuilds(ByteView old_image, ByteView new_image, ExecutableType type) {
  PatchStatistics statistics;
  const Bytes patch = MakePatch(old_image, new_image, type, statistics);
  const auto reader = PatchReader::Create(patch);
  EXPECT_TRUE(reader);
  // `ASSERT_TRUE` can't be used in a function that returns a value.
  if (!reader) return statistics;
  Bytes result(new_image.size());
  EXPECT_EQ(ApplyImage(old_image, *reader, result), PatchStatus::kOk);
  EXPECT_TRUE(std::ranges::equal(result, new_image));
  ApplyDamagedPatches(old_image, patch, 1000);
  return statistics;
}

void ExpectDamageDoesNoHarm(ByteView image, ExecutableType type,
                            const std::vector<size_t>& offsets) {
  LogCapture discarded_log;
  for (const size_t offset : offsets) {
    for (const uint8_t value : {0x00, 0x01, 0x7F, 0x80, 0xFF}) {
      // Starts from a fresh copy for each value, so that just one byte differs from the image.
      // `offset` must be less than its size.
      Bytes damaged(image.begin(), image.end());
      damaged[offset] = value;
      const auto disassembler = MakeDisassemblerOfType(damaged, type);
      if (!disassembler) continue;
      // Reads all groups before the first write, since the writers change the same buffer that the
      // disassembler was made from.
      const auto references = ReadAllReferences(*disassembler);
      for (const ReferenceGroup& group : disassembler->CollectReferenceGroups()) {
        const auto writer = group.MakeWriter(damaged);
        for (const Reference& reference : references[group.type_tag()]) writer->Write(reference);
      }
    }
  }
}

}  // namespace exe_delta::testing
