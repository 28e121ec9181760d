#ifndef COMPONENTS_PUFF_BLOCK_HEADER_H_
#define COMPONENTS_PUFF_BLOCK_HEADER_H_

#include "components/puff/bits.h"
#include "components/puff/huffman_code.h"

namespace puff {

// The start of a deflate block (RFC 1951, 3.2.3 to 3.2.7): three bits, and the codes if the block
// brings its own.
struct BlockHeader {
  // False for bits that are no header, or that end too soon.
  bool Read(BitReader& in);

  bool is_final = false;
  bool is_stored = false;  // Then the codes mean nothing.
  HuffmanCode literals_and_lengths;
  HuffmanCode distances;
};

}  // namespace puff

#endif  // COMPONENTS_PUFF_BLOCK_HEADER_H_
