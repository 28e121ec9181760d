/*
 * Keeps the reference count in the fragment's own memory, so that both nodes change the same
 * atomic number. Copies add one, destructors subtract one, and moves and `Release` hand a
 * reference on without touching the count.
 */
#include "ipc_core/memory/fragment_ref.h"

#include <atomic>
#include <utility>

#include "ipc_core/memory/node_link_memory.h"

namespace ipc_core {
namespace {

std::atomic_ref<uint32_t> CountOf(const Fragment& fragment) {
  return std::atomic_ref(*reinterpret_cast<uint32_t*>(fragment.address()));
}

}  // namespace

FragmentRef::FragmentRef() = default;

FragmentRef::FragmentRef(base::scoped_refptr<NodeLinkMemory> memory, const Fragment& fragment)
    : memory_(std::move(memory)), fragment_(fragment) {}

FragmentRef::FragmentRef(const FragmentRef& other)
    : memory_(other.memory_), fragment_(other.fragment_) {
  if (is_counted()) CountOf(fragment_).fetch_add(1, std::memory_order_relaxed);
}

FragmentRef::FragmentRef(FragmentRef&& other) noexcept
    : memory_(std::move(other.memory_)), fragment_(std::exchange(other.fragment_, {})) {}

FragmentRef& FragmentRef::operator=(FragmentRef other) noexcept {
  std::swap(memory_, other.memory_);
  std::swap(fragment_, other.fragment_);
  return *this;
}

FragmentRef::~FragmentRef() {
  // `fetch_sub` returns the old count, so 1 means that this was the last reference.
  // Acquire-release order makes what other holders wrote before their release visible before the
  // block is freed.
  if (is_counted() && CountOf(fragment_).fetch_sub(1, std::memory_order_acq_rel) <= 1) {
    memory_->FreeFragment(fragment_);
  }
}

void FragmentRef::reset() { *this = FragmentRef(); }

FragmentDescriptor FragmentRef::Release() && {
  memory_.reset();
  return std::exchange(fragment_, {}).descriptor();
}

}  // namespace ipc_core
