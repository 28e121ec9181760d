#include "base/trace_event/memory_dump/allow_lists.h"

#include <algorithm>
#include <array>

#include "base/strings/string_util.h"

namespace base::trace_event {
namespace {

constexpr std::array<std::string_view, 1> kProviders = {"SharedMemoryTracker"};
static_assert(std::ranges::is_sorted(kProviders));

constexpr std::string_view kPrefixesOfIds[] = {"global/", "shared_memory/"};

// The allowed names, in their normal form. The list is empty, since the name of every dump in this
// project consists of one of the prefixes above and an id.
constexpr std::array<std::string_view, 0> kDumpNames = {};
static_assert(std::ranges::is_sorted(kDumpNames));

}  // namespace

bool IsMemoryDumpProviderInAllowList(std::string_view name) {
  return std::ranges::binary_search(kProviders, name);
}

bool IsMemoryAllocatorDumpNameInAllowList(std::string_view name) {
  for (const std::string_view prefix : kPrefixesOfIds)
    if (name.starts_with(prefix))
      return std::ranges::all_of(name.substr(prefix.size()), IsHexDigit);
  return std::ranges::binary_search(kDumpNames, NormalizeAllocatorDumpName(name));
}

std::string NormalizeAllocatorDumpName(std::string_view name) {
  std::string normal;
  for (size_t at; (at = name.find("0x")) != name.npos;) {
    normal.append(name.substr(0, at)).append("0x?");
    name.remove_prefix(at + 2);
    while (!name.empty() && IsHexDigit(name.front())) name.remove_prefix(1);
  }
  return normal.append(name);
}

}  // namespace base::trace_event
