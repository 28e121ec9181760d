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

// How deep reading and writing JSON follow lists and dictionaries unless told less: 199 may be
// nested, and an empty dictionary may stand in the innermost.
inline constexpr int kJsonMaxDepth = 200;

// A tree of the data that JSON can hold: what requests, responses, preferences and policies are
// built and inspected as. A value owns everything below it. It is moved or cloned, never copied
// by accident, and is used by one sequence at a time.
//
// A value that was moved from keeps its type; a text or container in it is then empty.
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

  // Values by key. The keys are unique and kept in byte order, which is also the order of iteration
  // and of written JSON. Pointers to values stay valid while other keys come and go.
  class Dict {
   public:
    using Member = std::pair<std::string, std::unique_ptr<Value>>;

    // Goes through the members in key order: for (auto [key, value] : dict).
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
    // Members in any order. The last one of several with the same key stays. No value may be null.
    explicit Dict(std::vector<Member> members);
    Dict(Dict&&) noexcept = default;
    // The source may be a part of this dictionary.
    Dict& operator=(Dict&&) noexcept;

    Dict Clone() const;

    size_t size() const { return members_.size(); }
    bool empty() const { return members_.empty(); }
    iterator begin() { return iterator(members_.begin()); }
    iterator end() { return iterator(members_.end()); }
    const_iterator begin() const { return const_iterator(members_.begin()); }
    const_iterator end() const { return const_iterator(members_.end()); }

    // Null or nothing when the key is absent or holds another type.
    Value* Find(std::string_view key);
    const Value* Find(std::string_view key) const;
    std::optional<bool> FindBool(std::string_view key) const;
    std::optional<int> FindInt(std::string_view key) const;
    std::optional<double> FindDouble(std::string_view key) const;  // Also takes an int.
    const std::string* FindString(std::string_view key) const;
    Dict* FindDict(std::string_view key);
    const Dict* FindDict(std::string_view key) const;
    List* FindList(std::string_view key);
    const List* FindList(std::string_view key) const;
    bool contains(std::string_view key) const { return Find(key) != nullptr; }

    // Inserts or replaces, and returns the stored value. On a temporary it returns the dictionary,
    // to build one in a single expression: Value::Dict().Set("a", 1).Set("b", "text").
    Value* Set(std::string_view key, Value value) &;
    Dict&& Set(std::string_view key, Value value) &&;

    // The dictionary at the key. Anything else there is replaced by an empty one.
    Dict& EnsureDict(std::string_view key);

    // Whether the key was there.
    bool Remove(std::string_view key);
    std::optional<Value> Extract(std::string_view key);

    // The same through nested dictionaries, with their keys joined by ".". Finding and setting
    // ignore a "." at the path's end.
    Value* FindByDottedPath(std::string_view path);
    const Value* FindByDottedPath(std::string_view path) const;
    // Creates the dictionaries that are missing on the way. Null, with nothing changed, when
    // something else than a dictionary is in the way.
    Value* SetByDottedPath(std::string_view path, Value value);
    // These two also remove the dictionaries on the way that become empty.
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
    // The source may be a part of this list.
    List& operator=(List&&) noexcept;

    List Clone() const;

    size_t size() const { return values_.size(); }
    bool empty() const { return values_.empty(); }
    iterator begin() { return values_.begin(); }
    iterator end() { return values_.end(); }
    const_iterator begin() const { return values_.begin(); }
    const_iterator end() const { return values_.end(); }

    // An index beyond the end ends the process, and so does the last value of an empty list.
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
  // The empty value of a type: false, 0, no text, no members.
  explicit Value(Type type);

  // Everything that a value can hold converts to one, so that containers take it directly:
  // dict.Set("retries", 3). Numbers wider than an int don't: they are kept as a double or as text
  // (Int64ToValue).
  template <std::same_as<bool> T>
  Value(T value) : payload_(value) {}
  Value(int value) : payload_(value) {}
  // JSON has no infinities and no NaN: they are reported as a fault of the program, and 0 is kept.
  Value(double value);
  Value(const char* text);  // Must not be null.
  Value(std::string_view text) : payload_(std::in_place_type<std::string>, text) {}
  Value(std::string text) : payload_(std::move(text)) {}
  Value(Dict&& dict) : payload_(std::move(dict)) {}
  Value(List&& list) : payload_(std::move(list)) {}

  Value(Value&&) noexcept;
  // The source may be a part of this value.
  Value& operator=(Value&&) noexcept;
  ~Value();

  Value Clone() const;

  Type type() const { return static_cast<Type>(payload_.index()); }

  // The content. Asking for another type than the value has ends the process.
  bool GetBool() const;
  int GetInt() const;
  const std::string& GetString() const;
  Dict& GetDict();
  const Dict& GetDict() const;
  List& GetList();
  const List& GetList() const;
  Dict TakeDict();

  // Null for other types.
  Dict* GetIfDict();
  const Dict* GetIfDict() const;

  // Equal in type and content: 1 and 1.0 differ.
  bool operator==(const Value& other) const;

 private:
  friend class ValueView;

  template <typename T>
  const T& Get() const;

  // In the order of Type.
  std::variant<std::monostate, bool, int, double, std::string, std::vector<uint8_t>, Dict, List>
      payload_;
};

// Writes the type's name, such as "dictionary".
std::ostream& operator<<(std::ostream& out, Value::Type type);

// Numbers too wide for an int are kept as their decimal text. Reading one back from anything else
// gives nothing; `value` may be null.
Value Int64ToValue(int64_t number);
std::optional<int64_t> ValueToInt64(const Value* value);
inline std::optional<int64_t> ValueToInt64(const Value& value) { return ValueToInt64(&value); }

// Looks at a value, or at a bare dictionary or list, without owning it. Valid as long as what it
// looks at.
class ValueView {
 public:
  // One alternative for each Value::Type, in that order.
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
