// Makes an updater for tests from programs that are already built:
//
//   make_test_bundle SETTINGS DIRECTORY
//
// Puts a signed bundle, "TarvelBrowserUpdater.app", and the script ".install" into DIRECTORY. An
// older bundle there is replaced. The bundle and the script are the contents of a package with
// which the updater updates itself. The file SETTINGS becomes the bundle's "test_settings.json".

#include <err.h>

#include <string>
#include <string_view>

#include "base/files/file_util.h"
#include "base/strings/string_split.h"
#include "base/values/json_reader.h"
#include "lumet/updater/bundle/copy_dir.h"
#include "platform/signatures/signer.h"

namespace {

std::string Read(const char* path) {
  std::string content;
  if (!base::ReadFileToString(base::MakeAbsoluteFilePath(base::FilePath(path)), &content))
    errx(1, "can't read %s", path);
  return content;
}

void CopyProgram(std::string_view from, const base::FilePath& to) {
  if (!base::CreateReadableDirectory(to.DirName()) || !base::CopyFile(base::FilePath(from), to) ||
      !base::SetPosixFilePermissions(to, 0755)) {
    err(1, "can't copy %s to %s", std::string(from).c_str(), to.value().c_str());
  }
}

void Assemble(const base::FilePath& bundle, const std::string& settings) {
  if (!base::DeletePathRecursively(bundle)) err(1, "can't delete %s", bundle.value().c_str());
  // CMakeLists.txt defines CONTENTS as "file=place|file=place|...".
  for (const std::string_view entry : base::SplitStringToViews(
           CONTENTS, "|", base::WhitespaceHandling::kKeep, base::SplitResult::kNonEmpty)) {
    const size_t separator = entry.rfind('=');
    CopyProgram(entry.substr(0, separator), bundle.Append(entry.substr(separator + 1)));
  }
  if (!base::WriteFile(bundle.Append("Contents/MacOS/test_settings.json"), settings))
    err(1, "can't write the settings");
}

void Sign(const base::FilePath& bundle) {
  const std::string signer = Read(SIGNER);
  if (!platform::SignCode(bundle.value(), IDENTIFIER, {signer, signer}) ||
      !updater::SetPermissionsRecursive(bundle)) {
    errx(1, "can't sign %s", bundle.value().c_str());
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) errx(2, "usage: make_test_bundle SETTINGS DIRECTORY");
  const std::string settings = Read(argv[1]);
  const auto parsed = base::JSONReader::ReadDict(settings, base::kJsonParseStrict);
  if (!parsed || !parsed->FindString("root")) errx(1, "%s is no JSON with a \"root\"", argv[1]);

  if (!base::CreateReadableDirectory(base::FilePath(argv[2]))) err(1, "can't create %s", argv[2]);
  const base::FilePath directory = base::MakeAbsoluteFilePath(base::FilePath(argv[2]));
  const base::FilePath bundle = directory.Append("TarvelBrowserUpdater.app");
  Assemble(bundle, settings);
  Sign(bundle);
  CopyProgram(INSTALL_SCRIPT, directory.Append(".install"));
  return 0;
}
