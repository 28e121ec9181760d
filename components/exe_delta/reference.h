#ifndef COMPONENTS_EXE_DELTA_REFERENCE_H_
#define COMPONENTS_EXE_DELTA_REFERENCE_H_

#include <stdint.h>

#include <optional>
#include <vector>

#include "components/exe_delta/byte_view.h"

// References are the places in an executable that name another place in it: pointers, branch
// displacements, table indices. They change all over a file when something moves, so they are
// patched as "location refers to target" instead of byte by byte.
namespace exe_delta {

// An offset in an image: an element's range of the old or new file. Targets without bytes in
// the file have fake offsets beyond the image (see address_map.h).
using ImageOffset = uint32_t;
inline constexpr ImageOffset kOffsetInvalid = 0xFFFFFFFE;
// Every valid offset, fake or not, is below this.
inline constexpr ImageOffset kOffsetLimit = 0x7FFFFFFF;

// An address after loading, relative to the image's base.
using Rva = uint32_t;
inline constexpr Rva kRvaInvalid = 0xFFFFFFFE;

struct Reference {
  // The first byte of the encoded reference.
  ImageOffset location = 0;
  ImageOffset target = 0;

  friend bool operator==(const Reference&, const Reference&) = default;
};

// A reference type's position in its disassembler's list of groups.
using TypeTag = uint8_t;
// A set of targets that several types of one disassembler share.
using PoolTag = uint8_t;
inline constexpr PoolTag kPoolTagInvalid = 0xFF;

struct ReferenceTraits {
  // How many bytes the reference takes at its location.
  uint32_t width = 0;
  TypeTag type_tag = 0;
  PoolTag pool_tag = 0;

  friend bool operator==(const ReferenceTraits&, const ReferenceTraits&) = default;
};

// Locations in an image, ascending unless stated otherwise.
using LocationList = std::vector<ImageOffset>;

// Yields references one by one, by increasing location, never with the target `kOffsetInvalid`.
class ReferenceReader {
 public:
  virtual ~ReferenceReader() = default;
  virtual std::optional<Reference> Next() = 0;
};

// Encodes references into an image. A reference that cannot be encoded, or whose bytes would
// not lie inside the image, is left as it is: the checksum of the new file tells.
class ReferenceWriter {
 public:
  virtual ~ReferenceWriter() = default;
  virtual void Write(Reference reference) = 0;
};

// Helps to make patches, for types whose encoded bytes hold more than the reference.
class ReferenceMixer {
 public:
  virtual ~ReferenceMixer() = default;
  // The bytes at `new_offset` of the new image, but with the reference that the old image has
  // at `old_offset`. Valid until the next call.
  virtual ByteView Mix(ImageOffset old_offset, ImageOffset new_offset) = 0;
};

// What a disassembler hands out when it lacks the table that a type needs.
class EmptyReader : public ReferenceReader {
 public:
  std::optional<Reference> Next() override { return std::nullopt; }
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_REFERENCE_H_
