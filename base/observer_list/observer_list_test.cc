/*
 * Tests both observer lists with observers that write to a shared log, so one string shows who was
 * called, in which order and for which event. Callbacks change the list, notify again or destroy
 * the list while a notification is running. For the thread-safe list, two fake task runners act as
 * two sequences: `Notify` only posts tasks, and the test decides when each runner executes its
 * own.
 */
#include "base/observer_list/observer_list.h"

#include <gmock/gmock.h>

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/observer_list/observer_list_thread_safe.h"
#include "base/task/fake_task_runner.h"
#include "testing/output.h"

namespace base {
namespace {

// An observer that adds its name and the event to a log, and then calls `then`.
class Observer {
 public:
  Observer(
      std::string& log, char name, std::function<void()> then = [] {})
      : log_(log), name_(name), then_(std::move(then)) {}

  void OnEvent(const std::string& event) {
    // The entry is written first, so whatever `then_` causes appears behind it in the log.
    log_ += name_ + event;
    then_();
  }

 private:
  std::string& log_;
  const char name_;
  const std::function<void()> then_;
};

TEST(ObserverListTest, ToleratesChangesDuringANotification) {
  for (const auto policy : {ObserverListPolicy::kAll, ObserverListPolicy::kExistingOnly}) {
    std::string log;
    ObserverList<Observer> list(policy);
    Observer added(log, 'd');
    Observer last(log, 'c');
    std::optional<Observer> second;
    Observer first(log, 'a', [&] {
      // The entries become: a and b, both marked for removal, then c, d and b again. With
      // `kExistingOnly`, the notification stops after the first three, so the new entry of b isn't
      // reached.
      list.RemoveObserver(&first);
      list.RemoveObserver(&*second);
      list.AddObserver(&added);
      // The observer is added at the end of the list, and doesn't get back its old place.
      list.AddObserver(&*second);
    });
    second.emplace(log, 'b');
    for (Observer* observer : {&first, &*second, &last}) list.AddObserver(observer);
    list.Notify(&Observer::OnEvent, "1 ");
    EXPECT_EQ(log, policy == ObserverListPolicy::kAll ? "a1 c1 d1 b1 " : "a1 c1 ");
    log.clear();
    list.Notify(&Observer::OnEvent, "2 ");
    EXPECT_EQ(log, "c2 d2 b2 ");
  }
}

TEST(ObserverListTest, NotifiesInsideANotification) {
  std::string log;
  ObserverList<Observer> list;
  Observer last(log, 'c');
  Observer second(log, 'b');
  Observer first(log, 'a', [&] {
    list.RemoveObserver(&first);
    // Without the removal above, this call would reach `first` again and recurse without end. The
    // inner notification must not erase the marked entry, since the outer one continues by index.
    // It then skips b, which is marked by that time, and calls c.
    list.Notify(&Observer::OnEvent, "2 ");
    list.RemoveObserver(&second);
  });
  for (Observer* observer : {&first, &second, &last}) list.AddObserver(observer);
  list.Notify(&Observer::OnEvent, "1 ");
  EXPECT_EQ(log, "a1 b2 c2 c1 ");
}

TEST(ObserverListTest, MayBeDestroyedByAnObserver) {
  std::string log;
  auto list = std::make_unique<ObserverList<Observer>>();
  Observer second(log, 'b');
  // Two notifications are running at this point. The destructor of the list reaches both through
  // their `outer` pointers, so neither goes on to `second`.
  Observer inner(log, 'a', [&] { list.reset(); });
  Observer outer(log, 'o', [&] {
    list->RemoveObserver(&outer);
    list->Notify(&Observer::OnEvent, "2 ");
  });
  for (Observer* observer : {&outer, &inner, &second}) list->AddObserver(observer);
  list->Notify(&Observer::OnEvent, "1 ");
  EXPECT_EQ(log, "o1 a2 ");
}

TEST(ObserverListDeathTest, NeverCallsACheckedObserverThatIsGone) {
  struct Checked : CheckedObserver {};
  ObserverList<Checked> list;
  {
    Checked observer;
    // The observer goes out of scope without being removed, so the list keeps an entry for an
    // object that no longer exists.
    list.AddObserver(&observer);
  }
  EXPECT_DEATH(list.Notify([](Checked*) {}), "");
}

TEST(ObserverListTest, ReportsObserversThatAreAddedTwice) {
  std::string log;
  ObserverList<Observer> list;
  Observer observer(log, 'a');
  list.AddObserver(&observer);
  EXPECT_THAT(testing::StderrOf([&] { list.AddObserver(&observer); }),
              testing::HasSubstr("Observers can only be added once!"));
  // A single "a1 " shows that the rejected call left no second entry.
  list.Notify(&Observer::OnEvent, "1 ");
  EXPECT_EQ(log, "a1 ");
  list.RemoveObserver(&observer);
  list.RemoveObserver(&observer);
  EXPECT_TRUE(list.empty());
}

class ObserverListThreadSafeTest : public testing::Test {
 protected:
  bool AddOn(FakeTaskRunner& runner, Observer& observer) {
    bool result = false;
    // `AddObserver` registers the current default task runner, so it has to be called from within
    // `runner`.
    runner.Run([&] { result = list_->AddObserver(&observer); });
    return result;
  }

  const scoped_refptr<ObserverListThreadSafe<Observer>> list_ =
      MakeRefCounted<ObserverListThreadSafe<Observer>>();
  const scoped_refptr<FakeTaskRunner> one_ = MakeRefCounted<FakeTaskRunner>();
  const scoped_refptr<FakeTaskRunner> two_ = MakeRefCounted<FakeTaskRunner>();
  std::string log_;
};

TEST_F(ObserverListThreadSafeTest, NotifiesEachObserverOnItsSequence) {
  Observer a(log_, 'a', [&] { EXPECT_TRUE(one_->RunsTasksInCurrentSequence()); });
  Observer b(log_, 'b', [&] { EXPECT_TRUE(two_->RunsTasksInCurrentSequence()); });
  EXPECT_FALSE(AddOn(*one_, a));
  EXPECT_TRUE(AddOn(*two_, b));
  list_->Notify(FROM_HERE, &Observer::OnEvent, "1 ");
  EXPECT_EQ(log_, "");
  two_->RunTasks();
  one_->RunTasks();
  EXPECT_EQ(log_, "b1 a1 ");
  EXPECT_TRUE(list_->RemoveObserver(&a));
  EXPECT_FALSE(list_->RemoveObserver(&b));
}

TEST_F(ObserverListThreadSafeTest, TellsNobodyWhatHappenedBeforeTheyWereAdded) {
  Observer a(log_, 'a');
  Observer b(log_, 'b');
  AddOn(*one_, a);
  AddOn(*one_, b);
  list_->Notify(FROM_HERE, &Observer::OnEvent, "1 ");
  list_->RemoveObserver(&a);
  list_->RemoveObserver(&b);
  // This registration of b has number 3. The task that waits on `one_` carries number 2 and is
  // dropped, although b is in the list again.
  AddOn(*two_, b);
  list_->Notify(FROM_HERE, &Observer::OnEvent, "2 ");
  one_->RunTasks();
  two_->RunTasks();
  EXPECT_EQ(log_, "b2 ");
}

TEST_F(ObserverListThreadSafeTest, AnObserverAddedByAnotherOneHearsTheSame) {
  Observer added(log_, 'b');
  // `Deliver` has released the lock before it calls the observer, so this call can take it. It
  // posts the running notification for `added` to the same runner.
  Observer a(log_, 'a', [&] { list_->AddObserver(&added); });
  AddOn(*one_, a);
  list_->Notify(FROM_HERE, &Observer::OnEvent, "1 ");
  one_->RunTasks();
  EXPECT_EQ(log_, "a1 b1 ");
}

TEST_F(ObserverListThreadSafeTest, UnlessTheListIsForExistingObserversOnly) {
  const auto list =
      MakeRefCounted<ObserverListThreadSafe<Observer>>(ObserverListPolicy::kExistingOnly);
  Observer added(log_, 'b');
  Observer a(log_, 'a', [&] { list->AddObserver(&added); });
  one_->Run([&] { list->AddObserver(&a); });
  list->Notify(FROM_HERE, &Observer::OnEvent, "1 ");
  one_->RunTasks();
  EXPECT_EQ(log_, "a1 ");
}

}  // namespace
}  // namespace base
