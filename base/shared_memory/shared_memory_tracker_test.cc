/*
 * Maps one region twice and asks the registered providers for dumps while the mappings go away one
 * by one. The exact counts of dumps need a process in which no other shared memory is mapped and
 * no other provider adds a dump.
 */
#include "base/shared_memory/shared_memory_tracker.h"

#include <gtest/gtest.h>

#include "base/system/sys_info.h"
#include "base/trace_event/memory_dump/process_memory_dump.h"

namespace base {
namespace {

using trace_event::MemoryAllocatorDump;
using trace_event::ProcessMemoryDump;
using Entries = std::vector<MemoryAllocatorDump::Entry>;

ProcessMemoryDump AskTheProviders() {
  ProcessMemoryDump dump(Token::CreateRandom(), trace_event::MemoryDumpLevelOfDetail::kBackground);
  for (const auto& info : trace_event::MemoryDumpManager::GetInstance()->GetDumpProviders())
    EXPECT_TRUE(info->provider->OnMemoryDump(&dump));
  return dump;
}

TEST(SharedMemoryTrackerTest, ARegionIsDescribedOnceWhileItIsMapped) {
  const size_t page = GetPageSize();
  const auto region = PlatformSharedMemoryRegion::CreateUnsafe(3 * page);
  SharedMemoryMapping first = region.Map(), second;
  // The duplicate is destroyed at the end of this statement, but its mapping stays.
  second = region.Duplicate().Map();
  EXPECT_EQ(second.guid(), region.guid());
  // Touching one byte makes one of the three pages resident, hence "size" is one page.
  first.memory()[page] = 1;

  const ProcessMemoryDump dump = AskTheProviders();
  // Two mappings of one region give one local and one global dump.
  ASSERT_EQ(dump.allocator_dumps().size(), 2u);
  const MemoryAllocatorDump* local =
      dump.GetAllocatorDump("shared_memory/" + region.guid().ToString());
  ASSERT_TRUE(local);
  EXPECT_EQ(local->entries(),
            (Entries{{"size", "bytes", page}, {"virtual_size", "bytes", 3 * page}}));
  const auto global_id = dump.edges().at(local->id()).target;
  EXPECT_EQ(dump.GetSharedGlobalAllocatorDump(global_id)->entries(),
            (Entries{{"size", "bytes", page}}));

  first = {};
  EXPECT_TRUE(AskTheProviders().GetSharedGlobalAllocatorDump(global_id)) << "with another token";
  second = {};
  EXPECT_TRUE(AskTheProviders().allocator_dumps().empty());
}

}  // namespace
}  // namespace base
