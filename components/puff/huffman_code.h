#ifndef COMPONENTS_PUFF_HUFFMAN_CODE_H_
#define COMPONENTS_PUFF_HUFFMAN_CODE_H_

#include <stdint.h>

#include <array>

#include "components/puff/bits.h"

namespace puff {

// A Huffman code. Deflate streams describe a code by the lengths of its code words (RFC 1951,
// 3.2.2).
class HuffmanCode {
 public:
  static constexpr int kMaxSymbols = 288;
  static constexpr int kMaxLength = 15;

  // Makes the code from the length of each symbol's code word. The length 0 stands for a symbol
  // without a code word. Returns false if no Huffman code can have these lengths, because too many
  // code words are short. A code may leave some bit sequences unused.
  bool Initialize(ByteSpan lengths);

  // Reads a code word and returns its symbol, or -1 if the next bits are no code word.
  int Read(BitReader& in) const {
    const ShortWord word = short_words_[in.Peek(kShortLength)];
    if (word.length == 0) [[unlikely]]
      return ReadLongWord(in);
    in.Skip(word.length);
    return word.symbol;
  }

  // Writes the code word of `symbol`. Returns false if the symbol has none.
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
  // A table for fast reading. Its index is the next `kShortLength` bits of the input. An entry has
  // the length 0 if these bits begin a longer code word, or no code word at all.
  std::array<ShortWord, 1 << kShortLength> short_words_ = {};
  std::array<uint16_t, kMaxLength + 1> count_by_length_ = {};
  std::array<uint16_t, kMaxSymbols> symbols_by_word_ = {};
};

}  // namespace puff

#endif  // COMPONENTS_PUFF_HUFFMAN_CODE_H_
