/*
 * Checks UTF-8 and UTF-16 conversion, codepage decoding, percent escapes and Base64. Tables of
 * fixed cases pin down the edges, and two loops over `RandomText` look for disagreements that the
 * tables miss. The first loop takes ICU as the reference for conversion results and for whether
 * something was replaced. The second has no reference and checks properties instead: escaping
 * keeps the decoded bytes, and unescaping never makes text longer. Each loop seeds its own
 * generator with a constant, so the tests don't depend on each other's order.
 */
#include <gtest/gtest.h>
#include <unicode/ustring.h>

#include <algorithm>
#include <random>
#include <vector>

#include "base/strings/base64.h"
#include "base/strings/codepage.h"
#include "base/strings/escape.h"
#include "base/strings/string_util.h"
#include "base/strings/utf_string_conversions.h"

namespace base {
namespace {

using namespace std::string_literals;

TEST(UtfTest, TellsWellFormedText) {
  const struct {
    // A std::string, not a C string, so that the row with an embedded NUL keeps its length of
    // three. The long valid row joins characters at the edges of the encoding: U+0080, U+0800,
    // U+D7FF, U+10000 and U+10FFFD.
    std::string text;
    bool valid;
  } kCases[] = {
      {"", true},
      {"a\0b"s, true},
      {"\xC2\x80\xE0\xA0\x80\xED\x9F\xBF\xF0\x90\x80\x80\xF4\x8F\xBF\xBD", true},
      {"\xC0\x80", false},          // U+0000 in an overlong form.
      {"\xE0\x9F\xBF", false},      // U+07FF in an overlong form.
      {"\xED\xA0\x80", false},      // A surrogate.
      {"\xF4\x90\x80\x80", false},  // Above U+10FFFF.
      {"\xF5\x80\x80\x80", false},
      {"\xEF\xB7\x90", false},  // Noncharacters.
      {"\xEF\xBF\xBE", false},
      {"\xF0\x9F\xBF\xBF", false},
      {"\xE2\x82", false},
  };
  // PrintToString writes unprintable bytes as escapes, which keeps a failure message readable.
  for (const auto& [text, valid] : kCases)
    EXPECT_EQ(IsStringUTF8(text), valid) << testing::PrintToString(text);
}

TEST(UtfTest, ReplacesEachIllFormedPartOnce) {
  std::u16string wide;
  // E2 82 begins a three-byte character that "a" cuts short, and both bytes together give one
  // U+FFFD. The "a" is written as \x61 because a hexadecimal escape takes in all digits that
  // follow, so "\x82a" would be read as a single escape.
  EXPECT_FALSE(UTF8ToUTF16("a\xE2\x82\x61", &wide));
  EXPECT_EQ(wide, u"a\uFFFDa");
  std::string narrow;
  EXPECT_FALSE(UTF16ToUTF8(std::u16string{0xD800}, &narrow));
  EXPECT_EQ(narrow, "\xEF\xBF\xBD");
  // `narrow` still holds the replacement from the call above. The expected text shows that a
  // conversion overwrites its output and doesn't append.
  EXPECT_TRUE(UTF16ToUTF8(u"\U0001F600", &narrow));
  EXPECT_EQ(narrow, "\xF0\x9F\x98\x80");
  // A surrogate and a value above U+10FFFF are each replaced, while the valid character between
  // them survives.
  EXPECT_FALSE(WideToUTF8(std::u32string{'a', 0xDFFF, 0x1F600, 0x110000}, &narrow));
  EXPECT_EQ(narrow, "a\xEF\xBF\xBD\xF0\x9F\x98\x80\xEF\xBF\xBD");
}

// Returns random text that often has valid UTF-8 sequences, broken sequences and percent escapes.
std::string RandomText(std::mt19937& random) {
  // The repeated "%" makes escapes likely. The digits after it can spell lead and continuation
  // bytes, and the raw bytes lie at the borders between valid and invalid sequences.
  constexpr std::string_view kBytes =
      "%%%%%%C3e2829FA0+/ \x80\x8F\x90\x9F\xA0\xBF\xBF\xC2\xDF\xE0\xE2\xED\xEF\xF0\xF1\xF4\xF5\xFF";
  std::string text(random() % 40, 0);
  // About one character in eight is an arbitrary byte, NUL included. The others come from
  // `kBytes`.
  for (char& c : text) c = random() % 8 ? kBytes[random() % kBytes.size()] : random();
  return text;
}

TEST(UtfTest, ConvertsAnyBytesLikeIcu) {
  std::mt19937 random(1);
  for (int round = 0; round < 50000; ++round) {
    const std::string text = RandomText(random);
    // UTF-16 never needs more units than UTF-8 needs bytes. The extra unit leaves room for ICU's
    // terminating NUL, also when `text` is empty.
    std::u16string expected(text.size() + 1, 0);
    int32_t length = 0, replaced = 0;
    // ICU functions return without doing anything if the error code they are given already holds a
    // failure, so it has to start as success.
    UErrorCode error = U_ZERO_ERROR;
    u_strFromUTF8WithSub(expected.data(), expected.size(), &length, text.data(), text.size(),
                         kReplacementCharacter, &replaced, &error);
    ASSERT_TRUE(U_SUCCESS(error));
    // `length` doesn't count the terminating NUL, so this cuts off the unused rest of the buffer.
    expected.resize(length);

    std::u16string wide;
    ASSERT_EQ(UTF8ToUTF16(text, &wide), replaced == 0) << testing::PrintToString(text);
    ASSERT_EQ(wide, expected) << testing::PrintToString(text);
    // The way back restores the text exactly if nothing was replaced. An ill-formed part can't
    // come back, since the output is well-formed.
    ASSERT_EQ(UTF16ToUTF8(wide) == text, replaced == 0);

    // Shuffling separates the two halves of surrogate pairs.
    std::shuffle(wide.begin(), wide.end(), random);
    // One UTF-16 unit becomes at most three bytes: a surrogate pair takes four bytes for two
    // units, and U+FFFD for a lone surrogate takes three.
    std::string back(wide.size() * 3 + 1, 0);
    u_strToUTF8WithSub(back.data(), back.size(), &length, wide.data(), wide.size(),
                       kReplacementCharacter, &replaced, &error);
    back.resize(length);
    std::string narrow;
    ASSERT_EQ(UTF16ToUTF8(wide, &narrow), replaced == 0);
    ASSERT_EQ(narrow, back);
  }
}

TEST(CodepageTest, DecodesWithReplacements) {
  // Byte 0x81 is U+00FC in code page 437.
  EXPECT_EQ(CodepageToUTF16("a\x81", "cp437"), u"a\u00FC");
  EXPECT_EQ(CodepageToUTF16("", "cp437"), u"");
  // 82 A0 is one two-byte character, and FF is replaced alone, so the "b" after it is kept. The
  // literal is split because "\xFFb" would be a single escape.
  EXPECT_EQ(CodepageToUTF16("\x82\xA0\xFF"
                            "b",
                            "Shift_JIS"),
            u"\u3042\uFFFDb");
  EXPECT_EQ(CodepageToUTF16("\xF0\x9F\x98\x80\xC3", "UTF-8"), u"\U0001F600\uFFFD");
  // An unknown encoding gives std::nullopt, which callers can tell from the empty string that
  // empty input gives.
  EXPECT_EQ(CodepageToUTF16("a", "no such encoding"), std::nullopt);
}

TEST(EscapeTest, EscapesUrlsOnce) {
  // The space becomes "%20" and "%41" stays. In "%zz" and in the cut-off "%4" the "%" starts no
  // escape, so it becomes "%25". A second pass would change nothing, as each "%" is then followed
  // by two digits.
  EXPECT_EQ(EscapeUrlKeepingEscapes("a b%41%zz%4"), "a%20b%41%25zz%254");
  EXPECT_EQ(EscapeUrlKeepingEscapes("\x7F\xC3\xA9~?/"), "%7F%C3%A9~?/");
}

TEST(EscapeTest, UnescapesWhatTheRulesAllow) {
  // Leaves out `kUnescapeReplacePlus`, so "+" stays as it is in the rows with `kAll`.
  // `kUnescapeNormal` isn't needed, because its characters are unescaped under any rules other
  // than `kUnescapeNone`.
  constexpr uint32_t kAll =
      kUnescapeSpaces | kUnescapePathSeparators | kUnescapeUrlSpecialCharacters;
  // Escapes that stay keep their spelling, as "%2f" does in lower case. "%2B+" becomes "+ ", since
  // only a literal plus turns into a space. In "%C3\xA9" the escape is followed by a raw byte, so
  // C3 is decoded alone as an invalid sequence, and the two bytes then form a character in the
  // result.
  const struct {
    const char* escaped;
    uint32_t rules;
    const char* unescaped;
  } kCases[] = {
      {"%41", kUnescapeNone, "%41"},
      {"%41%2F%20%5c", kAll, "A/ \\"},
      {"%0A%00", kAll, "%0A%00"},
      {"%2E%7E%20%2f+", kUnescapeNormal, "%2E~%20%2f+"},
      {"%2B+", kAll | kUnescapeReplacePlus, "+ "},
      {"%C3%A9%c3", kAll, "\xC3\xA9\xC3"},
      {"%C3\xA9", kAll, "\xC3\xA9"},
      {"%E2%80%AE%41", kAll, "%E2%80%AEA"},  // Right-to-left override.
      {"%F0%9F%94%92%F0%9F%94%91", kAll, "%F0%9F%94%92\xF0\x9F\x94\x91"},  // A lock and a key.
      {"%FF%80", kUnescapeNormal, "\xFF\x80"},
      {"%2%zz%", kAll, "%2%zz%"},
  };
  for (const auto& [escaped, rules, unescaped] : kCases)
    EXPECT_EQ(UnescapeURLComponent(escaped, rules), unescaped) << escaped;
}

TEST(EscapeTest, UnescapesBinaryData) {
  // The s suffix keeps the leading NUL in the expected text. "%4" is incomplete and is copied
  // unchanged.
  EXPECT_EQ(UnescapeBinaryURLComponent("%00%E2%2f+%4"), "\0\xE2/+%4"s);
  EXPECT_EQ(UnescapeBinaryURLComponent("a+b", kUnescapeReplacePlus), "a b");
  std::string text = "before";
  // The output ends up empty, although it had text before the call and a harmless "a" comes before
  // the rejected escape.
  EXPECT_FALSE(UnescapeBinaryURLComponentSafe("a%1F", false, &text));
  EXPECT_EQ(text, "");
  // Without `fail_on_path_separators` the slash is decoded. E2 alone isn't valid UTF-8 but passes,
  // because only control characters and separators are checked.
  EXPECT_TRUE(UnescapeBinaryURLComponentSafe("a%2Fb%E2+", false, &text));
  EXPECT_EQ(text, "a/b\xE2+");
  EXPECT_FALSE(UnescapeBinaryURLComponentSafe("a%5C", true, &text));
}

TEST(EscapeTest, SurvivesAnyText) {
  std::mt19937 random(2);
  for (int round = 0; round < 50000; ++round) {
    const std::string text = RandomText(random);
    // `exact` is a copy on the heap that has exactly the size of `text`. So the address sanitizer
    // notices a read past its end.
    const std::vector<char> exact(text.begin(), text.end());
    const std::string_view view(exact.data(), exact.size());
    const std::string escaped = EscapeUrlKeepingEscapes(view);
    ASSERT_TRUE(IsStringASCII(escaped));
    // Escaping must not change what the text stands for: old escapes are kept, and new ones decode
    // to the byte they replaced.
    ASSERT_EQ(UnescapeBinaryURLComponent(escaped), UnescapeBinaryURLComponent(view));
    // The values 0 to 31 cover each combination of the five rule bits. An escape of three
    // characters gives at most three back, so the result can't grow.
    ASSERT_LE(UnescapeURLComponent(view, random() % 32).size(), view.size());
  }
}

TEST(Base64Test, Encodes) {
  constexpr struct {
    // The last row reaches the two characters in which the alphabets differ. FB EF FF splits into
    // the six-bit values 62, 62, 63, 63, which are "++//" in one and "--__" in the other.
    std::string_view bytes, standard, url;
  } kCases[] = {{"", "", ""},
                {"f", "Zg==", "Zg"},
                {"fo", "Zm8=", "Zm8"},
                {"foobar", "Zm9vYmFy", "Zm9vYmFy"},
                {"\xFB\xEF\xFF\xFF", "++///w==", "--___w"}};
  for (const auto& [bytes, standard, url] : kCases) {
    EXPECT_EQ(Base64Encode(AsByteSpan(bytes)), standard);
    // Starts with text in the string to show that `Base64EncodeAppend` keeps it, whereas
    // `Base64UrlEncode` below replaces it.
    std::string text = "=";
    Base64EncodeAppend(AsByteSpan(bytes), &text);
    EXPECT_EQ(text, "=" + std::string(standard));
    Base64UrlEncode(AsByteSpan(bytes), Base64UrlEncodePolicy::kOmitPadding, &text);
    EXPECT_EQ(text, url);
  }
}

}  // namespace
}  // namespace base
