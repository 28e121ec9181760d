#include "components/exe_delta/disassembler_dex.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <iterator>
#include <map>
#include <string>
#include <string_view>

#include "components/exe_delta/exe_delta_apply.h"
#include "components/exe_delta/testing/format_checks.h"
#include "components/exe_delta/testing/log_capture.h"
#include "components/exe_delta/testing/patch_writer.h"

namespace exe_delta {
namespace {

using testing::Bytes;
using Dex = DisassemblerDex;

constexpr uint32_t kNone = 0xFFFFFFFF;

// Builds a small DEX file with references of every type. It has `added` + 3 items of each kind. The
// additional items come first, so all indices and offsets depend on `added`.
class DexBuilder {
 public:
  explicit DexBuilder(uint32_t added) : added_(added), count_(added + 3) {}

  Bytes Build() {
    Reserve(0, 112);
    const uint32_t strings = AddTable(Dex::kStringIds, 4);
    const uint32_t types = AddTable(Dex::kTypeIds, 4);
    const uint32_t protos = AddTable(Dex::kProtoIds, 12);
    const uint32_t fields = AddTable(Dex::kFieldIds, 8);
    const uint32_t methods = AddTable(Dex::kMethodIds, 8);
    const uint32_t classes = AddTable(Dex::kClassDefs, 32);
    const uint32_t call_sites = AddTable(Dex::kCallSiteIds, 4);
    const uint32_t handles = AddTable(Dex::kMethodHandles, 8);
    code_ = AddItems(Dex::kCodeItems, [&](uint32_t i) { AddCode(i); });
    const Offsets type_lists = AddItems(Dex::kTypeLists, [&](uint32_t i) {
      Append32(2);
      Append16(i);
      Append16(added_);
    });
    const Offsets annotations = AddItems(0x2004, [&](uint32_t i) { AppendText("annotation", i); });
    const Offsets sets = AddItems(Dex::kAnnotationSets, [&](uint32_t i) {
      Append32(1);
      Append32(annotations[i]);
    });
    const Offsets set_lists = AddItems(Dex::kAnnotationSetRefLists, [&](uint32_t i) {
      Append32(1);
      Append32(sets[i]);
    });
    const Offsets directories = AddItems(Dex::kAnnotationsDirectories, [&](uint32_t i) {
      for (const uint32_t value : {sets[i], 1u, 1u, 1u}) Append32(value);
      for (const uint32_t value : {i, sets[i], i, sets[i], i, set_lists[i]}) Append32(value);
    });
    const Offsets class_data = AddItems(0x2000, [&](uint32_t i) { AppendText("class data", i); });
    const Offsets texts = AddItems(0x2002, [&](uint32_t i) { AppendText("text", i); });
    const Offsets arrays = AddItems(0x2005, [&](uint32_t i) { AppendText("array", i); });

    for (uint32_t i = 0; i < count_; ++i) {
      Put(strings + 4 * i, {texts[i]});
      Put(types + 4 * i, {i});
      Put(protos + 12 * i, {i, i, i == added_ ? 0 : type_lists[i]});
      Put(fields + 8 * i, {i | added_ << 16, i});
      Put(methods + 8 * i, {i | i << 16, i});
      Put(classes + 32 * i, {i, 1, i == added_ ? kNone : i, type_lists[i], i, directories[i],
                             class_data[i], arrays[i]});
      Put(call_sites + 4 * i, {arrays[i]});
      Put(handles + 8 * i, {i % 2 ? 3u : 8u, i});
    }
    AddHeaderAndMap();
    return file_;
  }

  // The offsets of the code items in the file that `Build` has returned.
  const std::vector<uint32_t>& code() const { return code_; }

 private:
  using Offsets = std::vector<uint32_t>;

  uint32_t Reserve(uint16_t type, size_t size) {
    const auto offset = static_cast<uint32_t>(file_.size());
    file_.resize(offset + size);
    if (type) map_.push_back({type, count_, offset});
    return offset;
  }
  uint32_t AddTable(Dex::ItemType type, size_t item_size) {
    return Reserve(type, count_ * item_size);
  }

  template <typename Add>
  Offsets AddItems(uint16_t type, const Add& add) {
    Align();
    Reserve(type, 0);
    Offsets offsets;
    for (uint32_t i = 0; i < count_; ++i) {
      Align();
      offsets.push_back(static_cast<uint32_t>(file_.size()));
      add(i);
    }
    return offsets;
  }

  void AddCode(uint32_t i) {
    const uint16_t index = static_cast<uint16_t>(i);
    // Branches skip `added_` instructions that do nothing, so their distances depend on `added_`.
    const uint16_t distance = static_cast<uint16_t>(1 + added_);
    std::vector<uint16_t> units = {
        0x001A,
        index,  // const-string
        0x001B,
        index,
        0,  // const-string/jumbo
        0x001C,
        index,  // const-class
        0x0052,
        index,  // iget
        0x006E,
        index,
        0,  // invoke-virtual
        0x00FA,
        index,
        0,
        index,  // invoke-polymorphic
        0x00FC,
        index,
        0,  // invoke-custom
        0x00FE,
        index,  // const-method-handle
        0x00FF,
        index,  // const-method-type
        0x0038,
        uint16_t(distance + 8),  // if-eqz
        0x002A,
        uint16_t(distance + 6),
        0,  // goto/32
        0x0026,
        uint16_t(distance + 4),
        0,                                            // fill-array-data
        static_cast<uint16_t>(0x28 | distance << 8),  // goto
    };
    units.insert(units.end(), added_, 0);
    // The instruction return-void, followed by the data of the array.
    units.insert(units.end(), {0x000E, 0x0300, 1, 4, 0, 0xEEEE, 0xEEEE});
    const bool has_handler = i == added_;
    for (const uint16_t value : {1, 1, 0, has_handler ? 1 : 0}) Append16(value);
    Append32(0);
    Append32(static_cast<uint32_t>(units.size()));
    for (const uint16_t unit : units) Append16(unit);
    if (!has_handler) return;
    Align();
    file_.insert(file_.end(), 8, 0);
    // Two lists of exception handlers. The first has a handler for all exceptions. The second has
    // one for a certain type of exception and one for all others.
    file_.insert(file_.end(), {2, 0, 7, 0x7F, 0, 5, 6});
  }

  void AddHeaderAndMap() {
    Align();
    const auto map = static_cast<uint32_t>(file_.size());
    Append32(static_cast<uint32_t>(map_.size()));
    for (const auto& [type, size, offset] : map_) {
      for (const uint32_t value : {uint32_t{type}, size, offset}) Append32(value);
    }
    std::ranges::copy(std::string_view("dex\n039\0", 8), file_.begin());
    Put(32, {static_cast<uint32_t>(file_.size())});
    Put(52, {map});
  }

  void Align() { file_.resize((file_.size() + 3) / 4 * 4); }
  void Append16(uint32_t value) {
    file_.push_back(static_cast<uint8_t>(value));
    file_.push_back(static_cast<uint8_t>(value >> 8));
  }
  void Append32(uint32_t value) {
    Append16(value);
    Append16(value >> 16);
  }
  void AppendText(const char* text, uint32_t i) {
    // Every file has at least three items of each kind. The additional items get negative numbers,
    // so that these three have the same texts in all files.
    const std::string whole = text + std::to_string(int(i) - int(added_)) + " of this file";
    file_.insert(file_.end(), whole.begin(), whole.end());
  }
  void Put(uint32_t offset, const std::vector<uint32_t>& values) {
    for (const uint32_t value : values) {
      MutableByteView(file_).Write<uint32_t>(offset, value);
      offset += 4;
    }
  }

  struct MapItem {
    uint16_t type;
    uint32_t size;
    uint32_t offset;
  };

  const uint32_t added_;
  const uint32_t count_;
  Bytes file_;
  std::vector<MapItem> map_;
  Offsets code_;
};

TEST(DisassemblerDexTest, ReadsReferencesOfEveryType) {
  const Bytes image = DexBuilder(2).Build();
  const auto dex = MakeDisassemblerOfType(image, ExecutableType::kDex);
  ASSERT_TRUE(dex);
  EXPECT_EQ(dex->GetDescription(), "DEX (version 39)");
  // Patches rely on these types, on their order and on their pools. The file has five items of most
  // kinds. Two types have only four references, because one class has no superclass, and one
  // prototype has no parameters.
  constexpr struct {
    PoolTag pool;
    uint32_t width;
    size_t count;
    Reference first;
  } kTypes[] = {
      {0, 4, 5, {132, 112}},   {0, 4, 5, {152, 112}},   {0, 4, 5, {216, 112}},
      {0, 4, 5, {256, 112}},   {0, 4, 5, {308, 112}},   {0, 2, 5, {530, 112}},
      {0, 4, 5, {534, 112}},   {1, 4, 5, {156, 132}},   {1, 2, 5, {212, 132}},
      {1, 2, 5, {214, 140}},   {1, 2, 5, {252, 132}},   {1, 4, 5, {292, 132}},
      {1, 4, 4, {300, 132}},   {1, 2, 10, {1032, 132}}, {1, 2, 5, {540, 132}},
      {2, 2, 10, {558, 152}},  {2, 2, 5, {254, 152}},   {3, 2, 5, {544, 212}},
      {3, 2, 2, {484, 220}},   {3, 4, 5, {1292, 212}},  {4, 2, 10, {548, 252}},
      {4, 2, 3, {476, 252}},   {4, 4, 5, {1300, 252}},  {4, 4, 5, {1308, 252}},
      {5, 2, 5, {562, 452}},   {6, 2, 5, {568, 472}},   {7, 4, 4, {160, 1028}},
      {7, 4, 5, {304, 1028}},  {8, 4, 5, {1312, 1236}}, {9, 4, 5, {1240, 1196}},
      {9, 4, 5, {1276, 1196}}, {9, 4, 5, {1296, 1196}}, {9, 4, 5, {1304, 1196}},
      {10, 4, 5, {316, 1476}}, {11, 1, 5, {591, 595}},  {11, 2, 5, {576, 596}},
      {11, 4, 10, {580, 596}}, {12, 4, 5, {112, 1604}}, {13, 4, 5, {1200, 1068}},
      {14, 4, 5, {320, 1704}}, {15, 4, 5, {312, 1276}}, {16, 4, 5, {452, 1704}},
  };
  const std::vector<std::vector<Reference>> references = testing::ReadAllReferences(*dex);
  const std::vector<ReferenceGroup> groups = dex->CollectReferenceGroups();
  ASSERT_EQ(groups.size(), std::size(kTypes));
  for (size_t type = 0; type < groups.size(); ++type) {
    SCOPED_TRACE(type);
    EXPECT_EQ(groups[type].pool_tag(), kTypes[type].pool);
    EXPECT_EQ(groups[type].width(), kTypes[type].width);
    ASSERT_EQ(references[type].size(), kTypes[type].count);
    EXPECT_EQ(references[type][0].location, kTypes[type].first.location);
    EXPECT_EQ(references[type][0].target, kTypes[type].first.target);
  }
  testing::ExpectReferencesCanBeWrittenBack(image, ExecutableType::kDex);
}

TEST(DisassemblerDexTest, PatchesThroughReferences) {
  const testing::PatchStatistics statistics = testing::ExpectPatchRebuilds(
      DexBuilder(1).Build(), DexBuilder(4).Build(), ExecutableType::kDex);
  EXPECT_GT(statistics.references, 150u);
}

TEST(DisassemblerDexTest, RefusesWhatIsNoDexFile) {
  const Bytes good = DexBuilder(0).Build();
  const uint32_t map = ByteView(good).Read<uint32_t>(52);
  const struct {
    const char* what;
    uint32_t offset;
    uint32_t value;
  } kCases[] = {
      {"magic", 0, 0x0A786564 + 1},
      {"version 036", 4, 0x00363330},
      {"version 040", 4, 0x00303430},
      {"file size below the header's", 32, 111},
      {"file size above the image's", 32, static_cast<uint32_t>(good.size() + 1)},
      {"map inside the header", 52, 108},
      {"map beyond the end", 52, 0xFFFFFFF0},
      {"22 map items", map, 22},
      {"a type twice", map + 4, Dex::kTypeIds},
      {"a table that is too long", map + 8, 0x40000001},
      {"a table beyond the end", map + 12, static_cast<uint32_t>(good.size() + 1)},
  };
  for (const uint8_t last_digit : {'5', '7', '8', '9'}) {
    Bytes image = good;
    image[6] = last_digit;
    EXPECT_TRUE(MakeDisassemblerOfType(image, ExecutableType::kDex)) << last_digit;
  }
  for (const auto& [what, offset, value] : kCases) {
    Bytes bad = good;
    MutableByteView(bad).Write<uint32_t>(offset, value);
    EXPECT_FALSE(MakeDisassemblerOfType(bad, ExecutableType::kDex)) << what;
  }
}

TEST(DisassemblerDexTest, LeavesOutWhatFollowsTheFile) {
  Bytes image = DexBuilder(0).Build();
  const size_t size = image.size();
  image.resize(size + 10);
  const auto dex = MakeDisassemblerOfType(image, ExecutableType::kDex);
  ASSERT_TRUE(dex);
  EXPECT_EQ(dex->size(), size);
  testing::ExpectPatchRebuilds(DexBuilder(1).Build(), image, ExecutableType::kDex);
}

// Returns a patch element that copies `image`: first a long piece, and then the last `single_bytes`
// bytes one by one. It has no corrections of references.
testing::ElementStreams CopyOf(const Bytes& image, uint32_t single_bytes = 0) {
  const auto size = static_cast<uint32_t>(image.size());
  std::vector<Equivalence> pieces = {{0, 0, size - single_bytes}};
  for (uint32_t at = size - single_bytes; at < size; ++at) pieces.push_back({at, at, 1});
  testing::ElementStreams element;
  element.match = {{0, size}, {0, size}, ExecutableType::kDex};
  element.SetEquivalences(pieces);
  return element;
}

PatchStatus Apply(const Bytes& image, const testing::ElementStreams& element) {
  const Bytes patch = testing::WritePatch(image, image, {element});
  const auto reader = PatchReader::Create(patch);
  CHECK(reader);
  Bytes result(image.size());
  return ApplyImage(image, *reader, result);
}

// Returns a DEX file with a single method, which consists of `count` instructions of 2 bytes that
// do nothing.
Bytes MakeLongMethod(uint32_t count) {
  constexpr uint32_t kCodeItem = 112, kInstructions = kCodeItem + 16;
  const uint32_t map = kInstructions + 2 * count;
  Bytes image(map + 16);
  std::ranges::copy(std::string_view("dex\n039\0", 8), image.begin());
  const std::pair<uint32_t, uint32_t> kNumbers[] = {{32, static_cast<uint32_t>(image.size())},
                                                    {52, map},
                                                    {kCodeItem + 12, count},
                                                    {map, 1},
                                                    {map + 4, Dex::kCodeItems},
                                                    {map + 8, 1},
                                                    {map + 12, kCodeItem}};
  for (const auto& [offset, value] : kNumbers)
    MutableByteView(image).Write<uint32_t>(offset, value);
  return image;
}

// The patch copies the last 50,000 bytes one by one. Applying it would take many minutes if the
// whole method were read again for each of these pieces.
TEST(DisassemblerDexTest, PatchesALongMethodInManyPieces) {
  const Bytes image = MakeLongMethod(1'000'000);
  EXPECT_EQ(Apply(image, CopyOf(image, 50'000)), PatchStatus::kOk);
}

TEST(DisassemblerDexTest, PatchesWithWrongReferencesFail) {
  const Bytes image = DexBuilder(0).Build();
  const auto dex = MakeDisassemblerOfType(image, ExecutableType::kDex);
  ASSERT_TRUE(dex);
  size_t reference_count = 0;
  for (const auto& references : testing::ReadAllReferences(*dex)) {
    reference_count += references.size();
  }
  const struct {
    std::string log;
    PatchStatus status;
    std::function<void(testing::ElementStreams&)> change;
  } kCases[] = {
      {"", PatchStatus::kOk, [](auto&) {}},
      // DEX files have no pool with the number 200, so the targets for this pool are ignored.
      {"", PatchStatus::kOk, [](auto& element) { element.AddExtraTargets(200, {1}); }},
      {"Error reading reference_delta\n", PatchStatus::kElementFailed,
       [](auto& element) { element.reference_delta.pop_back(); }},
      {"Found trailing ref_delta_source\n", PatchStatus::kElementFailed,
       [](auto& element) { element.reference_delta.push_back(0); }},
      // A reference to a string is stored as the string's number. The file has only three strings,
      // with the numbers 0 to 2. The first case changes a number to -1, and the second case changes
      // one to 3.
      {"Invalid reference_delta\n", PatchStatus::kElementFailed,
       [](auto& element) { element.reference_delta[0] = 1; }},
      {"Invalid reference_delta\n", PatchStatus::kElementFailed,
       [](auto& element) { element.reference_delta[2] = 2; }},
      {"Found trailing extra_targets\n", PatchStatus::kElementFailed,
       [](auto& element) {
         element.AddExtraTargets(0, {kNone, kNone});
       }},
  };
  testing::LogCapture log;
  for (const auto& [expected_log, status, change] : kCases) {
    testing::ElementStreams element = CopyOf(image);
    element.reference_delta.assign(reference_count, 0);
    change(element);
    EXPECT_EQ(Apply(image, element), status) << expected_log;
    EXPECT_EQ(log.Take(), expected_log);
  }

  Bytes longer_image = image;
  longer_image.push_back(0);
  EXPECT_EQ(Apply(longer_image, CopyOf(longer_image)), PatchStatus::kElementFailed);
  EXPECT_EQ(log.Take(), "Disassembler and element size mismatch\n");
}

struct CodeCase {
  const char* what;
  // Offsets in the instructions of the first method, and the values to write there.
  std::vector<std::pair<uint32_t, uint16_t>> changes;
  std::string log;
  // The numbers of references that the disassembler finds after the changes. Each of the three
  // methods begins with a reference to a string, and ends with a short branch.
  size_t strings;
  size_t short_branches;
};

TEST(DisassemblerDexTest, GoesOnAfterCodeThatMakesNoSense) {
  DexBuilder builder(0);
  const Bytes good = builder.Build();
  const uint32_t code = builder.code()[0] + 16;
  const auto at = [&](uint32_t offset) {
    char text[9];
    snprintf(text, sizeof(text), "%08X", code + offset);
    return std::string(text) + ".\n";
  };
  const CodeCase kCases[] = {
      {"as it was", {}, "", 3, 3},
      {"a second array behind the first", {{4, 0x0026}, {6, 31}, {58, 6}}, "", 3, 3},
      {"unknown opcode", {{0, 0x003E}}, "Unknown Dalvik instruction detected at " + at(0), 2, 2},
      {"index out of bounds", {{2, 3}}, "Invalid target at " + at(2), 2, 3},
      {"payload inside the instruction", {{58, 1}}, "Invalid payload found.\n", 3, 2},
      {"payload beyond the code", {{58, 900}}, "Invalid payload found.\n", 3, 2},
  };
  for (const CodeCase& test_case : kCases) {
    SCOPED_TRACE(test_case.what);
    Bytes image = good;
    for (const auto& [offset, value] : test_case.changes)
      MutableByteView(image).Write<uint16_t>(code + offset, value);
    const auto dex = MakeDisassemblerOfType(image, ExecutableType::kDex);
    ASSERT_TRUE(dex);
    const auto groups = dex->CollectReferenceGroups();
    const auto count = [&](TypeTag type) {
      size_t found = 0;
      const auto reader = groups[type].MakeReader(0, static_cast<uint32_t>(image.size()));
      while (reader->Next()) ++found;
      return found;
    };
    testing::LogCapture log;
    EXPECT_EQ(count(5), test_case.strings);
    EXPECT_EQ(log.Take(), test_case.log);
    EXPECT_EQ(count(34), test_case.short_branches);
  }
}

TEST(DisassemblerDexTest, EndsTablesAndListsAtATargetThatMakesNoSense) {
  const Bytes good = DexBuilder(0).Build();
  const auto good_references =
      testing::ReadAllReferences(*MakeDisassemblerOfType(good, ExecutableType::kDex));
  constexpr struct {
    const char* what;
    TypeTag type;
    uint16_t value;
  } kCases[] = {
      {"an index in a table", 9, 3},
      {"an index in a list", 13, 3},
      {"an offset beyond the file", 37, 0xFFFF},
  };
  for (const auto& [what, type, value] : kCases) {
    const ImageOffset location = good_references[type][1].location;
    Bytes image = good;
    MutableByteView(image).Write<uint16_t>(location, value);
    const auto dex = MakeDisassemblerOfType(image, ExecutableType::kDex);
    ASSERT_TRUE(dex) << what;
    testing::LogCapture log;
    const auto references = testing::ReadAllReferences(*dex);
    EXPECT_EQ(references[type].size(), 1u) << what;
    char message[50];
    snprintf(message, sizeof(message), "Invalid item target at %08X.\n", location);
    EXPECT_EQ(log.Take(), message);
  }
}

TEST(DisassemblerDexTest, KnowsAllInstructions) {
  // The length of each instruction in units of 16 bits. The index is the opcode, and 0 means that
  // the opcode doesn't exist.
  constexpr std::string_view kLengths =
      "11231231231111111112322352232112"
      "21223331123332222222222222222200"
      "00002222222222222222222222222222"
      "22222222222222333330333330011111"
      "11111111111111112222222222222222"
      "22222222222222221111111111111111"
      "11111111111111112222222222222222"
      "22200000000000000000000000443322";
  constexpr uint16_t kConstString = 0x1A;
  // The test fills all operands with this number, which is a valid index or distance. It isn't a
  // valid opcode. So if the disassembler takes an operand for the next instruction, it stops there
  // and finds no reference after it.
  constexpr uint16_t kNoInstruction = 0x3E;
  DexBuilder builder(kNoInstruction);
  Bytes image = builder.Build();
  const MutableByteView view(image);
  const uint32_t code = builder.code()[0] + 16;

  testing::LogCapture discarded_log;
  std::map<size_t, size_t> operands;
  for (uint16_t opcode = 0; opcode < 256; ++opcode) {
    const uint32_t length = kLengths[opcode] - '0';
    const uint32_t next = code + 2 * std::max(length, 1u);
    for (uint32_t unit = code; unit < next; unit += 2) view.Write<uint16_t>(unit, kNoInstruction);
    view.Write<uint16_t>(code, opcode);
    // These instructions have a 32-bit operand. Its upper half must be 0, so that the operand is a
    // valid index or distance.
    for (const uint16_t long_operand : {0x1B, 0x26, 0x2B, 0x2C}) {
      if (opcode == long_operand) view.Write<uint16_t>(code + 4, 0);
    }
    view.Write<uint32_t>(next, kConstString);

    const auto dex = MakeDisassemblerOfType(image, ExecutableType::kDex);
    ASSERT_TRUE(dex);
    bool reached_next = false;
    for (const ReferenceGroup& group : dex->CollectReferenceGroups()) {
      const auto reader = group.MakeReader(code, next + 4);
      while (const auto reference = reader->Next()) {
        if (reference->location < next) ++operands[group.type_tag()];
        if (reference->location == next + 2) reached_next = true;
      }
    }
    EXPECT_EQ(reached_next, length > 0) << opcode;
  }
  const std::map<size_t, size_t> kOperandsByType = {{5, 1},   {6, 1},   {14, 7}, {15, 3},
                                                    {17, 28}, {20, 12}, {24, 2}, {25, 1},
                                                    {34, 1},  {35, 13}, {36, 4}};
  EXPECT_EQ(operands, kOperandsByType);
}

TEST(DisassemblerDexTest, CountsBranchesFromTheirInstruction) {
  DexBuilder builder(0);
  Bytes image = builder.Build();
  const auto dex = MakeDisassemblerOfType(image, ExecutableType::kDex);
  ASSERT_TRUE(dex);
  const auto groups = dex->CollectReferenceGroups();
  const uint32_t location = builder.code()[0] + 16 + 20;
  const struct {
    TypeTag type;
    int32_t distance;  // The distance from the location to the target.
    uint32_t bytes;    // The operand that is written, or 0 if none is.
  } kCases[] = {
      {34, 2, 0x02},      {34, 252, 0x7F},       {34, -258, 0x80},    {34, 254, 0},
      {34, -260, 0},      {35, -10, 0xFFFC},     {35, 65532, 0x7FFF}, {35, 65534, 0},
      {36, 70000, 35001}, {36, -10, 0xFFFFFFFC},
  };
  for (const auto& [type, distance, bytes] : kCases) {
    MutableByteView(image).Write<uint32_t>(location, 0);
    testing::LogCapture log;
    groups[type].MakeWriter(image)->Write({location, location + distance});
    EXPECT_EQ(ByteView(image).Read<uint32_t>(location), bytes) << int{type} << " " << distance;
    EXPECT_EQ(log.Take().empty(), bytes != 0);
  }
}

}  // namespace
}  // namespace exe_delta
