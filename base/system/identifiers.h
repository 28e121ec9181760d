#ifndef BASE_SYSTEM_IDENTIFIERS_H_
#define BASE_SYSTEM_IDENTIFIERS_H_

#include <stdint.h>

#include <compare>
#include <optional>
#include <string>
#include <string_view>

namespace base {

// A 128-bit identifier.
class Token {
 public:
  constexpr Token(uint64_t high, uint64_t low) : high_(high), low_(low) {}
  static Token CreateRandom();

  constexpr uint64_t high() const { return high_; }
  constexpr uint64_t low() const { return low_; }
  // Returns 32 hexadecimal digits in upper case.
  std::string ToString() const;

  friend constexpr auto operator<=>(const Token&, const Token&) = default;

 private:
  uint64_t high_, low_;
};

// A random identifier that can't be guessed. So a process that knows the identifier must have
// received it. It is never zero.
class UnguessableToken {
 public:
  static UnguessableToken Create() { return UnguessableToken(Token::CreateRandom()); }
  // Returns std::nullopt if both numbers are zero, which means that there is no token.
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
  // Makes an invalid identifier.
  Uuid() = default;
  static Uuid GenerateRandomV4();
  // Accepts digits in lower and upper case, and any version. Returns an invalid identifier for any
  // other text.
  static Uuid ParseCaseInsensitive(std::string_view text);

  bool is_valid() const { return !lowercase_.empty(); }
  // Returns the text of the identifier, or an empty string if the identifier is invalid.
  const std::string& AsLowercaseString() const { return lowercase_; }

  friend auto operator<=>(const Uuid&, const Uuid&) = default;

 private:
  explicit Uuid(std::string lowercase) : lowercase_(std::move(lowercase)) {}

  std::string lowercase_;
};

// Returns a number that is unique in this process, and almost certainly among all processes.
uint64_t NextUniqueId();

}  // namespace base

#endif  // BASE_SYSTEM_IDENTIFIERS_H_
