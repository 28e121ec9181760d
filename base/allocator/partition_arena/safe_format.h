#ifndef BASE_ALLOCATOR_PARTITION_ARENA_SAFE_FORMAT_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_SAFE_FORMAT_H_

#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>

#include <initializer_list>
#include <type_traits>

namespace partition_arena {

// An argument of `SafeFormat`, which knows its own type.
struct FormatArgument {
  enum class Kind { kSigned, kUnsigned, kString, kPointer };

  template <typename Integer>
  requires std::is_integral_v<Integer> FormatArgument(Integer integer)
      : value(static_cast<uint64_t>(integer)),
        width(sizeof(Integer)),
        kind(std::is_signed_v<Integer> ? Kind::kSigned : Kind::kUnsigned) {}
  FormatArgument(const char* text)
      : value(reinterpret_cast<uintptr_t>(text)), kind(Kind::kString) {}
  FormatArgument(const void* pointer) : value(reinterpret_cast<uintptr_t>(pointer)) {}

  uint64_t value;
  size_t width = sizeof(void*);
  Kind kind = Kind::kPointer;
};

// Like `snprintf`, but without allocation, locale or `errno`. Knows "%%" and the letters c, s, d,
// x, X, o and p, each with an optional width that pads with zeros if it begins with one. A
// conversion that is unknown or doesn't fit its argument is written as "%" and its letter.
//
// Stores at most `size` - 1 characters and a zero, and returns the length of the whole text; -1
// when `size` is 0.
ssize_t SafeFormat(char* buffer, size_t size, const char* format,
                   std::initializer_list<FormatArgument> arguments);

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_SAFE_FORMAT_H_
