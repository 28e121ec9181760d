/*
 * Reads the header of a deflate block and prepares the two Huffman codes for its data, one for
 * literals and lengths and one for distances. Stored blocks need no codes, fixed codes come from
 * constant lengths, and a block's own codes are built from lengths that are read with a third,
 * smaller code. Any failure comes back as false.
 */
#include "components/puff/block_header.h"

namespace puff {
namespace {

enum BlockType { kStored = 0, kFixedCodes = 1, kOwnCodes = 2 };

constexpr size_t kMaxDistanceSymbols = 32;

bool UseFixedCodes(BlockHeader& header) {
  std::array<uint8_t, HuffmanCode::kMaxSymbols> literals;
  for (size_t symbol = 0; symbol < literals.size(); ++symbol)
    literals[symbol] = symbol < 144 ? 8 : symbol < 256 ? 9 : symbol < 280 ? 7 : 8;
  std::array<uint8_t, kMaxDistanceSymbols> distances;
  distances.fill(5);
  return header.literals_and_lengths.Initialize(literals) && header.distances.Initialize(distances);
}

// A block's own Huffman codes are described by the lengths of their code words. These lengths are
// compressed with another Huffman code, which this function reads.
bool ReadCodeOfLengths(BitReader& in, HuffmanCode& code) {
  constexpr uint8_t kOrder[] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
  std::array<uint8_t, std::size(kOrder)> lengths = {};
  // The count is between 4 and 4 + 15 = 19, the size of `kOrder`. Symbols not reached keep the
  // length 0.
  for (const uint8_t symbol : std::span(kOrder).first(4 + in.Read(4)))
    lengths[symbol] = static_cast<uint8_t>(in.Read(3));
  return code.Initialize(lengths);
}

// Literal and distance lengths form one sequence, so a run may cross from the first kind into the
// second, but not pass the end.
bool ReadLengths(BitReader& in, const HuffmanCode& code, std::span<uint8_t> lengths) {
  constexpr int kRepeatLast = 16, kFewZeroes = 17;
  for (size_t done = 0; done < lengths.size();) {
    const int symbol = code.Read(in);
    if (symbol < 0 || (symbol == kRepeatLast && done == 0)) return false;
    if (symbol < kRepeatLast) {
      lengths[done++] = static_cast<uint8_t>(symbol);
      continue;
    }
    const size_t count = symbol == kRepeatLast  ? 3 + in.Read(2)
                         : symbol == kFewZeroes ? 3 + in.Read(3)
                                                : 11 + in.Read(7);
    if (count > lengths.size() - done) return false;
    std::ranges::fill(lengths.subspan(done, count), symbol == kRepeatLast ? lengths[done - 1] : 0);
    done += count;
  }
  return true;
}

bool ReadOwnCodes(BitReader& in, BlockHeader& header) {
  const size_t literal_count = 257 + in.Read(5);
  const size_t distance_count = 1 + in.Read(5);
  // Needs no initial values, since `ReadLengths` either fills the whole span or returns false.
  std::array<uint8_t, HuffmanCode::kMaxSymbols + kMaxDistanceSymbols> room;
  const std::span<uint8_t> lengths = std::span(room).first(literal_count + distance_count);
  HuffmanCode code_of_lengths;
  return ReadCodeOfLengths(in, code_of_lengths) && ReadLengths(in, code_of_lengths, lengths) &&
         header.literals_and_lengths.Initialize(lengths.first(literal_count)) &&
         header.distances.Initialize(lengths.last(distance_count));
}

}  // namespace

bool BlockHeader::Read(BitReader& in) {
  is_final = in.Read(1);
  const uint32_t type = in.Read(2);
  is_stored = type == kStored;
  const bool is_valid = is_stored || (type == kFixedCodes && UseFixedCodes(*this)) ||
                        (type == kOwnCodes && ReadOwnCodes(in, *this));
  // Beyond the end the reader gives zeros, so a header that is cut short may look valid until this
  // check.
  return is_valid && !in.overran();
}

}  // namespace puff
