#ifndef BASE_CONTAINERS_LINKED_LIST_H_
#define BASE_CONTAINERS_LINKED_LIST_H_

#include "base/core/check.h"

namespace base {

// The base class of objects that can be in a `LinkedList<T>`. The links are part of the object. So
// no memory has to be allocated to add an object to a list, and an object can remove itself. An
// object can only be in one list at a time. Its destructor removes it from the list.
template <typename T>
class LinkNode {
 public:
  LinkNode() = default;
  LinkNode(const LinkNode&) = delete;
  LinkNode& operator=(const LinkNode&) = delete;
  ~LinkNode() {
    if (next_) RemoveFromList();
  }

  bool IsInList() const { return next_ != nullptr; }

  // This object must not be in a list, and `node` must be in one.
  void InsertBefore(LinkNode* node) {
    CHECK(!next_ && node->next_);
    previous_ = node->previous_;
    next_ = node;
    previous_->next_ = next_->previous_ = this;
  }

  // This object must be in a list.
  void RemoveFromList() {
    CHECK(next_);
    previous_->next_ = next_;
    next_->previous_ = previous_;
    previous_ = next_ = nullptr;
  }

  // Return the neighbours in the list. `LinkedList::end` comes before the first object and after
  // the last one.
  LinkNode* previous() const { return previous_; }
  LinkNode* next() const { return next_; }

  T* value() { return static_cast<T*>(this); }

 private:
  template <typename U>
  friend class LinkedList;

  LinkNode* previous_ = nullptr;
  LinkNode* next_ = nullptr;
};

// A list that doesn't own its objects:
//
//   for (LinkNode<T>* node = list.head(); node != list.end(); node = node->next()) node->value();
template <typename T>
class LinkedList {
 public:
  LinkedList() { end_.previous_ = end_.next_ = &end_; }
  ~LinkedList() {
    while (!empty()) head()->RemoveFromList();
  }

  bool empty() const { return end_.next_ == &end_; }
  void Append(LinkNode<T>* node) { node->InsertBefore(&end_); }

  LinkNode<T>* head() const { return end_.next_; }
  LinkNode<T>* tail() const { return end_.previous_; }
  const LinkNode<T>* end() const { return &end_; }

 private:
  LinkNode<T> end_;
};

}  // namespace base

#endif  // BASE_CONTAINERS_LINKED_LIST_H_
