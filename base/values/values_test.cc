/*
 * Tests `Value` and its containers by building small trees and comparing them with expected ones.
 * Expected dictionaries are mostly built by chaining `Set` on a temporary, and literals such as 5
 * or "kept" turn into a `Value` before they are compared. The death tests at the end cover calls
 * that end the process.
 */
#include "base/values/values.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>
#include <sstream>

#include "testing/output.h"

namespace base {
namespace {

using Dict = Value::Dict;
using List = Value::List;

// The brackets keep an empty key visible: it prints as "[]".
std::string KeysOf(const Dict& dict) {
  std::string keys;
  for (auto [key, value] : dict) keys += "[" + key + "]";
  return keys;
}

List ListOf(int first, int second) {
  List list;
  list.Append(first);
  list.Append(second);
  return list;
}

TEST(ValueTest, DictionaryKeepsItsKeysUniqueAndInByteOrder) {
  Dict dict;
  // The second "a" replaces the first. "B" (0x42) comes before "a" (0x61), and the key that starts
  // with 0xC3 comes last only because bytes compare as unsigned.
  for (const char* key : {"a", "aa", "\xC3\xA9", "", "B", "a"}) dict.Set(key, key);
  EXPECT_EQ(KeysOf(dict), "[][B][a][aa][\xC3\xA9]");

  std::vector<Dict::Member> members;
  for (const char* key : {"b", "a", "b", "c", "a", "b"}) {
    // `size()` is read before the member is added, so each value is its position: b0, a1, b2, c3,
    // a4, b5. The last a, b and c hold 4, 5 and 3.
    members.emplace_back(key, std::make_unique<Value>(static_cast<int>(members.size())));
  }
  EXPECT_EQ(Dict(std::move(members)), Dict().Set("a", 4).Set("b", 5).Set("c", 3));
}

TEST(ValueTest, PointersToValuesOutliveOtherKeys) {
  Dict dict;
  Value* kept = dict.Set("m", "text");
  // These 25 insertions make the vector grow and shift, and the removal of "a" to "l" below moves
  // "m" to the front. Only the owning pointers move, so `kept` must still be the address that
  // `Find` returns.
  for (char key = 'a'; key <= 'z'; ++key) {
    if (key != 'm') dict.Set(std::string(1, key), 1);
  }
  for (char key = 'a'; key < 'm'; ++key) EXPECT_TRUE(dict.Remove(std::string(1, key)));
  EXPECT_EQ(dict.Find("m"), kept);
  EXPECT_EQ(*kept, "text");
}

TEST(ValueTest, FindsOnlyTheTypeAskedFor) {
  const Dict dict = Dict()
                        .Set("bool", true)
                        .Set("int", 3)
                        .Set("double", 3.0)
                        .Set("string", "3")
                        .Set("dict", Dict())
                        .Set("list", List());
  for (auto [key, value] : dict) {
    EXPECT_EQ(dict.FindBool(key).has_value(), key == "bool") << key;
    EXPECT_EQ(dict.FindInt(key).has_value(), key == "int") << key;
    EXPECT_EQ(dict.FindDouble(key).has_value(), key == "double" || key == "int") << key;
    EXPECT_EQ(dict.FindString(key) != nullptr, key == "string") << key;
    EXPECT_EQ(dict.FindDict(key) != nullptr, key == "dict") << key;
    EXPECT_EQ(dict.FindList(key) != nullptr, key == "list") << key;
  }
  EXPECT_EQ(dict.FindDouble("int"), 3.0);
  EXPECT_FALSE(dict.FindInt("absent"));
}

TEST(ValueTest, EqualityComparesTypeAndContent) {
  EXPECT_NE(Value(1), Value(1.0));
  EXPECT_NE(Value(0), Value(false));
  EXPECT_EQ(Value(0.0), Value(-0.0));
  EXPECT_NE(Value(ListOf(1, 2)), Value(ListOf(2, 1)));
  EXPECT_NE(Dict().Set("a", 1), Dict().Set("b", 1));

  const Value tree(Dict()
                       .Set("binary", Value(Value::Type::kBinary))
                       .Set("none", Value())
                       .Set("list", ListOf(1, 2))
                       .Set("dict", Dict().Set("a", "text").Set("b", 0.5)));
  EXPECT_EQ(tree.Clone(), tree);
}

TEST(ValueTest, MovedFromValueKeepsItsTypeAndIsEmpty) {
  Value text("a text too long to be held inline in a string object");
  Value dict(Dict().Set("a", 1));
  Value number(5);
  const Value to_text = std::move(text), to_dict = std::move(dict), to_number = std::move(number);
  EXPECT_EQ(text, "");
  EXPECT_EQ(dict, Value(Value::Type::kDict));
  EXPECT_EQ(number, 5);
}

TEST(ValueTest, PartReplacesTheWholeItBelongsTo) {
  const auto nested = [] {
    List list;
    list.Append(Dict().Set("a", Dict().Set("b", "kept")));
    return Value(std::move(list));
  };

  Value value = nested();
  // The element lies in the list that it replaces, so its content must be saved before the list is
  // destroyed.
  value = std::move(value.GetList()[0]);
  EXPECT_EQ(value.GetDict(), Dict().Set("a", Dict().Set("b", "kept")));

  Dict& dict = value.GetDict();
  dict = std::move(*dict.FindDict("a"));
  EXPECT_EQ(dict, Dict().Set("b", "kept"));

  dict.Set("a", nested());
  // The argument is moved into the parameter of `Set` before the list at "a" is overwritten. That
  // list was [{a: {b: "kept"}}], so its last element gives the path "a.a.b".
  dict.Set("a", std::move(dict.FindList("a")->back()));
  EXPECT_EQ(*dict.FindByDottedPath("a.a.b"), "kept");

  List outer;
  outer.Append(ListOf(1, 2));
  outer = std::move(outer[0].GetList());
  EXPECT_EQ(outer, ListOf(1, 2));
}

TEST(ValueTest, EnsureDictKeepsADictionaryAndReplacesAnythingElse) {
  Dict dict = Dict().Set("number", 1).Set("dict", Dict().Set("kept", 1));
  for (const char* key : {"number", "dict", "absent"}) dict.EnsureDict(key).Set("added", 2);
  EXPECT_EQ(dict, Dict()
                      .Set("absent", Dict().Set("added", 2))
                      .Set("dict", Dict().Set("added", 2).Set("kept", 1))
                      .Set("number", Dict().Set("added", 2)));
}

TEST(ValueTest, DottedPathsLeadThroughDictionariesOnly) {
  Dict dict;
  ASSERT_TRUE(dict.SetByDottedPath("a.b", 1));
  // The last dot is dropped, and the empty part between the two dots is a key of its own, so 2
  // ends up under "a", "" and "c".
  ASSERT_TRUE(dict.SetByDottedPath("a..c.", 2));
  ASSERT_TRUE(dict.SetByDottedPath("list", ListOf(1, 2)));
  EXPECT_EQ(
      dict,
      Dict().Set("a", Dict().Set("b", 1).Set("", Dict().Set("c", 2))).Set("list", ListOf(1, 2)));
  EXPECT_EQ(*dict.FindByDottedPath("a.b"), 1);
  EXPECT_EQ(*dict.FindByDottedPath("a.b."), 1);
  EXPECT_EQ(dict.FindByDottedPath("a.x.b"), nullptr);
  EXPECT_EQ(dict.FindByDottedPath("list.b"), nullptr);

  const Dict before = dict.Clone();
  EXPECT_EQ(dict.SetByDottedPath("a.b.c", 3), nullptr);
  // Removal doesn't drop the last dot, so it looks for a dictionary at "b", finds the number 1 and
  // gives up.
  EXPECT_FALSE(dict.RemoveByDottedPath("a.b."));
  EXPECT_FALSE(dict.RemoveByDottedPath("a.x"));
  EXPECT_EQ(dict, before);
}

TEST(ValueTest, RemovingByDottedPathRemovesWhatBecomesEmpty) {
  Dict dict = Dict().Set("c", 2);
  dict.SetByDottedPath("a.b.c", 1);
  dict.SetByDottedPath("a.b.d", 1);
  // b still holds d, so it stays. Taking d out next empties b and then a, and only c is left.
  EXPECT_TRUE(dict.RemoveByDottedPath("a.b.c"));
  EXPECT_EQ(dict.ExtractByDottedPath("a.b.d"), 1);
  EXPECT_EQ(dict, Dict().Set("c", 2));
}

TEST(ValueTest, NonFiniteNumbersAreReportedAndBecomeZero) {
  for (double number :
       {std::numeric_limits<double>::quiet_NaN(), -std::numeric_limits<double>::infinity()}) {
    EXPECT_THAT(testing::StderrOf([&] { EXPECT_EQ(Value(number), 0.0); }),
                testing::HasSubstr("Non-finite"));
  }
}

TEST(ValueTest, WideNumbersAreKeptAsText) {
  const Value lowest = Int64ToValue(std::numeric_limits<int64_t>::min());
  EXPECT_EQ(lowest, "-9223372036854775808");
  EXPECT_EQ(ValueToInt64(lowest), std::numeric_limits<int64_t>::min());
  // An int, a text with a space after the number, and one more than the largest `int64_t`.
  for (const Value& other : {Value(5), Value("5 "), Value("9223372036854775808")})
    EXPECT_FALSE(ValueToInt64(&other));
  EXPECT_FALSE(ValueToInt64(nullptr));
}

TEST(ValueTest, TypesHaveNames) {
  std::ostringstream out;
  // 9 is past the last type, whose number is 7. The cast is defined, since `Type` has the fixed
  // underlying type `uint8_t`.
  for (int tag : {0, 1, 2, 3, 4, 5, 6, 7, 9}) out << static_cast<Value::Type>(tag) << ",";
  EXPECT_EQ(out.str(),
            "null,boolean,integer,double,string,binary,dictionary,list,Invalid Type (index = 9),");
}

TEST(ValueDeathTest, WrongTypesAndIndexesEndTheProcess) {
  EXPECT_DEATH(Value("1").GetInt(), "");
  EXPECT_DEATH(Value(List()).TakeDict(), "");
  EXPECT_DEATH(List().back(), "");
  EXPECT_DEATH(ListOf(1, 2)[2], "");
  EXPECT_DEATH(Value(static_cast<const char*>(nullptr)), "");
}

}  // namespace
}  // namespace base
