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

// Identifies one end of a transport. Unlike the end's handle, the id can still be used after the
// end was closed.
enum class TransportId : uint64_t {};

struct TestTransport {
  DriverHandle handle;
  TransportId id;
};

// A driver that connects any number of nodes within one process. Its transports are queues, and its
// shared memory is on the heap. Messages arrive only when the test delivers them:
//
//   TestNetwork network;
//   const auto connection = network.Connect(network.AddBroker(), network.AddNonBroker());
//   Put(connection.portal_a, "hello");
//   network.DeliverAll();
//
// Only one network may exist at a time. The destructor closes the nodes, and then makes the test
// fail if a driver object is still open. So the test must close all portals and boxes first. May be
// used on any thread.
class TestNetwork {
 public:
  struct Connection {
    Handle portal_a = kInvalidHandle;
    Handle portal_b = kInvalidHandle;
    TransportId end_a;
    TransportId end_b;
  };

  // Called for each message, before it is added to the queue of the end `to`. May change the
  // message. The network holds its lock during the call.
  using Interceptor = std::function<void(TransportId to, std::vector<uint8_t>& bytes)>;

  // `seed` determines the random order in which the transports deliver their messages.
  explicit TestNetwork(uint64_t seed = 1);
  ~TestNetwork();

  static const IpcCoreDriver& driver();

  // ---- Nodes ----

  Handle AddBroker(const CreateNodeOptions* options = nullptr);
  Handle AddNonBroker(const CreateNodeOptions* options = nullptr);
  void CloseNode(Handle node);

  // Starts the handshake that suits the types of the two nodes, with one initial portal for each.
  // If neither of them is a broker, `a` shares its broker with `b`. `flags_a` and `flags_b` are
  // added to the flags that this handshake needs.
  Connection Connect(Handle a, Handle b, uint32_t flags_a = 0, uint32_t flags_b = 0);

  // ---- Driver objects ----

  std::pair<TestTransport, TestTransport> CreateTransports();
  // Creates a driver object that can only be sent and closed. It counts as one file descriptor.
  DriverHandle CreateBlob(std::string contents);
  static const std::string& BlobContents(DriverHandle blob);

  // Returns the number of transports, memory regions, mappings and blobs that haven't been closed.
  size_t num_live_objects() const { return num_live_objects_; }

  // ---- Delivery ----

  // Chooses one transport at random, and delivers its next message, error or deactivation. Returns
  // false if there is nothing to deliver.
  bool DeliverOne();
  // Delivers messages until there are none left, and no other thread is delivering one.
  void DeliverAll();
  // Starts threads that deliver messages as soon as they are sent.
  void StartThreads(size_t count);

  // Messages to a paused end wait until it is no longer paused.
  void SetPaused(TransportId end, bool paused);

  // ---- Faults ----

  // Breaks a transport. Both ends get an error, and messages that haven't been delivered are lost.
  void Cut(TransportId end);
  // Returns true unless the end has failed, was deactivated or was closed.
  bool IsOpen(TransportId end);

  // Sends these bytes to the end `to`, as if they came from the other end.
  void Inject(TransportId to, std::span<const uint8_t> bytes);
  void SetInterceptor(Interceptor interceptor);

  void RefuseMemory(bool refuse) { refuses_memory_ = refuse; }
  // From now on, transports that brokers create for other nodes can't carry driver objects. These
  // must then be sent through a broker.
  void RefuseObjectsBetweenNonBrokers() { introduced_transports_refuse_objects_ = true; }
  // From now on, this end of a transport can't send driver objects.
  void RefuseObjectsFrom(TransportId end);

 private:
  struct Object;
  // The functions in the driver's table.
  struct Entries;

  struct Message {
    std::vector<uint8_t> bytes;
    std::vector<DriverHandle> handles;
  };

  struct End {
    TransportId peer;
    bool carries_objects = true;
    Handle listener = kInvalidHandle;
    // The function that the core passed to `ActivateTransport`. Null before the activation, and
    // after the core was told that the transport is deactivated.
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
  // Deactivates one end of a transport. The other end gets an error, and messages that wait for
  // this end are dropped.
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
