/*
 * Stores, finds, changes, clones and compares trees of JSON-like data. A value keeps its content
 * in one variant, whose index is its type. A dictionary is a vector of members sorted by key:
 * reads and edits of a single key go through the binary search in `LowerBound`, and the
 * dotted-path methods use them to walk down level by level. Cloning and comparison recurse through
 * the containers. The move assignments share `Replace`, so that a part of a tree can take the
 * place of the whole.
 */
#include "base/values/values.h"

#include <math.h>

#include <algorithm>
#include <iterator>
#include <ostream>

#include "base/core/check.h"
#include "base/diagnostics/check_error.h"
#include "base/strings/string_number_conversions.h"

namespace base {
namespace {

// Indexed by the number of a `Type`, so the names must stand in the order of its enumerators.
constexpr const char* kTypeNames[] = {"null",   "boolean", "integer",    "double",
                                      "string", "binary",  "dictionary", "list"};

// Moves `from` into `to`. `from` may be a part of `to`, so its content is saved before the old
// content of `to` is destroyed.
template <typename T>
void Replace(T& to, T&& from) {
  // In `value = std::move(value.GetList()[0])`, `from` lies inside the list that the next line
  // destroys. By then `taken` holds the element's content. Assigning an object to itself also
  // keeps the content, which moves out and back in.
  T taken(std::move(from));
  to = std::move(taken);
}

template <typename T>
std::optional<T> Copied(const T* value) {
  return value ? std::optional(*value) : std::nullopt;
}

double Finite(double value) {
  if (isfinite(value)) return value;
  DUMP_WILL_BE_NOTREACHED() << "Non-finite (i.e. NaN or positive/negative infinity) values cannot "
                               "be represented in JSON";
  return 0.0;
}

const char* NotNull(const char* text) {
  // Building a `std::string_view` from a null pointer would read the length through that pointer,
  // so the check has to come before the conversion in the constructor's initializer.
  CHECK(text);
  return text;
}

// Returns the path without the "." at its end, if it has one.
std::string_view WithoutLastDot(std::string_view path) {
  return path.ends_with('.') ? path.substr(0, path.size() - 1) : path;
}

}  // namespace

Value::Value(Type type) {
  switch (type) {
    case Type::kNone:
      return;
    case Type::kBoolean:
      payload_.emplace<bool>();
      return;
    case Type::kInteger:
      payload_.emplace<int>();
      return;
    case Type::kDouble:
      payload_.emplace<double>();
      return;
    case Type::kString:
      payload_.emplace<std::string>();
      return;
    case Type::kBinary:
      payload_.emplace<std::vector<uint8_t>>();
      return;
    case Type::kDict:
      payload_.emplace<Dict>();
      return;
    case Type::kList:
      payload_.emplace<List>();
      return;
  }
  NOTREACHED();
}

Value::Value(double value) : payload_(Finite(value)) {}

Value::Value(const char* text) : Value(std::string_view(NotNull(text))) {}

Value::Value(Value&&) noexcept = default;

Value::~Value() = default;

Value& Value::operator=(Value&& other) noexcept {
  Replace(payload_, std::move(other.payload_));
  return *this;
}

Value Value::Clone() const {
  Value clone;
  std::visit(
      [&clone](const auto& payload) {
        using T = std::remove_cvref_t<decltype(payload)>;
        // `Dict` and `List` declare move constructors, which deletes their copy constructors, so
        // they take the other branch and clone their children recursively. Naming `T` in `emplace`
        // gives the clone the same alternative, and so the same type.
        if constexpr (std::copy_constructible<T>) {
          clone.payload_.emplace<T>(payload);
        } else {
          clone.payload_.emplace<T>(payload.Clone());
        }
      },
      payload_);
  return clone;
}

template <typename T>
const T& Value::Get() const {
  const T* payload = std::get_if<T>(&payload_);
  CHECK(payload);
  return *payload;
}

bool Value::GetBool() const { return Get<bool>(); }
int Value::GetInt() const { return Get<int>(); }
const std::string& Value::GetString() const { return Get<std::string>(); }
const Value::Dict& Value::GetDict() const { return Get<Dict>(); }
const Value::List& Value::GetList() const { return Get<List>(); }
Value::Dict& Value::GetDict() { return const_cast<Dict&>(Get<Dict>()); }
Value::List& Value::GetList() { return const_cast<List&>(Get<List>()); }
Value::Dict Value::TakeDict() { return std::move(GetDict()); }
Value::Dict* Value::GetIfDict() { return std::get_if<Dict>(&payload_); }
const Value::Dict* Value::GetIfDict() const { return std::get_if<Dict>(&payload_); }

bool Value::operator==(const Value& other) const { return payload_ == other.payload_; }

Value::Dict::Dict(std::vector<Member> members) : members_(std::move(members)) {
  constexpr auto kKey = &Member::first;
  // With `less_equal`, two equal neighbours count as unsorted, so only strictly ascending keys,
  // which are already unique, return here.
  if (std::ranges::is_sorted(members_, std::ranges::less_equal(), kKey)) return;
  // The sort has to be stable, since the order in which members with the same key came decides
  // which one stays.
  std::ranges::stable_sort(members_, {}, kKey);
  // If members have the same key, the last one has to stay. `std::unique` keeps the first one that
  // it finds, so it goes through the members from the end.
  const auto kept =
      std::unique(members_.rbegin(), members_.rend(),
                  [](const Member& a, const Member& b) { return a.first == b.first; });
  // Keys b, a, b with the values 0, 1, 2 were sorted to a1, b0, b2. Seen from the end, b2 and a1
  // are kept and pushed to the back. `kept.base()` points at the first of them, so this drops the
  // one slot before it.
  members_.erase(members_.begin(), kept.base());
}

Value::Dict& Value::Dict::operator=(Dict&& other) noexcept {
  Replace(members_, std::move(other.members_));
  return *this;
}

Value::Dict Value::Dict::Clone() const {
  Dict clone;
  clone.members_.reserve(size());
  for (const auto& [key, value] : members_) {
    clone.members_.emplace_back(key, std::make_unique<Value>(value->Clone()));
  }
  return clone;
}

// Returns the first member whose key isn't below `key`, or the end. That is the key's own member
// or the place to insert it, so callers must still compare the key. The search needs `members_`
// sorted, which each change has to preserve.
std::vector<Value::Dict::Member>::iterator Value::Dict::LowerBound(std::string_view key) {
  return std::ranges::lower_bound(members_, key, {}, &Member::first);
}

Value* Value::Dict::Find(std::string_view key) {
  const auto member = LowerBound(key);
  return member != members_.end() && member->first == key ? member->second.get() : nullptr;
}

const Value* Value::Dict::Find(std::string_view key) const {
  return const_cast<Dict*>(this)->Find(key);
}

template <typename T>
const T* Value::Dict::FindAs(std::string_view key) const {
  const Value* value = Find(key);
  return value ? std::get_if<T>(&value->payload_) : nullptr;
}

std::optional<bool> Value::Dict::FindBool(std::string_view key) const {
  return Copied(FindAs<bool>(key));
}

std::optional<int> Value::Dict::FindInt(std::string_view key) const {
  return Copied(FindAs<int>(key));
}

std::optional<double> Value::Dict::FindDouble(std::string_view key) const {
  if (const int* number = FindAs<int>(key)) return *number;
  return Copied(FindAs<double>(key));
}

const std::string* Value::Dict::FindString(std::string_view key) const {
  return FindAs<std::string>(key);
}

const Value::Dict* Value::Dict::FindDict(std::string_view key) const { return FindAs<Dict>(key); }

Value::Dict* Value::Dict::FindDict(std::string_view key) {
  return const_cast<Dict*>(FindAs<Dict>(key));
}

const Value::List* Value::Dict::FindList(std::string_view key) const { return FindAs<List>(key); }

Value::List* Value::Dict::FindList(std::string_view key) {
  return const_cast<List*>(FindAs<List>(key));
}

Value* Value::Dict::Set(std::string_view key, Value value) & {
  const auto member = LowerBound(key);
  // Assigning into the existing `Value` keeps its address, so pointers that callers got earlier
  // see the new content. In the other case the insertion shifts only the owning pointers, not the
  // values.
  if (member != members_.end() && member->first == key) {
    *member->second = std::move(value);
    return member->second.get();
  }
  Member added(key, std::make_unique<Value>(std::move(value)));
  return members_.insert(member, std::move(added))->second.get();
}

Value::Dict&& Value::Dict::Set(std::string_view key, Value value) && {
  // Inside the method `*this` is an lvalue, so this calls the `&` overload and not itself.
  Set(key, std::move(value));
  return std::move(*this);
}

Value::Dict& Value::Dict::EnsureDict(std::string_view key) {
  Dict* dict = FindDict(key);
  return dict ? *dict : Set(key, Dict())->GetDict();
}

bool Value::Dict::Remove(std::string_view key) { return Extract(key).has_value(); }

std::optional<Value> Value::Dict::Extract(std::string_view key) {
  const auto member = LowerBound(key);
  if (member == members_.end() || member->first != key) return std::nullopt;
  Value value = std::move(*member->second);
  members_.erase(member);
  return value;
}

Value* Value::Dict::FindByDottedPath(std::string_view path) {
  path = WithoutLastDot(path);
  Dict* dict = this;
  // For "a.b.c" the loop enters "a", then "b", and leaves "c" for the final `Find`. A missing or
  // non-dictionary step sets `dict` to null, which the condition tests before the path is searched
  // again.
  for (size_t dot; dict && (dot = path.find('.')) != path.npos; path.remove_prefix(dot + 1)) {
    dict = dict->FindDict(path.substr(0, dot));
  }
  return dict ? dict->Find(path) : nullptr;
}

const Value* Value::Dict::FindByDottedPath(std::string_view path) const {
  return const_cast<Dict*>(this)->FindByDottedPath(path);
}

Value* Value::Dict::SetByDottedPath(std::string_view path, Value value) {
  path = WithoutLastDot(path);
  Dict* dict = this;
  for (size_t dot; (dot = path.find('.')) != path.npos; path.remove_prefix(dot + 1)) {
    const std::string_view key = path.substr(0, dot);
    Value* next = dict->Find(key);
    if (!next) next = dict->Set(key, Dict());
    dict = next->GetIfDict();
    // Nothing has been created at this point: a dictionary that was just added has no keys, so a
    // blocking value can only be met before the first addition.
    if (!dict) return nullptr;
  }
  return dict->Set(path, std::move(value));
}

bool Value::Dict::RemoveByDottedPath(std::string_view path) {
  return ExtractByDottedPath(path).has_value();
}

std::optional<Value> Value::Dict::ExtractByDottedPath(std::string_view path) {
  const size_t dot = path.find('.');
  if (dot == path.npos) return Extract(path);
  const std::string_view key = path.substr(0, dot);
  Dict* dict = FindDict(key);
  if (!dict) return std::nullopt;
  std::optional<Value> value = dict->ExtractByDottedPath(path.substr(dot + 1));
  // The recursion cleans up on its way back: taking "a.b.c" out of {a: {b: {c: 1}}} empties b,
  // then a, and both go. If nothing was extracted, dictionaries that were already empty stay.
  if (value && dict->empty()) Remove(key);
  return value;
}

bool Value::Dict::operator==(const Dict& other) const {
  // Both sides are sorted with unique keys, so comparing members pairwise is enough. The pointers
  // are dereferenced, since equal trees hold their values at different addresses.
  return std::ranges::equal(members_, other.members_, [](const Member& a, const Member& b) {
    return a.first == b.first && *a.second == *b.second;
  });
}

Value::List& Value::List::operator=(List&& other) noexcept {
  Replace(values_, std::move(other.values_));
  return *this;
}

Value::List Value::List::Clone() const {
  List clone;
  clone.reserve(size());
  for (const Value& value : values_) clone.Append(value.Clone());
  return clone;
}

const Value& Value::List::operator[](size_t index) const {
  CHECK(index < size());
  return values_[index];
}

Value& Value::List::operator[](size_t index) {
  return const_cast<Value&>(std::as_const(*this)[index]);
}

// On an empty list `size() - 1` wraps around to the largest `size_t`, which fails the range check
// in `operator[]`.
const Value& Value::List::back() const { return (*this)[size() - 1]; }
Value& Value::List::back() { return (*this)[size() - 1]; }

bool Value::List::operator==(const List& other) const { return values_ == other.values_; }

std::ostream& operator<<(std::ostream& out, Value::Type type) {
  const auto index = static_cast<size_t>(type);
  if (index < std::size(kTypeNames)) return out << kTypeNames[index];
  return out << "Invalid Type (index = " << index << ")";
}

Value Int64ToValue(int64_t number) { return NumberToString(number); }

std::optional<int64_t> ValueToInt64(const Value* value) {
  int64_t number = 0;
  if (!value || value->type() != Value::Type::kString ||
      !StringToInt64(value->GetString(), &number))
    return std::nullopt;
  return number;
}

ValueView::ValueView(const Value& value) {
  std::visit(
      [this](const auto& payload) {
        using T = std::remove_cvref_t<decltype(payload)>;
        // True if `T` is itself an alternative of `Content`, so numbers and bools are copied. Text
        // becomes a view of the string's characters, and the other types become pointers into
        // `value`.
        if constexpr (std::is_constructible_v<Content, std::in_place_type_t<T>, T>) {
          content_.emplace<T>(payload);
        } else if constexpr (std::same_as<T, std::string>) {
          content_ = std::string_view(payload);
        } else {
          content_ = &payload;
        }
      },
      value.payload_);
}

}  // namespace base
