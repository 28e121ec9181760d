#ifndef BASE_CORE_RAW_PTR_H_
#define BASE_CORE_RAW_PTR_H_

#include <stdint.h>

#include <cstddef>
#include <type_traits>

#include "base/allocator/partition_arena/pointer_checks.h"

// `raw_ptr` still uses the address of an object after the object is gone. GCC would warn about
// that.
#pragma GCC diagnostic push
#ifndef __clang__
#pragma GCC diagnostic ignored "-Wuse-after-free"
#endif

namespace base {

// A pointer to something that it doesn't own, for use as a member. It is null by default.
//
// Some partitions of the heap count the `raw_ptr`s to each allocation (`PartitionConfig::brp`). If
// a `raw_ptr` points to such an allocation, its memory isn't reused while the `raw_ptr` exists, and
// pointer arithmetic that leaves the allocation ends the process. Otherwise a `raw_ptr` behaves
// like a plain pointer.
//
// Don't use `raw_ptr` for global or `thread_local` variables, because it has a destructor.
template <typename T>
class raw_ptr {
 public:
  constexpr raw_ptr(std::nullptr_t = nullptr) {}
  constexpr raw_ptr(T* pointer) : wrapped_ptr_(pointer) { Acquire(pointer); }
  constexpr raw_ptr(const raw_ptr& other) noexcept : raw_ptr(other.wrapped_ptr_) {}
  constexpr raw_ptr& operator=(const raw_ptr& other) noexcept {
    Acquire(other.wrapped_ptr_);
    T* const old = wrapped_ptr_;
    wrapped_ptr_ = other.wrapped_ptr_;
    Release(old);
    return *this;
  }
  constexpr ~raw_ptr() { Release(wrapped_ptr_); }

  constexpr T* get() const { return wrapped_ptr_; }
  constexpr operator T*() const { return wrapped_ptr_; }
  constexpr T* operator->() const { return wrapped_ptr_; }
  constexpr std::add_lvalue_reference_t<T> operator*() const { return *wrapped_ptr_; }

  constexpr raw_ptr& operator+=(ptrdiff_t count) {
    if (IsCounted(wrapped_ptr_)) {
      const uintptr_t address = AddressOf(wrapped_ptr_);
      partition_arena::CheckSameAllocation(address,
                                           address + static_cast<uintptr_t>(count) * sizeof(T));
    }
    wrapped_ptr_ += count;
    return *this;
  }
  constexpr raw_ptr& operator-=(ptrdiff_t count) { return *this += -count; }
  constexpr raw_ptr& operator++() { return *this += 1; }
  constexpr raw_ptr& operator--() { return *this -= 1; }
  template <typename Count>
  requires std::is_integral_v<Count>
  constexpr raw_ptr operator+(Count count) const {
    return raw_ptr(*this) += static_cast<ptrdiff_t>(count);
  }
  template <typename Count>
  requires std::is_integral_v<Count>
  constexpr raw_ptr operator-(Count count) const {
    return raw_ptr(*this) -= static_cast<ptrdiff_t>(count);
  }

 private:
  static uintptr_t AddressOf(T* pointer) { return reinterpret_cast<uintptr_t>(pointer); }
  static constexpr bool IsCounted(T* pointer) {
    return !std::is_constant_evaluated() && pointer &&
           partition_arena::IsInBrpPool(AddressOf(pointer));
  }
  static constexpr void Acquire(T* pointer) {
    if (IsCounted(pointer)) partition_arena::SlotRefCount::Acquire(AddressOf(pointer));
  }
  static constexpr void Release(T* pointer) {
    if (IsCounted(pointer)) partition_arena::SlotRefCount::Release(AddressOf(pointer));
  }

  T* wrapped_ptr_ = nullptr;
};

}  // namespace base

#pragma GCC diagnostic pop

#endif  // BASE_CORE_RAW_PTR_H_
