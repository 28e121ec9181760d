/*
 * Measures this library's JSON writer and reader against nlohmann-json on the same generated text.
 * `main` parses the text with both libraries and checks that they write identical output before it
 * times anything, so both sides do equal work. Writing is timed on the values parsed once at the
 * start, and reading on the text.
 */
#include <nlohmann/json.hpp>
#include <random>
#include <string>

#include "base/core/check.h"
#include "base/strings/string_number_conversions.h"
#include "base/values/json_reader.h"
#include "base/values/json_writer.h"
#include "testing/bench.h"

namespace {

// A lower bound: the list ends with the first record that reaches it.
constexpr size_t kTextSize = 4 << 20;

// Returns a list of application records, like those that the update server sends.
std::string ApplicationRecords() {
  // The fixed seed gives the same text in every run, so that results can be compared.
  std::mt19937_64 random(1);
  const auto number = [&random](int limit) { return static_cast<int>(random() % limit); };
  const auto hex = [&random](int words) {
    std::string text;
    for (; words > 0; --words) {
      const uint64_t word = random();
      text += base::HexEncodeLower({reinterpret_cast<const uint8_t*>(&word), sizeof(word)});
    }
    return text;
  };
  std::string json = "[";
  while (json.size() < kTextSize) {
    // A word has 8 bytes, or 16 digits, so an id has 32 digits and a hash 64.
    const std::string id = hex(2), hash = hex(4);
    const std::string version = std::to_string(number(200)) + ".0." + std::to_string(number(9999)) +
                                "." + std::to_string(number(300));
    if (json.size() > 1) json += ",";
    json += R"({"appid":"{)" + id + R"(}","status":"ok","version":")" + version +
            R"(","urls":["https://updates.example.com/packages/)" + id + "/" + version +
            R"(/installer.zip","http://mirror.example.com/)" + hash + R"("],"size":)" +
            std::to_string(number(2000000000)) + R"(,"hash_sha256":")" + hash +
            R"(","install_time":)" + std::to_string(number(100000)) + R"(,"priority":)" +
            std::to_string(number(10)) + R"(,"required":true})";
  }
  return json + "]";
}

}  // namespace

int main() {
  const std::string text = ApplicationRecords();
  const auto value = base::JSONReader::Read(text, base::kJsonParseStrict);
  const auto other_value = nlohmann::json::parse(text);
  // `dump` sorts the keys, which the records don't, so the outputs match only if `WriteJson` sorts
  // them too.
  CHECK(base::WriteJson(*value) == other_value.dump());

  std::puts("Writing:");
  testing::CompareWith(
      "nlohmann-json", [&] { CHECK(base::WriteJson(*value)); }, [&] { other_value.dump(); });
  std::puts("Reading:");
  testing::CompareWith(
      "nlohmann-json", [&] { CHECK(base::JSONReader::Read(text, base::kJsonParseStrict)); },
      [&] { CHECK(nlohmann::json::parse(text).is_array()); });
}
