/*
 * Rebuilds a new image from an old one and a patch. `ApplyImage` checks the old image, builds the
 * elements one by one, and checks the result at the end. An element is built in place by three
 * steps whose order matters: copied pieces and extra data fill it, raw deltas change single bytes,
 * and then the references are corrected, for which the element must already be readable as a
 * program. The steps read the patch through decoders that move forward only. Each step therefore
 * starts its own pass over the equivalences, and reports data that is left over as an error.
 */
#include "components/exe_delta/exe_delta_apply.h"

#include <algorithm>
#include <map>
#include <memory>
#include <vector>

#include "base/diagnostics/logging.h"
#include "components/exe_delta/target_projection.h"

namespace exe_delta {
namespace {

// Returns false so that a caller can log and fail in one expression, such as `Exhausted() ||
// Fail(...)`.
bool Fail(const char* message) {
  LOG(ERROR) << message;
  return false;
}

void CopyBytes(ByteView source, MutableByteView destination) {
  // `std::ranges::copy` doesn't know where the destination ends, so a longer source would be
  // written past it.
  CHECK(source.size() == destination.size());
  std::ranges::copy(source, destination.begin());
}

// Corrects the references in the pieces that were copied from the old element. The patch contains
// the corrections in the order in which `Run` needs them: pool by pool, and within a pool, group by
// group.
class ReferenceCorrector {
 public:
  // All arguments must outlive the corrector.
  ReferenceCorrector(const PatchElementReader& element, Disassembler& old_disassembler,
                     Disassembler& new_disassembler, MutableByteView new_element)
      : element_(element),
        new_element_(new_element),
        old_groups_(old_disassembler.CollectReferenceGroups()),
        new_groups_(new_disassembler.CollectReferenceGroups()),
        old_size_(static_cast<uint32_t>(old_disassembler.size())),
        projector_(element.GetEquivalences(), old_size_,
                   static_cast<uint32_t>(new_disassembler.size())),
        deltas_(element.GetReferenceDeltas()) {}

  bool Run() {
    // The map sorts the pools by their tags, and each pool keeps its groups in the order of
    // `old_groups_`. This order decides which delta belongs to which reference, so changing it
    // would break existing patches.
    std::map<PoolTag, std::vector<const ReferenceGroup*>> pools;
    for (const ReferenceGroup& group : old_groups_) pools[group.pool_tag()].push_back(&group);
    for (const auto& [pool_tag, groups] : pools) {
      if (!CorrectPool(pool_tag, groups)) return false;
    }
    return deltas_.Exhausted() || Fail("Found trailing ref_delta_source");
  }

 private:
  // Builds the list of targets that the groups of a pool share, and then corrects these groups.
  // Keys refer to the finished list, so it must be complete before the first group is corrected.
  // The extra targets are added after the projection, because they must not be projected
  // themselves.
  bool CorrectPool(PoolTag pool_tag, const std::vector<const ReferenceGroup*>& groups) {
    PoolTargetList targets;
    for (const ReferenceGroup* group : groups) {
      targets.AddTargets(*group->MakeReader(0, old_size_));
    }
    targets.ProjectTargets(projector_);
    ExtraTargetDecoder extra_targets = element_.GetExtraTargets(pool_tag);
    targets.AddTargets(extra_targets);
    if (!extra_targets.Exhausted()) return Fail("Found trailing extra_targets");
    return std::ranges::all_of(
        groups, [&](const ReferenceGroup* group) { return CorrectGroup(*group, targets); });
  }

  // Goes through the references in the copied pieces of the old element and writes each one to its
  // new place. The key of the new target is predicted from the old target, and the patch supplies
  // just the difference.
  bool CorrectGroup(const ReferenceGroup& group, const PoolTargetList& targets) {
    // The type tag serves as an index, so the groups must be listed in the order of their tags.
    const auto writer = new_groups_[group.type_tag()].MakeWriter(new_element_);
    EquivalenceDecoder equivalences = element_.GetEquivalences();
    while (const auto equivalence = equivalences.Next()) {
      const auto reader = group.MakeReader(equivalence->src_offset,
                                           static_cast<ImageOffset>(equivalence->src_end()));
      while (const auto reference = reader->Next()) {
        const uint32_t predicted =
            targets.NearestKey(projector_.ExtendedProject(reference->target));
        const std::optional<int32_t> delta = deltas_.Next();
        if (!delta) return Fail("Error reading reference_delta");
        // The unsigned sum wraps around, which makes negative deltas work: 5 + 0xFFFFFFFE gives 3
        // for a delta of -2. A delta that leads below 0 gives a huge key, so the key has to be
        // checked before it is used.
        const uint32_t key = predicted + static_cast<uint32_t>(*delta);
        if (!targets.HasKey(key)) return Fail("Invalid reference_delta");
        // The reference keeps its distance from the start of the piece. In a piece copied from 100
        // to 40, a reference at 105 is written to 45.
        writer->Write({reference->location - equivalence->src_offset + equivalence->dst_offset,
                       targets.TargetAt(key)});
      }
    }
    return true;
  }

  const PatchElementReader& element_;
  const MutableByteView new_element_;
  const std::vector<ReferenceGroup> old_groups_;
  const std::vector<ReferenceGroup> new_groups_;
  // Must be declared before `projector_`, whose initializer uses it.
  const uint32_t old_size_;
  const OffsetProjector projector_;
  // One decoder serves all pools and groups, and each reference takes the next delta from it.
  ReferenceDeltaDecoder deltas_;
};

}  // namespace

PatchStatus ApplyImage(ByteView old_image, const PatchReader& patch, MutableByteView new_image) {
  if (!patch.CheckOldImage(old_image)) {
    LOG(ERROR) << "Invalid old_image.";
    return PatchStatus::kInvalidOldImage;
  }
  // If `new_image` has the wrong size, nothing may be written to it.
  const bool sizes_match = new_image.size() == patch.header().new_size;
  // With a wrong size, the regions of the elements might not fit into `new_image`, so the loop is
  // skipped and the error is reported below.
  if (sizes_match) {
    for (const PatchElementReader& element : patch.elements()) {
      const ElementMatch& match = element.element_match();
      if (!ApplyElement(match.type, old_image.SubView(match.old_region), element,
                        new_image.SubView(match.new_region))) {
        return PatchStatus::kElementFailed;
      }
    }
  }
  if (!sizes_match || !patch.CheckNewImage(new_image)) {
    LOG(ERROR) << "Invalid new_image.";
    return PatchStatus::kInvalidNewImage;
  }
  return PatchStatus::kOk;
}

bool ApplyElement(ExecutableType type, ByteView old_element, const PatchElementReader& element,
                  MutableByteView new_element) {
  return ApplyEquivalenceAndExtraData(old_element, element, new_element) &&
         ApplyRawDelta(element, new_element) &&
         CorrectReferences(type, old_element, element, new_element);
}

bool ApplyEquivalenceAndExtraData(ByteView old_element, const PatchElementReader& element,
                                  MutableByteView new_element) {
  EquivalenceDecoder equivalences = element.GetEquivalences();
  ExtraDataDecoder extra_data = element.GetExtraData();
  size_t position = 0;
  // Fills the space from `position` to `end`. The pieces must be sorted by destination and must
  // not overlap, as `end - position` would otherwise wrap around. For a piece of 3 bytes at 4 in
  // an element of 10 bytes, the gaps have 4 and 3 bytes.
  const auto fill_gap_until = [&](size_t end) {
    const size_t gap = end - position;
    const std::optional<ByteView> bytes = extra_data.Next(gap);
    if (!bytes) return Fail("Error reading extra_data");
    CopyBytes(*bytes, new_element.SubView(position, gap));
    return true;
  };
  while (const auto equivalence = equivalences.Next()) {
    if (!fill_gap_until(equivalence->dst_offset)) return false;
    CopyBytes(old_element.SubView(equivalence->src_offset, equivalence->length),
              new_element.SubView(equivalence->dst_offset, equivalence->length));
    position = equivalence->dst_end();
  }
  if (!fill_gap_until(new_element.size())) return false;
  // The loop also ends when an equivalence is incomplete, so the end of the loop doesn't prove
  // that the data was used up.
  return (equivalences.Exhausted() && extra_data.Exhausted()) ||
         Fail("Found trailing equivalence and extra_data");
}

// The offsets of the deltas count copied bytes only, as if the pieces were joined without gaps.
// With pieces of 2 bytes at 0 and 5 bytes at 3, offset 3 lies in the second piece, where `base` is
// 2, so the byte at 3 + (3 - 2) = 4 changes. The deltas must be in ascending order, because `base`
// never goes back.
bool ApplyRawDelta(const PatchElementReader& element, MutableByteView new_element) {
  EquivalenceDecoder equivalences = element.GetEquivalences();
  RawDeltaDecoder raw_deltas = element.GetRawDeltas();
  std::optional<Equivalence> equivalence = equivalences.Next();
  // The total length of the pieces before `equivalence`.
  uint64_t base = 0;
  while (const auto delta = raw_deltas.Next()) {
    while (equivalence && base + equivalence->length <= delta->copy_offset) {
      base += equivalence->length;
      equivalence = equivalences.Next();
    }
    if (!equivalence) return Fail("Error reading equivalences");
    // The sum is cut to one byte, so 1 + 0xFF gives 0.
    new_element[equivalence->dst_offset + (delta->copy_offset - base)] += delta->diff;
  }
  return raw_deltas.Exhausted() || Fail("Found trailing raw_delta");
}

bool CorrectReferences(ExecutableType type, ByteView old_element, const PatchElementReader& element,
                       MutableByteView new_element) {
  const auto old_disassembler = MakeDisassemblerOfType(old_element, type);
  const auto new_disassembler = MakeDisassemblerOfType(new_element, type);
  if (!old_disassembler || !new_disassembler) return Fail("Failed to create Disassembler");
  // A disassembler may cover less than it was given, for example when bytes follow the last
  // section of a Windows program. An element must end exactly where its program ends.
  if (old_disassembler->size() != old_element.size() ||
      new_disassembler->size() != new_element.size()) {
    return Fail("Disassembler and element size mismatch");
  }
  return ReferenceCorrector(element, *old_disassembler, *new_disassembler, new_element).Run();
}

}  // namespace exe_delta
