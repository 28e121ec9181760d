#include <elf.h>
#include <gtest/gtest.h>
#include <stddef.h>

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <regex>
#include <set>
#include <span>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "components/exe_delta/disassembler.h"
#include "components/exe_delta/testing/format_checks.h"
#include "components/exe_delta/testing/listings.h"
#include "components/exe_delta/testing/log_capture.h"
#include "components/exe_delta/testing/sample_program.h"

namespace exe_delta {
namespace {

using testing::Bytes;

struct Target {
  const char* name;
  const char* options;
  ExecutableType type;
  uint32_t address_width;
  // Matches all instructions with a reference, as llvm-objdump prints them. The reference begins
  // `reference_size` bytes before the end of the instruction. If `reference_size` is 0, it begins
  // where the instruction begins.
  const char* pattern;
  size_t reference_size;
  const char* groups;
};

constexpr char kX86References[] =
    R"((?:(?:call|j)\w+\s+|(?:mov[lqw]|lea[lq])\s.*# )0x([0-9a-f]+).*)";
constexpr char kArm32Branches[] = R"(b\w*(?:\.w)?\s+0x([0-9a-f]+).*)";
constexpr char kArm64Branches[] =
    R"((?:bl?|b\.\w+|cbn?z\s+\w+,|tbn?z\s+\w+, #\w+,)\s+0x([0-9a-f]+).*)";

Bytes Build(const std::string& options, int version) {
  // Newer linkers put a section of zeros after read-only data, as padding. The option `norelro`
  // prevents that, because the tests would mistake this section for the program's zero-filled data.
  return testing::BuildSampleProgram(
      "-fPIE -pie -Wl,-e,Start -Wl,--apply-dynamic-relocs -Wl,-z,norelro --target=" + options,
      version);
}

class DisassemblerElfTest : public ::testing::TestWithParam<Target> {
 protected:
  // The program is built only once, and then used by all tests.
  static const Bytes& Program() {
    static std::map<std::string, Bytes> programs;
    Bytes& program = programs[GetParam().name];
    if (program.empty()) program = Build(GetParam().options, 1);
    return program;
  }
};

INSTANTIATE_TEST_SUITE_P(
    All, DisassemblerElfTest,
    ::testing::Values(Target{"x86", "i686-linux-gnu", ExecutableType::kElfX86, 4, kX86References, 4,
                             "4/0 4/1 4/2"},
                      Target{"x64", "x86_64-linux-gnu", ExecutableType::kElfX64, 8, kX86References,
                             4, "8/0 8/1 4/2"},
                      Target{"Arm", "armv7a-linux-gnueabihf", ExecutableType::kElfArm32, 4,
                             kArm32Branches, 0, "4/0 4/1 4/2 2/2 2/2 4/2 4/2"},
                      Target{"Thumb", "armv7a-linux-gnueabihf -mthumb", ExecutableType::kElfArm32,
                             4, kArm32Branches, 0, "4/0 4/1 4/2 2/2 2/2 4/2 4/2"},
                      Target{"Arm64", "aarch64-linux-gnu", ExecutableType::kElfArm64, 8,
                             kArm64Branches, 0, "8/0 8/1 4/2 4/2 4/2"}),
    [](const auto& info) { return info.param.name; });

TEST_P(DisassemblerElfTest, HasTheGroupsThatPatchesRelyOn) {
  const auto disassembler = MakeDisassemblerOfType(Program(), GetParam().type);
  EXPECT_EQ(testing::DescribeGroups(*disassembler), GetParam().groups);
}

TEST_P(DisassemblerElfTest, ReadsReferencesAndWritesThemBack) {
  testing::ExpectReferencesCanBeWrittenBack(Program(), GetParam().type);
}

TEST_P(DisassemblerElfTest, PatchesMovedCode) {
  // The programs are built without symbols and jump tables. These contain addresses that the
  // disassembler doesn't find, so the patch would need more extra bytes.
  const std::string options = std::string(GetParam().options) + " -s -fno-jump-tables";
  const testing::PatchStatistics statistics =
      testing::ExpectPatchRebuilds(Build(options, 1), Build(options, 2), GetParam().type);
  EXPECT_GT(statistics.references, 500);
  EXPECT_LT(statistics.extra_bytes, 200);
}

TEST_P(DisassemblerElfTest, FindsTheRelocationsThatToolsFind) {
  std::vector<Rva> expected;
  std::istringstream lines(testing::RunTool("llvm-readobj --relocations", Program()));
  for (std::string line, address, type; std::getline(lines, line);) {
    std::istringstream words(line);
    if (words >> address >> type && type.ends_with("_RELATIVE")) {
      expected.push_back(std::stoul(address, nullptr, 0));
    }
  }
  EXPECT_GT(expected.size(), 50);
  testing::ExpectRelocatedAddresses(Program(), GetParam().type, GetParam().address_width, 0,
                                    expected);
}

TEST_P(DisassemblerElfTest, FindsTheBranchesThatToolsFind) {
  const Bytes& image = Program();
  const AddressMap map = testing::ListSections(image);
  const std::regex pattern(GetParam().pattern);
  std::set<std::pair<Rva, Rva>> expected;
  for (const testing::Instruction& instruction : testing::ListInstructions(image)) {
    std::smatch match;
    if (!std::regex_match(instruction.text, match, pattern)) continue;
    const size_t size = GetParam().reference_size;
    if (instruction.size <= size) continue;  // A short jump.
    expected.emplace(instruction.address + (size ? instruction.size - size : 0),
                     std::stoull(match[1], nullptr, 16));
  }
  const auto disassembler = MakeDisassemblerOfType(image, GetParam().type);
  const auto references = testing::ReadAllReferences(*disassembler);
  std::set<std::pair<Rva, Rva>> found;
  for (size_t type = 2; type < references.size(); ++type) {
    for (const Reference& reference : references[type]) {
      found.emplace(map.OffsetToRva(reference.location), map.OffsetToRva(reference.target));
    }
  }
  // In other programs, the disassembler may find more references than llvm-objdump, because some
  // bytes only look like a branch. This program has no such bytes.
  EXPECT_EQ(found, expected);
}

// Gives access to the headers in `image`, so that tests can change them.
template <typename Elf>
struct Headers {
  explicit Headers(Bytes& image)
      : size(image.size()),
        file(*reinterpret_cast<typename Elf::File*>(image.data())),
        segments(reinterpret_cast<typename Elf::Segment*>(&image[file.e_phoff]), file.e_phnum),
        sections(reinterpret_cast<typename Elf::Section*>(&image[file.e_shoff]), file.e_shnum) {}

  auto& names() const { return sections[file.e_shstrndx]; }
  auto& Find(uint32_t type, uint32_t flags) const {
    return *std::ranges::find_if(sections, [&](const auto& section) {
      return section.sh_type == type && (section.sh_flags & flags) == flags;
    });
  }
  auto& code() const { return Find(SHT_PROGBITS, SHF_EXECINSTR); }
  auto& data() const { return Find(SHT_PROGBITS, SHF_WRITE); }
  auto& zeros() const { return Find(SHT_NOBITS, SHF_WRITE); }

  const size_t size;
  typename Elf::File& file;
  const std::span<typename Elf::Segment> segments;
  const std::span<typename Elf::Section> sections;
};
struct Elf32 {
  using File = Elf32_Ehdr;
  using Segment = Elf32_Phdr;
  using Section = Elf32_Shdr;
};
struct Elf64 {
  using File = Elf64_Ehdr;
  using Segment = Elf64_Phdr;
  using Section = Elf64_Shdr;
};

template <typename Elf>
void ExpectHeadersAreChecked(const Bytes& program, ExecutableType type) {
  using H = Headers<Elf>;
  const struct {
    const char* what;
    std::function<void(const H&)> change;
    bool accepted;
  } kCases[] = {
      {"unchanged", [](const H&) {}, true},
      {"a fixed address", [](const H& h) { h.file.e_type = ET_EXEC; }, true},
      {"an object file", [](const H& h) { h.file.e_type = ET_REL; }, false},
      {"another magic", [](const H& h) { h.file.e_ident[EI_MAG3] = 'G'; }, false},
      {"another class", [](const H& h) { h.file.e_ident[EI_CLASS] ^= 3; }, false},
      {"big-endian", [](const H& h) { h.file.e_ident[EI_DATA] = ELFDATA2MSB; }, false},
      {"another version", [](const H& h) { h.file.e_ident[EI_VERSION] = 2; }, false},
      {"another version again", [](const H& h) { h.file.e_version = 2; }, false},
      {"another machine", [](const H& h) { h.file.e_machine = EM_MIPS; }, false},
      {"section headers of another size", [](const H& h) { h.file.e_shentsize = 0; }, false},
      {"section headers beyond the file", [](const H& h) { ++h.file.e_shoff; }, false},
      {"segment headers beyond the file", [](const H& h) { h.file.e_phoff = h.size; }, false},
      {"no sections", [](const H& h) { h.file.e_shnum = h.file.e_shstrndx = 0; }, false},
      {"no section with names", [](const H& h) { h.file.e_shstrndx = h.file.e_shnum; }, false},
      {"no names", [](const H& h) { h.names().sh_size = 0; }, true},
      {"names without an end", [](const H& h) { --h.names().sh_size; }, false},
      {"a segment up to the file's end",
       [](const H& h) { h.segments[0].p_filesz = h.size - h.segments[0].p_offset; }, true},
      {"a segment beyond the file",
       [](const H& h) { h.segments[0].p_filesz = h.size - h.segments[0].p_offset + 1; }, false},
      {"a section beyond the file", [](const H& h) { h.data().sh_offset = h.size; }, false},
      {"zeros beyond the file", [](const H& h) { h.zeros().sh_offset = h.size + 1; }, true},
      {"the last address", [](const H& h) { h.zeros().sh_addr = 0x7FFF0000 - 4; }, true},
      {"a section beyond the last address", [](const H& h) { h.zeros().sh_addr = 0x7FFF0000 - 3; },
       false},
      {"two sections at one address", [](const H& h) { h.data().sh_addr = h.code().sh_addr; },
       false},
      // Thread-local data may have the address of other data, because each thread has its own copy
      // at another address.
      {"a thread's zeros at the address of others",
       [](const H& h) {
         h.zeros().sh_addr = h.data().sh_addr;
         h.zeros().sh_flags |= SHF_TLS;
       },
       true},
      // A file with many section headers for the same code is refused. Otherwise the disassembler
      // would search the code once for each header.
      {"many headers for the same code",
       [](const H& h) { std::ranges::fill(h.sections.subspan(1), H(h).code()); }, false},
  };
  for (const auto& [what, change, accepted] : kCases) {
    Bytes image = program;
    change(H(image));
    EXPECT_EQ(MakeDisassemblerOfType(image, type) != nullptr, accepted) << what;
  }
}

TEST_P(DisassemblerElfTest, ChecksHeaders) {
  if (GetParam().address_width == 4) {
    ExpectHeadersAreChecked<Elf32>(Program(), GetParam().type);
  } else {
    ExpectHeadersAreChecked<Elf64>(Program(), GetParam().type);
  }
}

TEST_P(DisassemblerElfTest, LeavesOutWhatFollowsTheSections) {
  Bytes image = Program();
  image.resize(image.size() + 100);
  const auto disassembler = MakeDisassemblerOfType(image, GetParam().type);
  ASSERT_TRUE(disassembler);
  EXPECT_EQ(disassembler->size(), Program().size());
}

TEST_P(DisassemblerElfTest, SurvivesDamagedTables) {
  const Bytes& image = Program();
  const auto original = MakeDisassemblerOfType(image, GetParam().type);
  const ImageOffset relocs = testing::ReadAllReferences(*original)[0][0].location;
  std::vector<size_t> offsets;
  for (size_t i = 0; i < 0x200; ++i) offsets.push_back(i);
  for (size_t i = 0; i < 0x20; ++i) offsets.push_back(relocs + i);
  // The section headers are at the end of the file.
  for (size_t i = 1; i < 0x400; ++i) offsets.push_back(image.size() - i);
  testing::ExpectDamageDoesNoHarm(image, GetParam().type, offsets);
}

// The file doesn't tell whether a section contains ARM or Thumb code, so the disassembler guesses
// it from the instructions.
TEST(DisassemblerElfArm32Test, TellsThumbCodeByItsWords) {
  const Bytes program = Build("armv7a-linux-gnueabihf", 1);
  const struct {
    const char* what;
    uint32_t address_offset;
    uint32_t size;
    uint32_t always_executed;
    std::string message;
    bool is_thumb;
  } kCases[] = {
      {"few words that other code has", 0, 400, 39, "Section scan: 39 / 100 => 39.00%\n", true},
      {"enough of them", 0, 400, 40, "Section scan: 40 / 100 => 40.00%\n", false},
      {"an odd size", 0, 402, 50, "", true},
      {"an odd address", 2, 400, 50, "", true},
  };
  for (const auto& [what, address_offset, size, always_executed, message, is_thumb] : kCases) {
    Bytes image = program;
    const Headers<Elf32> headers(image);
    headers.Find(SHT_REL, 0).sh_entsize = 0;  // Hides the relocations.
    headers.code().sh_addr += address_offset;
    headers.code().sh_size = size;
    for (uint32_t i = 0; i < 100; ++i) {
      // As ARM code, 0xE0000000 is an instruction that is always executed. As Thumb code, it
      // contains a short branch.
      const uint32_t word = i < always_executed ? 0xE0000000 : 0;
      MutableByteView(image).Write<uint32_t>(headers.code().sh_offset + i * 4, word);
    }
    const auto disassembler = MakeDisassemblerOfType(image, ExecutableType::kElfArm32);
    ASSERT_TRUE(disassembler) << what;
    testing::LogCapture log;
    const auto references = testing::ReadAllReferences(*disassembler);
    EXPECT_EQ(log.Take(), message) << what;
    EXPECT_EQ(references[4].size(), is_thumb ? always_executed : 0) << what;
  }
}

}  // namespace
}  // namespace exe_delta
