#ifndef BASE_SYSTEM_IDENTIFIERS_H_
#define BASE_SYSTEM_IDENTIFIERS_H_

#include <stdint.h>

#include <compare>
#include <optional>
#include <string>
#include <string_view>

namespace base {

// 128 bits that name something.
class Token {
 public:
  constexpr Token(uint64_t high, uint64_t low) : high_(high), low_(low) {}
  static Token CreateRandom();

  constexpr uint64_t high() const { return high_; }
  constexpr uint64_t low() const { return low_; }
  // 32 hexadecimal digits in upper case.
  std::string ToString() const;

  friend constexpr auto operator<=>(const Token&, const Token&) = default;

 private:
  uint64_t high_, low_;
};

// A random token that is never zero: whoever knows it has been told.
class UnguessableToken {
 public:
  static UnguessableToken Create() { return UnguessableToken(Token::CreateRandom()); }
  // Nothing for two zeroes, which stand for no token.
  static std::optional<UnguessableToken> Deserialize(uint64_t high, uint64_t low);

  uint64_t GetHighForSerialization() const { return token_.high(); }
  uint64_t GetLowForSerialization() const { return token_.low(); }
  std::string ToString() const { return token_.ToString(); }

  friend auto operator<=>(const UnguessableToken&, const UnguessableToken&) = default;

 private:
  explicit UnguessableToken(Token token) : token_(token) {}

  Token token_;
};

// A universally unique identifier such as "fa5b1c2d-0000-4000-8000-00000000000a".
class Uuid {
 public:
  // Invalid.
  Uuid() = default;
  static Uuid GenerateRandomV4();
  // Takes digits of either case and any version. Everything else gives an invalid one.
  static Uuid ParseCaseInsensitive(std::string_view text);

  bool is_valid() const { return !lowercase_.empty(); }
  // Empty when invalid.
  const std::string& AsLowercaseString() const { return lowercase_; }

  friend auto operator<=>(const Uuid&, const Uuid&) = default;

 private:
  explicit Uuid(std::string lowercase) : lowercase_(std::move(lowercase)) {}

  std::string lowercase_;
};

// A number that no other call in this process gets, and most likely no other process.
uint64_t NextUniqueId();

}  // namespace base

#endif  // BASE_SYSTEM_IDENTIFIERS_H_
