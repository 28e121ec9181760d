#ifndef IPC_CORE_TESTING_TEST_NETWORK_H_
#define IPC_CORE_TESTING_TEST_NETWORK_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <random>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "ipc_core/ipc_core.h"

namespace ipc_core {

// One end of a transport. Unlike its handle, this stays meaningful when the end is closed.
enum class TransportId : uint64_t {};

struct TestTransport {
  DriverHandle handle;
  TransportId id;
};

// A driver that joins any number of nodes in one process: transports are queues, shared memory is
// heap. Nothing arrives until the test says so.
//
//   TestNetwork network;
//   const auto connection = network.Connect(network.AddBroker(), network.AddNonBroker());
//   Put(connection.portal_a, "hello");
//   network.DeliverAll();
//
// There is one at a time. When it goes it closes its nodes, and the test fails if a driver object
// is left: close every portal and box before. It may be used on any thread.
class TestNetwork {
 public:
  struct Connection {
    Handle portal_a = kInvalidHandle;
    Handle portal_b = kInvalidHandle;
    TransportId end_a;
    TransportId end_b;
  };

  // May change a message that is sent toward `to`. Runs under the network's lock.
  using Interceptor = std::function<void(TransportId to, std::vector<uint8_t>& bytes)>;

  // `seed` decides in which order the transports get their turns.
  explicit TestNetwork(uint64_t seed = 1);
  ~TestNetwork();

  static const IpcCoreDriver& driver();

  // ---- Nodes ----

  Handle AddBroker(const CreateNodeOptions* options = nullptr);
  Handle AddNonBroker(const CreateNodeOptions* options = nullptr);
  void CloseNode(Handle node);

  // Starts the handshake that suits the nodes' types, with one portal each. Of two non-brokers `a`
  // shares its broker. The flags are added to those that this takes.
  Connection Connect(Handle a, Handle b, uint32_t flags_a = 0, uint32_t flags_b = 0);

  // ---- Driver objects ----

  std::pair<TestTransport, TestTransport> CreateTransports();
  // Something that can only be sent and closed, and counts as one descriptor.
  DriverHandle CreateBlob(std::string contents);
  static const std::string& BlobContents(DriverHandle blob);

  // Transports, regions, mappings and blobs that aren't closed.
  size_t num_live_objects() const { return num_live_objects_; }

  // ---- Delivery ----

  // Gives one transport, chosen at random, its next message or notice. False if none has any.
  bool DeliverOne();
  // Until none has any, and no other thread is delivering.
  void DeliverAll();
  // From now on threads of the network deliver as well, as soon as they can.
  void StartThreads(size_t count);

  // While an end is paused, what is sent to it waits.
  void SetPaused(TransportId end, bool paused);

  // ---- Trouble ----

  // Both ends get an error, and lose what was under way.
  void Cut(TransportId end);
  // Whether the end has neither failed nor been deactivated or closed.
  bool IsOpen(TransportId end);

  // As if the other end had sent this.
  void Inject(TransportId to, std::span<const uint8_t> bytes);
  void SetInterceptor(Interceptor interceptor);

  void RefuseMemory(bool refuse) { refuses_memory_ = refuse; }
  // Transports that brokers make from now on carry no driver objects, which have to be relayed.
  void RefuseObjectsBetweenNonBrokers() { introduced_transports_refuse_objects_ = true; }
  // Nor does this end from now on.
  void RefuseObjectsFrom(TransportId end);

 private:
  struct Object;
  // The entries of the driver's table.
  struct Entries;

  struct Message {
    std::vector<uint8_t> bytes;
    std::vector<DriverHandle> handles;
  };

  struct End {
    TransportId peer;
    bool carries_objects = true;
    Handle listener = kInvalidHandle;
    // Set from the activation until the deactivation is confirmed.
    TransportActivityHandler handler = nullptr;
    std::deque<Message> inbox;
    bool is_paused = false;
    bool is_busy = false;
    bool is_peer_gone = false;
    bool has_failed = false;
    bool is_deactivated = false;

    bool HasSomethingToDeliver() const;
  };

  Handle AddNode(uint32_t flags, const CreateNodeOptions* options);
  DriverHandle NewObject(Object object);
  End* FindLocked(TransportId id);
  End* ChooseEndLocked();
  void DeliverTo(End& end, std::unique_lock<std::mutex>& lock);
  void Enqueue(TransportId to, Message message);
  // Tells the peer, and drops what waits.
  void HangUp(TransportId id, bool is_closed);

  std::atomic<size_t> num_live_objects_ = 0;
  std::atomic<bool> refuses_memory_ = false;
  std::atomic<bool> introduced_transports_refuse_objects_ = false;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::mt19937_64 random_;
  std::vector<Handle> nodes_;
  std::map<TransportId, End> ends_;
  uint64_t next_transport_id_ = 0;
  size_t num_deliveries_running_ = 0;
  Interceptor interceptor_;
  std::vector<std::thread> threads_;
  bool threads_must_stop_ = false;
};

}  // namespace ipc_core

#endif  // IPC_CORE_TESTING_TEST_NETWORK_H_
