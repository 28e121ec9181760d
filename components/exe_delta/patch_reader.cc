/*
 * Turns the bytes of a patch into a list of elements, and decodes the records of an element one at
 * a time. `PatchReader::Create` moves a single cursor through the patch, so the parts must be read
 * in the order of the format. Elements keep views of their buffers, and each decoder walks through
 * such views with its own position. Copied pieces and the amount of extra data are checked while
 * the patch is read, but the records of the other buffers are decoded only when a caller asks for
 * them.
 */
#include "components/exe_delta/patch_reader.h"

#include <zlib.h>

#include "base/diagnostics/logging.h"
#include "base/diagnostics/stack_trace.h"

namespace exe_delta {
namespace {

constexpr uint64_t kMaxUint32 = 0xFFFFFFFF;

bool Fail(const char* message) {
  LOG(ERROR) << message;
  return false;
}

// `type` may be a number from a patch that matches no enumerator. It then passes all cases and
// reaches the last line. Since there is no default case, compilers can warn about an enumerator
// that isn't listed.
bool IsKnownType(ExecutableType type) {
  switch (type) {
    case ExecutableType::kNoOp:
    case ExecutableType::kWin32X86:
    case ExecutableType::kWin32X64:
    case ExecutableType::kElfX86:
    case ExecutableType::kElfX64:
    case ExecutableType::kElfArm32:
    case ExecutableType::kElfArm64:
    case ExecutableType::kDex:
    case ExecutableType::kZtf:
      return true;
  }
  return false;
}

// Reads a LEB128 number. If that fails, logs `failure` and a stack trace.
bool ReadNumber(BufferCursor& source, uint32_t& out, const char* failure) {
  if (source.ReadUleb128(out)) return true;
  LOG(ERROR) << failure;
  LOG(ERROR) << base::StackTrace();
  return false;
}

}  // namespace

uint16_t ExpectedElementVersion(ExecutableType type) {
  return IsKnownType(type) && type != ExecutableType::kZtf ? 1 : 0xFFFF;
}

uint32_t Crc32(ByteView bytes) {
  // The inner call returns zlib's start value. `crc32_z` takes a `size_t`, while `crc32` would cut
  // off lengths that need more than 32 bits.
  return static_cast<uint32_t>(crc32_z(crc32_z(0, nullptr, 0), bytes.data(), bytes.size()));
}

bool ReadVarUInt(BufferCursor& source, uint32_t& out) {
  return ReadNumber(source, out, "Impossible to read VarUInt from source.");
}

bool ReadVarInt(BufferCursor& source, int32_t& out) {
  uint32_t value;
  if (!ReadNumber(source, value, "Impossible to read VarInt from source.")) return false;
  // The lowest bit holds the sign. For 3, 1 is combined with a mask of all ones, which gives -2.
  // For 4, the mask is 0 and the result is 2.
  out = static_cast<int32_t>((value >> 1) ^ -(value & 1));
  return true;
}

bool ReadPatchBuffer(BufferCursor& source, ByteView& out) {
  uint32_t size;
  if (!source.ReadValue(size)) return Fail("Impossible to read buffer size from source.");
  if (!source.ReadRegion(size, out)) return Fail("Impossible to read buffer content from source.");
  return true;
}

// Takes one number from each of the three streams. Both offsets count from the end of the previous
// piece: if that ended at 100 in the source and 50 in the destination, a shift of -20, a gap of 5
// and a length of 10 give a copy from 80 to 55, and the next record counts from 90 and 65.
std::optional<Equivalence> EquivalenceDecoder::Next() {
  if (src_shift_.empty() || dst_gap_.empty() || copy_length_.empty()) return std::nullopt;

  uint32_t length;
  int32_t src_shift;
  if (!ReadVarUInt(copy_length_, length) || !ReadVarInt(src_shift_, src_shift)) return std::nullopt;
  // If the sum is negative, `src_offset` becomes a huge number, which is refused as well.
  const uint64_t src_offset = src_end_ + static_cast<int64_t>(src_shift);
  // The first test has to come first, because it keeps the subtraction in the second from
  // wrapping.
  if (src_offset > kMaxUint32 || length > kMaxUint32 - src_offset) return std::nullopt;

  uint32_t dst_gap;
  if (!ReadVarUInt(dst_gap_, dst_gap)) return std::nullopt;
  const uint64_t dst_offset = dst_end_ + dst_gap;
  if (dst_offset > kMaxUint32) return std::nullopt;

  // The source end fits into 32 bits here, but the destination end may not. It is stored in 64
  // bits, so it doesn't wrap, and the next record is then refused.
  src_end_ = src_offset + length;
  dst_end_ = dst_offset + length;
  return Equivalence{static_cast<ImageOffset>(src_offset), static_cast<ImageOffset>(dst_offset),
                     length};
}

std::optional<ByteView> ExtraDataDecoder::Next(size_t size) {
  ByteView bytes;
  if (!extra_data_.ReadRegion(size, bytes)) return std::nullopt;
  return bytes;
}

// A gap counts the copied bytes that are skipped since the last corrected one. Gaps of 3, 0 and 4
// give the offsets 3, 4 and 9.
std::optional<RawDelta> RawDeltaDecoder::Next() {
  if (gaps_.empty() || bytes_.empty()) return std::nullopt;
  uint32_t gap;
  if (!ReadVarUInt(gaps_, gap)) return std::nullopt;
  if (gap > kMaxUint32 - next_offset_) return std::nullopt;
  const uint32_t copy_offset = next_offset_ + gap;
  uint8_t diff = 0;
  // A difference of 0 would correct nothing, so it counts as invalid. The greatest offset is
  // refused because the increment below would wrap to 0.
  if (!bytes_.ReadValue(diff) || diff == 0 || copy_offset == kMaxUint32) return std::nullopt;
  next_offset_ = copy_offset + 1;
  return RawDelta{copy_offset, diff};
}

std::optional<int32_t> ReferenceDeltaDecoder::Next() {
  int32_t delta;
  // An empty stream is the normal end, so it is tested before `ReadVarInt`, which would log an
  // error and a stack trace.
  if (deltas_.empty() || !ReadVarInt(deltas_, delta)) return std::nullopt;
  return delta;
}

// Gaps count from the number after the last target, so targets strictly increase. Gaps of 16, 0
// and 7 give 16, 17 and 25.
std::optional<ImageOffset> ExtraTargetDecoder::Next() {
  uint32_t gap;
  if (targets_.empty() || !ReadVarUInt(targets_, gap)) return std::nullopt;
  // With `>` instead of `>=`, the target could be 0xFFFFFFFF, and adding 1 to it would no longer
  // fit into 32 bits.
  if (gap >= kMaxUint32 - next_target_) return std::nullopt;
  const ImageOffset target = next_target_ + gap;
  next_target_ = target + 1;
  return target;
}

bool PatchElementReader::Initialize(BufferCursor& source) {
  return ReadElementMatch(source) &&                 //
         ReadPatchBuffer(source, src_shift_) &&      //
         ReadPatchBuffer(source, dst_gap_) &&        //
         ReadPatchBuffer(source, copy_length_) &&    //
         ReadPatchBuffer(source, extra_data_) &&     //
         ValidateEquivalencesAndExtraData() &&       //
         ReadPatchBuffer(source, raw_delta_gap_) &&  //
         ReadPatchBuffer(source, raw_delta_bytes_) &&
         ReadPatchBuffer(source, reference_delta_) &&  //
         ReadExtraTargets(source);
}

ExtraTargetDecoder PatchElementReader::GetExtraTargets(PoolTag pool) const {
  const auto targets = extra_targets_.find(pool);
  return targets == extra_targets_.end() ? ExtraTargetDecoder()
                                         : ExtraTargetDecoder(targets->second);
}

bool PatchElementReader::ReadElementMatch(BufferCursor& source) {
  uint32_t old_offset, old_length, new_offset, new_length, type;
  uint16_t version;
  if (!source.ReadValue(old_offset) || !source.ReadValue(old_length) ||
      !source.ReadValue(new_offset) || !source.ReadValue(new_length) || !source.ReadValue(type) ||
      !source.ReadValue(version)) {
    return Fail("Impossible to read ElementMatch from source.");
  }
  // The cast accepts any number, so the type has to be checked before it is used.
  match_ = {{old_offset, old_length}, {new_offset, new_length}, static_cast<ExecutableType>(type)};
  if (!IsKnownType(match_.type)) return Fail("Invalid ExecutableType found.");
  if (const uint16_t expected = ExpectedElementVersion(match_.type); version != expected) {
    LOG(ERROR) << "Element version doesn't match. Expected: " << expected << ", Actual: " << version
               << ".";
    return false;
  }
  // Because no new range is empty, each accepted element moves the position in the new file
  // forward by at least one byte.
  if (old_length == 0 || new_length == 0) return Fail("Empty patch element found.");
  return true;
}

bool PatchElementReader::ValidateEquivalencesAndExtraData() const {
  const size_t old_length = match_.old_region.size;
  const size_t new_length = match_.new_region.size;
  uint64_t previous_end = 0;
  // The copied ranges don't overlap, so `total` is never greater than `new_length`.
  uint64_t total = 0;
  EquivalenceDecoder equivalences = GetEquivalences();
  while (const auto equivalence = equivalences.Next()) {
    // The tests of the offsets also refuse a piece of length 0 that lies right at the end of a
    // range, which the tests of the ends would let through.
    if (equivalence->src_offset >= old_length || equivalence->src_end() > old_length ||
        equivalence->dst_offset >= new_length || equivalence->dst_end() > new_length) {
      return Fail("Out of bounds equivalence detected.");
    }
    if (equivalence->dst_offset < previous_end) {
      return Fail("Out of order equivalence detected.");
    }
    previous_end = equivalence->dst_end();
    total += equivalence->length;
  }
  // Extra data must fill exactly what the copies leave open. If a new range of 47 bytes has copies
  // of 20 and 17 bytes, 10 bytes are needed.
  if (extra_data_.size() != new_length - total) return Fail("Incorrect amount of extra_data.");
  return true;
}

bool PatchElementReader::ReadExtraTargets(BufferCursor& source) {
  uint32_t pool_count;
  if (!source.ReadValue(pool_count)) return Fail("Impossible to read pool_count from source.");
  // The count is only a limit for the loop, and no memory is reserved for it. If it is too large,
  // the loop ends at the first read that finds too few bytes.
  for (uint32_t i = 0; i < pool_count; ++i) {
    PoolTag pool;
    if (!source.ReadValue(pool)) return Fail("Impossible to read pool_tag from source.");
    if (pool == kPoolTagInvalid) {
      return Fail("Invalid pool_tag encountered in ExtraTargetList.");
    }
    // `try_emplace` leaves an existing entry alone, so a repeated tag is noticed before its first
    // buffer is replaced.
    const auto [targets, inserted] = extra_targets_.try_emplace(pool);
    if (!inserted) return Fail("Multiple ExtraTargetList found for the same pool_tag.");
    if (!ReadPatchBuffer(source, targets->second)) return false;
  }
  return true;
}

// The constructor is private, so other code gets a reader only after `Initialize` has succeeded.
std::optional<PatchReader> PatchReader::Create(ByteView patch) {
  PatchReader reader;
  if (!reader.Initialize(BufferCursor(patch))) return std::nullopt;
  return reader;
}

bool PatchReader::CheckOldImage(ByteView old_image) const {
  // The sizes are compared first, which saves computing a checksum for a file of the wrong length.
  return old_image.size() == header_.old_size && Crc32(old_image) == header_.old_crc;
}

bool PatchReader::CheckNewImage(ByteView new_image) const {
  return new_image.size() == header_.new_size && Crc32(new_image) == header_.new_crc;
}

// `source` is a copy, but the elements get it by reference. Each one therefore begins where the
// one before it ended.
bool PatchReader::Initialize(BufferCursor source) {
  ByteView header;
  if (!source.ReadRegion(sizeof(header_), header)) {
    return Fail("Impossible to read header from source.");
  }
  // The bytes are copied, because a view into the patch need not be aligned for a `PatchHeader`.
  memcpy(&header_, header.data(), sizeof(header_));
  if (header_.magic != kPatchMagic) return Fail("Patch contains invalid magic.");
  // Only the major version has to match. The minor version is read but not compared.
  if (header_.major_version != kPatchMajorVersion) {
    LOG(ERROR) << "Patch major version doesn't match. Expected: " << kPatchMajorVersion
               << ", Actual: " << header_.major_version << ".";
    return false;
  }

  uint32_t element_count;
  if (!source.ReadValue(element_count)) {
    return Fail("Impossible to read element_count from source.");
  }
  size_t next_new_offset = 0;
  for (uint32_t i = 0; i < element_count; ++i) {
    PatchElementReader element;
    if (!element.Initialize(source)) return false;
    const ByteRegion& old_region = element.element_match().old_region;
    const ByteRegion& new_region = element.element_match().new_region;
    // New ranges must follow each other directly. For a new size of 150, the ranges 0 to 100 and
    // 100 to 150 are accepted, but a second one that begins at 90 or 110 is not. Old ranges only
    // have to lie inside the old file.
    if (old_region.end() > header_.old_size || new_region.end() > header_.new_size ||
        new_region.offset != next_new_offset) {
      return Fail("Invalid element encountered.");
    }
    next_new_offset = new_region.end();
    elements_.push_back(std::move(element));
  }
  // The loop can't notice that elements are missing at the end. A patch without elements passes
  // only if the new size is 0.
  if (next_new_offset != header_.new_size) {
    return Fail("Patch elements don't fully cover new image file.");
  }
  if (!source.empty()) return Fail("Patch was not fully consumed.");
  return true;
}

}  // namespace exe_delta
