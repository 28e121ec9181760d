#include "components/exe_delta/testing/patch_maker.h"

#include <string.h>

#include <algorithm>
#include <bit>
#include <iterator>
#include <map>
#include <memory>
#include <optional>

#include "base/core/check.h"
#include "components/exe_delta/target_projection.h"

namespace exe_delta::testing {
namespace {

// Images are compared as sequences of tokens. References of the same type have equal tokens, even
// if their targets differ. A token is one of these:
//
// - a byte outside of references: its value, which is less than 0x100
// - the first byte of a reference: `kReferenceStart` plus the type of the reference
// - another byte of a reference: `kReferenceBody`
using Token = uint16_t;
constexpr Token kReferenceStart = 0x100;
constexpr Token kReferenceBody = 0x200;

struct MaskedImage {
  MaskedImage(ByteView image, ExecutableType type)
      : disassembler(MakeDisassemblerOfType(image, type)) {
    CHECK(disassembler);
    groups = disassembler->CollectReferenceGroups();
    tokens.assign(disassembler->image().begin(), disassembler->image().end());
    for (const ReferenceGroup& group : groups) {
      std::vector<Reference>& group_references = references.emplace_back();
      const auto reader = group.MakeReader(0, static_cast<ImageOffset>(disassembler->size()));
      while (const auto reference = reader->Next()) {
        group_references.push_back(*reference);
        const auto first = tokens.begin() + reference->location;
        std::fill_n(first, group.width(), kReferenceBody);
        *first = kReferenceStart + group.type_tag();
      }
    }
  }

  ByteView image() const { return disassembler->image(); }

  std::unique_ptr<Disassembler> disassembler;
  std::vector<ReferenceGroup> groups;
  // The references of each type, sorted by location. The index is the type tag.
  std::vector<std::vector<Reference>> references;
  std::vector<Token> tokens;
};

// Finds pieces of the new image that also occur in the old one. Searches from front to back, and
// takes the first match for each piece.
class Matcher {
 public:
  Matcher(const std::vector<Token>& old_tokens, const std::vector<Token>& new_tokens)
      : old_(old_tokens), new_(new_tokens) {}

  std::vector<Equivalence> Run() {
    BuildIndex();
    std::vector<Equivalence> found;
    size_t position = 0;
    while (position + kSeedLength <= new_.size()) {
      const std::optional<size_t> source = FindSeed(position, found);
      const auto equivalence = source ? Extend(*source, position, found) : std::nullopt;
      if (equivalence) found.push_back(*equivalence);
      position =
          equivalence ? std::max<size_t>(position + 1, equivalence->dst_end()) : position + 1;
    }
    return found;
  }

 private:
  static constexpr size_t kSeedLength = 12;
  static constexpr size_t kMinLength = 8;
  static constexpr uint32_t kNone = 0xFFFFFFFF;

  static uint64_t Hash(const Token* seed) {
    uint64_t words[kSeedLength / 4];
    memcpy(words, seed, sizeof(words));
    uint64_t hash = 0;
    for (const uint64_t word : words) hash = std::rotl(hash ^ word, 23) * 0x9E3779B97F4A7C15;
    return hash;
  }

  void BuildIndex() {
    const size_t stride = old_.size() > 1'000'000 ? 4 : 1;
    const size_t size = std::bit_ceil(2 * old_.size() / stride + 2);
    shift_ = 64 - std::countr_zero(size);
    index_.assign(size, kNone);
    for (size_t i = 0; i + kSeedLength <= old_.size(); i += stride) {
      index_[Hash(&old_[i]) >> shift_] = static_cast<uint32_t>(i);
    }
  }

  bool SeedsEqual(size_t source, size_t position) const {
    return source + kSeedLength <= old_.size() &&
           std::equal(&old_[source], &old_[source] + kSeedLength, &new_[position]);
  }

  // Searches the old image for the `kSeedLength` tokens that begin at `position` in the new image,
  // and returns their position in the old image. First tries the place that continues the last
  // piece in `found`.
  std::optional<size_t> FindSeed(size_t position, const std::vector<Equivalence>& found) const {
    if (!found.empty()) {
      const size_t source = found.back().src_end() + (position - found.back().dst_end());
      if (SeedsEqual(source, position)) return source;
    }
    const size_t source = index_[Hash(&new_[position]) >> shift_];
    if (source != kNone && SeedsEqual(source, position)) return source;
    return std::nullopt;
  }

  // Extends a match as far as possible in both directions. A few bytes may differ between the old
  // and the new piece, but not the types of references.
  std::optional<Equivalence> Extend(size_t source, size_t position,
                                    const std::vector<Equivalence>& found) const {
    size_t end = 0;
    int score = 0, best_score = 0;
    for (size_t i = 0; source + i < old_.size() && position + i < new_.size(); ++i) {
      const bool equal = old_[source + i] == new_[position + i];
      if (!equal && old_[source + i] >= kReferenceStart) break;
      score += equal ? 1 : -3;
      if (score < best_score - 30) break;
      if (score > best_score) {
        best_score = score;
        end = i + 1;
      }
    }
    const size_t limit = found.empty() ? 0 : found.back().dst_end();
    while (source > 0 && position > limit && old_[source - 1] == new_[position - 1]) {
      --source, --position, ++end;
    }
    // A piece must not begin or end within a reference.
    while (end > 0 && old_[source] == kReferenceBody) ++source, ++position, --end;
    while (end > 0 && source + end < old_.size() && old_[source + end] == kReferenceBody) --end;
    if (end < kMinLength) return std::nullopt;
    return Equivalence{static_cast<ImageOffset>(source), static_cast<ImageOffset>(position),
                       static_cast<uint32_t>(end)};
  }

  const std::vector<Token>& old_;
  const std::vector<Token>& new_;
  std::vector<uint32_t> index_;
  int shift_ = 0;
};

// Makes the data streams of one element of a patch.
class ElementMaker {
 public:
  ElementMaker(ByteView old_element, ByteView new_element, ExecutableType type,
               PatchStatistics& statistics)
      : old_(old_element, type),
        new_(new_element, type),
        equivalences_(Matcher(old_.tokens, new_.tokens).Run()),
        statistics_(statistics) {
    statistics.equivalences += equivalences_.size();
  }

  size_t old_size() const { return old_.image().size(); }
  size_t new_size() const { return new_.image().size(); }

  ElementStreams Make() {
    streams_.SetEquivalences(equivalences_);
    CollectExtraData();
    CollectRawDeltas();
    CollectReferenceDeltas();
    return std::move(streams_);
  }

 private:
  struct Pair {
    Reference old_reference;
    Reference new_reference;
  };

  // Returns the references of one type that lie in the copied piece `equivalence`. Each old
  // reference is paired with the new reference at the same place of the piece.
  std::vector<Pair> CopiedReferences(TypeTag type, const Equivalence& equivalence) const {
    const std::vector<Reference>& all_old = old_.references[type];
    const std::vector<Reference>& all_new = new_.references[type];
    auto old_reference =
        std::ranges::lower_bound(all_old, equivalence.src_offset, {}, &Reference::location);
    auto new_reference =
        std::ranges::lower_bound(all_new, equivalence.dst_offset, {}, &Reference::location);
    std::vector<Pair> pairs;
    for (; old_reference != all_old.end() && old_reference->location < equivalence.src_end();
         ++old_reference) {
      const ImageOffset location =
          old_reference->location - equivalence.src_offset + equivalence.dst_offset;
      while (new_reference->location < location) ++new_reference;
      CHECK(new_reference->location == location);
      pairs.push_back({*old_reference, *new_reference});
    }
    return pairs;
  }

  void CollectExtraData() {
    size_t position = 0;
    const auto append_until = [&](size_t end) {
      const ByteView gap = new_.image().SubView(position, end - position);
      streams_.extra_data.insert(streams_.extra_data.end(), gap.begin(), gap.end());
    };
    for (const Equivalence& equivalence : equivalences_) {
      append_until(equivalence.dst_offset);
      position = equivalence.dst_end();
    }
    append_until(new_size());
    statistics_.extra_bytes += streams_.extra_data.size();
  }

  void CollectRawDeltas() {
    std::vector<std::unique_ptr<ReferenceMixer>> mixers;
    for (const ReferenceGroup& group : old_.groups) {
      mixers.push_back(group.MakeMixer(old_.image(), new_.image()));
    }
    std::vector<RawDelta> deltas;
    uint32_t base = 0;
    for (const Equivalence& equivalence : equivalences_) {
      const ByteView copied = old_.image().SubView(equivalence.src_offset, equivalence.length);
      const ByteView wanted = new_.image().SubView(equivalence.dst_offset, equivalence.length);
      // The bytes that this piece must have before its references are corrected.
      Bytes uncorrected(wanted.begin(), wanted.end());
      for (const ReferenceGroup& group : old_.groups) {
        for (const Pair& pair : CopiedReferences(group.type_tag(), equivalence)) {
          const ImageOffset location = pair.old_reference.location;
          const auto& mixer = mixers[group.type_tag()];
          const ByteView bytes = mixer ? mixer->Mix(location, pair.new_reference.location)
                                       : old_.image().SubView(location, group.width());
          std::ranges::copy(bytes, uncorrected.begin() + (location - equivalence.src_offset));
        }
      }
      for (uint32_t i = 0; i < equivalence.length; ++i) {
        const uint8_t diff = static_cast<uint8_t>(uncorrected[i] - copied[i]);
        if (diff) deltas.push_back({base + i, diff});
      }
      base += equivalence.length;
    }
    streams_.SetRawDeltas(deltas);
    statistics_.raw_deltas += deltas.size();
  }

  void CollectReferenceDeltas() {
    const OffsetProjector projector(
        EquivalenceDecoder(streams_.src_shift, streams_.dst_gap, streams_.copy_length),
        static_cast<uint32_t>(old_size()), static_cast<uint32_t>(new_size()));
    std::map<PoolTag, std::vector<TypeTag>> pools;
    for (const ReferenceGroup& group : old_.groups) {
      pools[group.pool_tag()].push_back(group.type_tag());
    }
    for (const auto& [pool, types] : pools) {
      std::vector<Pair> pairs;
      for (const TypeTag type : types) {
        for (const Equivalence& equivalence : equivalences_) {
          std::ranges::copy(CopiedReferences(type, equivalence), std::back_inserter(pairs));
        }
      }
      AppendDeltas(pairs, projector, MakeTargets(pool, types, pairs, projector));
    }
  }

  // Returns the list of possible targets. Most of them are derived from the targets in the old
  // image. Targets in `pairs` that are still missing are added to the list and to the patch.
  PoolTargetList MakeTargets(PoolTag pool, const std::vector<TypeTag>& types,
                             const std::vector<Pair>& pairs, const OffsetProjector& projector) {
    PoolTargetList targets;
    for (const TypeTag type : types) {
      targets.AddTargets(*old_.groups[type].MakeReader(0, static_cast<uint32_t>(old_size())));
    }
    targets.ProjectTargets(projector);
    std::vector<ImageOffset> missing;
    for (const Pair& pair : pairs) {
      const ImageOffset target = pair.new_reference.target;
      if (!std::ranges::binary_search(targets.targets(), target)) missing.push_back(target);
    }
    std::ranges::sort(missing);
    missing.erase(std::unique(missing.begin(), missing.end()), missing.end());
    if (missing.empty()) return targets;
    streams_.AddExtraTargets(pool, missing);
    ExtraTargetDecoder decoder(streams_.extra_targets.back().second);
    targets.AddTargets(decoder);
    statistics_.extra_targets += missing.size();
    return targets;
  }

  void AppendDeltas(const std::vector<Pair>& pairs, const OffsetProjector& projector,
                    const PoolTargetList& targets) {
    for (const Pair& pair : pairs) {
      const uint32_t predicted =
          targets.NearestKey(projector.ExtendedProject(pair.old_reference.target));
      const uint32_t key = targets.NearestKey(pair.new_reference.target);
      CHECK(targets.TargetAt(key) == pair.new_reference.target);
      AppendVarInt(static_cast<int32_t>(key - predicted), streams_.reference_delta);
      statistics_.corrected_references += key != predicted;
    }
    statistics_.references += pairs.size();
  }

  const MaskedImage old_;
  const MaskedImage new_;
  const std::vector<Equivalence> equivalences_;
  PatchStatistics& statistics_;
  ElementStreams streams_;
};

}  // namespace

Bytes MakePatch(ByteView old_image, ByteView new_image, ExecutableType type) {
  PatchStatistics ignored;
  return MakePatch(old_image, new_image, type, ignored);
}

Bytes MakePatch(ByteView old_image, ByteView new_image, ExecutableType type,
                PatchStatistics& statistics) {
  ElementMaker maker(old_image, new_image, type, statistics);
  ElementStreams executable = maker.Make();
  executable.match = {{0, maker.old_size()}, {0, maker.new_size()}, type};
  std::vector<ElementStreams> elements = {std::move(executable)};
  if (maker.new_size() < new_image.size()) {
    const ByteRegion old_region = {0, old_image.size()};
    const ByteRegion new_region = {maker.new_size(), new_image.size() - maker.new_size()};
    ElementStreams rest =
        ElementMaker(old_image, new_image.SubView(new_region), ExecutableType::kNoOp, statistics)
            .Make();
    rest.match = {old_region, new_region, ExecutableType::kNoOp};
    elements.push_back(std::move(rest));
  }
  return WritePatch(old_image, new_image, elements);
}

}  // namespace exe_delta::testing
