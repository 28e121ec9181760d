/*
 * Plain data types for message tests, a filled sample of them, and the declarations that make them
 * sendable. The `Enum` and `Record` specializations at the end feed `Wire<T>`, which takes the
 * order of members and values from those lists rather than from the types. The defaulted
 * comparisons let a test check that what it received equals what it sent.
 */
#ifndef FERRY_PUBLIC_WIRE_TEST_TYPES_H_
#define FERRY_PUBLIC_WIRE_TEST_TYPES_H_

#include <array>
#include <map>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "ferry/public/wire/base_types.h"
#include "ferry/public/wire/interface.h"

// Types that tests send in messages.
namespace ferry::test {

// `kUnlisted` is left out of the `Enum` declaration below, which has no fallback, so sending it
// ends the sender's process.
enum class Color { kRed = 21, kBlue = 18, kUnlisted = 5 };
enum class Mood { kUnknown = 0, kGood = 7, kUnlisted = 9 };

struct Tree {
  std::string name;
  std::vector<Tree> children;
  friend bool operator==(const Tree&, const Tree&) = default;
};

using Inner = std::variant<bool, std::string>;
using Choice = std::variant<int16_t, Inner, Tree, Color>;

// Has members of all types that can be compared.
struct Everything {
  bool flag = false;
  int8_t tiny = 0;
  uint64_t huge = 0;
  double ratio = 0;
  std::optional<bool> maybe_flag;
  // Starts with a value, so reading a missing number has to clear the 3 rather than leave the
  // member alone.
  std::optional<int32_t> maybe_number = 3;
  std::optional<Color> maybe_color;
  Mood mood = Mood::kUnknown;
  std::string text;
  std::optional<std::string> maybe_text = "preset";
  std::vector<bool> bits;
  std::vector<uint16_t> numbers;
  std::vector<std::optional<std::string>> texts;
  std::vector<Color> colors;
  std::array<int32_t, 3> triple = {};
  std::map<std::string, Tree> trees;
  std::vector<Choice> choices;
  std::optional<Choice> maybe_choice;
  base::FilePath path;
  base::Time time = base::Time();
  friend bool operator==(const Everything&, const Everything&) = default;
};

// Returns an object in which no member has its default value.
inline Everything Sample() {
  const Tree tree = {"root", {{"leaf"}, {"twig", {{""}}}}};
  // Zero and the empty text differ from the presets 3 and "preset", and also from a missing value.
  // The length 3 keeps the null character inside `text`, and the nine bits don't fit into one
  // byte.
  return {
      .flag = true,
      .tiny = -3,
      .huge = 0x0123456789ABCDEF,
      .ratio = -0.25,
      .maybe_flag = false,
      .maybe_number = 0,
      .maybe_color = Color::kBlue,
      .mood = Mood::kGood,
      .text = std::string("a\0b", 3),
      .maybe_text = "",
      .bits = {true, false, false, true, true, false, true, false, true},
      .numbers = {1, 65535, 3},
      .texts = {"one", std::nullopt, "three and more"},
      .colors = {Color::kBlue, Color::kRed},
      .triple = {-1, 0, 1},
      .trees = {{"", {}}, {"oak", tree}},
      .choices = {int16_t{-7}, Inner(true), Inner("inner"), tree, Color::kBlue},
      .maybe_choice = Inner(false),
      .path = base::FilePath("/a/b"),
      .time = base::Time::UnixEpoch(),
  };
}

}  // namespace ferry::test

namespace ferry {

// Values are sent by position, `kRed` first and `kBlue` second, so the numbers 21 and 18 never
// enter the message.
template <>
struct Enum<test::Color> : Values<test::Color::kRed, test::Color::kBlue> {};
// `Mood::kUnlisted` isn't in the list, so it arrives as `kUnknown`.
template <>
struct Enum<test::Mood> : Values<test::Mood::kUnknown, test::Mood::kGood>,
                          OrElse<test::Mood::kUnknown> {};
template <>
struct Record<test::Tree> : Fields<&test::Tree::name, &test::Tree::children> {};
// A sender whose declaration is older than version 2 doesn't send `time`, which then keeps its
// default `base::Time()`.
template <>
struct Record<test::Everything>
    : Fields<&test::Everything::flag, &test::Everything::tiny, &test::Everything::huge,
             &test::Everything::ratio, &test::Everything::maybe_flag,
             &test::Everything::maybe_number, &test::Everything::maybe_color,
             &test::Everything::mood, &test::Everything::text, &test::Everything::maybe_text,
             &test::Everything::bits, &test::Everything::numbers, &test::Everything::texts,
             &test::Everything::colors, &test::Everything::triple, &test::Everything::trees,
             &test::Everything::choices, &test::Everything::maybe_choice, &test::Everything::path,
             kSince<2, &test::Everything::time>> {};

}  // namespace ferry

#endif  // FERRY_PUBLIC_WIRE_TEST_TYPES_H_
