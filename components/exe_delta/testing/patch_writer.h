#ifndef COMPONENTS_EXE_DELTA_TESTING_PATCH_WRITER_H_
#define COMPONENTS_EXE_DELTA_TESTING_PATCH_WRITER_H_

#include <stdint.h>

#include <utility>
#include <vector>

#include "components/exe_delta/patch_reader.h"

// Writes patches piece by piece, malformed ones included: nothing is checked here.
namespace exe_delta::testing {

using Bytes = std::vector<uint8_t>;

void AppendVarUInt(uint32_t value, Bytes& out);
void AppendVarInt(int32_t value, Bytes& out);

// An element as it stands in a patch, stream by stream.
struct ElementStreams {
  ElementMatch match;
  uint16_t version = 1;
  Bytes src_shift;
  Bytes dst_gap;
  Bytes copy_length;
  Bytes extra_data;
  Bytes raw_delta_gap;
  Bytes raw_delta_bytes;
  Bytes reference_delta;
  std::vector<std::pair<PoolTag, Bytes>> extra_targets;

  // Each fills the streams for all records at once; they are given in the order of decoding.
  void SetEquivalences(const std::vector<Equivalence>& equivalences);
  void SetRawDeltas(const std::vector<RawDelta>& raw_deltas);
  void AddExtraTargets(PoolTag pool, const std::vector<ImageOffset>& targets);
};

// A patch with these elements, whose header names the sizes and checksums of the two images.
Bytes WritePatch(ByteView old_image, ByteView new_image,
                 const std::vector<ElementStreams>& elements);

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_PATCH_WRITER_H_
