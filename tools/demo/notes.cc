/*
 * Packs a program and a generated word list together with a shell script that moves both into the
 * given directory. The path is written into the script between single quotes, so it can't contain
 * one.
 */
#include "tools/demo/notes.h"

#include <random>

#include "base/strings/string_util.h"

namespace demo {
namespace {

constexpr size_t kWordListSize = 256 << 10;

std::string WordList(const std::string& version) {
  std::string words = base::StrCat({"# The words that Notes ", version, " knows\n"});
  // Without a seed argument, this starts from the same state in each call, so all versions get the
  // same letters.
  std::minstd_rand same_for_all_versions;
  // Positions 1 to 7 give letters and position 8 a line break, so each line has seven letters.
  for (size_t position = 1; position <= kWordListSize; ++position)
    words += position % 8 == 0 ? '\n' : static_cast<char>('a' + same_for_all_versions() % 26);
  return words;
}

}  // namespace

testing::Package MakeNotesPackage(const std::string& version, const base::FilePath& directory) {
  const std::string installer =
      base::StrCat({"#!/bin/sh\nset -e\napp='", directory.value(), "'\nmkdir -p \"$app\"\n",
                    "mv words ", kNotes, " \"$app\"\n"});
  return testing::MakePackage({{".install", installer, 0755},
                               {kNotes, "#!/bin/sh\necho Notes " + version + "\n", 0755},
                               {"words", WordList(version)}});
}

}  // namespace demo
