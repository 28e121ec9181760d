#ifndef BASE_MEMORY_REF_COUNTED_H_
#define BASE_MEMORY_REF_COUNTED_H_

#include <stdint.h>

#include <atomic>
#include <cstddef>
#include <type_traits>
#include <utility>

#include "base/core/check.h"

// Objects that live as long as somebody refers to them:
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
// An object starts with no references. So nobody may refer to it while its constructor runs: the
// last one to let go would delete it there.
namespace base {

// The count of an object whose references all stay on one sequence. A count that wraps or goes
// below 0 ends the process.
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

  // True when that was the last reference: the caller then deletes the object.
  [[nodiscard]] bool Release() const {
    CHECK(ref_count_ != 0);
    return --ref_count_ == 0;
  }

 private:
  mutable uint32_t ref_count_;
};

// The same for objects that are referred to from any thread. More than 2^31 - 1 references end
// the process.
class RefCountedThreadSafeBase {
 public:
  RefCountedThreadSafeBase(const RefCountedThreadSafeBase&) = delete;
  RefCountedThreadSafeBase& operator=(const RefCountedThreadSafeBase&) = delete;

  bool HasOneRef() const { return ref_count_.load(std::memory_order_acquire) == 1; }

 protected:
  explicit constexpr RefCountedThreadSafeBase(int32_t ref_count = 0) : ref_count_(ref_count) {}
  ~RefCountedThreadSafeBase() = default;

  void AddRef() const { CountUpFromAtLeast(0); }

  // For objects that never exist without a reference: coming back from 0 is fatal as well.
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

// Deletes the object `T` with its last reference.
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

// Hands the object `T` to `Traits::Destruct(const T*)` with its last reference, on whichever
// thread that is. The default deletes it there.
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

// Holds one reference to an object, or is null.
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

  // Takes the new reference before it lets go of the old one.
  scoped_refptr& operator=(scoped_refptr other) noexcept {
    std::swap(ptr_, other.ptr_);
    return *this;
  }

  // Becomes null first and then lets go.
  void reset() { *this = nullptr; }

  // Gives the reference away: the caller owes the object a `Release`.
  [[nodiscard]] T* release() { return std::exchange(ptr_, nullptr); }

  // Takes over a reference that the caller holds.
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
