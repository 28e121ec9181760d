#ifndef COMPONENTS_PUFF_BLOCK_HEADER_H_
#define COMPONENTS_PUFF_BLOCK_HEADER_H_

#include "components/puff/bits.h"
#include "components/puff/huffman_code.h"

namespace puff {

// The header of a deflate block (RFC 1951, 3.2.3 to 3.2.7). It consists of three bits. If the block
// has Huffman codes of its own, their description follows.
struct BlockHeader {
  // Reads a header from `in`. Returns false if the header is invalid or cut off.
  bool Read(BitReader& in);

  bool is_final = false;
  bool is_stored = false;  // Stored blocks have no codes.
  HuffmanCode literals_and_lengths;
  HuffmanCode distances;
};

}  // namespace puff

#endif  // COMPONENTS_PUFF_BLOCK_HEADER_H_
