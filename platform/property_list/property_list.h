#ifndef PLATFORM_PROPERTY_LIST_PROPERTY_LIST_H_
#define PLATFORM_PROPERTY_LIST_PROPERTY_LIST_H_

#include <stddef.h>

#include <optional>
#include <string>
#include <string_view>

#include "base/files/file_path.h"
#include "base/values/values.h"

// Reads property lists, the files in which applications keep settings and describe themselves. Both
// the XML format (only in UTF-8) and the binary format are supported.
//
// A number becomes an int if it is whole and small enough, and otherwise a double. Dates and binary
// data become empty values. The identifier of an object in an archive becomes a dictionary with the
// key "CF$UID" and the identifier's number.
namespace platform {

// The maximum size of a list in bytes. A binary list can refer to the same object many times, and
// is refused if it would exceed this size with a copy of the object in each place. Dictionaries and
// arrays may be nested as deep as `base::WriteJson` allows.
inline constexpr size_t kMaxPropertyListSize = 4 * 1024 * 1024;

// Returns std::nullopt if the list is malformed or too large.
std::optional<base::Value> ParsePropertyList(std::string_view list);

// Returns the dictionary that the file contains. Returns an empty one if the file isn't a regular
// file, can't be read, or doesn't contain a dictionary. Blocks.
base::Value::Dict ReadPropertyListFile(const base::FilePath& path);

// Returns the string that the file's dictionary has at `key`, or std::nullopt if there is none.
// Blocks.
std::optional<std::string> ReadValueFromPlist(const base::FilePath& path, std::string_view key);

}  // namespace platform

#endif  // PLATFORM_PROPERTY_LIST_PROPERTY_LIST_H_
