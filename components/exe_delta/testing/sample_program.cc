#include "components/exe_delta/testing/sample_program.h"

#include <stdio.h>
#include <stdlib.h>

#include <fstream>

#include "base/core/check.h"
#include "testing/scoped_dir.h"

namespace exe_delta::testing {
namespace {

constexpr char kSource[] = R"(
constexpr int kFunctions = 64;
constexpr int kCounters = 20;

__attribute__((noinline)) int Adjust(int x) {
#if VERSION == 2
  static int calls;
  if (x % 77 == 5) return ++calls;
#endif
  return x * 3;
}

extern const char* const names[8];

template <int n>
int counter = n;

template <int n>
__attribute__((noinline)) int Work(int x) {
  counter<n % kCounters> += x;
  if (x < n) return Work<n / 2>(x + 1) + names[x & 7][0];
  switch (x % 11) {
    case 0: return n;
    case 1: return Work<(n * 7 + 3) % kFunctions>(x / 2);
    case 2: return Adjust(x) + n;
    case 3: return counter<(n + 1) % kCounters>;
    case 4: return x * x - n;
    case 5: return Work<(n + 1) % kFunctions>(-x);
    case 6: return names[n % 8][1] + x;
    default: return x - Work<(n * 3 + 1) % kFunctions>(x - n);
  }
}

using Function = int (*)(int);
template <typename T, T... n>
struct FunctionTable {
  Function functions[sizeof...(n)] = {&Work<n>...};
};
__make_integer_seq<FunctionTable, int, kFunctions> table;

const char* const names[8] = {
    "alpha", "beta", "gamma", "delta", VERSION == 2 ? "epsilon and more" : "epsilon",
    "zeta",  "eta",  "theta"};

extern "C" int Start(int x) { return table.functions[x % kFunctions](x); }
)";

}  // namespace

Bytes BuildSampleProgram(const std::string& options, int version) {
  const ::testing::ScopedDir directory;
  const std::string source = directory / "program.cc";
  const std::string program = directory / "program";
  std::ofstream(source) << kSource;
  const std::string command = "clang++ -std=c++20 -O2 -ffreestanding -fno-exceptions -nostdlib " +
                              ("-fuse-ld=lld -DVERSION=" + std::to_string(version)) + " " +
                              options + " -o " + program + " " + source;
  CHECK(system(command.c_str()) == 0);
  const std::string content = ::testing::ReadFile(program);
  return {content.begin(), content.end()};
}

}  // namespace exe_delta::testing
