#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "base/at_exit.h"
#include "base/environment.h"
#include "base/features.h"
#include "base/lazy_instance.h"

namespace base {
namespace {

std::string g_log;

template <char kName>
void Log(void*) {
  g_log += kName;
}

void RegisterAnother(void* parameter) {
  g_log += 'r';
  AtExitManager::RegisterCallback(&Log<'x'>, parameter);
}

TEST(AtExitManagerTest, RunsCallbacksNewestFirst) {
  g_log.clear();
  {
    AtExitManager outer;
    AtExitManager::RegisterCallback(&Log<'a'>, nullptr);
    AtExitManager::RegisterCallback(&Log<'b'>, nullptr);
    {
      AtExitManager inner;
      AtExitManager::RegisterCallback(&Log<'i'>, nullptr);
    }
    EXPECT_EQ(g_log, "i");
    AtExitManager::RegisterCallback(&Log<'c'>, nullptr);
  }
  EXPECT_EQ(g_log, "icba");
}

TEST(AtExitManagerTest, CallbackRegisteredByAnotherWaitsForTheNextTime) {
  g_log.clear();
  {
    AtExitManager manager;
    AtExitManager::RegisterCallback(&RegisterAnother, nullptr);
    AtExitManager::ProcessCallbacksNow();
    EXPECT_EQ(g_log, "r");
    AtExitManager::RegisterCallback(&RegisterAnother, nullptr);
  }
  EXPECT_EQ(g_log, "rrx");
}

TEST(AtExitManagerDeathTest, NeedsAManager) {
  EXPECT_DEATH(AtExitManager::RegisterCallback(&Log<'a'>, nullptr), "");
  EXPECT_DEATH(AtExitManager::ProcessCallbacksNow(), "");
}

std::atomic<int> g_created = 0;
std::atomic<int> g_destroyed = 0;

struct Slow {
  Slow() {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    value = ++g_created;
  }
  ~Slow() { ++g_destroyed; }
  int value;
};

constinit LazyInstance<Slow> g_slow;

TEST(LazyInstanceTest, IsCreatedOnceByManyThreadsAndDestroyedAtExit) {
  for (int round = 1; round <= 3; ++round) {
    AtExitManager manager;
    EXPECT_EQ(g_created, round - 1);
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
      threads.emplace_back([round] { EXPECT_EQ(g_slow.Get().value, round); });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(g_destroyed, round - 1);
  }
  EXPECT_EQ(g_destroyed, 3);
}

TEST(EnvironmentTest, FindsVariablesInTheOtherCase) {
  const auto environment = Environment::Create();
  ASSERT_TRUE(environment->SetVar("BASE_TEST_UPPER", "1"));
  ASSERT_TRUE(environment->SetVar("base_test_lower", ""));
  ASSERT_TRUE(environment->SetVar("_BASE_TEST", "3"));
  const struct {
    const char* name;
    std::optional<std::string> value;
  } kCases[] = {
      {"BASE_TEST_UPPER", "1"}, {"base_test_UPPER", "1"},     {"BASE_test_lower", ""},
      {"_BASE_TEST", "3"},      {"_base_test", std::nullopt}, {"", std::nullopt},
  };
  for (const auto& [name, value] : kCases) EXPECT_EQ(environment->GetVar(name), value) << name;
  EXPECT_TRUE(environment->UnSetVar("BASE_TEST_UPPER"));
  EXPECT_EQ(environment->GetVar("BASE_TEST_UPPER"), std::nullopt);
  EXPECT_FALSE(environment->SetVar("a=b", "c"));
}

TEST(FeatureListTest, FeaturesHaveTheirDefaultsAndAreRecordedOnce) {
  EXPECT_TRUE(FeatureList::IsEnabled(kAddTaskLeeway));
  EXPECT_EQ(kAddTaskLeeway.state, 0x30000u);
  EXPECT_FALSE(FeatureList::IsEnabled(kVantrel));
  EXPECT_EQ(kVantrel.state, 0x30000u);
}

}  // namespace
}  // namespace base
