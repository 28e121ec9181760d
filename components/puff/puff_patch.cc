/*
 * Rebuilds a new file from an old file and a patch by working on their images, in which deflate
 * streams are expanded. ApplyPuffPatch maps the inputs and parses the patch, MakeNewImage builds
 * the old image and applies the delta to it, and WriteFileOfImage packs the streams of the result
 * again. Nothing is written until the whole new image is in memory. The growing buffers get their
 * memory from MakeRoom first, which also limits their size.
 */
#include "components/puff/puff_patch.h"

#include <brotli/decode.h>

#include <memory>

#include "base/core/scoped_fd.h"
#include "components/exe_delta/exe_delta_integration.h"
#include "components/puff/deflate_stream.h"

namespace puff {
namespace {

using exe_delta::BufferCursor;

// The largest buffer that a patch may need. The heap ends the process if a buffer gets 2 GiB or
// more.
constexpr uint64_t kMaxBufferSize = 2'000'000'000;

// The streams are positions in the two files, while `delta` works on their images and is already
// decompressed.
struct Patch {
  std::vector<Stream> old_streams;
  std::vector<Stream> new_streams;
  Bytes delta;
};

bool ReadStreams(BufferCursor& in, std::vector<Stream>* streams) {
  uint32_t count = 0;
  if (!in.ReadValue(count)) return false;
  // The end has 64 bits because the sum of two 32-bit numbers may not fit in 32. After a stream
  // with offset 10 and packed size 5, the next offset must be at least 15.
  for (uint64_t previous_end = 0; count > 0; --count) {
    Stream& stream = streams->emplace_back();
    if (!in.ReadValue(stream.offset) || !in.ReadValue(stream.packed_size) ||
        !in.ReadValue(stream.expanded_size) || stream.offset < previous_end)
      return false;
    previous_end = uint64_t{stream.offset} + stream.packed_size;
  }
  return true;
}

// Reserves memory for a buffer that will have `size` bytes. Returns false if that is too much.
//
// A vector without a reservation doubles its memory whenever it is full. For images of more than 1
// GiB, the heap would refuse that. If a hostile patch states too large a size, no memory is wasted,
// because the kernel provides pages only when they are written.
bool MakeRoom(uint64_t size, Bytes* buffer) {
  if (size > kMaxBufferSize) return false;
  // For the largest allowed size this asks for 2,000,131,072 bytes, which is still less than 2
  // GiB.
  buffer->reserve(size + kMaxOverrun);
  return true;
}

bool Decompress(ByteSpan compressed, size_t size, Bytes* output) {
  if (!MakeRoom(size, output)) return false;
  const std::unique_ptr<BrotliDecoderState, decltype(&BrotliDecoderDestroyInstance)> decoder(
      BrotliDecoderCreateInstance(nullptr, nullptr, nullptr), &BrotliDecoderDestroyInstance);
  if (!decoder) return false;
  const uint8_t* next = compressed.data();
  size_t left = compressed.size();
  BrotliDecoderResult result;
  do {
    size_t no_room = 0, count = 0;
    // The decoder gets no output buffer and keeps its output until BrotliDecoderTakeOutput fetches
    // it. It has all the input from the start, so if it asks for more, the data is cut off and the
    // loop ends without success.
    result = BrotliDecoderDecompressStream(decoder.get(), &left, &next, &no_room, nullptr, nullptr);
    const uint8_t* const piece = BrotliDecoderTakeOutput(decoder.get(), &count);
    // Because this check comes before the insertion, the output never exceeds `size` and the
    // subtraction can't wrap around.
    if (count > size - output->size()) return false;
    output->insert(output->end(), piece, piece + count);
  } while (result == BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT);
  // Bytes behind the end of the brotli stream remain in `left` and make the patch invalid.
  return result == BROTLI_DECODER_RESULT_SUCCESS && left == 0 && output->size() == size;
}

bool ReadPatch(ByteSpan bytes, Patch* patch) {
  BufferCursor in(bytes);
  uint32_t version = 0, delta_size = 0;
  return in.TakeBytes(kPatchMagic) && in.ReadValue(version) && version == kPatchVersion &&
         ReadStreams(in, &patch->old_streams) && ReadStreams(in, &patch->new_streams) &&
         in.ReadValue(delta_size) && Decompress(bytes.last(in.size()), delta_size, &patch->delta);
}

PatchStatus MakeNewImage(ByteSpan old_file, const Patch& patch, Bytes* new_image) {
  const std::optional<exe_delta::PatchReader> delta = exe_delta::PatchReader::Create(patch.delta);
  if (!delta || !MakeRoom(delta->header().new_size, new_image)) return PatchStatus::kInvalidPatch;
  Bytes old_image;
  if (!MakeImage(old_file, patch.old_streams, &old_image) || !delta->CheckOldImage(old_image))
    return PatchStatus::kWrongOldFile;
  // Filling the memory waits until the old image has passed its check. The reservation above
  // covers this size.
  new_image->resize(delta->header().new_size);
  return exe_delta::ApplyImage(old_image, *delta, *new_image) == exe_delta::PatchStatus::kOk
             ? PatchStatus::kOk
             : PatchStatus::kInvalidNewImage;
}

// `image` is the part that isn't written yet, and `written` is the position in the new file. If
// the first stream has offset 100, packed size 50 and expanded size 80, bytes 0 to 99 are copied
// and bytes 100 to 179 are packed. The next round starts at byte 180 of the image and position 150
// of the file.
PatchStatus WriteFileOfImage(ByteSpan image, std::span<const Stream> streams, int output) {
  uint64_t written = 0;
  Bytes packed;
  for (const Stream& stream : streams) {
    // This can't wrap around, because `written` is the end of the previous stream and ReadStreams
    // refuses streams that begin before it. That is also why the packed size must match exactly
    // below.
    const uint64_t gap = stream.offset - written;
    packed.clear();
    if (gap + stream.expanded_size > image.size() || !MakeRoom(stream.packed_size, &packed) ||
        !PackStream(image.subspan(gap, stream.expanded_size), stream.packed_size, &packed) ||
        packed.size() != stream.packed_size)
      return PatchStatus::kInvalidNewImage;
    if (!base::WriteAll(output, image.first(gap)) || !base::WriteAll(output, packed))
      return PatchStatus::kFileWriteError;
    image = image.subspan(gap + stream.expanded_size);
    written += gap + packed.size();
  }
  return base::WriteAll(output, image) ? PatchStatus::kOk : PatchStatus::kFileWriteError;
}

// Returns the size that the image of `file` will have. Returns std::nullopt if the streams overlap,
// aren't sorted, or don't lie in the file.
std::optional<uint64_t> SizeOfImage(ByteSpan file, std::span<const Stream> streams) {
  uint64_t size = file.size(), previous_end = 0;
  for (const Stream& stream : streams) {
    const uint64_t end = uint64_t{stream.offset} + stream.packed_size;
    if (stream.offset < previous_end || end > file.size()) return std::nullopt;
    // A stream that grows from 50 to 80 bytes turns a size of 1000 into 1030.
    size = size - stream.packed_size + stream.expanded_size;
    previous_end = end;
  }
  return size;
}

ByteSpan BytesOf(const exe_delta::MappedInputFile& file) {
  return {file.region().data(), file.region().size()};
}

}  // namespace

bool MakeImage(ByteSpan file, std::span<const Stream> streams, Bytes* image) {
  const std::optional<uint64_t> size = SizeOfImage(file, streams);
  if (!size || !MakeRoom(*size, image)) return false;
  size_t done = 0;
  for (const Stream& stream : streams) {
    image->insert(image->end(), file.begin() + done, file.begin() + stream.offset);
    const size_t image_end = image->size() + stream.expanded_size;
    // The limit counts the whole image, not just this stream. The stream must use all its packed
    // bytes and fill its expanded size exactly. A failure gives std::nullopt, which differs from
    // every size.
    if (ExpandStream(file.subspan(stream.offset, stream.packed_size), image_end, image) !=
            stream.packed_size ||
        image->size() != image_end)
      return false;
    done = size_t{stream.offset} + stream.packed_size;
  }
  image->insert(image->end(), file.begin() + done, file.end());
  return true;
}

PatchStatus ApplyPuffPatch(base::File old_file, base::File patch_file, base::File output) {
  const exe_delta::MappedInputFile old_bytes(std::move(old_file));
  const exe_delta::MappedInputFile patch_bytes(std::move(patch_file));
  // The inputs come first, so kFileReadError wins if the output is invalid too.
  if (old_bytes.HasError() || patch_bytes.HasError()) return PatchStatus::kFileReadError;
  if (!output.IsValid()) return PatchStatus::kFileWriteError;
  Patch patch;
  if (!ReadPatch(BytesOf(patch_bytes), &patch)) return PatchStatus::kInvalidPatch;
  Bytes new_image;
  const PatchStatus status = MakeNewImage(BytesOf(old_bytes), patch, &new_image);
  if (status != PatchStatus::kOk) return status;
  return WriteFileOfImage(new_image, patch.new_streams, output.GetPlatformFile());
}

}  // namespace puff
