#ifndef FERRY_PUBLIC_MESSAGE_ENCODING_H_
#define FERRY_PUBLIC_MESSAGE_ENCODING_H_

#include <stddef.h>
#include <stdint.h>
#include <string.h>

// The bytes of a message. Numbers are little-endian, and every object starts at a multiple of 8.
//
//   struct    uint32 size, uint32 version, the fields
//   array     uint32 size, uint32 count, the elements; a text is an array of bytes
//   pointer   uint64 distance from itself to the object, which lies further on; 0 is null
//   union     uint32 size (16, or 0 for null), uint32 tag, 8 bytes for the value
//   handle    uint32 index into the handles that travel beside the bytes
//
// A message is a header, which is a struct, then the struct of the parameters and all that it
// points to, then perhaps an array of interface ids.
namespace ferry {

inline constexpr uint32_t kObjectHeaderSize = 8;
inline constexpr uint32_t kPointerSize = 8;
inline constexpr uint32_t kUnionSize = 16;
inline constexpr uint32_t kEncodedInvalidHandle = 0xFFFFFFFF;

struct StructHeader {
  uint32_t num_bytes;
  uint32_t version;
};

struct ArrayHeader {
  uint32_t num_bytes;
  uint32_t num_elements;
};

struct UnionHeader {
  uint32_t size;
  uint32_t tag;
};

// We write version 3 and read all.
struct MessageHeader {
  uint32_t num_bytes;
  uint32_t version;
  uint32_t interface_id;
  uint32_t name;  // The ordinal of the method.
  uint32_t flags;
  uint32_t trace_nonce;
  // Since version 1.
  uint64_t request_id;
  // Since version 2. Before, the payload is all that follows the header.
  uint64_t payload;
  uint64_t payload_interface_ids;
  // Since version 3. Set in one message of a thousand.
  int64_t creation_timeticks_us;
};
static_assert(sizeof(MessageHeader) == 56);

// The bits of `MessageHeader::flags`.
inline constexpr uint32_t kFlagExpectsResponse = 1;
inline constexpr uint32_t kFlagIsResponse = 2;
// The caller blocks until the reply has come, which has this flag too.
inline constexpr uint32_t kFlagIsSync = 4;
// And meanwhile dispatches nothing else.
inline constexpr uint32_t kFlagNoInterrupt = 8;

constexpr uint64_t AlignToObject(uint64_t size) { return (size + 7) & ~uint64_t{7}; }

template <typename T>
T Load(const uint8_t* at) {
  T value;
  memcpy(&value, at, sizeof(T));
  return value;
}

// Where the validated pointer at `at` leads, or null.
inline const uint8_t* FollowPointer(const uint8_t* at) {
  const auto distance = Load<uint64_t>(at);
  return distance ? at + distance : nullptr;
}

}  // namespace ferry

#endif  // FERRY_PUBLIC_MESSAGE_ENCODING_H_
