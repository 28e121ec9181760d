#ifndef COMPONENTS_PUFF_HUFFMAN_CODE_H_
#define COMPONENTS_PUFF_HUFFMAN_CODE_H_

#include <stdint.h>

#include <array>

#include "components/puff/bits.h"

namespace puff {

// A prefix code as deflate makes it from the lengths of its words (RFC 1951, 3.2.2).
class HuffmanCode {
 public:
  static constexpr int kMaxSymbols = 288;
  static constexpr int kMaxLength = 15;

  // One length for each symbol, 0 for those that have no word. False if there aren't enough words
  // of these lengths; words may be left over.
  bool Initialize(ByteSpan lengths);

  // The next symbol, or -1 for bits that are no word.
  int Read(BitReader& in) const {
    const ShortWord word = short_words_[in.Peek(kShortLength)];
    if (word.length == 0) [[unlikely]]
      return ReadLongWord(in);
    in.Skip(word.length);
    return word.symbol;
  }

  // False if the symbol has no word.
  bool Write(int symbol, BitWriter& out) const {
    const Word word = words_[symbol];
    out.Write(word.bits, word.length);
    return word.length != 0;
  }

 private:
  static constexpr int kShortLength = 10;

  struct Word {
    uint16_t bits;
    uint8_t length;
  };
  struct ShortWord {
    uint16_t symbol : 12;
    uint16_t length : 4;
  };

  int ReadLongWord(BitReader& in) const;

  std::array<Word, kMaxSymbols> words_ = {};
  // By the next bits of the input.
  std::array<ShortWord, 1 << kShortLength> short_words_ = {};
  std::array<uint16_t, kMaxLength + 1> count_by_length_ = {};
  std::array<uint16_t, kMaxSymbols> symbols_by_word_ = {};
};

}  // namespace puff

#endif  // COMPONENTS_PUFF_HUFFMAN_CODE_H_
