/*
 * Measures, writes, validates and reads values by following Codec tables, so the same code serves
 * every type. The record functions walk the fields in layout order and hand single values to the
 * helpers at the top, which call the codec's own functions for nested data. Writing appends each
 * nested object at the end of the message and links it with a relative pointer. Reading doesn't
 * check sizes, pointers or tags again, so it may only run on bytes that passed validation.
 */
#include "ferry/public/wire/codec.h"

#include <string.h>

#include <string>

#include "base/core/check.h"
#include "ferry/public/message/message.h"

namespace ferry::wire {
namespace {

using enum ValidationError;

// The position of an array's first element and of a union's value, in bits.
constexpr uint32_t kContentPosition = kObjectHeaderSize * 8;

// Must agree with the condition in Layout. Without a reserved bit, `presence_position` stays 0,
// which is a bit of the struct's header.
bool HasPresenceBit(const Codec& codec) {
  return codec.is_optional && NeedsPresenceBit(codec.shape);
}

// Bits count from the lowest one of each byte: position 67 is bit 3 of byte 8.
bool GetBit(const uint8_t* object, uint64_t position) {
  return object[position / 8] >> position % 8 & 1;
}

void SetBit(Message& message, size_t object, uint64_t position) {
  *message.At(object + position / 8) |= 1 << position % 8;
}

// Makes the pointer at `at` point to the object that will be allocated next. Returns the offset of
// that object.
size_t PointToNextObject(Message& message, size_t at) {
  const size_t object = message.bytes().size();
  // Pointers are relative to their own place. If the pointer is at 24 and the message ends at 40,
  // it stores 16. Nothing else may be allocated before the object itself, or the pointer leads to
  // the wrong place.
  message.Store<uint64_t>(at, object - at);
  return object;
}

// Returns null if the value is an empty `std::optional`.
void* ContentOf(const Codec& codec, void* value) {
  return codec.is_optional ? codec.content_if_any(value) : value;
}

bool IsNull(Shape shape, const uint8_t* at) {
  switch (shape) {
    case Shape::kHandle:
      return Load<uint32_t>(at) == kEncodedInvalidHandle;
    case Shape::kUnion:
      return Load<UnionHeader>(at).size == 0;
    case Shape::kObject:
      return Load<uint64_t>(at) == 0;
    // Bits, numbers and enums have no null form in their field. Their presence bit is tested
    // separately.
    default:
      return false;
  }
}

ValidationError ErrorForNull(Shape shape) {
  return shape == Shape::kHandle ? kUnexpectedInvalidHandle : kUnexpectedNullPointer;
}

// The next functions write, validate and read a single value in a struct, an array or a union.

void WriteValue(const Codec& codec, void* value, Message& message, size_t object,
                uint64_t position) {
  const size_t at = object + position / 8;
  void* const content = ContentOf(codec, value);
  if (!content) {
    // Only a handle needs an explicit mark for null. For the other shapes nothing is written,
    // which relies on newly allocated bytes being zero: a zero pointer or a zero union size reads
    // as null.
    if (codec.shape == Shape::kHandle) message.Store(at, kEncodedInvalidHandle);
  } else if (codec.shape == Shape::kBit) {
    if (*static_cast<bool*>(content)) SetBit(message, object, position);
  } else if (codec.shape == Shape::kNumber) {
    memcpy(message.At(at), content, codec.bits / 8);
  } else {
    // The pointer is stored before `write` runs, while the end of the message is still the place
    // where the object will begin. Enums, handles and unions are written directly into the field.
    codec.write(content, message,
                codec.shape == Shape::kObject ? PointToNextObject(message, at) : at);
  }
}

// The value must not be null.
bool ValidateValue(const Codec& codec, const uint8_t* at, ValidationContext& context) {
  // Any content is a legal bit or number, so there is nothing to check.
  if (codec.shape == Shape::kBit || codec.shape == Shape::kNumber) return true;
  if (codec.shape != Shape::kObject) return codec.validate(at, context);
  // Lives until `validate` returns, so objects nested inside this one count as deeper.
  const ValidationContext::ScopedDepth depth(context);
  return ValidatePointer(at, context) && codec.validate(FollowPointer(at), context);
}

bool ValidateField(const Codec& codec, const uint8_t* at, int field_index,
                   ValidationContext& context) {
  if (!IsNull(codec.shape, at)) return ValidateValue(codec, at, context);
  return codec.is_optional || ReportFieldError(context, ErrorForNull(codec.shape), field_index);
}

bool ReadValue(const Codec& codec, const uint8_t* object, uint64_t position, Message& message,
               void* value) {
  const uint8_t* const at = object + position / 8;
  if (IsNull(codec.shape, at)) {
    // Validation lets null pass only for optional values, so `clear` is set here.
    codec.clear(value);
    return true;
  }
  void* const content = codec.is_optional ? codec.make_content(value) : value;
  if (codec.shape == Shape::kBit) {
    *static_cast<bool*>(content) = GetBit(object, position);
  } else if (codec.shape == Shape::kNumber) {
    memcpy(content, at, codec.bits / 8);
  } else {
    return codec.read(codec.shape == Shape::kObject ? FollowPointer(at) : at, message, content);
  }
  return true;
}

bool IsMarkedAbsent(const Field& field, const uint8_t* object) {
  return HasPresenceBit(*field.codec) && !GetBit(object, field.presence_position);
}

// Widens the index first, so the product can't wrap where size_t has 32 bits. With 32-bit elements
// and an 8-byte header, index 2 lies at bit 64 + 64 = 128, which is byte 16.
uint64_t ElementPosition(const Codec& codec, size_t index) {
  return kContentPosition + uint64_t{index} * codec.bits;
}

// Rounds up to whole bytes. Three bits behind an 8-byte header end at bit 67, which gives (67 + 7)
// / 8 = 9 bytes.
uint64_t UnpaddedSize(const Elements& elements) {
  return (ElementPosition(elements.codec, elements.count) + 7) / 8;
}

}  // namespace

uint64_t MeasureValue(const Codec& codec, void* value) {
  // These values lie entirely in their field. The test must come first, because `measure` is null
  // for bits and numbers.
  if (NeedsPresenceBit(codec.shape)) return 0;
  void* const content = ContentOf(codec, value);
  return content ? codec.measure(content) : 0;
}

uint64_t MeasureRecord(const RecordLayout& layout, FieldValues values) {
  // WriteRecord always writes the newest version, whose size already includes all fields.
  uint64_t size = layout.versions.back().num_bytes;
  auto value = values.begin();
  for (const Field& field : layout.fields) size += MeasureValue(*field.codec, *value++);
  return size;
}

void WriteRecord(const RecordLayout& layout, FieldValues values, Message& message) {
  const StructVersionSize newest = layout.versions.back();
  // The struct is allocated before anything its fields point to, so it begins exactly where a
  // pointer to it was set.
  const size_t object = message.Allocate(newest.num_bytes);
  message.Store(object, StructHeader{newest.num_bytes, newest.version});
  auto value = values.begin();
  for (const Field& field : layout.fields) {
    // `value` advances only in the WriteValue call below, so both uses see the same value.
    if (HasPresenceBit(*field.codec) && ContentOf(*field.codec, *value))
      SetBit(message, object, field.presence_position);
    WriteValue(*field.codec, *value++, message, object, field.position);
  }
}

bool ValidateRecord(const RecordLayout& layout, const uint8_t* at, ValidationContext& context) {
  // Has to succeed before the version or a field is read, since it checks that the struct's bytes
  // may be used.
  if (!ValidateVersionedStructHeaderAndClaimMemory(at, layout.versions, context)) return false;
  const uint32_t version = Load<StructHeader>(at).version;
  int index = 0;
  for (const Field& field : layout.fields) {
    ++index;
    // Layout doesn't let versions fall, so all later fields are missing too. With field versions
    // 0, 0, 1, 2 and a sender at version 1, three fields are checked. If the sender is newer, the
    // loop covers all fields known here.
    if (field.version > version) break;
    // The field of an absent value is ignored, whatever it contains.
    if (IsMarkedAbsent(field, at)) continue;
    if (!ValidateField(*field.codec, at + field.position / 8, index, context)) return false;
  }
  return true;
}

bool ReadRecord(const RecordLayout& layout, const uint8_t* at, Message& message,
                FieldValues values) {
  const uint32_t version = Load<StructHeader>(at).version;
  auto next_value = values.begin();
  for (const Field& field : layout.fields) {
    if (field.version > version) break;
    // Advances for absent fields too, so that values and fields stay in step.
    void* const value = *next_value++;
    if (IsMarkedAbsent(field, at)) {
      field.codec->clear(value);
    } else if (!ReadValue(*field.codec, at, field.position, message, value)) {
      return false;
    }
  }
  return true;
}

uint64_t ArraySize(const Codec& element, size_t count) {
  return AlignToObject((ElementPosition(element, count) + 7) / 8);
}

uint64_t MeasureArray(const Elements& elements) {
  uint64_t size = ArraySize(elements.codec, elements.count);
  // Such elements have no data outside the array, so its own size is the total.
  if (NeedsPresenceBit(elements.codec.shape)) return size;
  for (size_t i = 0; i < elements.count; ++i) size += MeasureValue(elements.codec, elements[i]);
  return size;
}

void WriteArray(const Elements& elements, Message& message) {
  // The header stores the count in 32 bits. A larger count would be cut off by the cast below.
  CHECK(elements.count <= UINT32_MAX);
  // The header gets the size without padding, while ArraySize includes it.
  const uint64_t size = UnpaddedSize(elements);
  const size_t object = message.Allocate(size);
  message.Store(object,
                ArrayHeader{static_cast<uint32_t>(size), static_cast<uint32_t>(elements.count)});
  // Numbers are copied as one block, which requires `stride` to equal the element's size on the
  // wire. Three 16-bit numbers have the size 8 + 6 = 14, so 6 bytes are copied. Empty arrays are
  // kept out because `first` may then be null, which memcpy doesn't allow.
  if (elements.codec.shape == Shape::kNumber && elements.count > 0) {
    memcpy(message.At(object + kObjectHeaderSize), elements.first, size - kObjectHeaderSize);
    return;
  }
  for (size_t i = 0; i < elements.count; ++i)
    WriteValue(elements.codec, elements[i], message, object, ElementPosition(elements.codec, i));
}

bool ValidateArray(const Codec& element, std::optional<uint32_t> fixed_count, const uint8_t* at,
                   ValidationContext& context) {
  if (!ValidateArrayHeaderAndClaimMemory(at, element.bits, fixed_count, context)) return false;
  // For these shapes the header check is enough, since it covers the memory of all elements.
  if (element.shape == Shape::kBit || element.shape == Shape::kNumber) return true;
  const uint32_t count = ArrayCount(at);
  for (uint32_t i = 0; i < count; ++i) {
    // The shapes that are left take whole bytes, so the division loses nothing.
    const uint8_t* const place = at + ElementPosition(element, i) / 8;
    if (!IsNull(element.shape, place)) {
      if (!ValidateValue(element, place, context)) return false;
    } else if (!element.is_optional) {
      const char* const reason = element.shape == Shape::kHandle
                                     ? "invalid handle in array expecting valid handles"
                                     : "null in array expecting valid pointers";
      return ReportArrayIndexError(context, ErrorForNull(element.shape), {reason, count, i});
    }
  }
  return true;
}

bool ReadArray(const uint8_t* at, Message& message, const Elements& elements) {
  if (elements.codec.shape == Shape::kNumber && elements.count > 0) {
    memcpy(elements.first, at + kObjectHeaderSize, UnpaddedSize(elements) - kObjectHeaderSize);
    return true;
  }
  for (size_t i = 0; i < elements.count; ++i) {
    if (!ReadValue(elements.codec, at, ElementPosition(elements.codec, i), message, elements[i]))
      return false;
  }
  return true;
}

// The pointer to the keys comes right after the struct's header, and the pointer to the values
// follows it. Each array was validated on its own, so only this comparison finds, for example, 3
// keys with 2 values.
bool ValidateMapSizes(const uint8_t* at, ValidationContext& context) {
  const uint8_t* const keys = FollowPointer(at + kObjectHeaderSize);
  const uint8_t* const values = FollowPointer(at + kObjectHeaderSize + kPointerSize);
  return ArrayCount(keys) == ArrayCount(values) ||
         ReportValidationError(context, kDifferentSizedArraysInMap);
}

// A union takes 16 bytes, and only 8 of them are for its value. So it can't contain another union
// directly, but only a pointer to one.

uint64_t MeasureUnion(const Codec& member, void* value) {
  // The extra 16 bytes are for the inner union, which lies outside the outer one.
  return (member.shape == Shape::kUnion ? kUnionSize : 0) + MeasureValue(member, value);
}

void WriteUnion(uint32_t tag, const Codec& member, void* value, Message& message, size_t at) {
  // The size is never 0 here, which distinguishes the union from a null one.
  message.Store(at, UnionHeader{kUnionSize, tag});
  if (member.shape != Shape::kUnion) {
    WriteValue(member, value, message, at, kContentPosition);
  } else if (void* const content = ContentOf(member, value)) {
    // Must run before Allocate, which moves the end of the message that the pointer is computed
    // from.
    PointToNextObject(message, at + kObjectHeaderSize);
    member.write(content, message, message.Allocate(kUnionSize));
  }
}

bool ValidateUnion(const char* name, std::span<const Codec* const> members, const uint8_t* at,
                   ValidationContext& context) {
  const auto [size, tag] = Load<UnionHeader>(at);
  if (size != kUnionSize) return ReportValidationError(context, kIllegalMemoryRange);
  // The tag is used as an index into `members` below, so it must be in range.
  if (tag >= members.size())
    return ReportValidationError(context, kUnknownUnionTag, std::string("unknown tag in ") + name);

  const Codec& member = *members[tag];
  const uint8_t* const content = at + kObjectHeaderSize;
  if (member.shape != Shape::kUnion) return ValidateField(member, content, tag + 1, context);
  // The place holds a pointer here, so it is tested as an object and not as a union header.
  if (IsNull(Shape::kObject, content))
    return member.is_optional || ReportFieldError(context, kUnexpectedNullPointer, tag + 1);
  const ValidationContext::ScopedDepth depth(context);
  return ValidatePointer(content, context) &&
         ValidateUnionHeaderAndClaimMemory(FollowPointer(content), context) &&
         member.validate(FollowPointer(content), context);
}

bool ReadUnion(const Codec& member, const uint8_t* at, Message& message, void* value) {
  if (member.shape != Shape::kUnion) return ReadValue(member, at, kContentPosition, message, value);
  const uint8_t* const inner = FollowPointer(at + kObjectHeaderSize);
  // A null pointer passes validation only if the member is optional. `value` then stays as the
  // caller created it. The position is 0 because `inner` is the address of the union itself.
  return !inner || ReadValue(member, inner, 0, message, value);
}

void WriteEnum(const EnumLayout& layout, int64_t value, Message& message, size_t at) {
  // With the values 10, 20 and 40, the value 40 is sent as 2. If the fallback is 10, an unlisted
  // 30 is sent as 0.
  auto found = std::ranges::find(layout.values, value);
  if (found == layout.values.end() && layout.fallback)
    found = std::ranges::find(layout.values, *layout.fallback);
  // Also ends the process if the fallback itself isn't in the list.
  CHECK(found != layout.values.end());
  message.Store<uint32_t>(at, found - layout.values.begin());
}

bool ValidateEnum(const EnumLayout& layout, const uint8_t* at, ValidationContext& context) {
  // With a fallback every number is acceptable, because ReadEnum replaces unknown ones.
  return layout.fallback || Load<uint32_t>(at) < layout.values.size() ||
         ReportValidationError(context, kUnknownEnumValue);
}

int64_t ReadEnum(const EnumLayout& layout, const uint8_t* at) {
  const auto number = Load<uint32_t>(at);
  // ValidateEnum rejects unknown numbers if there is no fallback, so `fallback` is set whenever it
  // is used here. With three values, the number 7 gives the fallback.
  return number < layout.values.size() ? layout.values[number] : *layout.fallback;
}

}  // namespace ferry::wire
