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
// A number becomes an int if it is stored as an integer and small enough, and otherwise a double.
// Dates and binary data become empty values. The binary format also has UIDs, which are numbers by
// which objects refer to each other. The UID 5 becomes the dictionary {"CF$UID": 5}.
namespace platform {

// The maximum size of a list in bytes. It also limits the value that a binary list describes: such
// a list can refer to the same object many times, and each time counts in full.
//
// Dictionaries and arrays may be nested as deep as `base::WriteJson` allows.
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
