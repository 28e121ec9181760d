#include "components/exe_delta/testing/mutation.h"

#include <stddef.h>

#include <optional>
#include <random>
#include <vector>

#include "components/exe_delta/exe_delta_apply.h"
#include "components/exe_delta/patch_reader.h"
#include "components/exe_delta/testing/log_capture.h"

namespace exe_delta::testing {
namespace {

using Random = std::minstd_rand;

void Damage(std::vector<uint8_t>& bytes, Random& random) {
  constexpr uint8_t kInteresting[] = {0x00, 0x01, 0x7F, 0x80, 0xFF};
  // Changes up to 4 bytes that are close together, since such bytes often belong to the same
  // structure.
  const size_t center = random() % bytes.size();
  for (auto count = 1 + random() % 4; count > 0; --count) {
    uint8_t& byte = bytes[(center + random() % 64) % bytes.size()];
    byte = random() % 2 ? kInteresting[random() % std::size(kInteresting)]
                        : static_cast<uint8_t>(random());
  }
}

}  // namespace

void ApplyDamagedPatches(ByteView old_image, ByteView patch, int rounds, unsigned seed) {
  LogCapture discarded_log;
  Random random(seed);
  for (int round = 0; round < rounds; ++round) {
    std::vector<uint8_t> damaged_old(old_image.begin(), old_image.end());
    std::vector<uint8_t> damaged_patch(patch.begin(), patch.end());
    Damage(round % 2 ? damaged_old : damaged_patch, random);
    MutableByteView(damaged_patch)
        .Write<uint32_t>(offsetof(PatchHeader, old_crc), Crc32(damaged_old));
    const std::optional<PatchReader> reader = PatchReader::Create(damaged_patch);
    if (!reader || reader->header().new_size > 16 * patch.size() + 16 * old_image.size()) continue;
    std::vector<uint8_t> new_image(reader->header().new_size);
    ApplyImage(damaged_old, *reader, new_image);
  }
}

}  // namespace exe_delta::testing
