#ifndef COMPONENTS_EXE_DELTA_TESTING_LISTINGS_H_
#define COMPONENTS_EXE_DELTA_TESTING_LISTINGS_H_

#include <stddef.h>
#include <stdint.h>

#include <string>
#include <vector>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/byte_view.h"

// Lists the contents of an executable with other tools, so that tests can compare them with the
// results of a disassembler.
namespace exe_delta::testing {

// Writes `image` to a file, runs `command` with the file's path as its last argument, and returns
// the output.
std::string RunTool(const std::string& command, ByteView image);

// Returns the sections that are loaded into memory.
AddressMap ListSections(ByteView image);

struct Instruction {
  uint64_t address = 0;
  size_t size = 0;
  std::string text;
};
std::vector<Instruction> ListInstructions(ByteView image);

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_LISTINGS_H_
