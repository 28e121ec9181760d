#include "components/update_client/model/cancellation.h"

#include <gtest/gtest.h>

#include <string>

namespace update_client {
namespace {

TEST(CancellationTest, StopsTheStepThatRunsAndEveryLaterOne) {
  std::string stopped;
  const auto stop = [&](char step) { return base::BindOnce([&, step] { stopped += step; }); };

  const auto between_steps = base::MakeRefCounted<Cancellation>();
  between_steps->OnCancel(stop('a'));
  between_steps->Clear();
  between_steps->Cancel();
  EXPECT_EQ(stopped, "");

  const auto during_step = base::MakeRefCounted<Cancellation>();
  during_step->OnCancel(stop('b'));
  during_step->OnCancel(stop('c'));
  EXPECT_FALSE(during_step->IsCancelled());
  during_step->Cancel();
  during_step->Clear();
  EXPECT_TRUE(during_step->IsCancelled());
  during_step->OnCancel(stop('d'));
  EXPECT_EQ(stopped, "cd");
}

}  // namespace
}  // namespace update_client
