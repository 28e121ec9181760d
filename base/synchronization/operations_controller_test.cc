/*
 * Checks when operations are accepted, and that shutdown waits for those still running while four
 * threads keep beginning new ones.
 */
#include "base/synchronization/operations_controller.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "testing/eventually.h"

namespace base {
namespace {

TEST(OperationsControllerTest, AcceptsOperationsBetweenStartAndShutdown) {
  OperationsController controller;
  EXPECT_FALSE(controller.TryBeginOperation());
  controller.StartAcceptingOperations();
  // The temporary token ends its operation within this statement. If it lived on, the shutdown
  // below would never return.
  EXPECT_TRUE(controller.TryBeginOperation());
  controller.ShutdownAndWaitForZeroOperations();
  EXPECT_FALSE(controller.TryBeginOperation());
}

TEST(OperationsControllerTest, ShutdownWaitsForAllOperations) {
  OperationsController controller;
  controller.StartAcceptingOperations();
  std::atomic<bool> object_exists = true;
  std::atomic<int> operations = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      while (const auto operation = controller.TryBeginOperation()) {
        ++operations;
        EXPECT_TRUE(object_exists);
      }
    });
  }
  EXPECT_TRUE(testing::Eventually([&] { return operations >= 1000; }));
  controller.ShutdownAndWaitForZeroOperations();
  // From here on, an operation that shutdown failed to wait for would find `object_exists` false.
  object_exists = false;
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace base
