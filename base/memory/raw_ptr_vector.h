#ifndef BASE_MEMORY_RAW_PTR_VECTOR_H_
#define BASE_MEMORY_RAW_PTR_VECTOR_H_

#include <vector>

#include "base/core/raw_ptr.h"

namespace base {

// Removes all pointers, the last one first. `std::vector::clear` promises no order.
template <typename T>
void ClearRawPtrVector(std::vector<raw_ptr<T>>& pointers) {
  while (!pointers.empty()) pointers.pop_back();
}

}  // namespace base

#endif  // BASE_MEMORY_RAW_PTR_VECTOR_H_
