#ifndef BASE_TASK_REF_COUNTED_DELETE_ON_SEQUENCE_H_
#define BASE_TASK_REF_COUNTED_DELETE_ON_SEQUENCE_H_

#include <utility>

#include "base/memory/ref_counted.h"
#include "base/task/sequenced_task_runner.h"

namespace base {

struct DeleteOnSequenceTraits {
  template <typename T>
  static void Destruct(const T* object) {
    object->DestructOnSequence();
  }
};

// The base class of an object to which any thread may hold references, but which is always deleted
// on the sequence of `owning_task_runner`:
//
//   class Cache : public RefCountedDeleteOnSequence<Cache> {
//    private:
//     friend class RefCountedDeleteOnSequence<Cache>;
//     ~Cache();
//   };
template <typename T>
class RefCountedDeleteOnSequence : public RefCountedThreadSafe<T, DeleteOnSequenceTraits> {
 protected:
  explicit RefCountedDeleteOnSequence(scoped_refptr<SequencedTaskRunner> owning_task_runner)
      : owning_task_runner_(std::move(owning_task_runner)) {}
  ~RefCountedDeleteOnSequence() = default;

  SequencedTaskRunner* owning_task_runner() const { return owning_task_runner_.get(); }

 private:
  friend struct DeleteOnSequenceTraits;

  static void Delete(const void* object) { delete static_cast<const T*>(object); }

  void DestructOnSequence() const {
    const auto* object = static_cast<const T*>(this);
    if (owning_task_runner_->RunsTasksInCurrentSequence()) {
      Delete(object);
    } else {
      // The other sequence may delete the object before `DestroySoon` has returned. The object owns
      // a reference to the task runner, so hold another one here.
      const scoped_refptr<SequencedTaskRunner> runner = owning_task_runner_;
      runner->DestroySoon(FROM_HERE, &Delete, object);
    }
  }

  const scoped_refptr<SequencedTaskRunner> owning_task_runner_;
};

}  // namespace base

#endif  // BASE_TASK_REF_COUNTED_DELETE_ON_SEQUENCE_H_
