/*
 * Tests the string helpers, printf-style formatting and splitting, mainly at their edges: empty
 * text, bytes beyond ASCII, and lengths around internal limits. Several tests pass one string as
 * both input and output, because trimming and replacing allow that. The death test needs a buffer
 * from the partition allocator, whose size the bounds check can find out.
 */
#include "base/strings/string_util.h"

#include <gtest/gtest.h>

#include "base/allocator/partition_arena/partition.h"
#include "base/strings/string_split.h"
#include "base/strings/stringprintf.h"

namespace base {
namespace {

using Strings = std::vector<std::string>;

// The last case starts with a no-break space in UTF-8. Neither of its bytes is ASCII whitespace,
// so they also protect the space behind them.
TEST(StringUtilTest, TrimReportsTheEndsThatLostBytes) {
  constexpr struct {
    const char* input;
    TrimPositions positions;
    const char* rest;
    TrimPositions trimmed;
  } kCases[] = {
      {"", TrimPositions::kAll, "", TrimPositions::kNone},
      {"  ", TrimPositions::kAll, "", TrimPositions::kAll},
      {"  ", TrimPositions::kLeading, "", TrimPositions::kLeading},
      {" a b", TrimPositions::kAll, "a b", TrimPositions::kLeading},
      {"a\t\v\f \n\r", TrimPositions::kAll, "a", TrimPositions::kTrailing},
      {" a ", TrimPositions::kTrailing, " a", TrimPositions::kTrailing},
      {" a ", TrimPositions::kNone, " a ", TrimPositions::kNone},
      {"\xC2\xA0 a", TrimPositions::kAll, "\xC2\xA0 a", TrimPositions::kNone},
  };
  for (const auto& [input, positions, rest, trimmed] : kCases) {
    EXPECT_EQ(TrimWhitespaceASCII(input, positions), rest);
    std::string text = input;
    // `text` is input and output at once, which the function has to support.
    EXPECT_EQ(TrimWhitespaceASCII(text, positions, &text), trimmed) << input;
    EXPECT_EQ(text, rest);
  }
}

TEST(StringUtilTest, OnlyAsciiLettersHaveCase) {
  // '@' and '[' are the neighbors of 'A' and 'Z', as '`' and '{' are of 'a' and 'z', so a range
  // that is off by one would show. The last two bytes are a letter with an umlaut, which must stay
  // unchanged.
  EXPECT_EQ(ToLowerASCII("AZ@[\xC3\x84"), "az@[\xC3\x84");
  EXPECT_EQ(ToUpperASCII("az`{\xC3\xA4"), "AZ`{\xC3\xA4");
  EXPECT_TRUE(StartsWith("Hello", "hE", CompareCase::kInsensitiveASCII));
  EXPECT_FALSE(StartsWith("Hello", "hE"));
  EXPECT_FALSE(StartsWith("He", "hello", CompareCase::kInsensitiveASCII));
  EXPECT_TRUE(EndsWith("Hello", "LO", CompareCase::kInsensitiveASCII));
  EXPECT_FALSE(EndsWith("lo", "hello", CompareCase::kInsensitiveASCII));
  // These two characters differ by 32, just like a letter's two cases, but aren't letters.
  EXPECT_FALSE(EqualsCaseInsensitiveASCII("[", "{"));
}

// `IsStringASCII` reads blocks of words, then single words, then single characters. Puts `odd` at
// every position of a text, so that it has to be found in each of these steps.
template <typename Char>
void ExpectOddUnitIsFoundAnywhere(Char odd) {
  // 0x7F is the largest ASCII value, so a mask with one bit too many would fail here. 300 units
  // are enough for at least two blocks in each width.
  std::basic_string<Char> text(300, 0x7F);
  // Different starts change the alignment of the data and the number of units left over after the
  // last whole word.
  for (size_t start = 0; start < 9; ++start) {
    const auto view = [&] { return std::basic_string_view<Char>(text).substr(start); };
    EXPECT_TRUE(IsStringASCII(view()));
    for (size_t i = start; i < text.size(); ++i) {
      text[i] = odd;
      EXPECT_FALSE(IsStringASCII(view())) << start << " " << i;
      // Restores the text, so that each round has exactly one odd unit.
      text[i] = 0x7F;
    }
  }
}

TEST(StringUtilTest, IsStringAsciiSeesEveryUnit) {
  EXPECT_TRUE(IsStringASCII(""));
  ExpectOddUnitIsFoundAnywhere<char>('\x80');
  ExpectOddUnitIsFoundAnywhere<char16_t>(0x80);
  // Both bytes of 0x4100 are below 0x80, so a check that looked at single bytes would miss it. The
  // same holds for 0x10000 below, also if it is read as two 16-bit halves.
  ExpectOddUnitIsFoundAnywhere<char16_t>(0x4100);
  ExpectOddUnitIsFoundAnywhere<char32_t>(0x80);
  ExpectOddUnitIsFoundAnywhere<char32_t>(0x10000);
}

TEST(StringUtilTest, JoinsAndConcatenates) {
  EXPECT_EQ(JoinString(Strings{}, ", "), "");
  EXPECT_EQ(JoinString(Strings{"a"}, ", "), "a");
  EXPECT_EQ(JoinString({"a", "", "b"}, ", "), "a, , b");
  std::string text = StrCat({"a", "b"});
  StrAppend(&text, {"", "c", "d"});
  EXPECT_EQ(text, "abcd");
}

TEST(StringUtilTest, Replaces) {
  std::string text = "a.b-c";
  // The input views the output string here, and the result is longer than the input: 5 - 2 + 2 * 2
  // = 7 bytes.
  EXPECT_TRUE(ReplaceChars(text, ".-", "::", &text));
  EXPECT_EQ(text, "a::b::c");
  EXPECT_TRUE(ReplaceChars(text, ":", "", &text));
  EXPECT_EQ(text, "abc");
  // An empty set matches no byte, so the text stays as it is and the result is false.
  EXPECT_FALSE(ReplaceChars(text, "", "x", &text));
  EXPECT_EQ(text, "abc");

  text = "abcabc";
  // The search from offset 1 skips the first "ab" and gives "abc-c". The next two calls change
  // nothing: offset 7 is beyond the end, and an empty pattern is ignored.
  ReplaceFirstSubstringAfterOffset(&text, 1, "ab", "-");
  ReplaceFirstSubstringAfterOffset(&text, 7, "a", "-");
  ReplaceFirstSubstringAfterOffset(&text, 0, "", "-");
  EXPECT_EQ(text, "abc-c");
}

TEST(StringUtilTest, BoundedCopiesAlwaysEnd) {
  char buffer[] = "------";
  strlcpy(buffer, "abcdef", 0);
  EXPECT_STREQ(buffer, "------");
  strlcpy(buffer, "abcdef", 4);
  EXPECT_STREQ(buffer, "abc");
  // Bytes behind the terminating zero are not touched.
  EXPECT_EQ(buffer[4], '-');
  // The return value is the length of the whole text, 5, although just two digits and the zero
  // fit.
  EXPECT_EQ(FormatToBuffer(buffer, 3, "%d", 12345), 5);
  EXPECT_STREQ(buffer, "12");
}

TEST(StringUtilDeathTest, ABoundBeyondTheAllocationEndsTheProcess) {
  char* const buffer = static_cast<char*>(partition_arena::InternalPartition().Alloc(32));
  strlcpy(buffer, "a", 32);
  // The text "a" would fit, but the bound of 33 exceeds the 32 allocated bytes, and the bound is
  // what counts. The process that dies is a child, so the buffer can still be freed below.
  EXPECT_DEATH(strlcpy(buffer, "a", 33), "");
  partition_arena::Partition::Free(buffer);
}

TEST(StringPrintfTest, FormatsTextsOfAnyLength) {
  // 1023 characters and the zero just fill the stack buffer of `AppendPrintf`; from 1024 on, the
  // text is formatted a second time. A width of 0 still prints one digit, hence `std::max` below.
  for (int length : {0, 1, 1023, 1024, 5000}) {
    std::string text = "x";
    AppendPrintf(&text, "%0*d", length, 0);
    EXPECT_EQ(text, "x" + std::string(std::max(length, 1), '0'));
  }
  EXPECT_EQ(StringPrintf("%s (0x%08x)", "error", 0x453), "error (0x00000453)");
}

TEST(StringSplitTest, Splits) {
  constexpr auto kKeep = WhitespaceHandling::kKeep;
  constexpr auto kTrim = WhitespaceHandling::kTrim;
  constexpr auto kAll = SplitResult::kAll;
  constexpr auto kNonEmpty = SplitResult::kNonEmpty;
  EXPECT_EQ(SplitString("", ",", kKeep, kAll), Strings());
  EXPECT_EQ(SplitString("a,;b,", ",;", kKeep, kAll), (Strings{"a", "", "b", ""}));
  // Trimming comes before the test for emptiness, so the segment " " is dropped.
  EXPECT_EQ(SplitString(" a , ,b ", ",", kTrim, kNonEmpty), (Strings{"a", "b"}));
  EXPECT_EQ(SplitString(" a ,b", ",", kKeep, kNonEmpty), (Strings{" a ", "b"}));

  using Views = std::vector<std::string_view>;
  EXPECT_EQ(SplitStringToViewsBySubstring("a--b--", "--", kKeep, kAll), (Views{"a", "b", ""}));
  // The leftmost match wins: the third hyphen belongs to the second segment.
  EXPECT_EQ(SplitStringToViewsBySubstring("a---b", "--", kTrim, kAll), (Views{"a", "-b"}));
  // With an empty delimiter, the input isn't even trimmed.
  EXPECT_EQ(SplitStringToViewsBySubstring(" a ", "", kTrim, kNonEmpty), (Views{" a "}));

  EXPECT_EQ(SplitStringOnce("a=b=c", ":="),
            std::pair(std::string_view("a"), std::string_view("b=c")));
  EXPECT_EQ(SplitStringOnce("abc", "="), std::nullopt);
  EXPECT_EQ(SplitStringOnce("abc", ""), std::nullopt);
}

TEST(StringSplitTest, ReadsKeysWithValues) {
  StringPairs pairs;
  EXPECT_TRUE(SplitStringIntoKeyValuePairs(" ; a=1=2;b = 3", '=', ';', &pairs));
  // Only the first '=' separates, so the value keeps the second one. Whitespace next to '=' stays,
  // because just the ends of a pair are trimmed.
  EXPECT_EQ(pairs, (StringPairs{{"a", "1=2"}, {"b ", " 3"}}));
  EXPECT_FALSE(SplitStringIntoKeyValuePairs("a=1; b ; c==3;d==", '=', ';', &pairs));
  // The earlier pairs are gone: each call replaces the contents of `pairs`. " b " has no '=' and
  // so loses its key too, while "d==" keeps its key.
  EXPECT_EQ(pairs, (StringPairs{{"a", "1"}, {"", ""}, {"c", "3"}, {"d", ""}}));
  EXPECT_TRUE(SplitStringIntoKeyValuePairs("", '=', ';', &pairs));
  EXPECT_TRUE(pairs.empty());
}

}  // namespace
}  // namespace base
