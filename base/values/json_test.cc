/*
 * Runs JSON text through the reader and then the writer, and compares what comes out with literal
 * text or with the place of an error. The tables of cases go through `ReadAndWrite`, so that one
 * string can state either outcome. Values that text can't express, such as binary values or lists
 * nested too deep for the reader, are built by hand. A randomized test damages a long text and
 * checks that whatever is still accepted survives a round trip. The tests share constants and
 * helpers but no state, so they can run in any order.
 */
#include <gtest/gtest.h>

#include <random>
#include <string>
#include <string_view>

#include "base/values/json_reader.h"
#include "base/values/json_writer.h"

namespace base {
namespace {

using std::string_literals::operator""s;

// The sum of the six option bits, 1 + 2 + 4 + 8 + 16 + 32. A new option must be added here too, or
// the tests below neither combine it with the others nor draw it at random.
constexpr int kAllOptions = 63;

// A count of zero or less gives an empty string.
std::string Repeated(int count, std::string_view text) {
  std::string result;
  for (; count > 0; --count) result += text;
  return result;
}

// `Nested(2, "{}")` gives "[[{}]]". An `innermost` that is itself a list or dictionary adds its
// own levels to `levels`.
std::string Nested(int levels, std::string_view innermost = "") {
  return Repeated(levels, "[") + std::string(innermost) + Repeated(levels, "]");
}

// Reads `json` and writes the result as JSON again. Returns this text, or the place of the error in
// `json` as "line:column".
std::string ReadAndWrite(std::string_view json, int options, int max_depth = kJsonMaxDepth) {
  // Reading and writing get the same `max_depth`, so a text that is accepted but can't be written
  // shows up as a mismatch.
  const auto result = JSONReader::ReadWithError(json, options, max_depth);
  if (const auto* error = std::get_if<JSONReader::Error>(&result)) {
    // The message repeats the place for people. This keeps it in step with the two numeric fields.
    EXPECT_TRUE(error->message.ends_with(" at line " + std::to_string(error->line) + " column " +
                                         std::to_string(error->column)))
        << error->message;
    return std::to_string(error->line) + ":" + std::to_string(error->column);
  }
  // The fallback isn't JSON and isn't a place either, so it can't equal an expected result by
  // accident.
  return WriteJson(std::get<Value>(result), max_depth).value_or("cannot be written");
}

// `result` is either the JSON that is written back or the place of the error, as `ReadAndWrite`
// returns it.
struct Case {
  std::string json;
  std::string result;
};

TEST(JsonTest, ReadsStrictJsonAndWritesItBack) {
  // Some results need a second look. A byte-order mark takes up no column, so a text with nothing
  // after it fails at 1:1. 9007199254740993 is 2^53 + 1, which no double can hold, so it comes
  // back as 2^53. A number out of range is reported just after its last digit: "1e999" has five
  // bytes and fails at 1:6. The string with a zero byte needs the suffix `s`, because a plain
  // literal would end at that byte.
  const Case kCases[] = {
      // White space, and texts that consist of a single value.
      {" null ", "null"},
      {"true", "true"},
      {"\"a\"", "\"a\""},
      {"\t[ 1 ,\r\n{ \"a\" : false } ] ", "[1,{\"a\":false}]"},
      {"\xEF\xBB\xBF{}", "{}"},
      {"", "1:1"},
      {"\xEF\xBB\xBF", "1:1"},
      {"\xEF\xBB", "1:1"},
      {"nul", "1:1"},
      {"1 2", "1:3"},
      {"\v1", "1:1"},
      {"{}}", "1:3"},

      // Ints and doubles.
      {"2147483647", "2147483647"},
      {"2147483648", "2147483648.0"},
      {"-2147483648", "-2147483648"},
      {"-2147483649", "-2147483649.0"},
      {"9007199254740993", "9.007199254740992e+15"},
      {"18446744073709551615", "1.8446744073709552e+19"},
      {"100000000000000000000000000", "1e+26"},
      {"1.0", "1.0"},
      {"1e2", "100.0"},
      {"1E+2", "100.0"},
      {"1.5e-7", "1.5e-7"},
      {"0.1", "0.1"},
      {"123456789.125", "123456789.125"},
      {"-0", "0"},
      {"-0.0", "-0.0"},
      {"1.7976931348623157e308", "1.7976931348623157e+308"},
      {"1e-999", "0.0"},
      {"1e999", "1:6"},
      {"-1e999", "1:7"},
      {Repeated(400, "9"), "1:401"},
      {"01", "1:2"},
      {"+1", "1:1"},
      {"-", "1:2"},
      {"1.", "1:3"},
      {".5", "1:1"},
      {"1e+", "1:4"},
      {"0x10", "1:2"},
      {"NaN", "1:1"},

      // Lists and dictionaries.
      {"[]", "[]"},
      {"[[],{}]", "[[],{}]"},
      {"{\"b\":1,\"a\":2,\"\":3,\"B\":4}", "{\"\":3,\"B\":4,\"a\":2,\"b\":1}"},
      {"{\"a\":1,\"b\":2,\"a\":[],\"a\":3}", "{\"a\":3,\"b\":2}"},
      {"{\"a\":1,\"\\u0061\":2}", "{\"a\":2}"},
      {"[1,]", "1:4"},
      {"[,]", "1:2"},
      {"[1 2]", "1:4"},
      {"{\"a\":1,}", "1:8"},
      {"{\"a\"}", "1:5"},
      {"{a:1}", "1:2"},
      {"{\n\n  \"a\": x}", "3:8"},
      {"[1}", "1:3"},
      {"[", "1:2"},

      // Strings.
      {R"("\"\\\/\b\f\n\r\t")", R"("\"\\/\b\f\n\r\t")"},
      {R"("a long text, longer than a word, with \u0041 in it")",
       "\"a long text, longer than a word, with A in it\""},
      {R"("\u0000\u001f\u007F<>&\u2028\u2029")", "\"\\u0000\\u001F\x7F\\u003C>&\\u2028\\u2029\""},
      {R"("\u00e9\u20AC\uD83D\uDE00\uFFFF")", "\"\u00e9\u20ac\U0001F600\xEF\xBF\xBF\""},
      {"\"\u00e9\u20ac\U0001F600\"", "\"\u00e9\u20ac\U0001F600\""},
      {"\"\0\""s, "1:2"},
      {"\"12345678\t\"", "1:10"},
      {"\"\n\"", "1:2"},
      {R"("\uD83D")", "1:8"},
      {R"("\uDE00\uD83D")", "1:8"},
      {R"("\u00g0")", "1:6"},
      {R"("\x41")", "1:3"},
      {R"("\v")", "1:3"},
      {"\"\xFF\"", "1:2"},
      {"\"\xC0\x80\"", "1:2"},
      {"\"\xED\xA0\x80\"", "1:2"},
      {"\"abc", "1:5"},
      {"\"abc\\", "1:6"},
      {"'a'", "1:1"},

      {"/**/1", "1:1"},
      {"1//", "1:2"},
  };
  for (const auto& [json, result] : kCases)
    EXPECT_EQ(ReadAndWrite(json, kJsonParseStrict), result) << json;
}

TEST(JsonTest, OptionsRelaxTheGrammar) {
  // Each text needs exactly the option beside it: it must be read with that option alone and
  // refused with the five others together.
  const struct {
    int option;
    std::string json;
    std::string result;
  } kCases[] = {
      {kJsonAllowTrailingCommas, "[1,]", "[1]"},
      {kJsonAllowTrailingCommas, "{\"a\":1 , }", "{\"a\":1}"},

      {kJsonReplaceInvalidCharacters, "\"a\xE2\x82z\xFF\"", "\"a\uFFFDz\uFFFD\""},
      {kJsonReplaceInvalidCharacters, R"("\uDE00\uD83D\uD83D\uDE00\uD83Dz")",
       "\"\uFFFD\uFFFD\U0001F600\uFFFDz\""},

      {kJsonAllowComments, "/* a **/ [ // b ]\n1/**/,2]//", "[1,2]"},
      {kJsonAllowComments, "{/**/\"a\"/**/:/**/1/**/}", "{\"a\":1}"},

      {kJsonAllowVerticalTabEscape, R"("\v")", "\"\\u000B\""},
      {kJsonAllowHexEscape, R"("\x41\xe9")", "\"A\u00e9\""},
      {kJsonAllowNewlinesInStrings, "\"\r\n\"", "\"\\r\\n\""},
  };
  for (const auto& [option, json, result] : kCases) {
    EXPECT_EQ(ReadAndWrite(json, option), result) << json;
    // For `kJsonAllowComments`, for example, this is 63 & ~4 = 59. It shows that no other option
    // lets the text through.
    EXPECT_FALSE(JSONReader::Read(json, kAllOptions & ~option)) << json;
    // `kJsonParseExtensions` is 4 + 16 + 32 = 52. So comments (4) count as an extension, and
    // trailing commas (1) don't.
    const bool is_extension = kJsonParseExtensions & option;
    EXPECT_EQ(JSONReader::Read(json, kJsonParseExtensions).has_value(), is_extension) << json;
  }

  const Case kStillWrong[] = {
      {"[,]", "1:2"},  {"[1,,]", "1:4"},    {"{,}", "1:2"},    {"1/", "1:2"},
      {"1/*/", "1:2"}, {R"("\x4")", "1:5"}, {"\"\t\"", "1:2"},
  };
  for (const auto& [json, place] : kStillWrong)
    EXPECT_EQ(ReadAndWrite(json, kAllOptions), place) << json;
}

TEST(JsonTest, WhateverIsNotTooDeepToReadCanBeWritten) {
  // With the default depth, 199 levels are accepted. An empty dictionary may stand one level
  // deeper, but an empty list may not: the 200th bracket is the error.
  EXPECT_EQ(ReadAndWrite(Nested(199), 0), Nested(199));
  EXPECT_EQ(ReadAndWrite(Nested(199, "{}"), 0), Nested(199, "{}"));
  EXPECT_EQ(ReadAndWrite(Nested(200), 0), "1:200");
  // The dictionary opens in column 200 and its key takes columns 201 to 203. The error is at the
  // colon, when it is clear that the dictionary isn't empty.
  EXPECT_EQ(ReadAndWrite(Nested(199, "{\"a\":1}"), 0), "1:204");
  EXPECT_EQ(ReadAndWrite("[{}]", 0, 2), "[{}]");
  EXPECT_EQ(ReadAndWrite("[[]]", 0, 2), "1:2");

  // The reader would refuse such a text, so the value is built from the inside out. One list
  // wrapped 199 times makes 200 levels, one more than the writer allows. Its first element has 199
  // levels and can be written.
  Value too_deep(Value::Type::kList);
  for (int level = 1; level < 200; ++level) {
    Value::List list;
    // Moving avoids a copy of the whole tree at each level. `too_deep` gets a new value right
    // after this, before it is used again.
    list.Append(std::move(too_deep));
    too_deep = std::move(list);
  }
  EXPECT_EQ(WriteJson(too_deep), std::nullopt);
  EXPECT_NE(WriteJson(too_deep.GetList()[0]), std::nullopt);
}

// The reader must refuse damaged text, or read it as a value that can be written and read back
// unchanged.
TEST(JsonTest, SurvivesDamagedText) {
  // Holds many kinds of syntax at once, so that a small change can hit any of them: a byte-order
  // mark, both kinds of comments, numbers, an escaped surrogate pair, a hexadecimal escape and a
  // raw line feed. The "//" within the last string must not start a comment.
  const std::string text =
      "\xEF\xBB\xBF/*c*/{\"a\":[1,-2.5e+3,true,null,{\"\\u00e9\\uD83D\\uDE00\":\"\u00e9\\x41\n\"}],"
      "\"long key of a member\":\"https://example.com/\u20ac\"} // end";
  const auto check = [](const std::string& damaged, int options) {
    // `exact` is a copy on the heap that has exactly the size of `damaged`. So the address
    // sanitizer notices a read past its end.
    const std::vector<char> exact(damaged.begin(), damaged.end());
    // The view covers the exact bytes, with no zero byte after them as there would be in a
    // `std::string`.
    const auto value = JSONReader::Read({exact.data(), exact.size()}, options);
    if (!value) return;
    const auto written = WriteJson(*value);
    // A failed assertion leaves only this lambda, not the test, so later texts are still checked.
    ASSERT_TRUE(written) << damaged;
    // The writer uses none of the extensions, so strict reading must do, whatever `options` were
    // needed for the damaged text.
    EXPECT_EQ(JSONReader::Read(*written, kJsonParseStrict), value) << damaged;
  };
  // Cuts the text after every byte, also in the middle of characters and escapes. The bound
  // includes the empty and the whole text.
  for (size_t length = 0; length <= text.size(); ++length)
    check(text.substr(0, length), kAllOptions);

  // The fixed seed makes a failure repeatable.
  std::mt19937 random(1);
  // Mostly bytes that mean something in JSON. The last three are an incomplete UTF-8 sequence and
  // a byte that never occurs in UTF-8.
  constexpr std::string_view kBytes = "{}[]\",:/*\\ux0e-.1\n \xE2\x82\xFF";
  for (int round = 0; round < 50000; ++round) {
    std::string damaged = text;
    for (int changes = 1 + random() % 4; changes > 0; --changes) {
      const size_t position = random() % damaged.size();
      // Replaces zero, one or two bytes with one, so the text grows, keeps its length or shrinks.
      // It can't become empty, which would make the modulo above divide by zero.
      damaged.replace(position, random() % 3, 1, kBytes[random() % kBytes.size()]);
    }
    // Draws any combination of options, from 0 to 63.
    check(damaged, random() % (kAllOptions + 1));
  }
}

TEST(JsonTest, WritesIntegralDoublesAsIntegersOnRequest) {
  // The last two rows mark the limits: 2^63 is one more than the largest signed integer of 64
  // bits, while -2^63 is the smallest one. Negative zero loses its sign as an integer.
  constexpr struct {
    double number;
    const char* text;
    const char* text_as_integer;
  } kCases[] = {
      {1.0, "1.0", "1"},
      {-0.0, "-0.0", "0"},
      {0.5, "0.5", "0.5"},
      {1e21, "1e+21", "1e+21"},
      {1e15, "1e+15", "1000000000000000"},
      {0x1p63, "9.223372036854776e+18", "9.223372036854776e+18"},
      {-0x1p63, "-9.223372036854776e+18", "-9223372036854775808"},
  };
  for (const auto& [number, text, text_as_integer] : kCases) {
    std::string json;
    EXPECT_TRUE(JSONWriter::Write(Value(number), &json));
    EXPECT_EQ(json, text);
    EXPECT_TRUE(
        JSONWriter::WriteWithOptions(Value(number), kJsonWriteIntegralDoublesAsIntegers, &json));
    EXPECT_EQ(json, text_as_integer);
  }
}

TEST(JsonTest, BinaryValuesAreLeftOutOrRefused) {
  // Binary values stand first and last in the dictionary and first in the list. So a comma written
  // for a member that is left out would show.
  Value::List list;
  list.Append(Value(Value::Type::kBinary));
  list.Append(1);
  const Value value(Value::Dict()
                        .Set("a", Value(Value::Type::kBinary))
                        .Set("b", std::move(list))
                        .Set("c", Value(Value::Type::kBinary)));
  std::string json;
  EXPECT_FALSE(JSONWriter::Write(value, &json));
  EXPECT_TRUE(JSONWriter::WriteWithOptions(value, kJsonWriteOmitBinaryValues, &json));
  EXPECT_EQ(json, "{\"b\":[1]}");
  // At the top there is nothing to leave the value out of. Writing succeeds with an empty text,
  // which isn't JSON.
  EXPECT_TRUE(
      JSONWriter::WriteWithOptions(Value(Value::Type::kBinary), kJsonWriteOmitBinaryValues, &json));
  EXPECT_EQ(json, "");
}

TEST(JsonTest, PrettyPrintBreaksLinesInDictionariesOnly) {
  // `json` must be valid, because the result of reading is dereferenced unchecked.
  const auto pretty = [](std::string_view json) {
    std::string text;
    EXPECT_TRUE(
        JSONWriter::WriteWithOptions(*JSONReader::Read(json, 0), kJsonWritePrettyPrint, &text));
    return text;
  };
  // Only dictionaries add to the indentation. "b" is within two dictionaries and a list, and so
  // gets 2 * 3 = 6 spaces.
  EXPECT_EQ(pretty(R"({"a":[1,{"b":2,"c":{}}]})"),
            "{\n"
            "   \"a\": [ 1, {\n"
            "      \"b\": 2,\n"
            "      \"c\": {\n"
            "      }\n"
            "   } ]\n"
            "}\n");
  EXPECT_EQ(pretty("{}"), "{\n}\n");
  // One space follows the opening bracket and one precedes the closing one, even with nothing
  // between them.
  EXPECT_EQ(pretty("[]"), "[  ]\n");
}

TEST(JsonTest, EscapingReportsIllFormedText) {
  // The text that is already there must stay, since escaping appends.
  std::string text = "x";
  EXPECT_TRUE(EscapeJSONString("a<\n", /*put_in_quotes=*/false, &text));
  EXPECT_EQ(text, "xa\\u003C\\n");
  // The two bytes are the start of a character of three bytes. Together they become one U+FFFD,
  // and the "z" after them is kept.
  EXPECT_FALSE(EscapeJSONString("\xE2\x82z", /*put_in_quotes=*/true, &text));
  EXPECT_EQ(text, "xa\\u003C\\n\"\uFFFDz\"");
  // For `WriteJson`, ill-formed text in a value isn't an error.
  EXPECT_EQ(WriteJson(Value("\xFF")), "\"\uFFFD\"");
}

TEST(JsonTest, ReadDictWantsADictionaryAtTheTop) {
  EXPECT_EQ(JSONReader::ReadDict("{\"a\":1}", 0), Value::Dict().Set("a", 1));
  // A valid text of another type and a broken text give the same result, so callers can't tell
  // them apart.
  EXPECT_FALSE(JSONReader::ReadDict("[]", 0));
  EXPECT_FALSE(JSONReader::ReadDict("{", 0));
}

}  // namespace
}  // namespace base
