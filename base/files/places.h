#ifndef BASE_FILES_PLACES_H_
#define BASE_FILES_PLACES_H_

#include <string>

#include "base/files/file_path.h"

// Where programs and their files live.
//
// Two trees have the same folders: one below the home directory of the user who runs the process,
// and one that belongs to the whole machine, "/Library" and so on.
//
// The machine's root can be moved elsewhere, and the home directories and the names of ports with
// it, so that tests never touch the real ones. Only the main function of a test program does that,
// before anything else, and such programs are never installed:
//
//   int main(int argc, char** argv) {
//     base::SetMachineRootForTests(base::FilePath("/var/lib/tarvel-tests/tree"));
//     ...
//
// No switch, variable or file does it: whoever controls these must not be able to tell a program
// that runs as root where its files are. For the same reason only root should be able to write to
// any directory on the way to that tree.
namespace base {

void SetMachineRootForTests(const FilePath& root);

// "/", unless it was moved.
FilePath GetMachineRoot();

enum class StandardDirectory {
  kLibrary,             // "Library"
  kApplicationSupport,  // "Library/Application Support"
  kCaches,              // "Library/Caches"
  kDesktop,             // "Desktop"
};

// The directory in the user's tree, whether or not it exists. Empty when the user has no home.
FilePath GetUserDirectory(StandardDirectory directory);
// The same in the machine's tree.
FilePath GetLocalDirectory(StandardDirectory directory);

// The home directory that the system's user database names; if there is none, the temporary
// directory, and if there is none either, "/tmp". The environment has no say.
FilePath GetHomeDir();

// The directory for temporary files: the one that the environment variable MAC_LUMORA_TMPDIR
// names, unless this program has more rights than who started it, and otherwise one that only this
// user can enter, made on first use. What somebody else has put in its place is moved aside. False,
// with the reason in errno and the log, when there is none.
bool GetTempDir(FilePath* path);

// Whether the path itself is a directory, and no link to one, that only this user can enter.
bool IsPrivateDirectory(const FilePath& path);

// Names this family of programs in temporary files and service names. The default is
// "org.lumora.Lumora". Set once, before other threads run.
const std::string& BaseBundleID();
void SetBaseBundleID(std::string id);

// The running program, with links resolved. Empty once its file is gone.
FilePath GetExecutablePath();

// "/x/X.app" for a program "/x/X.app/Contents/MacOS/X", and for any other its directory.
FilePath MainBundlePath();
// There is no separate framework.
inline FilePath FrameworkBundlePath() { return MainBundlePath(); }
bool IsRunningFromBundle();

}  // namespace base

#endif  // BASE_FILES_PLACES_H_
