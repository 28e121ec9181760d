// Sends, moves, merges and closes portals at random on several nodes. Compares everything that
// arrives with a simple model, which knows only portals and no routers.

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <mutex>
#include <random>
#include <thread>

#include "ipc_core/testing/router_watch.h"
#include "ipc_core/testing/test_api.h"
#include "ipc_core/testing/test_network.h"

namespace ipc_core {
namespace {

// The number of runs for each topology. The test with several threads makes a fifth as many.
constexpr uint64_t kSeeds = 30;

struct Topology {
  const char* name;
  // One letter for each node: 'B' is a broker, 'S' is a broker that the others treat as an
  // untrusted peer, and 'n' is a node that isn't a broker.
  std::string_view nodes;
  std::vector<std::pair<size_t, size_t>> connections;
  // True if shared memory buffers are sent through the broker. Link states and the data of parcels
  // can then arrive late.
  bool relays = false;
  bool cuts_a_connection = false;
  // True if routes may break. The test then checks that a broken route is broken at both ends.
  // Routes can even break without a fault: if two brokers introduce the same two nodes at the same
  // time, each node may keep a different link, and both links end.
  bool may_break = cuts_a_connection;
};

void PrintTo(const Topology& topology, std::ostream* out) { *out << topology.name; }

const Topology kTopologies[] = {
    {"UntrustedPeer", "BS", {{0, 1}}},
    {"OneBroker", "Bnnnn", {{0, 1}, {0, 2}, {0, 3}, {0, 4}}},
    {"Relaying", "Bnnn", {{0, 1}, {0, 2}, {0, 3}}, /*relays=*/true},
    {"TwoBrokers", "BBnnn", {{0, 1}, {0, 2}, {1, 3}, {1, 4}}},
    {"ThreeBrokersInARow", "BBB", {{0, 1}, {1, 2}}},
    {"BrokersAroundOne", "BBBBB", {{0, 1}, {0, 2}, {0, 3}, {0, 4}}},
    {"BrokersInARing", "BBBB", {{0, 1}, {1, 2}, {2, 3}, {3, 0}}},
    {.name = "FiveBrokersInARow",
     .nodes = "BBBBB",
     .connections = {{0, 1}, {1, 2}, {2, 3}, {3, 4}},
     .may_break = true},
    {.name = "Cut",
     .nodes = "Bnnn",
     .connections = {{0, 1}, {0, 2}, {0, 3}},
     .cuts_a_connection = true},
};

struct End {
  enum class State { kHeld, kInParcel, kClosed };

  State state = State::kHeld;
  // True while a thread uses the handle.
  bool is_busy = false;
  // True if the portal is never moved, merged or closed, so that other portals can always be sent
  // over it.
  bool is_pinned = false;
  size_t node = 0;
  Handle handle = kInvalidHandle;
  End* peer = nullptr;
  uint64_t sent = 0;
  uint64_t received = 0;
};

// The first bytes of every parcel that this test sends.
struct Label {
  const End* sender;
  uint64_t number;
  End* attached[2];
};

std::string Filling(uint64_t number, size_t size) {
  return std::string(size, static_cast<char>(number + size));
}

class RandomRun {
 public:
  RandomRun(uint64_t seed, const Topology& topology) : topology_(topology), network_(seed) {
    if (topology.relays) network_.RefuseObjectsBetweenNonBrokers();
    const uint32_t feature = kFeatureLocalIdAllocation;
    const CreateNodeOptions options = {.enabled_features = &feature,
                                       .num_enabled_features = seed % 2};
    for (const char type : topology.nodes)
      nodes_.push_back(type == 'n' ? network_.AddNonBroker(&options)
                                   : network_.AddBroker(&options));
    for (const auto& [a, b] : topology.connections) Connect(a, b);
  }

  TestNetwork& network() { return network_; }

  // May be called by several threads at the same time.
  void Step(std::mt19937_64& random) {
    std::unique_lock lock(mutex_);
    if (++num_steps_ == 300 && topology_.cuts_a_connection) network_.Cut(last_transport_);
    End* end = Claim(random, [](const End&) { return true; });
    if (!end) return;
    const uint64_t choice = random() % 100;
    if (choice < 10) {
      OpenPair(end->node);
    } else if (choice < 50) {
      Send(*end, random, lock);
    } else if (choice < 85) {
      while (Receive(*end, lock) && random() % 4) {
      }
    } else if (choice < 96) {
      Merge(*end, random, lock);
    } else if (!end->is_pinned) {
      CloseEnd(*end, lock);
    }
    end->is_busy = false;
    routers_.ForgetUnused();
  }

  void Finish() {
    std::unique_lock lock(mutex_);
    Settle(lock);
    EXPECT_EQ(routers_.size(), CountHeld()) << "only portals are left";
    for (End& end : ends_) {
      if (end.state == End::State::kHeld && &end < end.peer) CloseEnd(end, lock);
    }
    Settle(lock);
    for (End& end : ends_) {
      if (end.state == End::State::kHeld) CloseEnd(end, lock);
    }
    Settle(lock);
    EXPECT_EQ(routers_.size(), 0u);
  }

 private:
  using Lock = std::unique_lock<std::mutex>;

  // Calls `function`, which uses the core, without holding the lock, so that other threads can
  // continue during the call. The caller must update the model (`ends_`) before it calls
  // `Unlocked`.
  template <typename Function>
  static auto Unlocked(Lock& lock, Function function) {
    lock.unlock();
    auto result = function();
    lock.lock();
    return result;
  }

  size_t CountHeld() const { return std::ranges::count(ends_, End::State::kHeld, &End::state); }

  End& AddEnd(size_t node, Handle handle) {
    routers_.Add(handle);
    return ends_.emplace_back(End{.node = node, .handle = handle});
  }

  static void MakePeers(End& a, End& b) {
    a.peer = &b;
    b.peer = &a;
  }

  void Connect(size_t a, size_t b) {
    const TestNetwork::Connection connection = network_.Connect(
        nodes_[a], nodes_[b], topology_.nodes[b] == 'S' ? kConnectNodeToUntrustedPeer : 0);
    End& end_a = AddEnd(a, connection.portal_a);
    End& end_b = AddEnd(b, connection.portal_b);
    MakePeers(end_a, end_b);
    last_transport_ = connection.end_a;
    end_a.is_pinned = end_b.is_pinned = true;
  }

  void OpenPair(size_t node) {
    if (CountHeld() > 24) return;
    const auto [a, b] = OpenPortals(nodes_[node]);
    End& first = AddEnd(node, a);
    MakePeers(first, AddEnd(node, b));
  }

  template <typename Predicate>
  End* Claim(std::mt19937_64& random, Predicate is_suitable) {
    std::vector<End*> candidates;
    for (End& end : ends_) {
      if (end.state == End::State::kHeld && !end.is_busy && is_suitable(end))
        candidates.push_back(&end);
    }
    if (candidates.empty()) return nullptr;
    End* end = candidates[random() % candidates.size()];
    end->is_busy = true;
    return end;
  }

  void Send(End& end, std::mt19937_64& random, Lock& lock) {
    Label label = {&end, end.sent++, {}};
    std::vector<Handle> handles;
    for (End*& attached : label.attached) {
      // Nothing is attached while the peer of `end` is itself in a parcel. Otherwise, a portal
      // could end up in its own queue, where nobody could ever reach it.
      if (random() % 2 || end.peer->state == End::State::kInParcel) break;
      attached = Claim(random, [&](const End& other) {
        return other.node == end.node && !other.is_pinned && &other != end.peer;
      });
      if (!attached) break;
      attached->state = End::State::kInParcel;
      attached->is_busy = false;
      handles.push_back(attached->handle);
    }
    const size_t size = random() % 16 ? random() % 200 : random() % 10'000;
    const std::string data =
        std::string(reinterpret_cast<char*>(&label), sizeof(label)) + Filling(label.number, size);

    if (Unlocked(lock, [&] { return Put(end.handle, data, handles); }) == Result::kOk) return;
    EXPECT_TRUE(topology_.may_break || end.peer->state != End::State::kHeld);
    --end.sent;
    for (End* attached : label.attached) {
      if (attached) attached->state = End::State::kHeld;
    }
  }

  bool Receive(End& end, Lock& lock) {
    const std::optional<Received> parcel = Unlocked(lock, [&] { return Get(end.handle); });
    if (!parcel) return false;
    Label label;
    parcel->data.copy(reinterpret_cast<char*>(&label), sizeof(label));
    EXPECT_EQ(label.sender, end.peer);
    EXPECT_EQ(label.number, end.received++);
    EXPECT_EQ(parcel->data.substr(sizeof(label)),
              Filling(label.number, parcel->data.size() - sizeof(label)));
    EXPECT_EQ(parcel->handles.size(), 2u - std::ranges::count(label.attached, nullptr));
    for (size_t i = 0; i < parcel->handles.size(); ++i) {
      End& attached = *label.attached[i];
      attached.state = End::State::kHeld;
      attached.node = end.node;
      attached.handle = parcel->handles[i];
      routers_.Add(attached.handle);
    }
    return true;
  }

  void Merge(End& first, std::mt19937_64& random, Lock& lock) {
    const auto is_mergeable = [&](const End& end) {
      return end.node == first.node && !end.is_pinned && end.sent == 0 && end.received == 0 &&
             end.peer->state != End::State::kInParcel && end.peer != &first;
    };
    End* second = is_mergeable(first) ? Claim(random, is_mergeable) : nullptr;
    if (!second) return;
    first.state = second->state = End::State::kClosed;
    MakePeers(*first.peer, *second->peer);
    EXPECT_EQ(
        Unlocked(lock,
                 [&] { return Api().MergePortals(first.handle, second->handle, 0, nullptr); }),
        Result::kOk);
  }

  void CloseEnd(End& end, Lock& lock) {
    end.state = End::State::kClosed;
    EXPECT_EQ(Unlocked(lock, [&] { return Api().Close(end.handle, 0, nullptr); }), Result::kOk);
  }

  // Delivers all messages and receives all parcels. A portal that is still in a parcel afterwards
  // was lost, because the receiver of that parcel was closed.
  void Settle(Lock& lock) {
    for (bool is_moving = true; is_moving;) {
      network_.DeliverAll();
      is_moving = routers_.ForgetUnused();
      for (End& end : ends_) {
        while (end.state == End::State::kHeld && Receive(end, lock)) is_moving = true;
      }
    }
    for (const End& end : ends_) {
      if (end.state != End::State::kHeld) continue;
      const bool has_peer = end.peer->state == End::State::kHeld;
      const bool is_broken = topology_.may_break && (!has_peer || IsPeerClosed(end.peer->handle));
      EXPECT_EQ(IsPeerClosed(end.handle), !has_peer || is_broken);
      if (!is_broken) {
        EXPECT_EQ(end.received, end.peer->sent);
      }
    }
  }

  const Topology& topology_;
  TestNetwork network_;
  std::vector<Handle> nodes_;
  TransportId last_transport_{};

  std::mutex mutex_;
  int num_steps_ = 0;
  std::deque<End> ends_;
  RouterWatch routers_;
};

class RandomRoutesTest : public testing::TestWithParam<Topology> {};

TEST_P(RandomRoutesTest, EverythingArrivesInWhateverOrderTheLinksDeliver) {
  for (uint64_t seed = 1; seed <= kSeeds && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    RandomRun run(seed, GetParam());
    std::mt19937_64 random(seed);
    // Depending on the seed, messages are delivered much more slowly than they are sent, or almost
    // at once.
    const uint64_t deliveries_per_step = 2 + seed % 7;
    for (int step = 0; step < 500; ++step) {
      run.Step(random);
      for (uint64_t i = random() % deliveries_per_step; i > 0; --i) run.network().DeliverOne();
    }
    run.Finish();
  }
}

TEST_P(RandomRoutesTest, EverythingArrivesWhileThreadsRace) {
  for (uint64_t seed = 1; seed <= kSeeds / 5 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    RandomRun run(seed, GetParam());
    run.network().StartThreads(3);
    std::vector<std::jthread> threads;
    for (uint64_t i = 0; i < 3; ++i) {
      threads.emplace_back([&run, random = std::mt19937_64(seed * 3 + i)]() mutable {
        for (int step = 0; step < 400; ++step) run.Step(random);
      });
    }
    threads.clear();
    run.Finish();
  }
}

INSTANTIATE_TEST_SUITE_P(All, RandomRoutesTest, testing::ValuesIn(kTopologies),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace ipc_core
