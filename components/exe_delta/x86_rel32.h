#ifndef COMPONENTS_EXE_DELTA_X86_REL32_H_
#define COMPONENTS_EXE_DELTA_X86_REL32_H_

#include <optional>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/byte_view.h"
#include "components/exe_delta/reference.h"
#include "components/exe_delta/rel32_scanner.h"

// Relative references of x86 and x64 code: signed 32-bit displacements from the byte after
// them. Their location is the displacement's first byte, not that of the instruction.
namespace exe_delta {

struct X86Rel32Candidate {
  ImageOffset location = 0;
  Rva target_rva = 0;
  // Data and jump slots may be in any section; branches stay in their own.
  bool may_leave_section = false;
};

// Direct calls, jumps and conditional jumps.
class Rel32ScannerX86 : public Rel32Scanner<X86Rel32Candidate> {
 public:
  Rel32ScannerX86(ByteView image, const AddressMap& map) : Rel32Scanner(image, map) {}

 private:
  std::optional<Match> Scan(const ByteRegion& region) override;
};

// The same, and operands relative to the instruction pointer.
class Rel32ScannerX64 : public Rel32Scanner<X86Rel32Candidate> {
 public:
  Rel32ScannerX64(ByteView image, const AddressMap& map) : Rel32Scanner(image, map) {}

 private:
  std::optional<Match> Scan(const ByteRegion& region) override;
};

// Reads the references at those of `locations` that lie in [lo, hi). Everything given must
// outlive the reader.
class X86Rel32Reader : public ReferenceReader {
 public:
  X86Rel32Reader(ByteView image, ImageOffset lo, ImageOffset hi, const LocationList& locations,
                 const AddressMap& map);
  std::optional<Reference> Next() override;

 private:
  const ByteView image_;
  CachedRvaToOffset rva_to_offset_;
  CachedOffsetToRva offset_to_rva_;
  LocationList::const_iterator next_;
  LocationList::const_iterator end_;
};

class X86Rel32Writer : public ReferenceWriter {
 public:
  X86Rel32Writer(MutableByteView image, const AddressMap& map);
  void Write(Reference reference) override;

 private:
  const MutableByteView image_;
  // One each, since targets and locations seldom share a section.
  CachedOffsetToRva target_to_rva_;
  CachedOffsetToRva location_to_rva_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_X86_REL32_H_
