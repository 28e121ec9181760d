#ifndef BASE_VALUES_VALUES_H_
#define BASE_VALUES_VALUES_H_

#include <stddef.h>
#include <stdint.h>

#include <concepts>
#include <iosfwd>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace base {

// The largest `max_depth` that `JSONReader` and `JSONWriter` accept, which is also the default. It
// allows 199 levels of nested lists and dictionaries, and an empty dictionary one level deeper.
inline constexpr int kJsonMaxDepth = 200;

// A tree of the data that JSON can hold. Requests, responses, preferences and policies are built
// and read in this form. A value owns everything below it. It can be moved and cloned, but not
// copied, and only one sequence may use it at a time.
//
// A value that was moved from keeps its type. If it held a string or a container, this is then
// empty.
class Value {
 public:
  enum class Type : uint8_t {
    kNone,
    kBoolean,
    kInteger,
    kDouble,
    kString,
    kBinary,
    kDict,
    kList,
  };

  class List;

  // Maps keys to values. The keys are unique and kept in byte order, which is also the order of
  // iteration and of written JSON. Pointers to values stay valid while other keys are added and
  // removed.
  class Dict {
   public:
    using Member = std::pair<std::string, std::unique_ptr<Value>>;

    // Goes through the members in key order: `for (auto [key, value] : dict)`.
    template <typename MemberIterator, typename ValueType>
    class Iterator {
     public:
      explicit Iterator(MemberIterator member) : member_(member) {}
      std::pair<const std::string&, ValueType&> operator*() const {
        return {member_->first, *member_->second};
      }
      Iterator& operator++() {
        ++member_;
        return *this;
      }
      bool operator==(const Iterator&) const = default;

     private:
      MemberIterator member_;
    };
    using iterator = Iterator<std::vector<Member>::iterator, Value>;
    using const_iterator = Iterator<std::vector<Member>::const_iterator, const Value>;

    Dict() = default;
    // Takes members in any order. If several have the same key, the last one stays. No value may be
    // null.
    explicit Dict(std::vector<Member> members);
    Dict(Dict&&) noexcept = default;
    // The moved dictionary may be a part of this one.
    Dict& operator=(Dict&&) noexcept;

    Dict Clone() const;

    size_t size() const { return members_.size(); }
    bool empty() const { return members_.empty(); }
    iterator begin() { return iterator(members_.begin()); }
    iterator end() { return iterator(members_.end()); }
    const_iterator begin() const { return const_iterator(members_.begin()); }
    const_iterator end() const { return const_iterator(members_.end()); }

    // These return null or std::nullopt if the key is absent or its value has another type.
    Value* Find(std::string_view key);
    const Value* Find(std::string_view key) const;
    std::optional<bool> FindBool(std::string_view key) const;
    std::optional<int> FindInt(std::string_view key) const;
    std::optional<double> FindDouble(std::string_view key) const;  // Also converts an int.
    const std::string* FindString(std::string_view key) const;
    Dict* FindDict(std::string_view key);
    const Dict* FindDict(std::string_view key) const;
    List* FindList(std::string_view key);
    const List* FindList(std::string_view key) const;
    bool contains(std::string_view key) const { return Find(key) != nullptr; }

    // Adds a value, or replaces the one that the key has, and returns the stored value. For a
    // temporary dictionary, returns the dictionary instead, so that it can be built in a single
    // expression: `Value::Dict().Set("a", 1).Set("b", "text")`.
    Value* Set(std::string_view key, Value value) &;
    Dict&& Set(std::string_view key, Value value) &&;

    // Returns the dictionary at the key. If the key is absent or has another value, first stores an
    // empty dictionary there.
    Dict& EnsureDict(std::string_view key);

    // Both remove the key. `Remove` returns whether the key was there, and `Extract` returns its
    // value.
    bool Remove(std::string_view key);
    std::optional<Value> Extract(std::string_view key);

    // These take a path through nested dictionaries: "a.b" is the key "b" of the dictionary at the
    // key "a". `FindByDottedPath` and `SetByDottedPath` ignore a "." at the end of the path.
    Value* FindByDottedPath(std::string_view path);
    const Value* FindByDottedPath(std::string_view path) const;
    // Creates dictionaries that are missing on the path. If the path leads through a value of
    // another type, changes nothing and returns null.
    Value* SetByDottedPath(std::string_view path, Value value);
    // These two also remove dictionaries on the path that become empty.
    bool RemoveByDottedPath(std::string_view path);
    std::optional<Value> ExtractByDottedPath(std::string_view path);

    bool operator==(const Dict& other) const;

   private:
    std::vector<Member>::iterator LowerBound(std::string_view key);
    template <typename T>
    const T* FindAs(std::string_view key) const;

    std::vector<Member> members_;
  };

  // Values in the order in which they were added.
  class List {
   public:
    using iterator = std::vector<Value>::iterator;
    using const_iterator = std::vector<Value>::const_iterator;

    List() = default;
    explicit List(std::vector<Value> values) : values_(std::move(values)) {}
    List(List&&) noexcept = default;
    // The moved list may be a part of this one.
    List& operator=(List&&) noexcept;

    List Clone() const;

    size_t size() const { return values_.size(); }
    bool empty() const { return values_.empty(); }
    iterator begin() { return values_.begin(); }
    iterator end() { return values_.end(); }
    const_iterator begin() const { return values_.begin(); }
    const_iterator end() const { return values_.end(); }

    // These terminate the process if `index` is beyond the end, or if the list is empty.
    Value& operator[](size_t index);
    const Value& operator[](size_t index) const;
    Value& back();
    const Value& back() const;

    void reserve(size_t count) { values_.reserve(count); }
    void Append(Value value) { values_.push_back(std::move(value)); }

    bool operator==(const List& other) const;

   private:
    std::vector<Value> values_;
  };

  Value() = default;
  // Makes the empty value of a type: false, 0, an empty string or an empty container.
  explicit Value(Type type);

  // Everything that a value can hold converts to `Value` implicitly, for calls such as
  // `dict.Set("retries", 3)`. Integers wider than an int don't: store them as a double, or as text
  // with `Int64ToValue`.
  template <std::same_as<bool> T>
  Value(T value) : payload_(value) {}
  Value(int value) : payload_(value) {}
  // JSON has no infinities and no NaN. These are reported as a fault of the program, and 0 is
  // stored.
  Value(double value);
  Value(const char* text);  // Must not be null.
  Value(std::string_view text) : payload_(std::in_place_type<std::string>, text) {}
  Value(std::string text) : payload_(std::move(text)) {}
  Value(Dict&& dict) : payload_(std::move(dict)) {}
  Value(List&& list) : payload_(std::move(list)) {}

  Value(Value&&) noexcept;
  // The moved value may be a part of this one.
  Value& operator=(Value&&) noexcept;
  ~Value();

  Value Clone() const;

  Type type() const { return static_cast<Type>(payload_.index()); }

  // These return the content. They terminate the process if the value has another type.
  bool GetBool() const;
  int GetInt() const;
  const std::string& GetString() const;
  Dict& GetDict();
  const Dict& GetDict() const;
  List& GetList();
  const List& GetList() const;
  Dict TakeDict();

  // These return null if the value isn't a dictionary.
  Dict* GetIfDict();
  const Dict* GetIfDict() const;

  // Compares the types and the contents: 1 and 1.0 differ.
  bool operator==(const Value& other) const;

 private:
  friend class ValueView;

  template <typename T>
  const T& Get() const;

  // The alternatives stand in the same order as the values of `Type`.
  std::variant<std::monostate, bool, int, double, std::string, std::vector<uint8_t>, Dict, List>
      payload_;
};

// Writes the type's name, such as "dictionary".
std::ostream& operator<<(std::ostream& out, Value::Type type);

// `Int64ToValue` stores a number as decimal text, since it may be too wide for an int.
// `ValueToInt64` reads this text. It returns std::nullopt if `value` is null or holds anything
// else.
Value Int64ToValue(int64_t number);
std::optional<int64_t> ValueToInt64(const Value* value);
inline std::optional<int64_t> ValueToInt64(const Value& value) { return ValueToInt64(&value); }

// A view of a `Value`, or of a dictionary or list that isn't inside of a `Value`. The view owns
// nothing, and must not outlive what it refers to.
class ValueView {
 public:
  // The alternatives stand in the same order as the values of `Value::Type`.
  using Content = std::variant<std::monostate, bool, int, double, std::string_view,
                               const std::vector<uint8_t>*, const Value::Dict*, const Value::List*>;

  ValueView(const Value& value);
  ValueView(const Value::Dict& dict) : content_(&dict) {}
  ValueView(const Value::List& list) : content_(&list) {}

  Value::Type type() const { return static_cast<Value::Type>(content_.index()); }
  const Content& content() const { return content_; }

 private:
  Content content_;
};

}  // namespace base

#endif  // BASE_VALUES_VALUES_H_
