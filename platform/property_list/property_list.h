#ifndef PLATFORM_PROPERTY_LIST_PROPERTY_LIST_H_
#define PLATFORM_PROPERTY_LIST_PROPERTY_LIST_H_

#include <stddef.h>

#include <optional>
#include <string>
#include <string_view>

#include "base/files/file_path.h"
#include "base/values/values.h"

// Reads property lists, in XML (UTF-8) and in binary form: the settings and descriptions that
// applications leave in files.
//
// Numbers become ints if they are whole and fit, and doubles otherwise. Dates and binary data only
// leave a value of no type in their place. An object's identifier in an archive is a dictionary
// with the number at "CF$UID", in both forms.
namespace platform {

// Longer lists are refused, and so are short ones that would be longer if nothing in them was
// shared. Dictionaries and arrays may be nested as deep as JSON can be written.
inline constexpr size_t kMaxPropertyListSize = 4 * 1024 * 1024;

// Nothing if anything is wrong with the list.
std::optional<base::Value> ParsePropertyList(std::string_view list);

// The dictionary that the file holds; an empty one when it is no regular file, can't be read or
// holds something else. Blocks.
base::Value::Dict ReadPropertyListFile(const base::FilePath& path);

// The text that this dictionary has at `key`; nothing if that is empty or has no text.
std::optional<std::string> ReadValueFromPlist(const base::FilePath& path, std::string_view key);

}  // namespace platform

#endif  // PLATFORM_PROPERTY_LIST_PROPERTY_LIST_H_
