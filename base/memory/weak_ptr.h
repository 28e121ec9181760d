#ifndef BASE_MEMORY_WEAK_PTR_H_
#define BASE_MEMORY_WEAK_PTR_H_

#include <atomic>
#include <cstddef>
#include <utility>

#include "base/core/check.h"
#include "base/memory/ref_counted.h"

// Weak pointers become null when their object is destroyed. A callback that is bound to a weak
// pointer then does nothing:
//
//   class Fetcher {
//     void Start() { Post(BindOnce(&Fetcher::OnDone, weak_factory_.GetWeakPtr())); }
//     void OnDone();
//     ...
//     WeakPtrFactory<Fetcher> weak_factory_{this};  // The last member, so it is destroyed first.
//   };
//
// Weak pointers may be copied, moved and destroyed on any thread. But only the sequence that owns
// the object may use a weak pointer or check whether it is null. The object must also be destroyed
// on that sequence.
namespace base {

// Tells whether an object still exists. A default-constructed `WeakReference` is never valid.
class WeakReference {
 public:
  // Shared by all weak pointers that a factory creates until it invalidates them.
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

  // Returns the same as `IsValid`, but may be called on any thread. The result false is final, but
  // true may already be outdated.
  bool MaybeValid() const { return IsValid(); }

  // Returns true if the reference was valid once and no longer is.
  bool WasInvalidated() const { return flag_ && !flag_->IsValid(); }

 private:
  scoped_refptr<Flag> flag_;
};

// Belongs to an object and creates the references to it. The destructor invalidates them.
class WeakReferenceOwner {
 public:
  WeakReferenceOwner();
  ~WeakReferenceOwner();
  WeakReferenceOwner(const WeakReferenceOwner&) = delete;
  WeakReferenceOwner& operator=(const WeakReferenceOwner&) = delete;

  WeakReference GetRef() const { return WeakReference(flag_); }
  bool HasRefs() const { return !flag_->HasOneRef(); }

  // Invalidates all existing references. References that are created later are valid.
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

  // Returns the object. Returns null if the object has been destroyed or its weak pointers have
  // been invalidated.
  T* get() const { return ref_.IsValid() ? object_ : nullptr; }
  explicit operator bool() const { return get() != nullptr; }

  // End the process if the pointer is null.
  T& operator*() const { return *operator->(); }
  T* operator->() const {
    T* object = get();
    CHECK(object);
    return object;
  }

  // Returns false if the pointer is null. May be called on any thread: false is final, but true may
  // already be outdated.
  bool MaybeValid() const { return ref_.MaybeValid(); }

  // Returns true if the pointer has become null because its object was destroyed or its weak
  // pointers were invalidated.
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

// Creates weak pointers to an object, and is a member of that object. The destructor makes the
// pointers null.
template <typename T>
class WeakPtrFactory {
 public:
  explicit WeakPtrFactory(T* object) : object_(object) {}

  WeakPtr<T> GetWeakPtr() const { return WeakPtr<T>(owner_.GetRef(), object_); }

  // Returns whether there are weak pointers that were created since the last invalidation.
  bool HasWeakPtrs() const { return owner_.HasRefs(); }

  // Makes all existing weak pointers null. Pointers that are created later are valid.
  void InvalidateWeakPtrs() { owner_.Invalidate(); }

 private:
  WeakReferenceOwner owner_;
  T* const object_;
};

// The base class of observers. If an observer is destroyed while an observer list still contains
// it, the list notices that and ends the process.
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

// The entry of a `CheckedObserver` in an observer list. An entry is only marked for removal at
// first. The list removes it later, when no loop over the list is running.
//
// If the observer has been destroyed but the entry isn't marked, the next use of the entry ends the
// process.
class CheckedObserverAdapter {
 public:
  explicit CheckedObserverAdapter(CheckedObserver* observer)
      : observer_(observer->factory_.GetWeakPtr()) {}

  void MarkForRemoval() { observer_ = nullptr; }
  bool IsMarkedForRemoval() const { return !Get(); }

  // Returns the observer, or null if the entry is marked for removal.
  CheckedObserver* Get() const {
    CHECK(!observer_.WasInvalidated());
    return observer_.get();
  }

 private:
  WeakPtr<CheckedObserver> observer_;
};

}  // namespace base

#endif  // BASE_MEMORY_WEAK_PTR_H_
