#include "components/exe_delta/target_projection.h"

#include <algorithm>
#include <array>
#include <bit>
#include <iterator>
#include <numeric>
#include <utility>

#include "base/core/check.h"

namespace exe_delta {
namespace {

using Iterator = std::vector<Equivalence>::iterator;

// Removes the part of a piece that lies before `src_offset` in the old element. This can be the
// whole piece.
void CutFront(Equivalence& equivalence, uint64_t src_offset) {
  const uint32_t cut = static_cast<uint32_t>(
      std::min<uint64_t>(src_offset - equivalence.src_offset, equivalence.length));
  equivalence.length -= cut;
  equivalence.dst_offset += cut;
  equivalence.src_offset = static_cast<ImageOffset>(src_offset);
}

// Makes sure that `current` has no source bytes in common with later pieces. If a later piece is
// longer than `current`, shortens `current`. Otherwise, shortens the later pieces. Returns the next
// piece that has to be checked.
Iterator ResolveOverlaps(Iterator current, Iterator end) {
  Iterator next = std::next(current);
  for (; next != end && next->src_offset < current->src_end(); ++next) {
    if (current->length >= next->length) continue;
    // `next` is longer, so it keeps the common bytes. The pieces between `current` and `next` are
    // removed.
    current->length = next->src_offset - current->src_offset;
    for (Iterator between = std::next(current); between != next; ++between) between->length = 0;
    return next;
  }
  for (Iterator passed = std::next(current); passed != next; ++passed) {
    CutFront(*passed, current->src_end());
  }
  return std::next(current);
}

// Shortens or removes pieces, until no two of them are copied from the same source byte.
void Prune(std::vector<Equivalence>& equivalences) {
  std::ranges::stable_sort(equivalences, {}, &Equivalence::src_offset);
  for (Iterator current = equivalences.begin(); current != equivalences.end();) {
    current =
        current->length == 0 ? std::next(current) : ResolveOverlaps(current, equivalences.end());
  }
  std::erase_if(equivalences, [](const Equivalence& unit) { return unit.length == 0; });
}

// Sorts long lists with a radix sort, which takes a fraction of the time of `std::ranges::sort`.
void Sort(std::vector<ImageOffset>& offsets) {
  constexpr size_t kLongList = 4096;
  constexpr int kDigitBits = 11;
  constexpr size_t kDigits = 1 << kDigitBits;
  if (offsets.size() < kLongList) {
    std::ranges::sort(offsets);
    return;
  }
  std::vector<ImageOffset> sorted(offsets.size());
  for (int shift = 0; shift < 32; shift += kDigitBits) {
    const auto digit_of = [shift](ImageOffset offset) { return offset >> shift & (kDigits - 1); };
    std::array<size_t, kDigits + 1> begin_of = {};
    for (const ImageOffset offset : offsets) ++begin_of[digit_of(offset) + 1];
    std::partial_sum(begin_of.begin(), begin_of.end(), begin_of.begin());
    for (const ImageOffset offset : offsets) sorted[begin_of[digit_of(offset)]++] = offset;
    offsets.swap(sorted);
  }
}

}  // namespace

OffsetProjector::OffsetProjector(EquivalenceDecoder equivalences, uint32_t old_size,
                                 uint32_t new_size)
    : old_size_(old_size), new_size_(new_size) {
  while (const auto equivalence = equivalences.Next()) equivalences_.push_back(*equivalence);
  Prune(equivalences_);
}

ImageOffset OffsetProjector::ExtendedProject(ImageOffset offset) const {
  if (offset >= old_size_) {
    const uint32_t delta = offset - old_size_;
    return new_size_ < kOffsetLimit && delta < kOffsetLimit - new_size_ ? new_size_ + delta
                                                                        : kOffsetLimit - 1;
  }
  CHECK(!equivalences_.empty());
  const auto next = std::ranges::upper_bound(equivalences_, offset, {}, &Equivalence::src_offset);
  auto nearest = next;
  if (next != equivalences_.begin()) {
    const auto previous = std::prev(next);
    const bool use_previous = next == equivalences_.end() || offset < previous->src_end() ||
                              offset - previous->src_end() < next->src_offset - offset;
    if (use_previous) nearest = previous;
  }
  const int64_t projected = int64_t{nearest->dst_offset} + offset - nearest->src_offset;
  return static_cast<ImageOffset>(std::clamp<int64_t>(projected, 0, int64_t{new_size_} - 1));
}

void OffsetProjector::ProjectAll(std::vector<ImageOffset>& offsets) const {
  auto current = equivalences_.begin();
  auto kept = offsets.begin();
  for (const ImageOffset offset : offsets) {
    while (current != equivalences_.end() && current->src_end() <= offset) ++current;
    if (current == equivalences_.end()) break;
    if (current->src_offset > offset) continue;
    *kept++ = current->dst_offset + (offset - current->src_offset);
  }
  offsets.erase(kept, offsets.end());
}

PoolTargetList::PoolTargetList(std::vector<ImageOffset> targets) : targets_(std::move(targets)) {
  SortAndDropDuplicates();
}

void PoolTargetList::AddTargets(ReferenceReader& references) {
  while (const auto reference = references.Next()) targets_.push_back(reference->target);
  SortAndDropDuplicates();
}

void PoolTargetList::AddTargets(ExtraTargetDecoder& extra_targets) {
  while (const auto target = extra_targets.Next()) targets_.push_back(*target);
  SortAndDropDuplicates();
}

void PoolTargetList::ProjectTargets(const OffsetProjector& projector) {
  projector.ProjectAll(targets_);
  SortAndDropDuplicates();
}

uint32_t PoolTargetList::NearestKey(ImageOffset offset) const {
  const uint32_t key = LowerBound(offset);
  if (key == 0) return 0;
  const bool is_lower_nearer =
      key == targets_.size() || targets_[key] - offset >= offset - targets_[key - 1];
  return is_lower_nearer ? key - 1 : key;
}

ImageOffset PoolTargetList::TargetAt(uint32_t key) const {
  CHECK(HasKey(key));
  return targets_[key];
}

void PoolTargetList::SortAndDropDuplicates() {
  Sort(targets_);
  targets_.erase(std::unique(targets_.begin(), targets_.end()), targets_.end());
  BuildIndex();
}

void PoolTargetList::BuildIndex() {
  index_.clear();
  if (targets_.empty()) return;
  // Chooses `index_shift_` so that the index has about as many entries as there are targets.
  const auto target_bits = static_cast<int>(std::bit_width(targets_.back()));
  index_shift_ = std::max(0, target_bits - static_cast<int>(std::bit_width(targets_.size())));
  for (uint32_t key = 0; key < targets_.size(); ++key) {
    index_.resize(std::max<size_t>(index_.size(), (targets_[key] >> index_shift_) + 1), key);
  }
  index_.push_back(static_cast<uint32_t>(targets_.size()));
}

uint32_t PoolTargetList::LowerBound(ImageOffset offset) const {
  const size_t entry = offset >> index_shift_;
  if (entry + 1 >= index_.size()) return static_cast<uint32_t>(targets_.size());
  const auto first = targets_.begin() + index_[entry];
  const auto last = targets_.begin() + index_[entry + 1];
  return static_cast<uint32_t>(std::lower_bound(first, last, offset) - targets_.begin());
}

}  // namespace exe_delta
