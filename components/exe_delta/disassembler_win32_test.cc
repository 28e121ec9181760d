/*
 * Tests the disassembler for Windows programs with sample programs that are built for 32-bit and
 * 64-bit targets. The tests take a cached program, often change a copy of it, and then look at
 * what `MakeDisassemblerOfType` returns and which references it reads. Some expected values come
 * from LLVM tools, so that the disassembler isn't compared only with itself. The cached programs
 * are shared between tests, so a test must copy one before changing it. The references are indexed
 * by kind: 0 for relocation entries, 1 for absolute addresses, 2 for relative references.
 */
#include <gtest/gtest.h>
#include <string.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <memory>
#include <regex>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/disassembler.h"
#include "components/exe_delta/testing/format_checks.h"
#include "components/exe_delta/testing/listings.h"
#include "components/exe_delta/testing/log_capture.h"
#include "components/exe_delta/testing/sample_program.h"

namespace exe_delta {
namespace {

using testing::Bytes;

// Describes one kind of program and the layout of its headers. The directories follow the 4-byte
// signature, the 20-byte file header and the fixed part of the optional header, which has 96 bytes
// in 32-bit programs and 112 in 64-bit ones: 4 + 20 + 96 = 120 and 4 + 20 + 112 = 136.
struct Target {
  const char* name;
  const char* architecture;
  ExecutableType type;
  ExecutableType other_type;
  uint64_t image_base;
  // The offsets of two tables, counted from the PE signature.
  size_t directories;
  // The section headers follow 16 directories of 8 bytes, so this is `directories` + 128, such as
  // 120 + 128 = 248.
  size_t sections;
  // The text that `DescribeGroups` must return. The two targets differ in the second entry, 4
  // against 8, because an absolute address has 4 bytes in a 32-bit program and 8 in a 64-bit one.
  const char* groups;
};

class DisassemblerWin32Test : public ::testing::TestWithParam<Target> {
 protected:
  // Each version of the program is built only once, and then used by all tests.
  static const Bytes& Program(int version) {
    // The map is shared by both targets, so the type has to be part of the key. References to its
    // values stay valid when another program is added, which lets a test hold two versions at
    // once.
    static std::map<std::pair<ExecutableType, int>, Bytes> programs;
    Bytes& program = programs[{GetParam().type, version}];
    if (program.empty()) {
      // The program is built without jump tables, because newer compilers store addresses there
      // that the disassembler doesn't find.
      program = testing::BuildSampleProgram(
          std::string("--target=") + GetParam().architecture +
              "-pc-windows-msvc -Wl,-entry:Start -Wl,-subsystem:console -fno-jump-tables",
          version);
    }
    return program;
  }
};

INSTANTIATE_TEST_SUITE_P(
    All, DisassemblerWin32Test,
    ::testing::Values(Target{"x86", "i686", ExecutableType::kWin32X86, ExecutableType::kWin32X64,
                             0x400000, 120, 248, "2/0 4/1 4/2"},
                      Target{"x64", "x86_64", ExecutableType::kWin32X64, ExecutableType::kWin32X86,
                             0x140000000, 136, 264, "2/0 8/1 4/2"}),
    [](const auto& info) { return info.param.name; });

TEST_P(DisassemblerWin32Test, HasTheGroupsThatPatchesRelyOn) {
  const auto disassembler = MakeDisassemblerOfType(Program(1), GetParam().type);
  EXPECT_EQ(testing::DescribeGroups(*disassembler), GetParam().groups);
}

TEST_P(DisassemblerWin32Test, ReadsReferencesAndWritesThemBack) {
  testing::ExpectReferencesCanBeWrittenBack(Program(1), GetParam().type);
}

TEST_P(DisassemblerWin32Test, PatchesMovedCode) {
  const testing::PatchStatistics statistics =
      testing::ExpectPatchRebuilds(Program(1), Program(2), GetParam().type);
  // Without a lower limit, the test could also pass with a program that has hardly any references
  // to correct.
  EXPECT_GT(statistics.references, 500);
  EXPECT_LT(statistics.extra_bytes, 200);
}

TEST_P(DisassemblerWin32Test, FindsTheRelocationsThatToolsFind) {
  const Bytes& image = Program(1);
  std::vector<Rva> expected;
  std::istringstream lines(testing::RunTool("llvm-readobj --coff-basereloc", image));
  bool is_padding = false;
  // Reads the output word by word, and takes the word after a known key as its value. The type of
  // an entry is expected before its address, so `is_padding` still describes the current entry
  // when the address is read. Entries of type ABSOLUTE only pad a block and relocate nothing.
  for (std::string key, value; lines >> key;) {
    if (key == "Type:" && lines >> value) is_padding = value == "ABSOLUTE";
    if (key == "Address:" && lines >> value && !is_padding) {
      expected.push_back(std::stoul(value, nullptr, 0));
    }
  }
  // Fails if the output of the tool can no longer be read in this way, as the list would then be
  // empty or short.
  EXPECT_GT(expected.size(), 50);
  testing::ExpectRelocatedAddresses(image, GetParam().type,
                                    GetParam().type == ExecutableType::kWin32X86 ? 4 : 8,
                                    GetParam().image_base, expected);
}

TEST_P(DisassemblerWin32Test, FindsTheBranchesAndOperandsThatToolsFind) {
  const Bytes& image = Program(1);
  const AddressMap map = testing::ListSections(image);
  // Matches instructions that end with a relative reference. llvm-objdump prints the address to
  // which the reference points.
  const std::regex pattern(R"((?:(?:call|j)\w+\s+|(?:mov[lqw]|lea[lq])\s.*# )0x([0-9a-f]+).*)");
  std::set<std::pair<Rva, Rva>> expected;
  for (const testing::Instruction& instruction : testing::ListInstructions(image)) {
    std::smatch match;
    // Short jumps also match the pattern, but store their distance in a single byte. An
    // instruction with a 4-byte distance has at least 5 bytes, because the opcode comes first.
    if (!std::regex_match(instruction.text, match, pattern) || instruction.size < 5) continue;
    // The reference takes up the last 4 bytes of the instruction. A 5-byte call at 0x401000 with
    // the image base 0x400000 gives the location 0x401000 + 5 - 4 - 0x400000 = 0x1001.
    expected.emplace(instruction.address + instruction.size - 4 - GetParam().image_base,
                     std::stoull(match[1], nullptr, 16) - GetParam().image_base);
  }
  const auto disassembler = MakeDisassemblerOfType(image, GetParam().type);
  const auto references = testing::ReadAllReferences(*disassembler);
  std::set<std::pair<Rva, Rva>> found;
  for (const Reference& reference : references[2]) {
    // The disassembler counts in file offsets, but the expected pairs hold addresses in memory, so
    // both ends are converted.
    found.emplace(map.OffsetToRva(reference.location), map.OffsetToRva(reference.target));
  }
  // In other programs, the disassembler may find more references than llvm-objdump, because some
  // bytes only look like a branch. This program has no such bytes.
  EXPECT_EQ(found, expected);
}

// Offsets of fields, counted from the PE signature. The last constants are the size of a section
// header and offsets of its fields.
constexpr size_t kMachine = 4;
constexpr size_t kSectionCount = 6;
constexpr size_t kOptionalHeaderSize = 20;
constexpr size_t kMagic = 24;
constexpr size_t kImageSize = 80;
// Counted from the start of the directories, not from the signature. The relocation table has
// directory 5, and each directory has 8 bytes: an address, then a size.
constexpr size_t kRelocDirectory = 5 * 8;
constexpr size_t kSectionHeaderSize = 40;
constexpr size_t kVirtualAddress = 12;
constexpr size_t kRawSize = 16;
constexpr size_t kCharacteristics = 36;

// The DOS header at the start of the file stores the offset of the PE signature at 0x3C.
size_t SignatureOffset(ByteView image) { return image.Read<uint32_t>(0x3C); }

// Returns a view into `image`, so the image must not be resized while the view is in use.
MutableByteView SectionHeader(Bytes& image, size_t index) {
  const size_t first = SignatureOffset(image) + DisassemblerWin32Test::GetParam().sections;
  return MutableByteView(image).SubView(first + index * kSectionHeaderSize, kSectionHeaderSize);
}

TEST_P(DisassemblerWin32Test, ChecksHeaders) {
  const size_t directories = GetParam().directories;
  const size_t code = GetParam().sections;
  const size_t signature = SignatureOffset(Program(1));
  const auto section_count = ByteView(Program(1)).Read<uint16_t>(signature + kSectionCount);
  // The last section is the one that ends the file in these programs. With 5 sections in a 32-bit
  // program, the offset would be 248 + 4 * 40 + 16 = 424.
  const size_t last_raw_size = code + (section_count - 1) * kSectionHeaderSize + kRawSize;
  // The size of an optional header with this many directories. For 16 directories in a 32-bit
  // program, it is 120 - 24 + 16 * 8 = 224. The field right before the directories, at
  // `directories - 4`, holds their number.
  const auto header_size = [&](uint32_t directory_count) {
    return static_cast<uint32_t>(directories - kMagic + directory_count * 8);
  };
  struct Field {
    size_t offset;
    size_t width;
    uint32_t value;
  };
  const struct {
    const char* what;
    std::vector<Field> fields;
    bool accepted;
  } kCases[] = {
      {"unchanged", {}, true},
      {"another machine", {{kMachine, 2, 0xAA64}}, true},
      {"unknown magic", {{kMagic, 2, 0x107}}, false},
      {"room for 17 directories", {{kOptionalHeaderSize, 2, header_size(17)}}, false},
      {"17 directories",
       {{directories - 4, 4, 17}, {kOptionalHeaderSize, 2, header_size(17)}},
       false},
      {"6 directories", {{directories - 4, 4, 6}, {kOptionalHeaderSize, 2, header_size(6)}}, true},
      {"no directory for relocations",
       {{directories - 4, 4, 5}, {kOptionalHeaderSize, 2, header_size(5)}},
       false},
      {"no sections", {{kSectionCount, 2, 0}}, false},
      {"largest size in memory", {{kImageSize, 4, 0x7FFFFFFE}}, true},
      {"too large in memory", {{kImageSize, 4, 0x7FFFFFFF}}, false},
      {"a section beyond the memory", {{code + kVirtualAddress, 4, 0x7FFFFFF0}}, false},
      {"a section beyond the file", {{last_raw_size, 4, 0x10000}}, false},
      {"code that can't be read", {{code + kCharacteristics, 4, 0x20000020}}, false},
  };
  // Each case changes a fresh copy, so the cases don't affect each other. Just the listed fields
  // change. The section headers stay in place even if the fields state a shorter table.
  for (const auto& [what, fields, accepted] : kCases) {
    Bytes image = Program(1);
    for (const Field& field : fields) {
      // Copies the low bytes of the value, as the machine is little-endian: 0x107 with a width of
      // 2 is written as 07 01.
      memcpy(&image[signature + field.offset], &field.value, field.width);
    }
    EXPECT_EQ(MakeDisassemblerOfType(image, GetParam().type) != nullptr, accepted) << what;
  }
  EXPECT_FALSE(MakeDisassemblerOfType(Program(1), GetParam().other_type));
}

TEST_P(DisassemblerWin32Test, FindsHeadersAtMultiplesOf8) {
  for (const auto& [distance, accepted] : {std::pair(4, false), std::pair(8, true)}) {
    Bytes image = Program(1);
    const auto signature = static_cast<uint32_t>(SignatureOffset(image));
    // Moves all headers from the signature on. With a distance of 8, the last 8 bytes before 0x400
    // end up at 0x400 to 0x407, where they are erased again. The file keeps its size, and the
    // sections keep their offsets.
    image.insert(image.begin() + signature, distance, 0);
    // Removes `distance` bytes from the padding after the headers, so that the first section still
    // begins at 0x400.
    image.erase(image.begin() + 0x400, image.begin() + 0x400 + distance);
    MutableByteView(image).Write<uint32_t>(0x3C, signature + distance);
    EXPECT_EQ(MakeDisassemblerOfType(image, GetParam().type) != nullptr, accepted) << distance;
  }
}

TEST_P(DisassemblerWin32Test, LeavesOutWhatFollowsTheSections) {
  Bytes image = Program(1);
  image.resize(image.size() + 100);
  const auto disassembler = MakeDisassemblerOfType(image, GetParam().type);
  ASSERT_TRUE(disassembler);
  EXPECT_EQ(disassembler->size(), Program(1).size());
  // `CorrectReferences` refuses an element that is larger than its disassembler's size. So this
  // patch can only work if the 100 extra bytes lie outside the Windows element.
  testing::ExpectPatchRebuilds(Program(1), image, GetParam().type);
}

TEST_P(DisassemblerWin32Test, TakesSectionsInAnyOrder) {
  Bytes image = Program(1);
  // Swaps only the headers. The contents of the sections stay in place, so the references must
  // have the same offsets as before.
  std::ranges::swap_ranges(SectionHeader(image, 0), SectionHeader(image, 1));
  testing::LogCapture log;
  const auto disassembler = MakeDisassemblerOfType(image, GetParam().type);
  ASSERT_TRUE(disassembler);
  EXPECT_EQ(log.Take(), "RVA anomaly found for Section 1\n");
  const auto original = MakeDisassemblerOfType(Program(1), GetParam().type);
  EXPECT_EQ(testing::ReadAllReferences(*disassembler), testing::ReadAllReferences(*original));
}

TEST_P(DisassemblerWin32Test, FindsBranchesWithoutRelocations) {
  Bytes image = Program(1);
  const size_t directory = SignatureOffset(image) + GetParam().directories + kRelocDirectory;
  // Replaces the address of the relocation table with one far beyond the sections, and leaves its
  // size alone. Absolute addresses are found through the relocations, so both groups become empty,
  // while the search for relative references doesn't need the table.
  MutableByteView(image).Write<uint32_t>(directory, 0x7FFF0000);
  const auto disassembler = MakeDisassemblerOfType(image, GetParam().type);
  ASSERT_TRUE(disassembler);
  const auto references = testing::ReadAllReferences(*disassembler);
  EXPECT_TRUE(references[0].empty());
  EXPECT_TRUE(references[1].empty());
  EXPECT_GT(references[2].size(), 100);
}

// The disassembler refuses a file with many section headers for the same code. Otherwise it would
// search the code once for each header.
TEST_P(DisassemblerWin32Test, RefusesManyHeadersForTheSameCode) {
  Bytes image = Program(1);
  const auto count = ByteView(image).Read<uint16_t>(SignatureOffset(image) + kSectionCount);
  for (size_t i = 1; i < count; ++i) {
    std::ranges::copy(SectionHeader(image, 0), SectionHeader(image, i).begin());
  }
  EXPECT_FALSE(MakeDisassemblerOfType(image, GetParam().type));
}

TEST_P(DisassemblerWin32Test, SurvivesDamagedTables) {
  const Bytes& image = Program(1);
  const auto original = MakeDisassemblerOfType(image, GetParam().type);
  // The first reference is the first entry of the table. A block header of 8 bytes, with the page
  // address and the block size, comes before it, so the table begins 8 bytes earlier.
  const ImageOffset relocs = testing::ReadAllReferences(*original)[0][0].location - 8;
  std::vector<size_t> offsets;
  // The first section begins at 0x400, so these offsets all lie in the headers. The 0x20 offsets
  // in the relocation table cover the first block header and the space of 12 entries of 2 bytes.
  for (size_t i = 0; i < 0x200; ++i) offsets.push_back(i);
  for (size_t i = 0; i < 0x20; ++i) offsets.push_back(relocs + i);
  testing::ExpectDamageDoesNoHarm(image, GetParam().type, offsets);
}

}  // namespace
}  // namespace exe_delta
