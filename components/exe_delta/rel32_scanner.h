#ifndef COMPONENTS_EXE_DELTA_REL32_SCANNER_H_
#define COMPONENTS_EXE_DELTA_REL32_SCANNER_H_

#include <stdint.h>

#include <optional>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"

// What machine codes share in the search for relative references: branches and operands that
// hold a displacement from their own address. Code is not decoded exactly. Every place that looks
// like a reference is a candidate, and those are kept whose target makes sense.
namespace exe_delta {

// Cuts a code region into the gaps between the absolute addresses in it, since the bytes of an
// address are no code. `abs32_locations` are sorted, don't overlap, and outlive the scanner.
class Abs32GapScanner {
 public:
  Abs32GapScanner(const ByteRegion& region, const LocationList& abs32_locations,
                  uint32_t abs32_width);

  // The next gap, never an empty one.
  std::optional<ByteRegion> FindNext();

 private:
  LocationList::const_iterator next_abs32_;
  LocationList::const_iterator abs32_end_;
  const uint32_t abs32_width_;
  // Where the next gap begins at the earliest.
  size_t gap_begin_;
  const size_t region_end_;
};

// Walks over the candidates of a code that encodes references in several ways:
//
//   scanner.SetRegion(gap);
//   while (const auto candidate = scanner.FindNext()) {
//     if (IsGood(*candidate)) scanner.Accept();
//   }
//
// `Candidate` is what the machine code can tell of a reference: where it is, the address it
// refers to, and more.
template <typename Candidate>
class Rel32Scanner {
 public:
  Rel32Scanner(const Rel32Scanner&) = delete;
  Rel32Scanner& operator=(const Rel32Scanner&) = delete;
  virtual ~Rel32Scanner() = default;

  // The part of the image that is scanned next.
  void SetRegion(const ByteRegion& region) {
    position_ = region.offset;
    end_ = region.end();
  }

  std::optional<Candidate> FindNext() {
    const std::optional<Match> match = Scan({position_, end_ - position_});
    if (!match) {
      position_ = end_;
      return std::nullopt;
    }
    position_ = match->resume;
    accept_ = match->accept;
    return match->candidate;
  }

  // The last candidate is kept: nothing more is looked for in its bytes.
  void Accept() { position_ = accept_; }

 protected:
  struct Match {
    Candidate candidate;
    // Offsets in the image where scanning goes on if the candidate is rejected or accepted.
    size_t resume;
    size_t accept;
  };

  // `map` must outlive the scanner.
  Rel32Scanner(ByteView image, const AddressMap& map) : image_(image), offset_to_rva_(map) {}

  // The first candidate in `region`, which lies inside the image.
  virtual std::optional<Match> Scan(const ByteRegion& region) = 0;

  const ByteView image_;
  CachedOffsetToRva offset_to_rva_;

 private:
  size_t position_ = 0;
  size_t end_ = 0;
  size_t accept_ = 0;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_REL32_SCANNER_H_
