#ifndef COMPONENTS_EXE_DELTA_TESTING_PATCH_WRITER_H_
#define COMPONENTS_EXE_DELTA_TESTING_PATCH_WRITER_H_

#include <stdint.h>

#include <utility>
#include <vector>

#include "components/exe_delta/patch_reader.h"

// Writes patches for tests. Nothing is checked, so that tests can also write invalid patches.
namespace exe_delta::testing {

using Bytes = std::vector<uint8_t>;

void AppendVarUInt(uint32_t value, Bytes& out);
void AppendVarInt(int32_t value, Bytes& out);

// The data streams of one element, as they are stored in a patch.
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

  // Each of the following functions encodes all records of one kind. The caller must pass the
  // records in the order in which the decoder should return them.
  void SetEquivalences(const std::vector<Equivalence>& equivalences);
  void SetRawDeltas(const std::vector<RawDelta>& raw_deltas);
  void AddExtraTargets(PoolTag pool, const std::vector<ImageOffset>& targets);
};

// Returns a patch with these elements. Its header gets the sizes and the checksums of the two
// images.
Bytes WritePatch(ByteView old_image, ByteView new_image,
                 const std::vector<ElementStreams>& elements);

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_PATCH_WRITER_H_
