#ifndef COMPONENTS_EXE_DELTA_TARGET_PROJECTION_H_
#define COMPONENTS_EXE_DELTA_TARGET_PROJECTION_H_

#include <stdint.h>

#include <vector>

#include "components/exe_delta/patch_reader.h"
#include "components/exe_delta/reference.h"

// Finds out where the references in the new element point to:
//
// 1. A reference was copied from the old element, where its target is known. `OffsetProjector`
//    translates this target to an offset in the new element.
// 2. `PoolTargetList` contains all possible targets in the new element, sorted. The position of a
//    target in this list is its key. The prediction is that the reference points to the target that
//    is nearest to the translated offset.
// 3. The patch contains the difference between the key of the right target and the key of the
//    predicted one.
//
// The patch generator has made the same predictions. So the results of these classes must never
// change.
namespace exe_delta {

// Translates offsets in the old element to offsets in the new one, according to the pieces that
// were copied.
class OffsetProjector {
 public:
  OffsetProjector(EquivalenceDecoder equivalences, uint32_t old_size, uint32_t new_size);

  // Returns the offset in the new element that corresponds to `offset`. If the byte at `offset`
  // wasn't copied, calculates the result from the nearest copied piece. At least one byte of the
  // old element must have been copied. `offset` can also be a fake offset beyond the end of the old
  // element.
  ImageOffset ExtendedProject(ImageOffset offset) const;

  // Translates the offsets in a sorted list. Removes an offset if the byte there wasn't copied.
  void ProjectAll(std::vector<ImageOffset>& offsets) const;

 private:
  const uint32_t old_size_;
  const uint32_t new_size_;
  // The copied pieces, sorted by `src_offset`. No piece is empty, and their ranges in the old
  // element don't overlap.
  std::vector<Equivalence> equivalences_;
};

// The possible targets for the references of one pool, sorted. The key of a target is its position
// in this list.
class PoolTargetList {
 public:
  PoolTargetList() = default;
  explicit PoolTargetList(std::vector<ImageOffset> targets);

  void AddTargets(ReferenceReader& references);
  void AddTargets(ExtraTargetDecoder& extra_targets);
  void ProjectTargets(const OffsetProjector& projector);

  // Returns the key of the target that is nearest to `offset`. If two targets are equally near,
  // returns the lower key. Returns 0 if the list is empty.
  uint32_t NearestKey(ImageOffset offset) const;
  bool HasKey(uint32_t key) const { return key < targets_.size(); }
  // `HasKey(key)` must be true.
  ImageOffset TargetAt(uint32_t key) const;

  const std::vector<ImageOffset>& targets() const { return targets_; }

 private:
  void SortAndDropDuplicates();
  void BuildIndex();
  // Returns the key of the first target that is at least `offset`, or the number of targets if
  // there is none.
  uint32_t LowerBound(ImageOffset offset) const;

  std::vector<ImageOffset> targets_;
  // Speeds up `LowerBound`. A patch needs hundreds of thousands of keys, and a binary search in the
  // whole list would cause a cache miss at every step. Entry `i` is the key of the first target
  // that is at least `i << index_shift_`.
  std::vector<uint32_t> index_;
  int index_shift_ = 0;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_TARGET_PROJECTION_H_
