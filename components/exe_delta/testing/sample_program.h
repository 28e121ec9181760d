#ifndef COMPONENTS_EXE_DELTA_TESTING_SAMPLE_PROGRAM_H_
#define COMPONENTS_EXE_DELTA_TESTING_SAMPLE_PROGRAM_H_

#include <string>

#include "components/exe_delta/testing/patch_writer.h"

namespace exe_delta::testing {

// Builds a program that contains calls, jumps, tables of pointers and data. `options` are options
// for clang, which must name the target. The program is linked with lld, without any library, and
// begins with the function "Start". Version 2 differs from version 1 in a few places, so that most
// of its code and data have moved.
Bytes BuildSampleProgram(const std::string& options, int version);

}  // namespace exe_delta::testing

#endif  // COMPONENTS_EXE_DELTA_TESTING_SAMPLE_PROGRAM_H_
