#ifndef BASE_TRACE_EVENT_MEMORY_DUMP_ALLOW_LISTS_H_
#define BASE_TRACE_EVENT_MEMORY_DUMP_ALLOW_LISTS_H_

#include <string>
#include <string_view>

// A background memory dump is made without a request by the user. So it may only contain names that
// are known to reveal nothing about the user.
namespace base::trace_event {

bool IsMemoryDumpProviderInAllowList(std::string_view name);

// Returns true for names like "global/1a2b" and "shared_memory/1A2B", which end with a hexadecimal
// number. For any other name, returns whether its normal form is in the list of allowed names.
bool IsMemoryAllocatorDumpNameInAllowList(std::string_view name);

// Returns the normal form of a name, in which "0x?" replaces every hexadecimal number:
// "heap/0x1A2B" becomes "heap/0x?".
std::string NormalizeAllocatorDumpName(std::string_view name);

}  // namespace base::trace_event

#endif  // BASE_TRACE_EVENT_MEMORY_DUMP_ALLOW_LISTS_H_
