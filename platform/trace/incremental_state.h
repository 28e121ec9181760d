#ifndef PLATFORM_TRACE_INCREMENTAL_STATE_H_
#define PLATFORM_TRACE_INCREMENTAL_STATE_H_

#include <stdint.h>

#include <map>
#include <memory>
#include <utility>

namespace platform {

// What one writer has told its trace so far, so that it need not be said again. Used on the
// writer's thread only.
class IncrementalState {
 public:
  // The index of the entries in this field of the interned data, made on first use.
  template <typename Index>
  Index& InternedIndex(uint32_t field) {
    return Get<Index>(field);
  }

  // The state's one object of this type, made on first use.
  template <typename T>
  T& UserData() {
    return Get<T>(0);
  }

 private:
  // Its address stands for the type.
  template <typename T>
  static inline char type_tag_;

  template <typename T>
  T& Get(uint32_t field) {
    std::shared_ptr<void>& object = objects_[{field, &type_tag_<T>}];
    if (!object) object = std::make_shared<T>();
    return *static_cast<T*>(object.get());
  }

  std::map<std::pair<uint32_t, const void*>, std::shared_ptr<void>> objects_;
};

}  // namespace platform

#endif  // PLATFORM_TRACE_INCREMENTAL_STATE_H_
