#include "components/update_client/files/retry_file_operation.h"

#include "testing/file_fixture.h"

namespace update_client {
namespace {

TEST(RetryFileOperationTest, StopsAtTheFirstSuccessOrTheLastTry) {
  constexpr struct {
    int succeeds_at, tries, runs;
    bool result;
  } kCases[] = {{1, 5, 1, true}, {3, 5, 3, true}, {5, 5, 5, true}, {6, 5, 5, false}};
  for (const auto& row : kCases) {
    int runs = 0;
    const auto operation = [&](const base::FilePath&) { return ++runs == row.succeeds_at; };
    EXPECT_EQ(RetryFileOperation(operation, {}, row.tries, base::Milliseconds(1)), row.result);
    EXPECT_EQ(runs, row.runs);
  }
}

TEST(RetryFileOperationTest, DoesNotPauseAfterTheLastTry) {
  EXPECT_FALSE(
      RetryFileOperation([](const base::FilePath&) { return false; }, {}, 1, base::Days(1)));
}

using DeleteDirectoriesTest = testing::FileFixture;

TEST_F(DeleteDirectoriesTest, DeletesOnlyOldDirectoriesThatMatch) {
  for (const char* name : {"download_1/inner", "other/download_2"})
    ASSERT_TRUE(base::CreateDirectory(Path(name)));
  Write("download_file", "");

  for (const base::TimeDelta max_age : {base::Days(1), base::TimeDelta::Max()}) {
    DeleteDirectoriesOlderThan(Path(""), "download_*", max_age);
    EXPECT_TRUE(base::PathExists(Path("download_1")));
  }
  DeleteDirectoriesOlderThan(Path(""), "download_*", base::Days(-1));
  EXPECT_FALSE(base::PathExists(Path("download_1")));
  EXPECT_TRUE(base::PathExists(Path("download_file")));
  EXPECT_TRUE(base::PathExists(Path("other/download_2")));
}

}  // namespace
}  // namespace update_client
