#ifndef BASE_MEMORY_REF_COUNTED_H_
#define BASE_MEMORY_REF_COUNTED_H_

#include <stdint.h>

#include <atomic>
#include <cstddef>
#include <type_traits>
#include <utility>

#include "base/core/check.h"

// Reference-counted objects. An object is deleted with the last `scoped_refptr` to it:
//
//   class Job : public RefCountedThreadSafe<Job> {
//    public:
//     explicit Job(int id);
//
//    private:
//     friend class RefCountedThreadSafe<Job>;
//     ~Job();
//   };
//
//   scoped_refptr<Job> job = MakeRefCounted<Job>(7);
//
// The count is 0 while the constructor runs. So a constructor must not create a `scoped_refptr` to
// its own object: the end of that `scoped_refptr` would delete the object.
namespace base {

// The reference count of an object that only one sequence uses. If the count overflows or falls
// below 0, the process ends.
class RefCountedBase {
 public:
  RefCountedBase(const RefCountedBase&) = delete;
  RefCountedBase& operator=(const RefCountedBase&) = delete;

  bool HasOneRef() const { return ref_count_ == 1; }

 protected:
  explicit constexpr RefCountedBase(uint32_t ref_count = 0) : ref_count_(ref_count) {}
  ~RefCountedBase() = default;

  void AddRef() const {
    ++ref_count_;
    CHECK(ref_count_ != 0);
  }

  // Returns true if this was the last reference. The caller must then delete the object.
  [[nodiscard]] bool Release() const {
    CHECK(ref_count_ != 0);
    return --ref_count_ == 0;
  }

 private:
  mutable uint32_t ref_count_;
};

// The reference count of an object that several threads use. If there are more than 2^31 - 1
// references, the process ends.
class RefCountedThreadSafeBase {
 public:
  RefCountedThreadSafeBase(const RefCountedThreadSafeBase&) = delete;
  RefCountedThreadSafeBase& operator=(const RefCountedThreadSafeBase&) = delete;

  bool HasOneRef() const { return ref_count_.load(std::memory_order_acquire) == 1; }

 protected:
  explicit constexpr RefCountedThreadSafeBase(int32_t ref_count = 0) : ref_count_(ref_count) {}
  ~RefCountedThreadSafeBase() = default;

  void AddRef() const { CountUpFromAtLeast(0); }

  // Adds a reference to an object whose count was 1 when it was created. The count of such an
  // object only becomes 0 when the object is destroyed. So if it is 0, this function ends the
  // process.
  void AddRefToLiving() const { CountUpFromAtLeast(1); }

  [[nodiscard]] bool Release() const {
    return ref_count_.fetch_sub(1, std::memory_order_acq_rel) == 1;
  }

 private:
  void CountUpFromAtLeast(int32_t least) const {
    const int32_t before = ref_count_.fetch_add(1, std::memory_order_relaxed);
    CHECK(before >= least && before != INT32_MAX);
  }

  mutable std::atomic<int32_t> ref_count_;
};

// The base class of objects that only one sequence uses. The last `Release` deletes the object.
template <typename T>
class RefCounted : public RefCountedBase {
 public:
  void AddRef() const { RefCountedBase::AddRef(); }
  void Release() const {
    if (RefCountedBase::Release()) delete static_cast<const T*>(this);
  }

 protected:
  using RefCountedBase::RefCountedBase;
  ~RefCounted() = default;
};

template <typename T>
struct DefaultRefCountedThreadSafeTraits;

// The base class of objects that several threads use. The last `Release` calls
// `Traits::Destruct(const T*)`, on whichever thread that happens. By default this deletes the
// object.
template <typename T, typename Traits = DefaultRefCountedThreadSafeTraits<T>>
class RefCountedThreadSafe : public RefCountedThreadSafeBase {
 public:
  void AddRef() const { RefCountedThreadSafeBase::AddRef(); }
  void Release() const {
    if (RefCountedThreadSafeBase::Release()) Traits::Destruct(static_cast<const T*>(this));
  }

 protected:
  using RefCountedThreadSafeBase::RefCountedThreadSafeBase;
  ~RefCountedThreadSafe() = default;

 private:
  friend struct DefaultRefCountedThreadSafeTraits<T>;
  static void Delete(const T* object) { delete object; }
};

template <typename T>
struct DefaultRefCountedThreadSafeTraits {
  static void Destruct(const T* object) {
    RefCountedThreadSafe<T, DefaultRefCountedThreadSafeTraits>::Delete(object);
  }
};

template <typename U, typename T>
concept PointerConvertsTo = std::is_convertible_v<U*, T*>;

// Holds a reference to an object, or is null.
template <typename T>
class scoped_refptr {
 public:
  constexpr scoped_refptr(std::nullptr_t = nullptr) {}
  scoped_refptr(T* object) : ptr_(object) {
    if (ptr_) ptr_->AddRef();
  }
  scoped_refptr(const scoped_refptr& other) : scoped_refptr(other.ptr_) {}
  scoped_refptr(scoped_refptr&& other) noexcept : ptr_(other.release()) {}

  template <PointerConvertsTo<T> U>
  scoped_refptr(const scoped_refptr<U>& other) : scoped_refptr(other.get()) {}
  template <PointerConvertsTo<T> U>
  scoped_refptr(scoped_refptr<U>&& other) noexcept : ptr_(other.release()) {}

  ~scoped_refptr() {
    if (ptr_) ptr_->Release();
  }

  // Acquires the new reference before it releases the old one.
  scoped_refptr& operator=(scoped_refptr other) noexcept {
    std::swap(ptr_, other.ptr_);
    return *this;
  }

  // Becomes null before it releases the reference.
  void reset() { *this = nullptr; }

  // Returns the object without releasing the reference. The caller must call `Release` later.
  [[nodiscard]] T* release() { return std::exchange(ptr_, nullptr); }

  // Takes over a reference that the caller owns, and adds none.
  static scoped_refptr Adopt(T* object) {
    scoped_refptr adopted;
    adopted.ptr_ = object;
    return adopted;
  }

  T* get() const { return ptr_; }
  T& operator*() const { return *ptr_; }
  T* operator->() const { return ptr_; }
  explicit operator bool() const { return ptr_ != nullptr; }

  friend bool operator==(const scoped_refptr& a, const scoped_refptr& b) {
    return a.ptr_ == b.ptr_;
  }
  friend bool operator==(const scoped_refptr& a, const T* b) { return a.ptr_ == b; }
  friend bool operator==(const scoped_refptr& a, std::nullptr_t) { return !a.ptr_; }

 private:
  T* ptr_ = nullptr;
};

template <typename T, typename... Args>
scoped_refptr<T> MakeRefCounted(Args&&... args) {
  return scoped_refptr<T>(new T(std::forward<Args>(args)...));
}

}  // namespace base

#endif  // BASE_MEMORY_REF_COUNTED_H_
