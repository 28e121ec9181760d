#include "components/puff/huffman_code.h"

namespace puff {
namespace {

// Reverses the order of the lowest `length` bits. Deflate streams have the highest bit of a code
// word first, while `BitWriter` writes the lowest bit first.
uint16_t Reverse(uint32_t word, int length) {
  uint32_t reversed = 0;
  for (; length > 0; --length, word >>= 1) reversed = reversed << 1 | (word & 1);
  return static_cast<uint16_t>(reversed);
}

}  // namespace

bool HuffmanCode::Initialize(ByteSpan lengths) {
  *this = {};
  for (const uint8_t length : lengths) ++count_by_length_[length];

  std::array<uint32_t, kMaxLength + 1> next_word, next_rank;
  uint32_t word = 0, rank = 0;
  for (int length = 1; length <= kMaxLength; ++length) {
    next_word[length] = word <<= 1;
    next_rank[length] = rank;
    word += count_by_length_[length];
    rank += count_by_length_[length];
    if (word > 1u << length) return false;
  }

  for (uint16_t symbol = 0; symbol < lengths.size(); ++symbol) {
    const uint8_t length = lengths[symbol];
    if (length == 0) continue;
    words_[symbol] = {Reverse(next_word[length]++, length), length};
    symbols_by_word_[next_rank[length]++] = symbol;
    if (length > kShortLength) continue;
    for (size_t bits = words_[symbol].bits; bits < short_words_.size(); bits += 1 << length)
      short_words_[bits] = {symbol, length};
  }
  return true;
}

int HuffmanCode::ReadLongWord(BitReader& in) const {
  // The code words of one length are consecutive numbers. `offset` is the number that was read so
  // far, minus the first code word of the same length. `rank` is the number of shorter code words.
  uint32_t offset = 0, rank = 0;
  for (int length = 1; length <= kMaxLength; ++length) {
    offset = offset << 1 | in.Read(1);
    const uint32_t count = count_by_length_[length];
    if (offset < count) return symbols_by_word_[rank + offset];
    offset -= count;
    rank += count;
  }
  return -1;
}

}  // namespace puff
