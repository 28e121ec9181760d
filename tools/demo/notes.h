#ifndef TOOLS_DEMO_NOTES_H_
#define TOOLS_DEMO_NOTES_H_

#include <string>

#include "base/files/file_path.h"
#include "testing/package_maker/package_maker.h"

// The application that the demonstration installs and updates.
namespace demo {

inline constexpr char kNotes[] = "notes";  // The application's id, and the name of its program.

// Returns a signed package that installs two files in `directory`: a program that prints "Notes
// VERSION", and a long list of words. The lists of two versions differ only in their first line, so
// a patch from one to the other is small.
testing::Package MakeNotesPackage(const std::string& version, const base::FilePath& directory);

}  // namespace demo

#endif  // TOOLS_DEMO_NOTES_H_
