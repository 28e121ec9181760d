#include "components/services/unzip/xz_decoder.h"

#include <lzma.h>

#include <memory>
#include <vector>

#include "base/diagnostics/logging.h"

namespace unzip {

bool DecodeXz(base::File input, base::File output) {
  lzma_stream stream = LZMA_STREAM_INIT;
  const std::unique_ptr<lzma_stream, decltype(&lzma_end)> stream_owner(&stream, &lzma_end);
  lzma_ret result = lzma_stream_decoder(&stream, /*memlimit=*/UINT64_MAX, LZMA_CONCATENATED);
  std::vector<uint8_t> encoded(64 * 1024), decoded(256 * 1024);
  lzma_action action = LZMA_RUN;
  while (result == LZMA_OK) {
    if (stream.avail_in == 0 && action == LZMA_RUN) {
      const std::optional<size_t> count = input.ReadAtCurrentPos(encoded);
      if (!count) return false;
      if (*count == 0) action = LZMA_FINISH;
      stream.next_in = encoded.data();
      stream.avail_in = *count;
    }
    stream.next_out = decoded.data();
    stream.avail_out = decoded.size();
    result = lzma_code(&stream, action);
    if (!output.WriteAtCurrentPosAndCheck({decoded.data(), stream.next_out})) return false;
  }
  LOG_IF(ERROR, result != LZMA_STREAM_END) << "Cannot decode xz stream: error " << result;
  return result == LZMA_STREAM_END;
}

}  // namespace unzip
