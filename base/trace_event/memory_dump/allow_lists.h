#ifndef BASE_TRACE_EVENT_MEMORY_DUMP_ALLOW_LISTS_H_
#define BASE_TRACE_EVENT_MEMORY_DUMP_ALLOW_LISTS_H_

#include <string>
#include <string_view>

// A dump in the background is made without the user's asking, so it holds only names that are known
// to say nothing about them.
namespace base::trace_event {

bool IsMemoryDumpProviderInAllowList(std::string_view name);

// "global/" and "shared_memory/" with nothing but hexadecimal digits behind, and the names whose
// normal form is listed.
bool IsMemoryAllocatorDumpNameInAllowList(std::string_view name);

// Has "0x?" in the place of each "0x" with the hexadecimal digits behind it.
std::string NormalizeAllocatorDumpName(std::string_view name);

}  // namespace base::trace_event

#endif  // BASE_TRACE_EVENT_MEMORY_DUMP_ALLOW_LISTS_H_
