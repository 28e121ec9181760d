#ifndef PLATFORM_TRACE_INCREMENTAL_STATE_H_
#define PLATFORM_TRACE_INCREMENTAL_STATE_H_

#include <stdint.h>

#include <map>
#include <memory>
#include <utility>

namespace platform {

// Remembers what a thread has already written to the current trace, so that the thread doesn't
// write it again. Only this thread may use the object.
class IncrementalState {
 public:
  // A value that occurs in many packets, such as a source location, is written to the trace only
  // once, as interned data. The packets then refer to it by an id.
  //
  // Returns the map from values to ids for one kind of value. `field` is the field of the interned
  // data in which these values are written. The map is created on first use.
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
