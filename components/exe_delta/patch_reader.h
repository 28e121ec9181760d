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

// A patch describes a new file as a row of elements. Each is rebuilt from a range of the old
// file: copied pieces, the bytes between them, small corrections of what was copied, and for
// executables the corrections of references.
//
//   PatchHeader, u32 element count, then for each element:
//     u32 old offset, u32 old length, u32 new offset, u32 new length, u32 type, u16 version,
//     buffers: source shifts, destination gaps, copy lengths, extra data, raw-delta gaps,
//              raw-delta bytes, reference deltas,
//     u32 pool count, then for each pool: u8 pool tag, buffer of extra targets
//
// A buffer is a u32 size and that many bytes. Inside of buffers numbers are LEB128; signed ones
// alternate: 0, -1, 1, -2...
//
// Patches come from outside. `PatchReader::Create` checks the structure of a whole patch, and
// decoders end where a stream makes no sense. Every view points into the patch's bytes, which
// must outlive it. One thread at a time uses a reader and its decoders.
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

// The only version of an element of this type that can be read.
uint16_t ExpectedElementVersion(ExecutableType type);

// The CRC-32 of zlib.
uint32_t Crc32(ByteView bytes);

// Consume one number from the front of a stream. On failure they log and consume nothing.
[[nodiscard]] bool ReadVarUInt(BufferCursor& source, uint32_t& out);
[[nodiscard]] bool ReadVarInt(BufferCursor& source, int32_t& out);
// Consumes a buffer: its size, and its bytes as a view.
[[nodiscard]] bool ReadPatchBuffer(BufferCursor& source, ByteView& out);

// A piece of the new element that is copied from the old one. Offsets are relative to those.
struct Equivalence {
  ImageOffset src_offset = 0;
  ImageOffset dst_offset = 0;
  uint32_t length = 0;

  uint64_t src_end() const { return uint64_t{src_offset} + length; }
  uint64_t dst_end() const { return uint64_t{dst_offset} + length; }
  friend bool operator==(const Equivalence&, const Equivalence&) = default;
};

// Decoders yield the records of an element's streams. They are small values: a copy goes on
// from the same place. Nothing is yielded at the end and at the first record that makes no
// sense; callers stop there and ask `Exhausted` whether something is left over.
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
  // Exactly the next `size` bytes.
  std::optional<ByteView> Next(size_t size);
  bool Exhausted() const { return extra_data_.empty(); }

 private:
  BufferCursor extra_data_;
};

// A number to add to a copied byte. Offsets count the bytes of all equivalences in a row.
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

// How far the key of a reference's target is from the predicted one.
class ReferenceDeltaDecoder {
 public:
  explicit ReferenceDeltaDecoder(ByteView deltas) : deltas_(deltas) {}
  std::optional<int32_t> Next();
  bool Exhausted() const { return deltas_.empty(); }

 private:
  BufferCursor deltas_;
};

// Targets in the new element that no reference of the old one leads to, ascending.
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

// One element. The destinations of its equivalences ascend without overlap, and together with
// the extra data they fill the new element exactly.
class PatchElementReader {
 public:
  // Consumes an element from the front of `source`. On failure it logs the reason.
  [[nodiscard]] bool Initialize(BufferCursor& source);

  const ElementMatch& element_match() const { return match_; }

  // Each call gives a new decoder at the start.
  EquivalenceDecoder GetEquivalences() const { return {src_shift_, dst_gap_, copy_length_}; }
  ExtraDataDecoder GetExtraData() const { return ExtraDataDecoder(extra_data_); }
  RawDeltaDecoder GetRawDeltas() const { return {raw_delta_gap_, raw_delta_bytes_}; }
  ReferenceDeltaDecoder GetReferenceDeltas() const {
    return ReferenceDeltaDecoder(reference_delta_);
  }
  // Exhausted from the start if the element has none for this pool.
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
  // Reads and checks all of `patch`. Logs the reason and gives nothing if it is malformed.
  static std::optional<PatchReader> Create(ByteView patch);

  const PatchHeader& header() const { return header_; }
  // Their new ranges cover the new file from 0 on without gaps. Old ranges may lie anywhere in
  // the old file.
  const std::vector<PatchElementReader>& elements() const { return elements_; }

  // Whether an image has the size and checksum that the patch names.
  bool CheckOldImage(ByteView old_image) const;
  bool CheckNewImage(ByteView new_image) const;

 private:
  PatchReader() = default;
  bool Initialize(BufferCursor source);

  PatchHeader header_;
  std::vector<PatchElementReader> elements_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_PATCH_READER_H_
