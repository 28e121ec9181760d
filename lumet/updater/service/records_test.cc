#include "lumet/updater/service/records.h"

#include <gtest/gtest.h>

#include <sstream>

namespace updater {
namespace {

template <typename Enum>
std::string Print(int value) {
  std::ostringstream out;
  out << static_cast<Enum>(value);
  return out.str();
}

TEST(RecordsTest, PrintTheirNames) {
  using enum UpdateService_Result;
  EXPECT_EQ(Print<UpdateService_Result>(0), "kSuccess");
  EXPECT_EQ(Print<UpdateService_Result>(static_cast<int>(kUnknown)), "kUnknown");
  EXPECT_EQ(Print<UpdateService_Result>(static_cast<int>(kFetchPoliciesFailed)),
            "kFetchPoliciesFailed");
  EXPECT_EQ(Print<UpdateService_Result>(16), "Unknown UpdateService_Result value: 16");
  EXPECT_EQ(Print<UpdateState_State>(10), "kPatching");
  EXPECT_EQ(Print<UpdateState_State>(-1), "Unknown UpdateState_State value: -1");
  EXPECT_EQ(Print<UpdateService_PolicySameVersionUpdate>(1), "kAllowed");
}

}  // namespace
}  // namespace updater
