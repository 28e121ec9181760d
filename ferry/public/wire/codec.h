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

// What writes, validates and reads values without knowing their types: it walks tables that wire.h
// derives from declarations. Only those who add a `Wire<T>` need this.
//
// Each kind of value has four steps. *Measure* tells how many bytes it needs besides its field.
// *Write* may move handles out of it. *Validate* checks bytes from a peer and reports what is
// wrong. *Read* trusts validated bytes, and fails only when a conversion refuses them.
namespace ferry::wire {

// What a field holds.
enum class Shape : uint8_t {
  kBit,
  kNumber,
  kEnum,
  // Begins with the index of a handle.
  kHandle,
  kUnion,
  // A pointer. The steps get the place of the object, which `write` must allocate before all else.
  kObject,
};

// Whether a field of this shape can't say by itself that it is empty.
constexpr bool NeedsPresenceBit(Shape shape) { return shape <= Shape::kEnum; }

struct Codec {
  Shape shape;
  uint32_t bits;
  // Not for bits and numbers.
  uint64_t (*measure)(void* value);
  void (*write)(void* value, Message& message, size_t at);
  bool (*validate)(const uint8_t* at, ValidationContext& context);
  bool (*read)(const uint8_t* at, Message& message, void* value);

  // An optional value has the codec of its content, and these ways to that.
  bool is_optional = false;
  void* (*content_if_any)(void* optional) = nullptr;
  void* (*make_content)(void* optional) = nullptr;
  void (*clear)(void* optional) = nullptr;
};

// What `value` needs besides its field.
uint64_t MeasureValue(const Codec& codec, void* value);

// Records.

struct Field {
  const Codec* codec = nullptr;
  uint32_t version = 0;
  // Counted in bits from the start of the struct.
  uint32_t position = 0;
  uint32_t presence_position = 0;
};

struct RecordLayout {
  std::span<const Field> fields;
  std::span<const StructVersionSize> versions;
};

// Where the fields of a record lie: each, in order, takes the first free place that is aligned to
// its size. So fields that are added at the end never move the others.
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

  // Not a constant expression, so the compiler stops here.
  static void VersionsMustNotFall() {}

  constexpr bool IsFree(Range wanted) const {
    for (size_t i = 0; i < taken_count_; ++i) {
      if (wanted.begin < taken_[i].end && taken_[i].begin < wanted.end) return false;
    }
    return true;
  }

  constexpr uint32_t Take(uint32_t bits) {
    const uint32_t alignment = std::min(bits, 64u);
    // A first free place follows the header or something that is taken.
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

// The address of the value of each field.
using FieldValues = std::initializer_list<void*>;

uint64_t MeasureRecord(const RecordLayout& layout, FieldValues values);
void WriteRecord(const RecordLayout& layout, FieldValues values, Message& message);
bool ValidateRecord(const RecordLayout& layout, const uint8_t* at, ValidationContext& context);
// Leaves the values of fields alone that are newer than what has arrived.
bool ReadRecord(const RecordLayout& layout, const uint8_t* at, Message& message,
                FieldValues values);

// Arrays.

struct Elements {
  const Codec& codec;
  void* first;
  size_t count;
  size_t stride;

  void* operator[](size_t index) const { return static_cast<uint8_t*>(first) + index * stride; }
};

// Of the array itself, with its padding.
uint64_t ArraySize(const Codec& element, size_t count);
uint64_t MeasureArray(const Elements& elements);
void WriteArray(const Elements& elements, Message& message);
bool ValidateArray(const Codec& element, std::optional<uint32_t> fixed_count, const uint8_t* at,
                   ValidationContext& context);
inline uint32_t ArrayCount(const uint8_t* at) { return Load<ArrayHeader>(at).num_elements; }
// There are `ArrayCount` elements.
bool ReadArray(const uint8_t* at, Message& message, const Elements& elements);

// The extra rule for a valid record of two arrays that is a map.
bool ValidateMapSizes(const uint8_t* at, ValidationContext& context);

// Unions.

uint64_t MeasureUnion(const Codec& member, void* value);
void WriteUnion(uint32_t tag, const Codec& member, void* value, Message& message, size_t at);
bool ValidateUnion(const char* name, std::span<const Codec* const> members, const uint8_t* at,
                   ValidationContext& context);
bool ReadUnion(const Codec& member, const uint8_t* at, Message& message, void* value);

// Enumerations.

struct EnumLayout {
  // In the order of their numbers on the wire.
  std::span<const int64_t> values;
  std::optional<int64_t> fallback;
};

// A value that isn't listed is written as the fallback, and ends the process without one.
void WriteEnum(const EnumLayout& layout, int64_t value, Message& message, size_t at);
bool ValidateEnum(const EnumLayout& layout, const uint8_t* at, ValidationContext& context);
int64_t ReadEnum(const EnumLayout& layout, const uint8_t* at);

}  // namespace ferry::wire

#endif  // FERRY_PUBLIC_WIRE_CODEC_H_
