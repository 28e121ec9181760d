#include "components/puff/deflate_stream.h"

#include "components/puff/block_header.h"

namespace puff {
namespace {

// Symbols in a deflate stream.
constexpr int kEndSymbol = 256;
constexpr int kFirstLengthSymbol = 257;

// The possible values of the first byte of a symbol in the expanded form (see deflate_stream.h).
constexpr uint8_t kEndTag = 0;
constexpr uint8_t kMaxRunTag = 0x7F;
constexpr uint8_t kPairTag = 0x80;

// Deflate writes a length or a distance as a symbol, which stands for a range of values, and some
// extra bits, which select a value from this range. Here the shortest length and the shortest
// distance have the value 0.
//
// The first `2 * kSymbolsPerSize` ranges have a single value. After that, the ranges double in size
// with every `kSymbolsPerSize` symbols.
template <int kSymbolsPerSize>
struct Ranges {
  static constexpr int ExtraBits(int symbol) { return std::max(symbol / kSymbolsPerSize - 1, 0); }
  static constexpr uint32_t First(int symbol) {
    const int extra_bits = ExtraBits(symbol);
    return (symbol - extra_bits * kSymbolsPerSize) << extra_bits;
  }
  static constexpr int SymbolOf(uint32_t value) {
    const int extra_bits = static_cast<int>(std::bit_width(value / (2 * kSymbolsPerSize)));
    return extra_bits * kSymbolsPerSize + (value >> extra_bits);
  }

  static uint32_t ReadValue(int symbol, BitReader& in) {
    return First(symbol) + in.Read(ExtraBits(symbol));
  }
  static bool WriteValue(uint32_t value, const HuffmanCode& code, int first_symbol,
                         BitWriter& out) {
    const int symbol = SymbolOf(value);
    if (!code.Write(first_symbol + symbol, out)) return false;
    out.Write(value - First(symbol), ExtraBits(symbol));
    return true;
  }
};
using Lengths = Ranges<4>;
using Distances = Ranges<2>;

constexpr int kDistanceSymbols = 30;
// The greatest length has a symbol of its own, which comes after the symbols for ranges.
constexpr int kLongestSymbol = 285;
constexpr uint32_t kLongest = 255;

bool CopyStoredBytes(BitReader& in, BitWriter& out) {
  const uint32_t lengths = in.Read(32);
  const uint32_t length = lengths & 0xFFFF;
  out.Write(lengths, 32);
  out.WriteBytes(in.ReadBytes(length));
  return (length ^ lengths >> 16) == 0xFFFF && !in.overran();
}

bool ExpandPair(int symbol, const BlockHeader& header, BitReader& in, Bytes& out) {
  if (symbol > kLongestSymbol) return false;
  const uint32_t length =
      symbol == kLongestSymbol ? kLongest : Lengths::ReadValue(symbol - kFirstLengthSymbol, in);
  const int distance_symbol = header.distances.Read(in);
  if (distance_symbol < 0 || distance_symbol >= kDistanceSymbols) return false;
  const uint32_t distance = Distances::ReadValue(distance_symbol, in);
  for (const uint32_t byte : {kPairTag | distance >> 8, distance, length})
    out.push_back(static_cast<uint8_t>(byte));
  return true;
}

bool ExpandSymbols(const BlockHeader& header, BitReader& in, size_t max_size, Bytes& out) {
  uint8_t run = 0;  // `out` ends with this many literals after their common count byte.
  while (!in.overran() && out.size() <= max_size) {
    const int symbol = header.literals_and_lengths.Read(in);
    if (symbol < 0) return false;
    if (symbol == kEndSymbol) {
      out.push_back(kEndTag);
      return true;
    }
    if (symbol > kEndSymbol) {
      if (!ExpandPair(symbol, header, in, out)) return false;
      run = 0;
      continue;
    }
    if (run == kMaxRunTag) run = 0;
    if (run++ == 0) out.push_back(0);
    out[out.size() - run] = run;
    out.push_back(static_cast<uint8_t>(symbol));
  }
  return false;
}

bool PackPair(uint32_t tag, const BlockHeader& header, BitReader& in, BitWriter& out) {
  const uint32_t distance = (tag - kPairTag) << 8 | in.Read(8);
  const uint32_t length = in.Read(8);
  const HuffmanCode& lengths = header.literals_and_lengths;
  return (length == kLongest ? lengths.Write(kLongestSymbol, out)
                             : Lengths::WriteValue(length, lengths, kFirstLengthSymbol, out)) &&
         Distances::WriteValue(distance, header.distances, 0, out);
}

bool PackSymbols(const BlockHeader& header, BitReader& in, size_t max_size, BitWriter& out) {
  while (!in.overran() && out.size() <= max_size) {
    const uint32_t tag = in.Read(8);
    if (tag == kEndTag) return header.literals_and_lengths.Write(kEndSymbol, out);
    if (tag >= kPairTag) {
      if (!PackPair(tag, header, in, out)) return false;
      continue;
    }
    for (const uint8_t literal : in.ReadBytes(tag))
      if (!header.literals_and_lengths.Write(literal, out)) return false;
  }
  return false;
}

bool CopyHeader(BitReader& in, BlockHeader& header, BitWriter& out) {
  const BitReader start = in;
  if (!header.Read(in)) return false;
  out.WriteBetween(start, in);
  return true;
}

}  // namespace

std::optional<size_t> ExpandStream(ByteSpan packed, size_t max_size, Bytes* output) {
  BitReader in(packed);
  BitWriter out(output);
  BlockHeader header;
  do {
    if (out.size() > max_size || !CopyHeader(in, header, out)) return std::nullopt;
    out.WritePadding(0);
    if (header.is_stored) out.Write(in.ReadPadding(), 8);
    if (header.is_stored ? !CopyStoredBytes(in, out)
                         : !ExpandSymbols(header, in, max_size, *output))
      return std::nullopt;
  } while (!header.is_final);
  out.Write(in.ReadPadding(), 8);
  if (in.overran() || out.size() > max_size) return std::nullopt;
  return in.position() / 8;
}

bool PackStream(ByteSpan expanded, size_t max_size, Bytes* output) {
  BitReader in(expanded);
  BitWriter out(output);
  BlockHeader header;
  do {
    if (out.size() > max_size || !CopyHeader(in, header, out) || in.ReadPadding() != 0)
      return false;
    if (header.is_stored ? !out.WritePadding(in.Read(8)) || !CopyStoredBytes(in, out)
                         : !PackSymbols(header, in, max_size, out))
      return false;
  } while (!header.is_final);
  return out.WritePadding(in.Read(8)) && in.position() == expanded.size() * 8 &&
         out.size() <= max_size;
}

}  // namespace puff
