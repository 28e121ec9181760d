/*
 * Turns property lists into values. The first eight bytes decide which reader gets a list. The
 * functions for files build on this parser and give no reason for a failure: a missing file, a
 * malformed list and a root that isn't a dictionary look alike.
 */
#include "platform/property_list/property_list.h"

#include <string>

#include "base/files/file_util.h"
#include "platform/property_list/formats.h"

namespace platform {

std::optional<base::Value> ParsePropertyList(std::string_view list) {
  if (list.size() > kMaxPropertyListSize) return std::nullopt;
  base::Value value;
  // Whatever lacks this prefix goes to the XML reader, even an empty list.
  const bool is_binary = list.starts_with("bplist00");
  if (!(is_binary ? ReadBinaryPropertyList : ReadXmlPropertyList)(list, &value))
    return std::nullopt;
  return value;
}

base::Value::Dict ReadPropertyListFile(const base::FilePath& path) {
  std::string list;
  if (!base::ReadRegularFileToString(path, &list, kMaxPropertyListSize)) return {};
  std::optional<base::Value> value = ParsePropertyList(list);
  return value && value->GetIfDict() ? value->TakeDict() : base::Value::Dict();
}

std::optional<std::string> ReadValueFromPlist(const base::FilePath& path, std::string_view key) {
  if (path.empty() || key.empty()) return std::nullopt;
  const base::Value::Dict properties = ReadPropertyListFile(path);
  const std::string* const text = properties.FindString(key);
  return text ? std::optional(*text) : std::nullopt;
}

}  // namespace platform
