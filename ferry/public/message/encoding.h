#ifndef FERRY_PUBLIC_MESSAGE_ENCODING_H_
#define FERRY_PUBLIC_MESSAGE_ENCODING_H_

#include <stddef.h>
#include <stdint.h>
#include <string.h>

// The format of a message's bytes. Numbers are little-endian. Every struct and array starts at a
// multiple of 8.
//
//   struct    uint32 size, uint32 version, then the fields
//   array     uint32 size, uint32 count, then the elements; a text is an array of bytes
//   pointer   uint64 distance from the pointer to its struct or array, which lies further on;
//             0 is a null pointer
//   union     uint32 size (16, or 0 for null), uint32 tag, then 8 bytes for the value
//   handle    uint32 index into the list of handles that travel beside the bytes
//
// A message consists of three parts: the header, which is a struct; the payload, which is the
// struct of the method's parameters with everything that it points to; and perhaps an array of
// interface ids.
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

// This program writes headers of version 3, and reads headers of every version.
struct MessageHeader {
  uint32_t num_bytes;
  uint32_t version;
  uint32_t interface_id;
  uint32_t name;  // The ordinal of the method.
  uint32_t flags;
  uint32_t trace_nonce;
  // This field was added in version 1 of the header.
  uint64_t request_id;
  // These fields were added in version 2. They are pointers to the payload and to the interface
  // ids. In an older message, everything behind the header is the payload.
  uint64_t payload;
  uint64_t payload_interface_ids;
  // This field was added in version 3. One message in a thousand contains the time of its creation,
  // and the others contain 0.
  int64_t creation_timeticks_us;
};
static_assert(sizeof(MessageHeader) == 56);

// The bits of `MessageHeader::flags`.
inline constexpr uint32_t kFlagExpectsResponse = 1;
inline constexpr uint32_t kFlagIsResponse = 2;
// Marks a synchronous call, for which the caller blocks until the reply arrives. The reply has this
// flag as well.
inline constexpr uint32_t kFlagIsSync = 4;
// Marks a synchronous call whose caller dispatches no other message while it blocks.
inline constexpr uint32_t kFlagNoInterrupt = 8;

constexpr uint64_t AlignToObject(uint64_t size) { return (size + 7) & ~uint64_t{7}; }

template <typename T>
T Load(const uint8_t* at) {
  T value;
  memcpy(&value, at, sizeof(T));
  return value;
}

// Returns the address to which the pointer at `at` leads, or null for a null pointer. The pointer
// must have been validated.
inline const uint8_t* FollowPointer(const uint8_t* at) {
  const auto distance = Load<uint64_t>(at);
  return distance ? at + distance : nullptr;
}

}  // namespace ferry

#endif  // FERRY_PUBLIC_MESSAGE_ENCODING_H_
