#ifndef BASE_FILES_PLACES_H_
#define BASE_FILES_PLACES_H_

#include <string>

#include "base/files/file_path.h"

// The directories in which programs keep their files.
//
// Each user and the whole machine have the same set of folders. A user's folders lie below the home
// directory of the user who runs the process. The machine's folders lie below "/", for example
// "/Library".
//
// Tests can move the machine's root to another directory, so that they never touch the real files.
// This also moves the home directories, and the directories in which message ports publish their
// names. Only the main function of a test program may move the root, and must do so before anything
// else. Such a program is never installed:
//
//   int main(int argc, char** argv) {
//     base::SetMachineRootForTests(base::FilePath("/var/lib/tarvel-tests/tree"));
//     ...
//
// No command-line switch, environment variable or file can move the root. Otherwise a user who
// controls one of these could tell a program that runs as root where its files are. For the same
// reason, only root should be able to write to the new root and to the directories above it.
namespace base {

void SetMachineRootForTests(const FilePath& root);

// Returns "/", unless a test has moved the root.
FilePath GetMachineRoot();

enum class StandardDirectory {
  kLibrary,             // "Library"
  kApplicationSupport,  // "Library/Application Support"
  kCaches,              // "Library/Caches"
  kDesktop,             // "Desktop"
};

// Returns the folder below the user's home directory, whether or not it exists. Returns the empty
// path if the user has no home directory.
FilePath GetUserDirectory(StandardDirectory directory);
// Returns the folder below the machine's root, whether or not it exists.
FilePath GetLocalDirectory(StandardDirectory directory);

// Returns the home directory from the system's user database; the environment variable HOME is
// ignored. If the database names none, returns the directory for temporary files, or "/tmp" if that
// can't be created.
FilePath GetHomeDir();

// Sets `*path` to the directory for temporary files. The environment variable MAC_LUMORA_TMPDIR can
// name this directory, except in programs that run with more rights than their caller
// (set-user-id).
//
// Without the variable, the directory is a folder in "Library/Caches" that only this user can
// enter. The function creates the folder if it doesn't exist yet. If a file, a link or another
// user's folder is in its place, the function renames that first. If this isn't possible, the
// folder gets another name. Returns false, with the reason in errno, if the folder can't be
// created.
bool GetTempDir(FilePath* path);

// Returns whether `path` is a directory that only this user can enter. A symbolic link to such a
// directory doesn't count.
bool IsPrivateDirectory(const FilePath& path);

// A name that all programs of this family share. The names of temporary files and of services
// contain it. The default is "org.lumora.Lumora". `SetBaseBundleID` may be called once, before
// other threads run.
const std::string& BaseBundleID();
void SetBaseBundleID(std::string id);

// Returns the path of the running program without symbolic links, or the empty path if the
// program's file has been deleted.
FilePath GetExecutablePath();

// Returns "/x/X.app" for the program "/x/X.app/Contents/MacOS/X". For a program outside of a
// bundle, returns its directory.
FilePath MainBundlePath();
// Returns the bundle that contains the framework, which is the shared part of the code. The
// framework is linked into the program, so this is the bundle of the program.
inline FilePath FrameworkBundlePath() { return MainBundlePath(); }
bool IsRunningFromBundle();

}  // namespace base

#endif  // BASE_FILES_PLACES_H_
