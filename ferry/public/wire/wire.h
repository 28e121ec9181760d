#ifndef FERRY_PUBLIC_WIRE_WIRE_H_
#define FERRY_PUBLIC_WIRE_WIRE_H_

#include <stddef.h>
#include <stdint.h>

#include <array>
#include <concepts>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "ferry/public/message/message.h"
#include "ferry/public/wire/codec.h"

// The types that messages can carry: bool, numbers, `std::string`, `std::optional`, `std::vector`,
// `std::array`, `std::map`, `std::variant` and handles. Structs and enumerations must be declared
// as shown below. There are more types in pending_endpoints.h, base_types.h and url_type.h.
//
// A value that can be missing must be a `std::optional`. If any other value is missing, such as a
// handle, the receiver refuses the message. Every type needs a default constructor. Optional
// numbers are possible as fields and parameters, but not in containers.
namespace ferry {

// Declares which members of a struct are sent. New members must be added at the end of the list:
//
//   template <>
//   struct ferry::Record<App> : Fields<&App::id, &App::name, kSince<2, &App::channel>> {};
//
// Here `channel` was added in version 2. If the sender's declaration is older, `channel` keeps the
// value that the default constructor has given it.
template <typename T>
struct Record;

// Declares the values of an enumeration. A value is sent as its position in the list:
//
//   template <>
//   struct ferry::Enum<Color> : Values<kUnknown, kRed, kBlue>, OrElse<kUnknown> {};
//
// A value that isn't in the list of the sender or of the receiver becomes the value of `OrElse`.
// Without `OrElse`, the sender ends its process, and the receiver refuses the message.
template <typename T>
struct Enum;

// The name that a `std::variant` has in error reports. Can be specialized.
template <typename Variant>
inline constexpr const char* kUnionName = "union";

// Tells how a `T` is sent: its shape, the size of its field, and the four functions that codec.h
// explains. A type without a specialization of its own needs a `Record<T>`.
template <typename T>
struct Wire;

namespace wire {

template <Shape kFieldShape, uint32_t kFieldBits>
struct FieldOf {
  static constexpr Shape kShape = kFieldShape;
  static constexpr uint32_t kBits = kFieldBits;
};
using ObjectField = FieldOf<Shape::kObject, kPointerSize * 8>;

template <typename T>
constexpr Codec MakeCodec(T*) {
  using W = Wire<T>;
  if constexpr (W::kShape == Shape::kBit || W::kShape == Shape::kNumber) {
    return {W::kShape, W::kBits};
  } else {
    return {
        W::kShape,
        W::kBits,
        [](void* value) -> uint64_t { return W::Measure(*static_cast<T*>(value)); },
        [](void* value, Message& message, size_t at) {
          W::Write(*static_cast<T*>(value), message, at);
        },
        &W::Validate,
        [](const uint8_t* at, Message& message, void* value) {
          return W::Read(at, message, *static_cast<T*>(value));
        },
    };
  }
}

template <typename T>
constexpr Codec MakeCodec(std::optional<T>*) {
  using Optional = std::optional<T>;
  Codec codec = MakeCodec(static_cast<T*>(nullptr));
  codec.is_optional = true;
  codec.content_if_any = [](void* value) -> void* {
    auto& optional = *static_cast<Optional*>(value);
    return optional ? &*optional : nullptr;
  };
  codec.make_content = [](void* value) -> void* {
    return &static_cast<Optional*>(value)->emplace();
  };
  codec.clear = [](void* value) { static_cast<Optional*>(value)->reset(); };
  return codec;
}

template <typename T>
inline constexpr Codec kCodec = MakeCodec(static_cast<T*>(nullptr));

// Returns the codec for an element of an array or a member of a union.
template <typename T>
constexpr const Codec& ElementCodec() {
  static_assert(!kCodec<T>.is_optional || !NeedsPresenceBit(kCodec<T>.shape),
                "Only records have room for an optional number.");
  return kCodec<T>;
}

template <typename T>
Elements ElementsOf(T* first, size_t count) {
  return {ElementCodec<T>(), first, count, sizeof(T)};
}

// The type of `kSince`: a member of a struct, and the version in which it was added.
template <uint32_t kVersion, auto kMember>
struct AddedMember {};

template <typename Struct, typename T>
constexpr Field FieldFor(T Struct::*, uint32_t version = 0) {
  return {&kCodec<T>, version};
}
template <uint32_t kVersion, auto kMember>
constexpr Field FieldFor(AddedMember<kVersion, kMember>) {
  return FieldFor(kMember, kVersion);
}

template <typename Value, typename Struct, typename T>
void* AddressIn(Value& value, T Struct::*member) {
  return &(value.*member);
}
template <typename Value, uint32_t kVersion, auto kMember>
void* AddressIn(Value& value, AddedMember<kVersion, kMember>) {
  return &(value.*kMember);
}

// A base class of `Wire<T>` for types whose values fit into their field, such as handles and
// enumerations. `Measure` returns the number of additional bytes, which is always 0 for these
// types.
struct NothingToMeasure {
  template <typename T>
  static uint64_t Measure(const T&) {
    return 0;
  }
};

// A base class of `Wire<T>` for types whose field begins with the index of a handle.
template <uint32_t kBits>
struct HandleField : FieldOf<Shape::kHandle, kBits>, NothingToMeasure {
  static bool Validate(const uint8_t* at, ValidationContext& context) {
    return ValidateAndClaimHandle(at, context);
  }
};

// A base class of `Wire<T>` for containers whose elements are contiguous in memory.
template <typename Container>
struct ArrayField : ObjectField {
  static uint64_t Measure(Container& value) {
    return MeasureArray(ElementsOf(value.data(), value.size()));
  }
  static void Write(Container& value, Message& message, size_t) {
    WriteArray(ElementsOf(value.data(), value.size()), message);
  }
  static bool Validate(const uint8_t* at, ValidationContext& context) {
    std::optional<uint32_t> fixed_count;
    if constexpr (!kGrows) fixed_count = std::tuple_size_v<Container>;
    return ValidateArray(ElementCodec<typename Container::value_type>(), fixed_count, at, context);
  }
  static bool Read(const uint8_t* at, Message& message, Container& value) {
    if constexpr (kGrows) value.resize(ArrayCount(at));
    return ReadArray(at, message, ElementsOf(value.data(), value.size()));
  }

  static constexpr bool kGrows = requires(Container & value) { value.clear(); };
};

}  // namespace wire

template <uint32_t kVersion, auto kMember>
inline constexpr wire::AddedMember<kVersion, kMember> kSince;

template <auto... kMembers>
struct Fields : wire::ObjectField {
  static constexpr wire::Layout<sizeof...(kMembers)> kLayout{
      std::initializer_list<wire::Field>{wire::FieldFor(kMembers)...}};

  template <typename T>
  static uint64_t Measure(T& value) {
    return wire::MeasureRecord(kLayout, {wire::AddressIn(value, kMembers)...});
  }
  template <typename T>
  static void Write(T& value, Message& message, size_t) {
    wire::WriteRecord(kLayout, {wire::AddressIn(value, kMembers)...}, message);
  }
  static bool Validate(const uint8_t* at, ValidationContext& context) {
    return wire::ValidateRecord(kLayout, at, context);
  }
  template <typename T>
  static bool Read(const uint8_t* at, Message& message, T& value) {
    return wire::ReadRecord(kLayout, at, message, {wire::AddressIn(value, kMembers)...});
  }
};

template <auto... kValues>
struct Values {
  static constexpr int64_t kNumbers[] = {static_cast<int64_t>(kValues)...};
};

template <auto kValue>
struct OrElse {
  static constexpr int64_t kFallback = static_cast<int64_t>(kValue);
};

template <typename T>
struct Wire : Record<T> {};

// A struct with a single field. Many classes are sent as such a struct (see `Conversion`).
template <typename T>
struct Boxed {
  T value;
};
template <typename T>
struct Record<Boxed<T>> : Fields<&Boxed<T>::value> {};

// A struct with a single text. A peer may send a null pointer in place of an empty text.
using BoxedText = Boxed<std::optional<std::string>>;
inline std::string_view TextOf(const BoxedText& record) {
  return record.value ? std::string_view(*record.value) : std::string_view();
}

// The base class of `Wire<T>` for a class `T` that is sent as the struct `As`. For example:
//
//   template <>
//   struct ferry::Wire<Version> : Conversion<Version, Boxed<std::string>> {
//     static Boxed<std::string> ToRecord(const Version& version);
//     static bool FromRecord(Boxed<std::string> record, Version* version);
//   };
//
// `FromRecord` returns false to refuse the message. If `ToRecord` moves handles out of its
// argument, the argument must be a non-const reference.
template <typename T, typename As>
struct Conversion : wire::ObjectField {
  static uint64_t Measure(T& value) {
    As record = As();
    if constexpr (requires { Wire<T>::ToRecord(std::as_const(value)); })
      record = Wire<T>::ToRecord(value);
    return Wire<As>::Measure(record);
  }
  static void Write(T& value, Message& message, size_t at) {
    As record = Wire<T>::ToRecord(value);
    Wire<As>::Write(record, message, at);
  }
  static bool Validate(const uint8_t* at, ValidationContext& context) {
    return Wire<As>::Validate(at, context);
  }
  static bool Read(const uint8_t* at, Message& message, T& value) {
    As record = As();
    return Wire<As>::Read(at, message, record) && Wire<T>::FromRecord(std::move(record), &value);
  }
};

template <>
struct Wire<bool> : wire::FieldOf<wire::Shape::kBit, 1> {};

template <typename T>
concept WireNumber = std::is_arithmetic_v<T> && sizeof(T) <= 8;
template <WireNumber T>
struct Wire<T> : wire::FieldOf<wire::Shape::kNumber, sizeof(T) * 8> {};

template <typename T>
concept WireEnum = std::is_enum_v<T>;
template <WireEnum T>
struct Wire<T> : wire::FieldOf<wire::Shape::kEnum, 32>, wire::NothingToMeasure {
  static constexpr wire::EnumLayout Layout() {
    if constexpr (requires { Enum<T>::kFallback; }) {
      return {Enum<T>::kNumbers, Enum<T>::kFallback};
    } else {
      return {Enum<T>::kNumbers, std::nullopt};
    }
  }
  static void Write(T value, Message& message, size_t at) {
    wire::WriteEnum(Layout(), static_cast<int64_t>(value), message, at);
  }
  static bool Validate(const uint8_t* at, ValidationContext& context) {
    return wire::ValidateEnum(Layout(), at, context);
  }
  static bool Read(const uint8_t* at, Message&, T& value) {
    value = static_cast<T>(wire::ReadEnum(Layout(), at));
    return true;
  }
};

template <std::derived_from<ScopedHandle> T>
struct Wire<T> : wire::HandleField<32> {
  static void Write(T& value, Message& message, size_t at) {
    message.Store(at, message.SerializeHandle(std::move(value)));
  }
  static bool Read(const uint8_t* at, Message& message, T& value) {
    value = T(message.DeserializeHandle(Load<uint32_t>(at)));
    return true;
  }
};

template <>
struct Wire<std::string> : wire::ArrayField<std::string> {};

template <typename T>
struct Wire<std::vector<T>> : wire::ArrayField<std::vector<T>> {};

template <typename T, size_t kCount>
struct Wire<std::array<T, kCount>> : wire::ArrayField<std::array<T, kCount>> {};

template <>
struct Wire<std::vector<bool>> : wire::ObjectField {
  static uint64_t Measure(std::vector<bool>& value);
  static void Write(std::vector<bool>& value, Message& message, size_t at);
  static bool Validate(const uint8_t* at, ValidationContext& context);
  static bool Read(const uint8_t* at, Message& message, std::vector<bool>& value);
};

namespace wire {
template <typename Key, typename Value>
struct MapColumns {
  std::vector<Key> keys;
  std::vector<Value> values;
};
}  // namespace wire

template <typename Key, typename Value>
struct Record<wire::MapColumns<Key, Value>>
    : Fields<&wire::MapColumns<Key, Value>::keys, &wire::MapColumns<Key, Value>::values> {};

// A message in which a key occurs twice is refused.
template <typename Key, typename Value>
struct Wire<std::map<Key, Value>> : Conversion<std::map<Key, Value>, wire::MapColumns<Key, Value>> {
  using Map = std::map<Key, Value>;
  using Columns = wire::MapColumns<Key, Value>;

  static uint64_t Measure(Map& map) {
    uint64_t size = Wire<Columns>::kLayout.newest().num_bytes +
                    wire::ArraySize(wire::kCodec<Key>, map.size()) +
                    wire::ArraySize(wire::kCodec<Value>, map.size());
    for (auto& [key, value] : map) {
      size += wire::MeasureValue(wire::kCodec<Key>, const_cast<Key*>(&key)) +
              wire::MeasureValue(wire::kCodec<Value>, &value);
    }
    return size;
  }
  static Columns ToRecord(Map& map) {
    Columns columns;
    for (auto& [key, value] : map) {
      columns.keys.push_back(key);
      columns.values.push_back(std::move(value));
    }
    return columns;
  }
  static bool Validate(const uint8_t* at, ValidationContext& context) {
    return Wire<Columns>::Validate(at, context) && wire::ValidateMapSizes(at, context);
  }
  static bool FromRecord(Columns columns, Map* map) {
    map->clear();
    for (size_t i = 0; i < columns.keys.size(); ++i)
      map->emplace(std::move(columns.keys[i]), std::move(columns.values[i]));
    return map->size() == columns.keys.size();
  }
};

// The tag of the union is the index of the variant's current type.
template <typename... Members>
struct Wire<std::variant<Members...>> : wire::FieldOf<wire::Shape::kUnion, kUnionSize * 8> {
  using Variant = std::variant<Members...>;
  static constexpr const wire::Codec* kMembers[] = {&wire::ElementCodec<Members>()...};

  static uint64_t Measure(Variant& value) {
    return wire::MeasureUnion(*kMembers[value.index()], Select(value, value.index()));
  }
  static void Write(Variant& value, Message& message, size_t at) {
    wire::WriteUnion(value.index(), *kMembers[value.index()], Select(value, value.index()), message,
                     at);
  }
  static bool Validate(const uint8_t* at, ValidationContext& context) {
    return wire::ValidateUnion(kUnionName<Variant>, kMembers, at, context);
  }
  static bool Read(const uint8_t* at, Message& message, Variant& value) {
    const uint32_t tag = Load<UnionHeader>(at).tag;
    return wire::ReadUnion(*kMembers[tag], at, message, Select(value, tag));
  }

  // Returns the address of the value with the index `tag`. If the variant holds a value of another
  // type, creates a new one.
  template <size_t kIndex = 0>
  static void* Select(Variant& value, size_t tag) {
    if constexpr (kIndex + 1 < sizeof...(Members)) {
      if (tag != kIndex) return Select<kIndex + 1>(value, tag);
    }
    if (value.index() != kIndex) value.template emplace<kIndex>();
    return std::get_if<kIndex>(&value);
  }
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_WIRE_WIRE_H_
