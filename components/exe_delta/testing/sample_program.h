#ifndef COMPONENTS_EXE_DELTA_TESTING_SAMPLE_PROGRAM_H_
#define COMPONENTS_EXE_DELTA_TESTING_SAMPLE_PROGRAM_H_

#include <string>

#include "components/exe_delta/testing/patch_writer.h"

namespace exe_delta::testing {

// A real executable: calls, jumps, tables of pointers and data, compiled by clang and linked by
// lld without any library. `options` are clang's and name the target. The program's entry is
// "Start". Version 2 differs from version 1 in a few places, by which most of it has moved.
Bytes BuildSampleProgram(const std::string& options, int version);

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_SAMPLE_PROGRAM_H_
