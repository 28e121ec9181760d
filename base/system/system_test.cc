#include <errno.h>
#include <gtest/gtest.h>
#include <sys/random.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <set>
#include <thread>
#include <vector>

#include "base/diagnostics/command_line.h"
#include "base/system/identifiers.h"
#include "base/system/random.h"
#include "base/system/sys_info.h"
#include "testing/child.h"

namespace {
bool g_is_getrandom_forbidden = false;
}  // namespace

extern "C" ssize_t getrandom(void* buffer, size_t size, unsigned flags) {
  if (!g_is_getrandom_forbidden) return syscall(SYS_getrandom, buffer, size, flags);
  errno = ENOSYS;
  return -1;
}

namespace base {
namespace {

TEST(RandomTest, StaysInRange) {
  EXPECT_EQ(RandInt(5, 5), 5);
  std::set<int> numbers;
  for (int i = 0; i < 1000; ++i) {
    numbers.insert(RandInt(-1, 2));
    RandInt(INT32_MIN, INT32_MAX);
    const double fraction = RandDouble();
    EXPECT_TRUE(fraction >= 0 && fraction < 1) << fraction;
  }
  EXPECT_EQ(numbers, (std::set{-1, 0, 1, 2}));
  EXPECT_EQ(RandGenerator(1), 0u);
}

TEST(RandomTest, FillsBuffersOfAnySize) {
  RandBytes({});
  const std::string bytes = RandBytesAsString(100000);
  EXPECT_EQ(std::set(bytes.begin(), bytes.end()).size(), 256u);
  EXPECT_NE(bytes.substr(bytes.size() - 16), std::string(16, '\0'));
}

TEST(RandomTest, SamplesWithTheGivenProbability) {
  InsecureRandomGenerator generator(1, 2);
  EXPECT_EQ(generator.RandUint64(), 0x800045u);
  int samples = 0;
  for (int i = 0; i < 100000; ++i) samples += ShouldRecordSubsampledMetric(0.1);
  EXPECT_NEAR(samples, 10000, 1000);
  EXPECT_FALSE(ShouldRecordSubsampledMetric(0));
  EXPECT_TRUE(ShouldRecordSubsampledMetric(1));
}

TEST(TokenTest, IsWrittenWithAllDigits) {
  EXPECT_EQ(Token(1, 0xAB).ToString(), "000000000000000100000000000000AB");
  EXPECT_FALSE(UnguessableToken::Deserialize(0, 0));
  EXPECT_EQ(UnguessableToken::Deserialize(0, 1)->GetLowForSerialization(), 1u);
  EXPECT_NE(UnguessableToken::Create(), UnguessableToken::Create());
}

TEST(UuidTest, ReadsWhatItWrites) {
  const Uuid random = Uuid::GenerateRandomV4();
  const std::string& text = random.AsLowercaseString();
  EXPECT_EQ(text[14], '4');
  EXPECT_NE(std::string_view("89ab").find(text[19]), std::string_view::npos);
  EXPECT_EQ(Uuid::ParseCaseInsensitive(text), random);
  EXPECT_EQ(Uuid::ParseCaseInsensitive("FA5B1C2D-0000-4000-8000-00000000000A").AsLowercaseString(),
            "fa5b1c2d-0000-4000-8000-00000000000a");
  for (const char* wrong :
       {"", "fa5b1c2d-0000-4000-8000-00000000000", "fa5b1c2d-0000-4000-8000-00000000000ab",
        "fa5b1c2d_0000-4000-8000-00000000000a", "fa5b1c2d-0000-4000-8000-00000000000g",
        "fa5b1c2d-0000-4000-80000-0000000000a"})
    EXPECT_FALSE(Uuid::ParseCaseInsensitive(wrong).is_valid()) << wrong;
}

TEST(UniqueIdTest, NeverRepeats) {
  std::vector<uint64_t> ids[4];
  std::vector<std::thread> threads;
  for (auto& list : ids)
    threads.emplace_back([&list] {
      for (int i = 0; i < 1000; ++i) list.push_back(NextUniqueId());
    });
  for (std::thread& thread : threads) thread.join();
  std::set<uint64_t> all;
  for (const auto& list : ids) all.insert(list.begin(), list.end());
  EXPECT_EQ(all.size(), 4000u);
}

TEST_CHILD(LowEndDevice) {
  const char* const arguments[] = {"program", "--enable-low-end-device-mode"};
  CommandLine::Init(2, arguments);
  return AmountOfPhysicalMemory() == 512 << 20 ? 0 : 1;
}

TEST(SysInfoTest, DescribesTheMachine) {
  EXPECT_GT(NumberOfProcessors(), 0);
  EXPECT_LT(NumberOfEfficientProcessors(), NumberOfProcessors());
  EXPECT_GT(AmountOfPhysicalMemory(), 512u << 20);
  EXPECT_EQ(testing::Child("LowEndDevice").Wait(), 0);
  const std::optional<DiskSpace> space = AmountOfDiskSpace(FilePath("/"));
  ASSERT_TRUE(space);
  EXPECT_GT(space->total_bytes, space->free_bytes);
  EXPECT_FALSE(AmountOfFreeDiskSpace(FilePath("/nothing/here")));
  EXPECT_EQ(OperatingSystemName(), "Mac OS X");
  EXPECT_EQ(OperatingSystemVersion(), kPlatformFacts.os_version);
}

TEST(RandomTest, BytesComeFromTheDeviceWhereTheCallIsForbidden) {
  std::vector<uint8_t> bytes(4096);
  g_is_getrandom_forbidden = true;
  RandBytes(bytes);
  g_is_getrandom_forbidden = false;
  // If `RandBytes` had written nothing, all 4096 bytes would be 0. Of 4096 random bytes, only about
  // 16 are 0.
  EXPECT_LT(std::ranges::count(bytes, 0), 100);
}

TEST(SysInfoTest, ReadsNumbersAmongTheKernelsSettings) {
  EXPECT_GT(GetSysctlIntValue("kernel.pid_max"), getpid());
  for (const char* name : {"kernel.ostype", "kernel", "kernel.nothing", ""})
    EXPECT_EQ(GetSysctlIntValue(name), std::nullopt) << name;
}

}  // namespace
}  // namespace base
