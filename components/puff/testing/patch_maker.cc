/*
 * Builds puff patches and finds the deflate streams they need. A scan for zip entry headers yields
 * the candidates, and a stream counts only if expanding and packing it gives back the same bytes.
 * `MakePuffPatch` drops the streams whose content both files share, expands the rest in an image
 * of each file, and has the exe_delta patch maker compare the images. The stream lists go into the
 * patch before the compressed delta.
 */
#include "components/puff/testing/patch_maker.h"

#include <brotli/encode.h>

#include <optional>
#include <set>
#include <string_view>

#include "base/strings/string_util.h"
#include "components/exe_delta/testing/patch_maker.h"
#include "components/puff/deflate_stream.h"

namespace puff::testing {
namespace {

constexpr std::string_view kEntrySignature = "PK\3\4";
constexpr size_t kEntryHeaderSize = 30;
constexpr uint16_t kDeflated = 8;

// Returns the deflate stream of the zip entry whose header is at `start`. Returns std::nullopt if
// there is none, or if the stream can't be restored after it was expanded.
std::optional<Stream> ReadEntry(ByteSpan archive, size_t start) {
  const exe_delta::ByteView header = archive.subspan(start);
  // The size is tested first, since a signature near the end of the archive may have no full
  // header behind it to read from.
  if (header.size() < kEntryHeaderSize || header.Read<uint16_t>(8) != kDeflated)
    return std::nullopt;
  // The entry's name and extra field, whose lengths are at 26 and 28, lie between the header and
  // the stream. For a header at 100, a 5-byte name and no extra field, the stream starts at 135.
  const size_t offset =
      start + kEntryHeaderSize + header.Read<uint16_t>(26) + header.Read<uint16_t>(28);
  if (offset > archive.size()) return std::nullopt;
  Bytes expanded, packed;
  const std::optional<size_t> size = ExpandStream(archive.subspan(offset), UINT32_MAX, &expanded);
  if (!size || !PackStream(expanded, *size, &packed) ||
      !std::ranges::equal(packed, archive.subspan(offset, *size)))
    return std::nullopt;
  return Stream{static_cast<uint32_t>(offset), static_cast<uint32_t>(*size),
                static_cast<uint32_t>(expanded.size())};
}

struct Side {
  explicit Side(ByteSpan file) : file(file), streams(FindStreams(file)) {
    for (const Stream& stream : streams) contents.insert(ContentOf(stream));
  }

  std::string_view ContentOf(const Stream& stream) const {
    return base::AsStringView(file.subspan(stream.offset, stream.packed_size));
  }

  // Keeps only the streams that `other` doesn't contain, and writes their list to `patch`. Returns
  // the image of `file`, in which these streams are expanded.
  Bytes ExpandAgainst(const Side& other, BitWriter& patch) {
    // Only `streams` shrinks. `contents` keeps every stream, so the other side can still be
    // compared with it after this call.
    std::erase_if(streams, [&](const Stream& s) { return other.contents.contains(ContentOf(s)); });
    patch.Write(streams.size(), 32);
    for (const Stream& stream : streams)
      for (const uint32_t number : {stream.offset, stream.packed_size, stream.expanded_size})
        patch.Write(number, 32);
    Bytes image;
    CHECK(MakeImage(file, streams, &image));
    return image;
  }

  // `contents` holds views into these bytes, which must therefore outlive the `Side`.
  ByteSpan file;
  std::vector<Stream> streams;
  std::set<std::string_view> contents;
};

}  // namespace

Bytes Compress(ByteSpan bytes) {
  constexpr int kQuality = 9;
  // Holds the upper bound for the encoder at first, then the length that was really written.
  size_t size = BrotliEncoderMaxCompressedSize(bytes.size());
  Bytes compressed(size);
  CHECK(BrotliEncoderCompress(kQuality, BROTLI_DEFAULT_WINDOW, BROTLI_MODE_GENERIC, bytes.size(),
                              bytes.data(), &size, compressed.data()));
  compressed.resize(size);
  return compressed;
}

std::vector<Stream> FindStreams(ByteSpan archive) {
  const std::string_view text = base::AsStringView(archive);
  std::vector<Stream> streams;
  for (size_t at = 0; (at = text.find(kEntrySignature, at)) != text.npos;) {
    const std::optional<Stream> stream = ReadEntry(archive, at);
    if (stream) streams.push_back(*stream);
    // Goes on behind a stream that was found, so a signature within its packed bytes isn't taken
    // for an entry. The streams are therefore in ascending order and never overlap.
    at = stream ? stream->offset + stream->packed_size : at + 1;
  }
  return streams;
}

Bytes MakePuffPatch(ByteSpan old_file, ByteSpan new_file) {
  Bytes bytes(std::begin(kPatchMagic), std::end(kPatchMagic));
  BitWriter patch(&bytes);
  patch.Write(kPatchVersion, 32);
  Side old_side(old_file), new_side(new_file);
  // The old side must come first, because each call also writes its stream list to the patch.
  const Bytes old_image = old_side.ExpandAgainst(new_side, patch);
  const Bytes new_image = new_side.ExpandAgainst(old_side, patch);
  const Bytes delta =
      exe_delta::testing::MakePatch(old_image, new_image, exe_delta::ExecutableType::kNoOp);
  // This is the size before compression.
  patch.Write(delta.size(), 32);
  patch.WriteBytes(Compress(delta));
  return bytes;
}

}  // namespace puff::testing
