#ifndef BASE_ALLOCATOR_PARTITION_ARENA_SAFE_FORMAT_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_SAFE_FORMAT_H_

#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>

#include <initializer_list>
#include <type_traits>

namespace partition_arena {

// An argument of `SafeFormat`, together with its type.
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

// Formats a text like `snprintf`, but never allocates, ignores the locale, and leaves `errno`
// unchanged. Supports "%%" and the conversions c, s, d, x, X, o and p. A width may precede the
// letter; if it begins with 0, numbers are padded with zeros. An unknown conversion, or one that
// doesn't fit the type of its argument, is written as "%" and its letter.
//
// Writes at most `size` - 1 characters and a zero byte. Returns the length that the text would have
// without this limit, or -1 if `size` is 0.
ssize_t SafeFormat(char* buffer, size_t size, const char* format,
                   std::initializer_list<FormatArgument> arguments);

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_SAFE_FORMAT_H_
