#include "components/exe_delta/testing/patch_writer.h"

namespace exe_delta::testing {
namespace {

template <typename T>
void Append(const T& value, Bytes& out) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
  out.insert(out.end(), bytes, bytes + sizeof(value));
}

void AppendBuffer(const Bytes& buffer, Bytes& out) {
  Append(static_cast<uint32_t>(buffer.size()), out);
  out.insert(out.end(), buffer.begin(), buffer.end());
}

void AppendElement(const ElementStreams& element, Bytes& out) {
  const ElementMatch& match = element.match;
  for (const size_t value : {match.old_region.offset, match.old_region.size,
                             match.new_region.offset, match.new_region.size}) {
    Append(static_cast<uint32_t>(value), out);
  }
  Append(match.type, out);
  Append(element.version, out);
  for (const Bytes* stream :
       {&element.src_shift, &element.dst_gap, &element.copy_length, &element.extra_data,
        &element.raw_delta_gap, &element.raw_delta_bytes, &element.reference_delta}) {
    AppendBuffer(*stream, out);
  }
  Append(static_cast<uint32_t>(element.extra_targets.size()), out);
  for (const auto& [pool, targets] : element.extra_targets) {
    Append(pool, out);
    AppendBuffer(targets, out);
  }
}

}  // namespace

void AppendVarUInt(uint32_t value, Bytes& out) {
  for (; value >= 0x80; value >>= 7) out.push_back(static_cast<uint8_t>(value | 0x80));
  out.push_back(static_cast<uint8_t>(value));
}

void AppendVarInt(int32_t value, Bytes& out) {
  AppendVarUInt(static_cast<uint32_t>(value) << 1 ^ static_cast<uint32_t>(value >> 31), out);
}

void ElementStreams::SetEquivalences(const std::vector<Equivalence>& equivalences) {
  uint64_t src_end = 0, dst_end = 0;
  for (const Equivalence& equivalence : equivalences) {
    AppendVarInt(static_cast<int32_t>(equivalence.src_offset - src_end), src_shift);
    AppendVarUInt(static_cast<uint32_t>(equivalence.dst_offset - dst_end), dst_gap);
    AppendVarUInt(equivalence.length, copy_length);
    src_end = equivalence.src_end();
    dst_end = equivalence.dst_end();
  }
}

void ElementStreams::SetRawDeltas(const std::vector<RawDelta>& raw_deltas) {
  uint32_t next = 0;
  for (const RawDelta& delta : raw_deltas) {
    AppendVarUInt(delta.copy_offset - next, raw_delta_gap);
    raw_delta_bytes.push_back(delta.diff);
    next = delta.copy_offset + 1;
  }
}

void ElementStreams::AddExtraTargets(PoolTag pool, const std::vector<ImageOffset>& targets) {
  Bytes& stream = extra_targets.emplace_back(pool, Bytes()).second;
  uint32_t next = 0;
  for (const ImageOffset target : targets) {
    AppendVarUInt(target - next, stream);
    next = target + 1;
  }
}

Bytes WritePatch(ByteView old_image, ByteView new_image,
                 const std::vector<ElementStreams>& elements) {
  const PatchHeader header = {.old_size = static_cast<uint32_t>(old_image.size()),
                              .old_crc = Crc32(old_image),
                              .new_size = static_cast<uint32_t>(new_image.size()),
                              .new_crc = Crc32(new_image)};
  Bytes patch;
  Append(header, patch);
  Append(static_cast<uint32_t>(elements.size()), patch);
  for (const ElementStreams& element : elements) AppendElement(element, patch);
  return patch;
}

}  // namespace exe_delta::testing
