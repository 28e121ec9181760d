#ifndef COMPONENTS_EXE_DELTA_TESTING_LISTINGS_H_
#define COMPONENTS_EXE_DELTA_TESTING_LISTINGS_H_

#include <stddef.h>
#include <stdint.h>

#include <string>
#include <vector>

#include "components/exe_delta/address_map.h"
#include "components/exe_delta/byte_view.h"

// What other tools find in an executable, to compare with.
namespace exe_delta::testing {

// What a tool that takes a file prints about `image`; `command` is the tool and its options.
std::string RunTool(const std::string& command, ByteView image);

// The sections that are loaded.
AddressMap ListSections(ByteView image);

struct Instruction {
  uint64_t address = 0;
  size_t size = 0;
  std::string text;
};
std::vector<Instruction> ListInstructions(ByteView image);

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_LISTINGS_H_
