#ifndef PLATFORM_TRACE_INCREMENTAL_STATE_H_
#define PLATFORM_TRACE_INCREMENTAL_STATE_H_

#include <stdint.h>

#include <map>
#include <memory>
#include <utility>

namespace platform {

// Remembers what one trace writer has already written to its trace, so that the writer doesn't
// write it again. Only the writer's thread may use this object.
class IncrementalState {
 public:
  // Returns the map from values to their ids for this field of the interned data. The map is
  // created on first use.
  template <typename Index>
  Index& InternedIndex(uint32_t field) {
    return Get<Index>(field);
  }

  // Returns the object of type `T` that belongs to this state. The object is created on first use.
  template <typename T>
  T& UserData() {
    return Get<T>(0);
  }

 private:
  // The address of this variable identifies the type `T`.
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
