#ifndef COMPONENTS_EXE_DELTA_REFERENCE_H_
#define COMPONENTS_EXE_DELTA_REFERENCE_H_

#include <stdint.h>

#include <optional>
#include <vector>

#include "components/exe_delta/byte_view.h"

// A reference is a place in a program that points to another place in it: an address, the distance
// in a branch instruction, or an index in a table. If some code moves, all references to it change,
// and that would make patches large. So patches don't contain the changed bytes of references, but
// describe to which target each one points.
namespace exe_delta {

// An offset in an image. The image is the part of the old or the new file that belongs to one
// element of a patch. In Windows programs, targets that have no bytes in the file get fake offsets,
// which lie beyond the end of the image (see address_map.h).
using ImageOffset = uint32_t;
inline constexpr ImageOffset kOffsetInvalid = 0xFFFFFFFE;
// All valid offsets are smaller than this, including the fake ones.
inline constexpr ImageOffset kOffsetLimit = 0x7FFFFFFF;

// A relative virtual address: the distance from the start of the loaded program in memory.
using Rva = uint32_t;
inline constexpr Rva kRvaInvalid = 0xFFFFFFFE;

struct Reference {
  // The offset of the reference's first byte.
  ImageOffset location = 0;
  ImageOffset target = 0;

  friend bool operator==(const Reference&, const Reference&) = default;
};

// The number of a reference type. It is the index of the type's group in the list that
// `Disassembler::CollectReferenceGroups` returns.
using TypeTag = uint8_t;
// The number of a pool. All types of references in a pool have the same set of possible targets.
using PoolTag = uint8_t;
inline constexpr PoolTag kPoolTagInvalid = 0xFF;

struct ReferenceTraits {
  // The number of bytes that the reference has in the image.
  uint32_t width = 0;
  TypeTag type_tag = 0;
  PoolTag pool_tag = 0;

  friend bool operator==(const ReferenceTraits&, const ReferenceTraits&) = default;
};

// Offsets of references in an image. They are sorted, unless a comment says otherwise.
using LocationList = std::vector<ImageOffset>;

// Returns references one after the other, sorted by location, and std::nullopt at the end. The
// target of a reference is never `kOffsetInvalid`.
class ReferenceReader {
 public:
  virtual ~ReferenceReader() = default;
  virtual std::optional<Reference> Next() = 0;
};

// Writes references into an image. `Write` does nothing if a reference would extend beyond the end
// of the image, and may write a wrong number if the reference can't be encoded. The new file then
// has a wrong checksum, so the patch fails in the end.
class ReferenceWriter {
 public:
  virtual ~ReferenceWriter() = default;
  virtual void Write(Reference reference) = 0;
};

// Combines bytes of the new image with references of the old image. Only patch generators need
// this, and only for references that share their bytes with other data. For example, an ARM branch
// instruction contains its condition beside the distance to the target.
class ReferenceMixer {
 public:
  virtual ~ReferenceMixer() = default;
  // Returns the bytes at `new_offset` in the new image, but with the reference that stands at
  // `old_offset` in the old image. The result is valid until the next call.
  virtual ByteView Mix(ImageOffset old_offset, ImageOffset new_offset) = 0;
};

// A reader without any references. Disassemblers return it if the image lacks the table that would
// contain the references.
class EmptyReader : public ReferenceReader {
 public:
  std::optional<Reference> Next() override { return std::nullopt; }
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_REFERENCE_H_
