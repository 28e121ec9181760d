#ifndef TOOLS_DEMO_NOTES_H_
#define TOOLS_DEMO_NOTES_H_

#include <string>

#include "base/files/file_path.h"
#include "testing/package_maker/package_maker.h"

// The application of the story.
namespace demo {

inline constexpr char kNotes[] = "notes";  // Its id, and the name of its program.

// A signed package that installs two files in `directory`: a program that prints "Notes VERSION",
// and a list of words, of which each version has only its first line to itself.
testing::Package MakeNotesPackage(const std::string& version, const base::FilePath& directory);

}  // namespace demo

#endif  // TOOLS_DEMO_NOTES_H_
