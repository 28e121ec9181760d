/*
 * Connects nodes within one process through a driver that passes messages in memory, and lets a
 * test control when they arrive. `Transmit` puts a message into the inbox of the other end, where
 * it waits until `DeliverOne`, `DeliverAll` or a thread picks an end at random and calls its
 * handler. The `End` records in `ends_` are shared state guarded by `mutex_`. That lock is
 * released before a handler runs or a handle is closed, because both can call back into the
 * driver. The destructor drains what is left and checks that the driver objects are gone.
 */
#include "ipc_core/testing/test_network.h"

#include <gtest/gtest.h>
#include <string.h>

#include <algorithm>
#include <memory>
#include <utility>

#include "base/core/check.h"
#include "ipc_core/driver/driver_object.h"
#include "ipc_core/node/node.h"
#include "ipc_core/testing/test_api.h"

namespace ipc_core {
namespace {

// The driver's functions find the network here, because they have no parameter for it.
TestNetwork* g_network = nullptr;

}  // namespace

// A driver handle is the address of an `Object` on the heap. `NewObject` creates it and `Close`
// deletes it.
struct TestNetwork::Object {
  enum class Kind : uint32_t { kTransport, kMemory, kMapping, kBlob };

  // Returns null unless `handle` is of this kind.
  static Object* From(DriverHandle handle, Kind kind) {
    Object* const object = From(handle);
    return object && object->kind == kind ? object : nullptr;
  }
  static Object* From(DriverHandle handle) { return reinterpret_cast<Object*>(handle); }

  Kind kind;
  TransportId end{};
  // Duplicates and mappings share the region, so its bytes stay alive until the last of these
  // objects is closed.
  std::shared_ptr<std::vector<uint8_t>> region;
  std::string contents;
};

// The functions in the driver's table. `Serialize` writes an object's kind as four bytes, and
// passes on its handle unchanged.
struct TestNetwork::Entries {
  using Kind = Object::Kind;

  static Result Close(DriverHandle handle, uint32_t, const void*) {
    const std::unique_ptr<Object> object(Object::From(handle));
    if (object->kind == Kind::kTransport) g_network->HangUp(object->end, /*is_closed=*/true);
    --g_network->num_live_objects_;
    return Result::kOk;
  }

  static Result Serialize(DriverHandle handle, DriverHandle transport, uint32_t, const void*,
                          void* data, size_t* num_bytes, DriverHandle* handles,
                          size_t* num_handles) {
    const Kind kind = Object::From(handle)->kind;
    // A mapping can't be sent over any transport, so it gets this result even if there is no
    // transport. Other kinds then get `kAborted`.
    if (kind == Kind::kMapping) return Result::kInvalidArgument;
    const Object* const carrier = Object::From(transport, Kind::kTransport);
    if (!carrier) return Result::kAborted;
    {
      std::lock_guard lock(g_network->mutex_);
      if (!g_network->FindLocked(carrier->end)->carries_objects) return Result::kUnavailable;
    }
    // Stores the needed sizes and takes the offered room in one step. A caller that offers 0 bytes
    // and 0 handles gets `kResourceExhausted` and finds 4 and 1 in its variables. A null pointer
    // counts as no room.
    const size_t byte_room = num_bytes ? std::exchange(*num_bytes, sizeof(kind)) : 0;
    const size_t handle_room = num_handles ? std::exchange(*num_handles, 1) : 0;
    if (byte_room < sizeof(kind) || handle_room < 1) return Result::kResourceExhausted;
    memcpy(data, &kind, sizeof(kind));
    handles[0] = handle;
    return Result::kOk;
  }

  static Result Deserialize(const void* data, size_t num_bytes, const DriverHandle* handles,
                            size_t num_handles, DriverHandle, uint32_t, const void*,
                            DriverHandle* handle) {
    // The counts are checked first, because the comparison reads `handles[0]` and four bytes of
    // `data`. On a mismatch this function closes the handles it was given, so the caller must not
    // use them again.
    if (num_handles != 1 || num_bytes != sizeof(Kind) ||
        memcmp(data, &Object::From(handles[0])->kind, sizeof(Kind)) != 0) {
      CloseDriverHandles(driver(), {handles, num_handles});
      return Result::kInvalidArgument;
    }
    *handle = handles[0];
    return Result::kOk;
  }

  static Result CreateTransports(DriverHandle, DriverHandle, uint32_t, const void*,
                                 DriverHandle* first, DriverHandle* second) {
    const auto [a, b] = g_network->CreateTransports();
    *first = a.handle;
    *second = b.handle;
    std::lock_guard lock(g_network->mutex_);
    for (const TransportId id : {a.id, b.id}) {
      g_network->FindLocked(id)->carries_objects =
          !g_network->introduced_transports_refuse_objects_;
    }
    return Result::kOk;
  }

  static Result ActivateTransport(DriverHandle transport, Handle listener,
                                  TransportActivityHandler handler, uint32_t, const void*) {
    const Object* const object = Object::From(transport, Kind::kTransport);
    if (!object) return Result::kInvalidArgument;
    std::lock_guard lock(g_network->mutex_);
    End& end = *g_network->FindLocked(object->end);
    // A transport is activated at most once, and not after it was deactivated.
    CHECK(!end.handler && !end.is_deactivated);
    end.listener = listener;
    end.handler = handler;
    g_network->changed_.notify_all();
    return Result::kOk;
  }

  static Result DeactivateTransport(DriverHandle transport, uint32_t, const void*) {
    g_network->HangUp(Object::From(transport)->end, /*is_closed=*/false);
    return Result::kOk;
  }

  static Result Transmit(DriverHandle transport, const void* data, size_t num_bytes,
                         const DriverHandle* handles, size_t num_handles, uint32_t, const void*) {
    const Object* const object = Object::From(transport, Kind::kTransport);
    // Keeps its default value if the handle is no transport or this end is deactivated. `Enqueue`
    // then finds no receiver and closes the handles, so `Transmit` takes them over even when it
    // fails.
    TransportId to{};
    if (object) {
      std::lock_guard lock(g_network->mutex_);
      const End& end = *g_network->FindLocked(object->end);
      if (!end.is_deactivated) to = end.peer;
    }
    const auto* const bytes = static_cast<const uint8_t*>(data);
    g_network->Enqueue(to, {{bytes, bytes + num_bytes}, {handles, handles + num_handles}});
    return object ? Result::kOk : Result::kInvalidArgument;
  }

  static Result ReportBadTransportActivity(DriverHandle, uint64_t, uint32_t, const void*) {
    return Result::kOk;
  }

  static Result AllocateSharedMemory(size_t num_bytes, uint32_t, const void*,
                                     DriverHandle* memory) {
    constexpr size_t kLargest = 64 << 20;
    if (g_network->refuses_memory_ || num_bytes > kLargest) return Result::kResourceExhausted;
    *memory = g_network->NewObject(
        {.kind = Kind::kMemory, .region = std::make_shared<std::vector<uint8_t>>(num_bytes)});
    return Result::kOk;
  }

  static Result GetSharedMemoryInfo(DriverHandle memory, uint32_t, const void*,
                                    SharedMemoryInfo* info) {
    const Object* const object = Object::From(memory, Kind::kMemory);
    if (!object) return Result::kInvalidArgument;
    info->region_num_bytes = object->region->size();
    return Result::kOk;
  }

  static Result DuplicateSharedMemory(DriverHandle memory, uint32_t, const void*,
                                      DriverHandle* new_memory) {
    *new_memory = g_network->NewObject(*Object::From(memory));
    return Result::kOk;
  }

  static Result MapSharedMemory(DriverHandle memory, uint32_t, const void*, void** address,
                                DriverHandle* mapping) {
    const auto& region = Object::From(memory)->region;
    *address = region->data();
    *mapping = g_network->NewObject({.kind = Kind::kMapping, .region = region});
    return Result::kOk;
  }

  // The bytes come from a seeded generator, so that a test run can be repeated.
  static Result GenerateRandomBytes(size_t num_bytes, uint32_t, const void*, void* buffer) {
    std::lock_guard lock(g_network->mutex_);
    // `std::ref` makes the calls advance `random_` itself. A copy would start from the same state
    // each time and repeat the same bytes.
    std::generate_n(static_cast<uint8_t*>(buffer), num_bytes, std::ref(g_network->random_));
    return Result::kOk;
  }
};

const IpcCoreDriver& TestNetwork::driver() {
  static constexpr IpcCoreDriver kDriver = {
      .Close = Entries::Close,
      .Serialize = Entries::Serialize,
      .Deserialize = Entries::Deserialize,
      .CreateTransports = Entries::CreateTransports,
      .ActivateTransport = Entries::ActivateTransport,
      .DeactivateTransport = Entries::DeactivateTransport,
      .Transmit = Entries::Transmit,
      .ReportBadTransportActivity = Entries::ReportBadTransportActivity,
      .AllocateSharedMemory = Entries::AllocateSharedMemory,
      .GetSharedMemoryInfo = Entries::GetSharedMemoryInfo,
      .DuplicateSharedMemory = Entries::DuplicateSharedMemory,
      .MapSharedMemory = Entries::MapSharedMemory,
      .GenerateRandomBytes = Entries::GenerateRandomBytes,
  };
  return kDriver;
}

TestNetwork::TestNetwork(uint64_t seed) : random_(seed) {
  CHECK(!g_network);
  g_network = this;
}

TestNetwork::~TestNetwork() {
  {
    std::lock_guard lock(mutex_);
    threads_must_stop_ = true;
    changed_.notify_all();
  }
  // The mutex is free again here, because the threads need it to leave their loops.
  for (std::thread& thread : threads_) thread.join();

  interceptor_ = nullptr;
  while (!nodes_.empty()) CloseNode(nodes_.back());
  for (auto& [id, end] : ends_) {
    // A paused end would keep its messages, and the objects attached to them would count as
    // leaked.
    end.is_paused = false;
    // A handshake that gets no reply ends only when the other end of the transport is gone.
    end.is_peer_gone = true;
  }
  DeliverAll();
  EXPECT_EQ(num_live_objects(), 0u) << "Driver objects have leaked.";
  // Cleared last, because closing objects during the shutdown still goes through `g_network`.
  g_network = nullptr;
}

// ---- Nodes ----

Handle TestNetwork::AddBroker(const CreateNodeOptions* options) {
  return AddNode(kCreateNodeAsBroker, options);
}

Handle TestNetwork::AddNonBroker(const CreateNodeOptions* options) { return AddNode(0, options); }

Handle TestNetwork::AddNode(uint32_t flags, const CreateNodeOptions* options) {
  Handle node = kInvalidHandle;
  CHECK(Api().CreateNode(&driver(), flags, options, &node) == Result::kOk);
  std::lock_guard lock(mutex_);
  nodes_.push_back(node);
  return node;
}

void TestNetwork::CloseNode(Handle node) {
  {
    std::lock_guard lock(mutex_);
    CHECK(std::erase(nodes_, node) == 1);
  }
  Close(node);
}

TestNetwork::Connection TestNetwork::Connect(Handle a, Handle b, uint32_t flags_a,
                                             uint32_t flags_b) {
  const bool a_is_broker = ObjectAs<Node>(a)->type() == NodeType::kBroker;
  const bool b_is_broker = ObjectAs<Node>(b)->type() == NodeType::kBroker;
  // Each side is told about the other's type. Between a broker `a` and a non-broker `b`, only `b`
  // gets `kConnectNodeToBroker`; between two brokers, both do. Between two non-brokers, `a` shares
  // its broker and `b` inherits it.
  if (b_is_broker) flags_a |= kConnectNodeToBroker;
  if (a_is_broker) flags_b |= kConnectNodeToBroker;
  if (!a_is_broker && !b_is_broker) {
    flags_a |= kConnectNodeShareBroker;
    flags_b |= kConnectNodeInheritBroker;
  }
  const auto [end_a, end_b] = CreateTransports();
  Connection connection{.end_a = end_a.id, .end_b = end_b.id};
  EXPECT_EQ(Api().ConnectNode(a, end_a.handle, 1, flags_a, nullptr, &connection.portal_a),
            Result::kOk);
  EXPECT_EQ(Api().ConnectNode(b, end_b.handle, 1, flags_b, nullptr, &connection.portal_b),
            Result::kOk);
  return connection;
}

// ---- Driver objects ----

DriverHandle TestNetwork::NewObject(Object object) {
  ++num_live_objects_;
  return reinterpret_cast<DriverHandle>(new Object(std::move(object)));
}

std::pair<TestTransport, TestTransport> TestNetwork::CreateTransports() {
  std::lock_guard lock(mutex_);
  const TransportId a{++next_transport_id_};
  const TransportId b{++next_transport_id_};
  // The ends refer to each other by id and not by address, because one of them can be erased while
  // the other remains.
  ends_[a].peer = b;
  ends_[b].peer = a;
  return {{NewObject({Object::Kind::kTransport, a}), a},
          {NewObject({Object::Kind::kTransport, b}), b}};
}

DriverHandle TestNetwork::CreateBlob(std::string contents) {
  return NewObject({.kind = Object::Kind::kBlob, .contents = std::move(contents)});
}

const std::string& TestNetwork::BlobContents(DriverHandle blob) {
  return Object::From(blob)->contents;
}

// The caller must hold `mutex_`. Returns null for an end that was closed.
TestNetwork::End* TestNetwork::FindLocked(TransportId id) {
  const auto found = ends_.find(id);
  return found != ends_.end() ? &found->second : nullptr;
}

void TestNetwork::Enqueue(TransportId to, Message message) {
  {
    std::lock_guard lock(mutex_);
    End* const end = FindLocked(to);
    if (end && !end->is_deactivated && !end->is_peer_gone) {
      // Runs under `mutex_`, so an interceptor must not call functions of this network that lock
      // it. It sees only messages that will be queued.
      if (interceptor_) interceptor_(to, message.bytes);
      end->inbox.push_back(std::move(message));
      changed_.notify_all();
      return;
    }
  }
  CloseDriverHandles(driver(), message.handles);
}

void TestNetwork::HangUp(TransportId id, bool is_closed) {
  std::deque<Message> unread;
  {
    std::lock_guard lock(mutex_);
    End& end = *FindLocked(id);
    end.is_deactivated = true;
    unread.swap(end.inbox);
    // The peer's inbox is left alone: an active peer still gets the messages that were sent
    // before, and then an error.
    if (End* peer = FindLocked(end.peer)) peer->is_peer_gone = true;
    if (is_closed) {
      // An activated transport must be closed only after its `kTransportActivityDeactivated` event
      // has begun, since `DeliverTo` clears the handler just before that event.
      CHECK(!end.handler);
      ends_.erase(id);
    }
    changed_.notify_all();
  }
  for (const Message& message : unread) CloseDriverHandles(driver(), message.handles);
}

// ---- Delivery ----

bool TestNetwork::End::HasSomethingToDeliver() const {
  if (!handler || is_busy) return false;
  // Deactivation is reported even if the end is paused or has failed. Otherwise a gone peer counts
  // as something to deliver, even with an empty inbox. The check of `is_busy` above lets one
  // message at a time be handled for an end, which keeps its messages in order.
  return is_deactivated || (!is_paused && !has_failed && (is_peer_gone || !inbox.empty()));
}

TestNetwork::End* TestNetwork::ChooseEndLocked() {
  End* chosen = nullptr;
  size_t num_ready = 0;
  for (auto& [id, end] : ends_) {
    // Chooses evenly in one pass: the k-th ready end replaces the choice with a chance of 1 in k.
    // With three ready ends, the first stays chosen with 1/2 * 2/3 = 1/3. Ends that aren't ready
    // use up no random number, so they don't change the sequence.
    if (end.HasSomethingToDeliver() && random_() % ++num_ready == 0) chosen = &end;
  }
  return chosen;
}

// `lock` must be held on entry and is held again on return, but it is released while the handler
// runs.
void TestNetwork::DeliverTo(End& end, std::unique_lock<std::mutex>& lock) {
  const TransportActivityHandler handler = end.handler;
  const Handle listener = end.listener;
  const auto notify = [&](uint32_t flags) {
    lock.unlock();
    handler(listener, nullptr, 0, nullptr, 0, flags, nullptr);
    lock.lock();
  };

  ++num_deliveries_running_;
  if (end.is_deactivated) {
    // The call below may close `end`, so nothing may use `end` after it.
    end.handler = nullptr;
    notify(kTransportActivityDeactivated);
  } else {
    // Stops other threads from choosing this end while the lock is released. `end` itself stays
    // valid meanwhile, because `HangUp` checks that an end has no handler before it erases it.
    end.is_busy = true;
    bool is_accepted = false;
    if (!end.inbox.empty()) {
      const Message message = std::move(end.inbox.front());
      end.inbox.pop_front();
      lock.unlock();
      is_accepted =
          handler(listener, message.bytes.data(), message.bytes.size(), message.handles.data(),
                  message.handles.size(), 0, nullptr) == Result::kOk;
      lock.lock();
    }
    // There are two ways to get here without acceptance: the handler refused the message, or the
    // inbox was empty and the peer is gone. The end then gets one error and no more messages.
    if (!is_accepted) {
      end.has_failed = true;
      notify(kTransportActivityError);
    }
    end.is_busy = false;
  }
  --num_deliveries_running_;
  changed_.notify_all();
}

bool TestNetwork::DeliverOne() {
  std::unique_lock lock(mutex_);
  End* const end = ChooseEndLocked();
  if (end) DeliverTo(*end, lock);
  // False means that no end was ready, though another thread may still be inside a handler.
  return end != nullptr;
}

void TestNetwork::DeliverAll() {
  std::unique_lock lock(mutex_);
  while (true) {
    if (End* end = ChooseEndLocked()) {
      DeliverTo(*end, lock);
    } else if (num_deliveries_running_ > 0) {
      // Nothing is ready now, but a handler that runs in another thread may send more, so this
      // isn't the end yet.
      changed_.wait(lock);
    } else {
      return;
    }
  }
}

void TestNetwork::StartThreads(size_t count) {
  for (size_t i = 0; i < count; ++i) {
    threads_.emplace_back([this] {
      std::unique_lock lock(mutex_);
      while (!threads_must_stop_) {
        if (End* end = ChooseEndLocked()) {
          DeliverTo(*end, lock);
        } else {
          // Sleeps until `changed_` is notified, so code that makes an end ready must notify it.
          changed_.wait(lock);
        }
      }
    });
  }
}

void TestNetwork::SetPaused(TransportId id, bool paused) {
  std::lock_guard lock(mutex_);
  if (End* end = FindLocked(id)) end->is_paused = paused;
  changed_.notify_all();
}

// ---- Faults ----

void TestNetwork::Cut(TransportId id) {
  std::vector<DriverHandle> lost;
  {
    std::lock_guard lock(mutex_);
    End* const near = FindLocked(id);
    // Covers both ends, or none if the id is unknown. Unlike `HangUp`, this also discards what the
    // peer hasn't read yet.
    for (End* end : {near, near ? FindLocked(near->peer) : nullptr}) {
      if (!end) continue;
      end->is_peer_gone = true;
      for (const Message& message : std::exchange(end->inbox, {})) {
        lost.insert(lost.end(), message.handles.begin(), message.handles.end());
      }
    }
    changed_.notify_all();
  }
  CloseDriverHandles(driver(), lost);
}

bool TestNetwork::IsOpen(TransportId id) {
  std::lock_guard lock(mutex_);
  const End* const end = FindLocked(id);
  // A gone peer isn't considered here, so after `Cut` an active end stays open until its error is
  // being delivered.
  return end && !end->has_failed && !end->is_deactivated;
}

void TestNetwork::Inject(TransportId to, std::span<const uint8_t> bytes) {
  // Goes the way of a message from the peer, including the interceptor, but carries no handles.
  Enqueue(to, {{bytes.begin(), bytes.end()}, {}});
}

void TestNetwork::RefuseObjectsFrom(TransportId id) {
  std::lock_guard lock(mutex_);
  // Affects one direction: `Serialize` then fails with `kUnavailable` for this end, while the
  // peer's setting stays as it is.
  FindLocked(id)->carries_objects = false;
}

void TestNetwork::SetInterceptor(Interceptor interceptor) {
  std::lock_guard lock(mutex_);
  interceptor_ = std::move(interceptor);
}

}  // namespace ipc_core
