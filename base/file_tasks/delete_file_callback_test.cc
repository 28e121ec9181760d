/*
 * Checks that a directory with content survives, and that the reply waits for the task runner that
 * was current when the callback was made.
 */
#include "base/file_tasks/delete_file_callback.h"

#include <optional>

#include "base/functional/bind.h"
#include "base/task/fake_task_runner.h"
#include "testing/file_fixture.h"

namespace base {
namespace {

using DeleteFileCallbackTest = testing::FileFixture;

TEST_F(DeleteFileCallbackTest, DeletesNoTreeAndRepliesWhereItWasMade) {
  ASSERT_TRUE(CreateDirectory(Path("tree/leaf")));
  const auto origin = MakeRefCounted<FakeTaskRunner>();
  std::optional<bool> result;
  OnceClosure task;
  origin->Run([&] {
    task = GetDeleteFileCallback(Path("tree"), BindOnce([&](bool is_gone) { result = is_gone; }));
  });
  // Runs outside `origin`, so the reply is only posted, and `result` stays unset until `RunTasks`.
  std::move(task).Run();
  EXPECT_EQ(result, std::nullopt);
  origin->RunTasks();
  EXPECT_EQ(result, false);

  // Without a reply, an empty directory is deleted.
  GetDeleteFileCallback(Path("tree/leaf")).Run();
  EXPECT_TRUE(IsDirectoryEmpty(Path("tree")));
}

}  // namespace
}  // namespace base
