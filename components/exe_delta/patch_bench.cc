// Measures how long it takes to patch an x64 program of about 30 MB, and compares it with xdelta3.
// The program contains much of LLVM. Its second build begins with an additional library, so nearly
// all code and data have moved.

#include <stdio.h>
#include <stdlib.h>

#include <string>

#include "base/core/check.h"
#include "base/files/file_util.h"
#include "base/files/scoped_temp_dir.h"
#include "components/exe_delta/exe_delta_integration.h"
#include "components/exe_delta/testing/patch_maker.h"
#include "testing/bench.h"

namespace {

using base::File;

// `shift` drops the output name, so `$@` holds just the additional libraries, which stand before
// the LLVM ones. `main` uses nothing from them, so without `--whole-archive` the linker would
// leave their objects out.
constexpr char kLinkPrograms[] = R"sh(
link() {
  output=$1
  shift
  echo 'int main() {}' | g++ -s -o "$output" -x c++ - -x none -L"$(llvm-config --libdir)" \
    -Wl,--whole-archive "$@" -lLLVMX86CodeGen -lLLVMCodeGen -Wl,--no-whole-archive \
    $(llvm-config --link-static --libs --system-libs x86codegen)
}
link old && link new -lLLVMOption && xdelta3 -e -s old new xdelta)sh";

}  // namespace

int main() {
  base::ScopedTempDir directory;
  CHECK(directory.CreateUniqueTempDir());
  const auto path = [&](const char* name) { return directory.GetPath().Append(name); };
  const auto open = [&](const char* name) {
    return File(path(name), File::FLAG_OPEN | File::FLAG_READ);
  };
  // Each call starts a new shell, so the change of directory has to be repeated. `&&` makes a
  // failure of either part reach the `CHECK`.
  const auto run = [&](const std::string& commands) {
    CHECK(system(("cd '" + directory.GetPath().value() + "' && " + commands).c_str()) == 0);
  };

  run(kLinkPrograms);
  const exe_delta::MappedInputFile old_program(open("old")), new_program(open("new"));
  exe_delta::testing::PatchStatistics statistics;
  const exe_delta::testing::Bytes patch = exe_delta::testing::MakePatch(
      old_program.region(), new_program.region(), exe_delta::ExecutableType::kElfX64, statistics);
  CHECK(base::WriteFile(path("patch"), patch));
  printf("%zu bytes, patch %zu bytes with %zu references, xdelta3's %lld bytes\n",
         new_program.region().size(), patch.size(), statistics.references,
         static_cast<long long>(base::GetFileSize(path("xdelta")).value_or(0)));

  // The times of xdelta3 include the start of a shell and a process, while the other side runs
  // inside this program.
  testing::CompareWith(
      "xdelta3",
      [&] {
        // `FLAG_CREATE_ALWAYS` empties the output of an earlier run, as `-f` lets xdelta3
        // overwrite its own. Reading must be allowed for the mapping.
        File output(path("ours"), File::FLAG_CREATE_ALWAYS | File::FLAG_READ | File::FLAG_WRITE);
        CHECK(exe_delta::ApplyExeDeltaFiles(open("old"), open("patch"), std::move(output), false) ==
              exe_delta::PatchStatus::kOk);
      },
      [&] { run("xdelta3 -d -f -s old xdelta theirs"); });
  // `cmp` fails if the files differ, which ends the program through the `CHECK` in `run`. This
  // stays outside the measured code.
  run("cmp new ours && cmp new theirs");
}
