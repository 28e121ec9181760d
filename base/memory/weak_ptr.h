#ifndef BASE_MEMORY_WEAK_PTR_H_
#define BASE_MEMORY_WEAK_PTR_H_

#include <atomic>
#include <cstddef>
#include <utility>

#include "base/core/check.h"
#include "base/memory/ref_counted.h"

// Pointers that become null when their object goes. A callback bound to one does nothing then:
//
//   class Fetcher {
//     void Start() { Post(BindOnce(&Fetcher::OnDone, weak_factory_.GetWeakPtr())); }
//     void OnDone();
//     ...
//     WeakPtrFactory<Fetcher> weak_factory_{this};  // The last member: gone before the others.
//   };
//
// Weak pointers may be copied, moved and dropped on any thread. Whether they are still valid is
// known only on the sequence that owns the object, where it also has to be destroyed.
namespace base {

// Says whether an object still exists. Null references are never valid.
class WeakReference {
 public:
  // Shared by all weak pointers that a factory hands out until they are invalidated.
  class Flag : public RefCountedThreadSafe<Flag> {
   public:
    void Invalidate() { invalidated_.store(true, std::memory_order_release); }
    bool IsValid() const { return !invalidated_.load(std::memory_order_acquire); }

   private:
    friend class RefCountedThreadSafe<Flag>;
    ~Flag() = default;

    std::atomic<bool> invalidated_ = false;
  };

  WeakReference() = default;
  explicit WeakReference(scoped_refptr<Flag> flag) : flag_(std::move(flag)) {}

  bool IsValid() const { return flag_ && flag_->IsValid(); }

  // The same as a hint, for any thread: false is final, true may already be outdated.
  bool MaybeValid() const { return IsValid(); }

  // Was valid once, other than a null reference.
  bool WasInvalidated() const { return flag_ && !flag_->IsValid(); }

 private:
  scoped_refptr<Flag> flag_;
};

// The owner's end of the references to it.
class WeakReferenceOwner {
 public:
  WeakReferenceOwner();
  ~WeakReferenceOwner();
  WeakReferenceOwner(const WeakReferenceOwner&) = delete;
  WeakReferenceOwner& operator=(const WeakReferenceOwner&) = delete;

  WeakReference GetRef() const { return WeakReference(flag_); }
  bool HasRefs() const { return !flag_->HasOneRef(); }

  // Ends all references handed out so far; later ones are valid.
  void Invalidate();

 private:
  scoped_refptr<WeakReference::Flag> flag_;
};

template <typename T>
class WeakPtr {
 public:
  constexpr WeakPtr(std::nullptr_t = nullptr) {}

  template <PointerConvertsTo<T> U>
  WeakPtr(WeakPtr<U> other) : WeakPtr(std::move(other.ref_), other.object_) {}

  // Null once the object is gone or its weak pointers were invalidated.
  T* get() const { return ref_.IsValid() ? object_ : nullptr; }
  explicit operator bool() const { return get() != nullptr; }

  // The object must still be there; otherwise the process ends.
  T& operator*() const { return *operator->(); }
  T* operator->() const {
    T* object = get();
    CHECK(object);
    return object;
  }

  // False is final; true may already be outdated. May be asked on any thread.
  bool MaybeValid() const { return ref_.MaybeValid(); }

  // Pointed to an object once, other than a null pointer.
  bool WasInvalidated() const { return ref_.WasInvalidated(); }

 private:
  template <typename U>
  friend class WeakPtr;
  template <typename U>
  friend class WeakPtrFactory;

  WeakPtr(WeakReference ref, T* object) : ref_(std::move(ref)), object_(object) {}

  WeakReference ref_;
  T* object_ = nullptr;
};

// Makes the weak pointers to the object that has it as a member, and ends them with itself.
template <typename T>
class WeakPtrFactory {
 public:
  explicit WeakPtrFactory(T* object) : object_(object) {}

  WeakPtr<T> GetWeakPtr() const { return WeakPtr<T>(owner_.GetRef(), object_); }

  // Whether anybody still holds a pointer handed out since the last invalidation.
  bool HasWeakPtrs() const { return owner_.HasRefs(); }

  // Nulls all pointers handed out so far; later ones are valid.
  void InvalidateWeakPtrs() { owner_.Invalidate(); }

 private:
  WeakReferenceOwner owner_;
  T* const object_;
};

// An observer whose lists notice when it is destroyed without having been removed.
class CheckedObserver {
 public:
  CheckedObserver(const CheckedObserver&) = delete;
  CheckedObserver& operator=(const CheckedObserver&) = delete;

 protected:
  CheckedObserver() = default;
  virtual ~CheckedObserver();

 private:
  friend class CheckedObserverAdapter;
  WeakPtrFactory<CheckedObserver> factory_{this};
};

// The entry of one `CheckedObserver` in a list. Entries are cleared first and taken out of the
// list later, when nobody walks it. Finding an entry whose observer was destroyed while still
// registered ends the process.
class CheckedObserverAdapter {
 public:
  explicit CheckedObserverAdapter(CheckedObserver* observer)
      : observer_(observer->factory_.GetWeakPtr()) {}

  void MarkForRemoval() { observer_ = nullptr; }
  bool IsMarkedForRemoval() const { return !Get(); }

  // Null when marked for removal.
  CheckedObserver* Get() const {
    CHECK(!observer_.WasInvalidated());
    return observer_.get();
  }

 private:
  WeakPtr<CheckedObserver> observer_;
};

}  // namespace base

#endif  // BASE_MEMORY_WEAK_PTR_H_
