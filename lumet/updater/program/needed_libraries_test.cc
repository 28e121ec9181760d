#include <gtest/gtest.h>

#include <set>

#include "base/files/file_enumerator.h"
#include "base/process/launch.h"
#include "testing/output.h"

#ifndef TARVEL_SANITIZE  // The sanitizers bring libraries of their own.
namespace {

// Those whose files have had the same name for many releases of the distribution. Whatever else the
// programs use is linked into them, by cmake/packaged.cmake: they must start after the next release
// too, or no update could ever reach that machine. tools/common.sh has the packages.
const std::set<std::string> kLastingLibraries = {
    "ld-linux-x86-64.so.2", "libbrotlidec.so.1", "libc.so.6", "libcrypto.so.3", "libcurl.so.4",
    "libgcc_s.so.1",        "liblzma.so.5",      "libm.so.6", "libstdc++.so.6", "libz.so.1"};

TEST(NeededLibrariesTest, ShippedProgramsNeedOnlyThoseThatKeepTheirNames) {
  int program_count = 0;
  for (const char* const folder : {SHIPPED_BUNDLE, SHIPPED_HELPER}) {
    base::FileEnumerator(base::FilePath(folder), /*recursive=*/true, base::FileEnumerator::FILES)
        .ForEach([&](const base::FilePath& file) {
          std::string output;
          // Fails for what is no program.
          if (!base::GetAppOutputAndError({"readelf", "--wide", "--dynamic", file.value()},
                                          &output))
            return;
          ++program_count;
          for (const std::string& line : testing::LinesOf(output)) {
            if (line.find("(NEEDED)") == line.npos) continue;
            const size_t name = line.find('[') + 1;
            const std::string library = line.substr(name, line.find(']') - name);
            EXPECT_TRUE(kLastingLibraries.contains(library)) << file << " needs " << library;
          }
        });
  }
  EXPECT_EQ(program_count, 5);
}

}  // namespace
#endif
