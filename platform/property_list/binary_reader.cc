#include <algorithm>
#include <bit>
#include <string>
#include <utility>

#include "base/strings/string_util.h"
#include "base/strings/utf_string_conversions.h"
#include "platform/property_list/formats.h"
#include "platform/property_list/property_list.h"

namespace platform {
namespace {

using base::Value;

// Removes `size` bytes from the front of `rest` and stores them in `taken`. Returns false if `rest`
// has fewer bytes.
bool Take(uint64_t size, std::string_view* rest, std::string_view* taken) {
  if (size > rest->size()) return false;
  *taken = rest->substr(0, size);
  rest->remove_prefix(size);
  return true;
}

// Removes a big-endian number of `size` bytes from the front of `rest`. Returns false if `rest` has
// fewer bytes. If `size` is greater than 8, only the last 8 bytes count.
bool TakeNumber(uint64_t size, std::string_view* rest, uint64_t* number) {
  std::string_view bytes;
  if (!Take(size, rest, &bytes)) return false;
  *number = 0;
  for (const char byte : bytes) *number = *number << 8 | static_cast<uint8_t>(byte);
  return true;
}

Value WholeNumber(int64_t number) {
  const int narrow = static_cast<int>(number);
  return narrow == number ? Value(narrow) : Value(static_cast<double>(number));
}

// Reads a binary property list. It consists of the objects, a table with the offset of each object,
// and a trailer with the offset of the table. Dictionaries and arrays refer to their members by the
// members' indexes in the table.
class BinaryReader {
 public:
  explicit BinaryReader(std::string_view list) : list_(list) {}

  bool ReadDocument(Value* value) {
    constexpr size_t kTrailerSize = 26;
    if (list_.size() < kTrailerSize) return false;
    std::string_view trailer = list_.substr(list_.size() - kTrailerSize);
    uint64_t root = 0;
    return TakeNumber(1, &trailer, &place_size_) && TakeNumber(1, &trailer, &reference_size_) &&
           TakeNumber(8, &trailer, &object_count_) && TakeNumber(8, &trailer, &root) &&
           TakeNumber(8, &trailer, &table_) && object_count_ <= list_.size() &&
           ReadObject(root, kMaxPropertyListDepth, value);
  }

 private:
  // The lower four bits of an object's first byte. The upper four bits are the object's type, and
  // the lower ones are often its size.
  using Detail = uint8_t;

  std::string_view From(uint64_t place) const {
    return list_.substr(std::min<uint64_t>(place, list_.size()));
  }

  // Counts `size` bytes of the result, and returns false if the result becomes too large. A short
  // list can describe a huge value, because the same object can be a member of many others. So this
  // function is called each time that an object is used.
  bool Spend(uint64_t size) {
    if (size > budget_) return false;
    budget_ -= size;
    return true;
  }

  bool ReadObject(uint64_t number, int depth, Value* value);
  bool ReadMember(int depth, std::string_view* references, Value* value) {
    uint64_t number = 0;
    return TakeNumber(reference_size_, references, &number) && ReadObject(number, depth, value);
  }

  // `detail` is the lower four bits of the object's first byte, and `rest` begins after this byte.
  bool ReadConstant(Detail detail, Value* value);
  bool ReadInteger(Detail detail, std::string_view rest, Value* value);
  bool ReadReal(Detail detail, std::string_view rest, Value* value);
  bool ReadIdentifier(Detail detail, std::string_view rest, Value* value);
  bool ReadCount(Detail detail, std::string_view* rest, uint64_t* count);
  // `count` is the number of the object's characters or members, and `rest` begins with the first
  // of them.
  bool ReadAscii(uint64_t count, std::string_view rest, Value* value);
  bool ReadUtf16(uint64_t count, std::string_view rest, Value* value);
  bool ReadArray(uint64_t count, std::string_view rest, int depth, Value* value);
  bool ReadDict(uint64_t count, std::string_view rest, int depth, Value* value);

  const std::string_view list_;
  uint64_t place_size_ = 0, reference_size_ = 0, object_count_ = 0, table_ = 0;
  uint64_t budget_ = kMaxPropertyListSize;
};

bool BinaryReader::ReadObject(uint64_t number, int depth, Value* value) {
  constexpr uint64_t kCostOfValue = 16;
  std::string_view places = From(table_), skipped;
  uint64_t place = 0, type = 0, count = 0;
  if (number >= object_count_ || !Take(number * place_size_, &places, &skipped) ||
      !TakeNumber(place_size_, &places, &place) || !Spend(kCostOfValue)) {
    return false;
  }
  std::string_view rest = From(place);
  if (!TakeNumber(1, &rest, &type)) return false;
  const Detail detail = type & 0xF;
  switch (type >> 4) {
    case 0x0:
      return ReadConstant(detail, value);
    case 0x1:
      return ReadInteger(detail, rest, value);
    case 0x2:
      return ReadReal(detail, rest, value);
    case 0x3:  // A date.
    case 0x4:  // Data.
      return true;
    case 0x5:
      return ReadCount(detail, &rest, &count) && ReadAscii(count, rest, value);
    case 0x6:
      return ReadCount(detail, &rest, &count) && ReadUtf16(count, rest, value);
    case 0x8:
      return ReadIdentifier(detail, rest, value);
    case 0xA:
      return ReadCount(detail, &rest, &count) && ReadArray(count, rest, depth, value);
    case 0xD:
      return ReadCount(detail, &rest, &count) && ReadDict(count, rest, depth, value);
    default:
      return false;
  }
}

bool BinaryReader::ReadConstant(Detail detail, Value* value) {
  constexpr Detail kFalse = 8, kTrue = 9;
  if (detail != kFalse && detail != kTrue) return false;
  *value = detail == kTrue;
  return true;
}

bool BinaryReader::ReadInteger(Detail detail, std::string_view rest, Value* value) {
  uint64_t number = 0;
  if (detail > 4 || !TakeNumber(1 << detail, &rest, &number)) return false;
  // Writers use 16 bytes only for numbers that don't fit into a signed integer of 8 bytes.
  *value =
      detail == 4 ? Value(static_cast<double>(number)) : WholeNumber(static_cast<int64_t>(number));
  return true;
}

bool BinaryReader::ReadReal(Detail detail, std::string_view rest, Value* value) {
  uint64_t bits = 0;
  if ((detail != 2 && detail != 3) || !TakeNumber(1 << detail, &rest, &bits)) return false;
  *value = FiniteNumber(detail == 2 ? std::bit_cast<float>(static_cast<uint32_t>(bits))
                                    : std::bit_cast<double>(bits));
  return true;
}

bool BinaryReader::ReadIdentifier(Detail detail, std::string_view rest, Value* value) {
  uint64_t number = 0;
  if (!TakeNumber(detail + 1, &rest, &number)) return false;
  *value = Value::Dict().Set("CF$UID", WholeNumber(static_cast<int64_t>(number)));
  return true;
}

bool BinaryReader::ReadCount(Detail detail, std::string_view* rest, uint64_t* count) {
  constexpr Detail kIntegerFollows = 0xF;
  *count = detail;
  if (detail != kIntegerFollows) return true;
  uint64_t type = 0;
  return TakeNumber(1, rest, &type) && type >> 4 == 1 && TakeNumber(1 << (type & 3), rest, count);
}

bool BinaryReader::ReadAscii(uint64_t count, std::string_view rest, Value* value) {
  std::string_view text;
  if (!Take(count, &rest, &text) || !base::IsStringASCII(text) || !Spend(count)) return false;
  *value = text;
  return true;
}

bool BinaryReader::ReadUtf16(uint64_t count, std::string_view rest, Value* value) {
  if (count > rest.size() / 2 || !Spend(count * 2)) return false;
  std::u16string text;
  uint64_t unit = 0;
  while (text.size() < count && TakeNumber(2, &rest, &unit)) text += static_cast<char16_t>(unit);
  *value = base::UTF16ToUTF8(text);
  return true;
}

bool BinaryReader::ReadArray(uint64_t count, std::string_view rest, int depth, Value* value) {
  if (depth <= 0) return false;
  Value::List list;
  for (; count > 0; --count) {
    Value member;
    if (!ReadMember(depth - 1, &rest, &member)) return false;
    list.Append(std::move(member));
  }
  *value = std::move(list);
  return true;
}

// A dictionary contains the references to all keys first, and then the references to all values.
bool BinaryReader::ReadDict(uint64_t count, std::string_view rest, int depth, Value* value) {
  std::string_view keys;
  if (depth <= 0 || count > rest.size() || !Take(count * reference_size_, &rest, &keys))
    return false;
  std::vector<Value::Dict::Member> members;
  for (; count > 0; --count) {
    Value key;
    auto member = std::make_unique<Value>();
    if (!ReadMember(0, &keys, &key) || key.type() != Value::Type::kString ||
        !ReadMember(depth - 1, &rest, member.get())) {
      return false;
    }
    members.emplace_back(key.GetString(), std::move(member));
  }
  *value = Value::Dict(std::move(members));
  return true;
}

}  // namespace

bool ReadBinaryPropertyList(std::string_view list, Value* value) {
  return BinaryReader(list).ReadDocument(value);
}

}  // namespace platform
