#ifndef COMPONENTS_EXE_DELTA_TARGET_PROJECTION_H_
#define COMPONENTS_EXE_DELTA_TARGET_PROJECTION_H_

#include <stdint.h>

#include <vector>

#include "components/exe_delta/patch_reader.h"
#include "components/exe_delta/reference.h"

// Where the references of the new element point to. A target of the old element is projected
// through the copied pieces, which predicts a place in the sorted list of all possible new
// targets; the patch then holds how far that prediction is off. The maker of the patch counted
// from the same predictions, so every rule here has to stay exactly as it is.
namespace exe_delta {

// Projects offsets of the old element to the new one.
class OffsetProjector {
 public:
  OffsetProjector(EquivalenceDecoder equivalences, uint32_t old_size, uint32_t new_size);

  // The offset that corresponds best to `offset`, also for one that was not copied, and for
  // fake offsets beyond the old element. There must be an equivalence that is not empty.
  ImageOffset ExtendedProject(ImageOffset offset) const;

  // Projects ascending offsets and drops those that were not copied.
  void ProjectAll(std::vector<ImageOffset>& offsets) const;

 private:
  const uint32_t old_size_;
  const uint32_t new_size_;
  // By ascending source, none empty, and no two with a source byte in common.
  std::vector<Equivalence> equivalences_;
};

// The targets that the references of one pool may have. A target's position in the ascending
// list is its key.
class PoolTargetList {
 public:
  PoolTargetList() = default;
  explicit PoolTargetList(std::vector<ImageOffset> targets);

  void AddTargets(ReferenceReader& references);
  void AddTargets(ExtraTargetDecoder& extra_targets);
  void ProjectTargets(const OffsetProjector& projector);

  // The key of the target that is nearest to `offset`, the lower one of two; 0 if there is none.
  uint32_t NearestKey(ImageOffset offset) const;
  bool HasKey(uint32_t key) const { return key < targets_.size(); }
  // `key` must exist.
  ImageOffset TargetAt(uint32_t key) const;

  const std::vector<ImageOffset>& targets() const { return targets_; }

 private:
  void SortAndDropDuplicates();
  void BuildIndex();
  // The first key whose target is not below `offset`, or the number of targets.
  uint32_t LowerBound(ImageOffset offset) const;

  std::vector<ImageOffset> targets_;
  // Hundreds of thousands of keys are looked up, and a plain binary search misses the cache at
  // every step. Entry i is the first key whose target is not below i << index_shift_.
  std::vector<uint32_t> index_;
  int index_shift_ = 0;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_TARGET_PROJECTION_H_
