#ifndef COMPONENTS_EXE_DELTA_PATCH_READER_H_
#define COMPONENTS_EXE_DELTA_PATCH_READER_H_

#include <stddef.h>
#include <stdint.h>

#include <map>
#include <optional>
#include <vector>

#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/disassembler.h"
#include "components/exe_delta/reference.h"

// Reads patches, which build a new file from an old one. A patch divides the new file into
// elements. Each element is built from a range of the old file in four steps:
//
// 1. Copy pieces of the old range.
// 2. Insert the bytes between these pieces.
// 3. Correct single bytes in the copied pieces.
// 4. In programs, correct the references in the copied pieces.
//
// The format of a patch:
//
//   PatchHeader, u32 element count, then for each element:
//     u32 old offset, u32 old length, u32 new offset, u32 new length, u32 type, u16 version,
//     buffers: source shifts, destination gaps, copy lengths, extra data, raw-delta gaps,
//              raw-delta bytes, reference deltas,
//     u32 pool count, then for each pool: u8 pool tag, buffer of extra targets
//
// A buffer consists of a u32 size and this number of bytes. Numbers in buffers have the LEB128
// format. If a number is signed, the values 0, 1, 2, 3 and so on stand for 0, -1, 1, -2 and so on.
//
// Patches may come from attackers. `PatchReader::Create` checks the structure of the whole patch,
// and decoders stop at the first invalid record. All views point into the bytes of the patch, which
// must outlive them. A reader and its decoders must be used by one thread at a time.
namespace exe_delta {

inline constexpr uint32_t kPatchMagic = FourCharacters("Zucc");
inline constexpr uint16_t kPatchMajorVersion = 2;

struct PatchHeader {
  uint32_t magic = kPatchMagic;
  uint16_t major_version = kPatchMajorVersion;
  uint16_t minor_version = 0;
  uint32_t old_size = 0;
  uint32_t old_crc = 0;
  uint32_t new_size = 0;
  uint32_t new_crc = 0;
};
static_assert(sizeof(PatchHeader) == 24);

struct ElementMatch {
  ByteRegion old_region;
  ByteRegion new_region;
  ExecutableType type = ExecutableType::kNoOp;
};

// Returns the version that an element of this type must have.
uint16_t ExpectedElementVersion(ExecutableType type);

// Returns the same CRC-32 checksum as zlib.
uint32_t Crc32(ByteView bytes);

// Reads an unsigned number from the front of a stream. On failure, logs an error and doesn't change
// `source`.
[[nodiscard]] bool ReadVarUInt(BufferCursor& source, uint32_t& out);
// Reads a signed number from the front of a stream. On failure, logs an error and doesn't change
// `source`.
[[nodiscard]] bool ReadVarInt(BufferCursor& source, int32_t& out);
// Reads a buffer, which consists of a u32 size and this number of bytes. `out` gets a view of the
// bytes.
[[nodiscard]] bool ReadPatchBuffer(BufferCursor& source, ByteView& out);

// A piece of the new element that is copied from the old element. `src_offset` counts from the
// start of the old element, and `dst_offset` from the start of the new one.
struct Equivalence {
  ImageOffset src_offset = 0;
  ImageOffset dst_offset = 0;
  uint32_t length = 0;

  uint64_t src_end() const { return uint64_t{src_offset} + length; }
  uint64_t dst_end() const { return uint64_t{dst_offset} + length; }
  friend bool operator==(const Equivalence&, const Equivalence&) = default;
};

// Decodes the list of pieces that are copied.
//
// All decoders work in the same way: `Next` returns std::nullopt at the end and at the first
// invalid record. The caller then calls `Exhausted` to find out whether any bytes are left. A copy
// of a decoder continues at the same position.
class EquivalenceDecoder {
 public:
  EquivalenceDecoder() = default;
  EquivalenceDecoder(ByteView src_shift, ByteView dst_gap, ByteView copy_length)
      : src_shift_(src_shift), dst_gap_(dst_gap), copy_length_(copy_length) {}
  std::optional<Equivalence> Next();
  bool Exhausted() const { return src_shift_.empty() && dst_gap_.empty() && copy_length_.empty(); }

 private:
  BufferCursor src_shift_;
  BufferCursor dst_gap_;
  BufferCursor copy_length_;
  uint64_t src_end_ = 0;
  uint64_t dst_end_ = 0;
};

class ExtraDataDecoder {
 public:
  explicit ExtraDataDecoder(ByteView extra_data) : extra_data_(extra_data) {}
  // Returns the next `size` bytes, or std::nullopt if fewer are left.
  std::optional<ByteView> Next(size_t size);
  bool Exhausted() const { return extra_data_.empty(); }

 private:
  BufferCursor extra_data_;
};

// A correction of a copied byte: `diff` is added to the byte. `copy_offset` is the number of bytes
// of the element that are copied before this byte.
struct RawDelta {
  uint32_t copy_offset = 0;
  uint8_t diff = 0;
};

class RawDeltaDecoder {
 public:
  RawDeltaDecoder(ByteView gaps, ByteView bytes) : gaps_(gaps), bytes_(bytes) {}
  std::optional<RawDelta> Next();
  bool Exhausted() const { return gaps_.empty() && bytes_.empty(); }

 private:
  BufferCursor gaps_;
  BufferCursor bytes_;
  uint32_t next_offset_ = 0;
};

// Decodes the corrections of references. All possible targets are numbered, and the number of a
// target is its key. A correction is the difference between the right key and the predicted one
// (see target_projection.h).
class ReferenceDeltaDecoder {
 public:
  explicit ReferenceDeltaDecoder(ByteView deltas) : deltas_(deltas) {}
  std::optional<int32_t> Next();
  bool Exhausted() const { return deltas_.empty(); }

 private:
  BufferCursor deltas_;
};

// Decodes additional targets for the references in the new element. These are targets that can't be
// derived from the references in the old element. They are sorted.
class ExtraTargetDecoder {
 public:
  ExtraTargetDecoder() = default;
  explicit ExtraTargetDecoder(ByteView targets) : targets_(targets) {}
  std::optional<ImageOffset> Next();
  bool Exhausted() const { return targets_.empty(); }

 private:
  BufferCursor targets_;
  ImageOffset next_target_ = 0;
};

// Reads one element of a patch. The copied pieces are sorted by their destination and don't overlap
// there. Together with the extra data, they fill the new element exactly.
class PatchElementReader {
 public:
  // Reads an element from the front of `source`. On failure, logs the reason and returns false.
  [[nodiscard]] bool Initialize(BufferCursor& source);

  const ElementMatch& element_match() const { return match_; }

  // Each of these functions returns a new decoder, which begins with the first record.
  EquivalenceDecoder GetEquivalences() const { return {src_shift_, dst_gap_, copy_length_}; }
  ExtraDataDecoder GetExtraData() const { return ExtraDataDecoder(extra_data_); }
  RawDeltaDecoder GetRawDeltas() const { return {raw_delta_gap_, raw_delta_bytes_}; }
  ReferenceDeltaDecoder GetReferenceDeltas() const {
    return ReferenceDeltaDecoder(reference_delta_);
  }
  // Returns an empty decoder if the element has no extra targets for `pool`.
  ExtraTargetDecoder GetExtraTargets(PoolTag pool) const;

 private:
  bool ReadElementMatch(BufferCursor& source);
  bool ValidateEquivalencesAndExtraData() const;
  bool ReadExtraTargets(BufferCursor& source);

  ElementMatch match_;
  ByteView src_shift_;
  ByteView dst_gap_;
  ByteView copy_length_;
  ByteView extra_data_;
  ByteView raw_delta_gap_;
  ByteView raw_delta_bytes_;
  ByteView reference_delta_;
  std::map<PoolTag, ByteView> extra_targets_;
};

class PatchReader {
 public:
  // Reads and checks a whole patch. If it is invalid, logs the reason and returns std::nullopt.
  static std::optional<PatchReader> Create(ByteView patch);

  const PatchHeader& header() const { return header_; }
  // Returns the elements, sorted by their range in the new file. These ranges cover the new file
  // without gaps. The ranges in the old file have any order and may overlap.
  const std::vector<PatchElementReader>& elements() const { return elements_; }

  // Returns whether `old_image` has the size and the checksum that the patch states for it.
  bool CheckOldImage(ByteView old_image) const;
  // Returns whether `new_image` has the size and the checksum that the patch states for it.
  bool CheckNewImage(ByteView new_image) const;

 private:
  PatchReader() = default;
  bool Initialize(BufferCursor source);

  PatchHeader header_;
  std::vector<PatchElementReader> elements_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_PATCH_READER_H_
