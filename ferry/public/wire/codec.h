#ifndef FERRY_PUBLIC_WIRE_CODEC_H_
#define FERRY_PUBLIC_WIRE_CODEC_H_

#include <stddef.h>
#include <stdint.h>

#include <algorithm>
#include <initializer_list>
#include <optional>
#include <span>

#include "ferry/public/message/encoding.h"
#include "ferry/public/message/validation.h"

// Writes values to messages and reads them back. The functions here don't know the types of the
// values. Instead they follow tables, which wire.h derives from the declarations of the types. Only
// code that adds a new `Wire<T>` needs this header.
//
// In a message, each value has a field of a fixed size. The field of a number contains the number.
// The field of a text contains only a pointer to the characters, which lie further on.
//
// There are four functions for each type:
// - Measure returns how many bytes a value needs in addition to its field.
// - Write writes a value to a message. It may move handles out of the value.
// - Validate checks bytes that a peer has sent. If they are invalid, it reports that and returns
//   false.
// - Read creates a value from bytes that were validated. It fails only if the bytes can't be
//   converted to the value's type.
namespace ferry::wire {

// What the field of a value contains.
enum class Shape : uint8_t {
  kBit,
  kNumber,
  kEnum,
  // The index of a handle. Further data may follow.
  kHandle,
  kUnion,
  // A pointer to a struct or an array. `validate` and `read` get the address of that struct or
  // array, not of the pointer. `write` gets the offset of the free space behind the message's last
  // byte. It must allocate the struct or array there, before anything else.
  kObject,
};

// Returns whether an optional value of this shape needs an additional bit, which says whether the
// value is there. Fields of the other shapes can be null instead.
constexpr bool NeedsPresenceBit(Shape shape) { return shape <= Shape::kEnum; }

// Tells how to write and read the values of one type.
struct Codec {
  Shape shape;
  uint32_t bits;
  // These four functions are null for bits and numbers.
  uint64_t (*measure)(void* value);
  void (*write)(void* value, Message& message, size_t at);
  bool (*validate)(const uint8_t* at, ValidationContext& context);
  bool (*read)(const uint8_t* at, Message& message, void* value);

  // The members below are set for a `std::optional<T>`. The members above then describe `T`.
  // `content_if_any` returns the address of the `T`, or null if the optional is empty.
  // `make_content` creates a `T` and returns its address, and `clear` empties the optional.
  bool is_optional = false;
  void* (*content_if_any)(void* optional) = nullptr;
  void* (*make_content)(void* optional) = nullptr;
  void (*clear)(void* optional) = nullptr;
};

// Returns the number of bytes that `value` needs in addition to its field, for example for the
// characters of a text.
uint64_t MeasureValue(const Codec& codec, void* value);

// ---- Records ----

struct Field {
  const Codec* codec = nullptr;
  uint32_t version = 0;
  // These positions are counted in bits from the start of the struct.
  uint32_t position = 0;
  uint32_t presence_position = 0;
};

struct RecordLayout {
  std::span<const Field> fields;
  std::span<const StructVersionSize> versions;
};

// Computes where the fields of a struct lie. One after the other, each field takes the first free
// place that is aligned to the field's size. So fields that are added at the end never move the
// others.
template <size_t kCount>
class Layout {
 public:
  constexpr Layout(std::initializer_list<Field> declared) {
    size_t index = 0;
    for (Field field : declared) {
      if (field.version < newest().version) VersionsMustNotFall();
      if (field.version > newest().version) {
        versions_[version_count_] = {field.version, newest().num_bytes};
        ++version_count_;
      }
      if (field.codec->is_optional && NeedsPresenceBit(field.codec->shape))
        field.presence_position = Take(1);
      field.position = Take(field.codec->bits);
      fields_[index++] = field;
    }
  }

  constexpr const Field& field(size_t index) const { return fields_[index]; }
  constexpr StructVersionSize newest() const { return versions_[version_count_ - 1]; }
  constexpr operator RecordLayout() const {
    return {{fields_, kCount}, {versions_, version_count_}};
  }

 private:
  struct Range {
    uint32_t begin = 0, end = 0;
  };

  // This function isn't constexpr. So the compiler reports an error if it is called while a
  // constant is computed.
  static void VersionsMustNotFall() {}

  constexpr bool IsFree(Range wanted) const {
    for (size_t i = 0; i < taken_count_; ++i) {
      if (wanted.begin < taken_[i].end && taken_[i].begin < wanted.end) return false;
    }
    return true;
  }

  constexpr uint32_t Take(uint32_t bits) {
    const uint32_t alignment = std::min(bits, 64u);
    // The first free place always begins where the header or another field ends, rounded up to the
    // alignment. So only these places are tried.
    uint32_t first = UINT32_MAX;
    for (size_t i = 0; i < taken_count_; ++i) {
      const uint32_t begin = (taken_[i].end + alignment - 1) / alignment * alignment;
      if (begin < first && IsFree({begin, begin + bits})) first = begin;
    }
    taken_[taken_count_++] = {first, first + bits};
    uint32_t& size = versions_[version_count_ - 1].num_bytes;
    size = std::max<uint32_t>(size, AlignToObject((first + bits + 7) / 8));
    return first;
  }

  Field fields_[kCount + 1] = {};
  StructVersionSize versions_[kCount + 1] = {{0, kObjectHeaderSize}};
  size_t version_count_ = 1;
  Range taken_[2 * kCount + 1] = {{0, kObjectHeaderSize * 8}};
  size_t taken_count_ = 1;
};

// The addresses of the values, one for each field of the layout.
using FieldValues = std::initializer_list<void*>;

uint64_t MeasureRecord(const RecordLayout& layout, FieldValues values);
void WriteRecord(const RecordLayout& layout, FieldValues values, Message& message);
bool ValidateRecord(const RecordLayout& layout, const uint8_t* at, ValidationContext& context);
// If the sender has an older version of the struct, the message lacks the newest fields. This
// function doesn't change the values of these fields.
bool ReadRecord(const RecordLayout& layout, const uint8_t* at, Message& message,
                FieldValues values);

// ---- Arrays ----

struct Elements {
  const Codec& codec;
  void* first;
  size_t count;
  size_t stride;

  void* operator[](size_t index) const { return static_cast<uint8_t*>(first) + index * stride; }
};

// Returns the size of the array itself, including padding. What its elements point to isn't
// included.
uint64_t ArraySize(const Codec& element, size_t count);
uint64_t MeasureArray(const Elements& elements);
void WriteArray(const Elements& elements, Message& message);
bool ValidateArray(const Codec& element, std::optional<uint32_t> fixed_count, const uint8_t* at,
                   ValidationContext& context);
inline uint32_t ArrayCount(const uint8_t* at) { return Load<ArrayHeader>(at).num_elements; }
// `elements` must have exactly `ArrayCount(at)` elements.
bool ReadArray(const uint8_t* at, Message& message, const Elements& elements);

// A map is sent as a struct with an array of keys and an array of values. This function checks that
// both arrays have the same length. The struct at `at` must have been validated.
bool ValidateMapSizes(const uint8_t* at, ValidationContext& context);

// ---- Unions ----

uint64_t MeasureUnion(const Codec& member, void* value);
void WriteUnion(uint32_t tag, const Codec& member, void* value, Message& message, size_t at);
bool ValidateUnion(const char* name, std::span<const Codec* const> members, const uint8_t* at,
                   ValidationContext& context);
bool ReadUnion(const Codec& member, const uint8_t* at, Message& message, void* value);

// ---- Enumerations ----

struct EnumLayout {
  // A value is sent as its position in this list.
  std::span<const int64_t> values;
  std::optional<int64_t> fallback;
};

// If `value` isn't in the list, writes the fallback. Ends the process if there is no fallback.
void WriteEnum(const EnumLayout& layout, int64_t value, Message& message, size_t at);
bool ValidateEnum(const EnumLayout& layout, const uint8_t* at, ValidationContext& context);
int64_t ReadEnum(const EnumLayout& layout, const uint8_t* at);

}  // namespace ferry::wire

#endif  // FERRY_PUBLIC_WIRE_CODEC_H_
