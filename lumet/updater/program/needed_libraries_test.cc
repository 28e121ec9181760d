#include <gtest/gtest.h>

#include <functional>
#include <regex>
#include <set>

#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/process/launch.h"
#include "testing/output.h"

#ifndef TARVEL_SANITIZE  // With a sanitizer, the programs load further libraries.
namespace {

// The shared libraries that our programs may load. The names of their files rarely change from one
// release of Debian to the next. All other libraries are linked statically (cmake/packaged.cmake).
// If a library had another name in the next release, the updater couldn't start there any more, and
// no update could repair that. tools/common.sh lists the packages of these libraries.
const std::set<std::string> kLastingLibraries = {"ld-linux-x86-64.so.2",
                                                 "ld-linux-aarch64.so.1",
                                                 "libbrotlidec.so.1",
                                                 "libc.so.6",
                                                 "libcrypto.so.3",
                                                 "libcurl.so.4",
                                                 "libgcc_s.so.1",
                                                 "liblzma.so.5",
                                                 "libm.so.6",
                                                 "libstdc++.so.6",
                                                 "libz.so.1"};

// Calls `check` for each shipped program and each line that `readelf` prints about it.
void ReadPrograms(const char* option,
                  const std::function<void(const base::FilePath&, const std::string&)>& check) {
  int program_count = 0;
  for (const char* const folder : {SHIPPED_BUNDLE, SHIPPED_HELPER}) {
    base::FileEnumerator(base::FilePath(folder), /*recursive=*/true, base::FileEnumerator::FILES)
        .ForEach([&](const base::FilePath& file) {
          std::string output;
          // `readelf` fails for files that aren't programs.
          if (!base::GetAppOutputAndError({"readelf", "--wide", option, file.value()}, &output))
            return;
          ++program_count;
          for (const std::string& line : testing::LinesOf(output)) check(file, line);
        });
  }
  EXPECT_EQ(program_count, 5);
}

TEST(NeededLibrariesTest, ShippedProgramsNeedOnlyThoseThatKeepTheirNames) {
  ReadPrograms("--dynamic", [](const base::FilePath& file, const std::string& line) {
    if (line.find("(NEEDED)") == line.npos) return;
    const size_t name = line.find('[') + 1;
    const std::string library = line.substr(name, line.find(']') - name);
    EXPECT_TRUE(kLastingLibraries.contains(library)) << file << " needs " << library;
  });
}

// Some libraries, such as ICU, are linked statically into our programs. A shared library that our
// programs load may need ICU too, and then loads its own copy. If our programs exported the symbols
// of ICU, the shared library would call our copy instead.
TEST(NeededLibrariesTest, ShippedProgramsKeepTheOthersToThemselves) {
  const std::regex carried(
      "GLOBAL +DEFAULT +[0-9]+ "
      "(icudt|u\\w+_[0-9]+$|_ZNK?(6icu_|4absl|17double_conversion|6google8protobuf11MessageLite))");
  ReadPrograms("--dyn-syms", [&](const base::FilePath& file, const std::string& line) {
    EXPECT_FALSE(std::regex_search(line, carried)) << file << " exports " << line;
  });
}

TEST(NeededLibrariesTest, ShippedProgramsComeWithTheNoticesOfTheOthers) {
  for (const char* const file :
       {SHIPPED_BUNDLE "/Contents/Resources/licenses.txt", SHIPPED_HELPER "/licenses.txt"}) {
    std::string notices;
    EXPECT_TRUE(base::ReadFileToString(base::FilePath(file), &notices));
    for (const char* const library : {"ICU", "Abseil", "double-conversion", "protobuf"})
      EXPECT_NE(notices.find(library), notices.npos) << file << " lacks " << library;
  }
}

}  // namespace
#endif
