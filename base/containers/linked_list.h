#ifndef BASE_CONTAINERS_LINKED_LIST_H_
#define BASE_CONTAINERS_LINKED_LIST_H_

#include "base/core/check.h"

namespace base {

// The base of objects that are linked into a `LinkedList<T>`, which costs no allocation and lets
// them leave by themselves. An object is in one list at a time and leaves it when destroyed.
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

  // Must not be in a list yet, and `node` must be in one.
  void InsertBefore(LinkNode* node) {
    CHECK(!next_ && node->next_);
    previous_ = node->previous_;
    next_ = node;
    previous_->next_ = next_->previous_ = this;
  }

  // Must be in a list.
  void RemoveFromList() {
    CHECK(next_);
    previous_->next_ = next_;
    next_->previous_ = previous_;
    previous_ = next_ = nullptr;
  }

  // The neighbours; past either end stands `LinkedList::end`.
  LinkNode* previous() const { return previous_; }
  LinkNode* next() const { return next_; }

  T* value() { return static_cast<T*>(this); }

 private:
  template <typename U>
  friend class LinkedList;

  LinkNode* previous_ = nullptr;
  LinkNode* next_ = nullptr;
};

// A list of objects that it doesn't own:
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
