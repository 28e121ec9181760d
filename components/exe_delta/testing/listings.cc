#include "components/exe_delta/testing/listings.h"

#include <stdlib.h>

#include <algorithm>
#include <fstream>
#include <regex>
#include <sstream>
#include <string_view>

#include "base/core/check.h"
#include "testing/scoped_dir.h"

namespace exe_delta::testing {

std::string RunTool(const std::string& command, ByteView image) {
  const ::testing::ScopedDir directory;
  const std::string path = directory / "image";
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(image.data()),
             static_cast<std::streamsize>(image.size()));
  const std::string output = directory / "output";
  CHECK(system((command + " " + path + " > " + output).c_str()) == 0);
  return ::testing::ReadFile(output);
}

AddressMap ListSections(ByteView image) {
  constexpr struct {
    std::string_view key;
    uint32_t AddressMapUnit::*field;
  } kFields[] = {
      // PE.
      {"VirtualSize:", &AddressMapUnit::rva_size},
      {"VirtualAddress:", &AddressMapUnit::rva_begin},
      {"RawDataSize:", &AddressMapUnit::offset_size},
      {"PointerToRawData:", &AddressMapUnit::offset_begin},
      // ELF.
      {"Address:", &AddressMapUnit::rva_begin},
      {"Offset:", &AddressMapUnit::offset_begin},
      {"Size:", &AddressMapUnit::offset_size},
      {"Size:", &AddressMapUnit::rva_size},
  };
  std::vector<AddressMapUnit> sections;
  std::istringstream lines(RunTool("llvm-readobj --sections", image));
  for (std::string key, value; lines >> key;) {
    if (key == "Section") sections.emplace_back();
    if (!key.ends_with(':') || sections.empty() || !(lines >> value)) continue;
    for (const auto& field : kFields) {
      if (field.key == key) sections.back().*field.field = std::stoul(value, nullptr, 0);
    }
  }
  std::erase_if(sections, [](const AddressMapUnit& section) { return section.rva_begin == 0; });
  AddressMap map;
  CHECK(map.Initialize(sections) == AddressMapStatus::kOk);
  return map;
}

std::vector<Instruction> ListInstructions(ByteView image) {
  const std::regex pattern(R"(\s*([0-9a-f]+):\s([0-9a-f ]+)\t(.*))");
  std::vector<Instruction> instructions;
  std::istringstream lines(RunTool("llvm-objdump -d", image));
  for (std::string line; std::getline(lines, line);) {
    std::smatch match;
    if (!std::regex_match(line, match, pattern)) continue;
    const std::string bytes = match[2];
    const auto digits = std::ranges::count_if(bytes, [](char c) { return c != ' '; });
    instructions.push_back(
        {std::stoull(match[1], nullptr, 16), static_cast<size_t>(digits) / 2, match[3]});
  }
  return instructions;
}

}  // namespace exe_delta::testing
