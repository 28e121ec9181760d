#ifndef BASE_CORE_RAW_PTR_H_
#define BASE_CORE_RAW_PTR_H_

#include <cstddef>
#include <type_traits>

namespace base {

// A member that points to something it does not own. Null unless given, and otherwise a plain
// pointer; the type marks the places where a heap with checked pointers can watch over it.
template <typename T>
class raw_ptr {
 public:
  constexpr raw_ptr(std::nullptr_t = nullptr) {}
  constexpr raw_ptr(T* pointer) : pointer_(pointer) {}

  constexpr T* get() const { return pointer_; }
  constexpr operator T*() const { return pointer_; }
  constexpr T* operator->() const { return pointer_; }
  constexpr std::add_lvalue_reference_t<T> operator*() const { return *pointer_; }

 private:
  T* pointer_ = nullptr;
};

}  // namespace base

#endif  // BASE_CORE_RAW_PTR_H_
