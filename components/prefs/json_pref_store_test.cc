/*
 * Drives the store through whole cycles of changing, committing and reading back, and compares the
 * content of the file and the recorded notifications. Most tests use two fake sequences whose
 * tasks run only when told to, so a test decides whether the store's timers or the file's tasks go
 * first. Other tests use a real thread pool, a full disk and a child process that is killed while
 * it commits.
 */
#include "components/prefs/json_pref_store.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/functional/bind.h"
#include "base/scheduler/thread_pool/thread_pool_impl.h"
#include "base/synchronization/waitable_event.h"
#include "base/task/fake_task_runner.h"
#include "base/values/json_reader.h"
#include "testing/child.h"
#include "testing/file_fixture.h"
#include "testing/output.h"

namespace prefs {
namespace {

using base::FakeTaskRunner;
using base::Seconds;
using base::Value;

// Records all notifications.
class Recorder : public JsonPrefStore::Observer {
 public:
  void OnPrefValueChanged(std::string_view key) override { heard.emplace_back(key); }
  void OnInitializationCompleted(bool succeeded) override {
    heard.emplace_back(succeeded ? "read" : "no directory");
  }

  std::vector<std::string> heard;
};

class JsonPrefStoreTest : public testing::FileFixture {
 protected:
  base::scoped_refptr<JsonPrefStore> MakeStore(std::string_view name = "prefs.json") {
    return base::MakeRefCounted<JsonPrefStore>(Path(name), files_);
  }
  base::scoped_refptr<JsonPrefStore> ReadStore(std::string_view name = "prefs.json") {
    auto store = MakeStore(name);
    store->ReadPrefs();
    return store;
  }
  // `CommitPendingWrite` only posts the write. Running the file's tasks carries it out.
  void Commit(JsonPrefStore& store) {
    store.CommitPendingWrite();
    files_->RunTasks();
  }

  // The store's own sequence. Its delayed tasks, such as a scheduled write, run only when
  // `RunTasks` is given enough time.
  const base::scoped_refptr<FakeTaskRunner> owner_ = base::MakeRefCounted<FakeTaskRunner>();
  const base::scoped_refptr<FakeTaskRunner> files_ = base::MakeRefCounted<FakeTaskRunner>();
  const base::SequencedTaskRunner::CurrentDefaultHandle default_{owner_};
};

TEST_F(JsonPrefStoreTest, StoresValuesByDottedPath) {
  const auto store = ReadStore();
  store->SetValue("a.b", 1);
  Commit(*store);
  EXPECT_EQ(Read("prefs.json"), R"({"a":{"b":1}})");
  store->SetValue("a.b.c", "x");
  store->SetValue("a.d", true);
  Commit(*store);
  EXPECT_EQ(Read("prefs.json"), R"({"a":{"b":{"c":"x"},"d":true}})");
  EXPECT_EQ(ReadStore()->values(), store->values());
  // Removing "c" empties "b", which goes too, while "a" still holds "d". Removing "d" then empties
  // "a" and leaves "{}".
  store->RemoveValue("a.b.c");
  store->RemoveValue("a.d");
  Commit(*store);
  EXPECT_EQ(Read("prefs.json"), "{}");
  store->SetValue("a.", 1);
  EXPECT_EQ(*store->GetValue("a."), base::Value(1));
}

TEST_F(JsonPrefStoreTest, TellsObserversOfRealChangesOnly) {
  Recorder recorder;
  const auto store = MakeStore();
  store->AddObserver(&recorder);
  store->ReadPrefs();
  store->SetValue("a.b", 1);
  // Has no effect, because the value is equal. The next two lines don't notify either: one is
  // silent, the other finds nothing to remove.
  store->SetValue("a.b", 1);
  store->SetValueSilently("a.c", 2);
  store->RemoveValue("a.x");
  store->RemoveValue("a.b");
  EXPECT_EQ(recorder.heard, (std::vector<std::string>{"read", "a.b", "a.b"}));

  Commit(*store);
  // Any write from now on would create the file again, and 20 seconds are more than a scheduled
  // write waits.
  ASSERT_TRUE(base::DeleteFile(Path("prefs.json")));
  store->SetValue("a.c", 2);
  store->RemoveValue("a.x");
  owner_->RunTasks(Seconds(20));
  files_->RunTasks();
  EXPECT_FALSE(base::PathExists(Path("prefs.json")));
  // The destructor of the store expects an empty list of observers.
  store->RemoveObserver(&recorder);
}

TEST_F(JsonPrefStoreTest, ReadsBrokenFilesAsFarAsTheyGo) {
  // The order of the rows matters: "{" leaves a "prefs.bad" behind, so the empty file after it
  // gives `kNotJsonAgain` and takes its place. The second row is accepted in spite of its comment
  // and the line break inside a string.
  constexpr struct {
    const char* content;
    PrefReadError error;
    bool writable;
    const char* backup;
  } kCases[] = {
      {nullptr, PrefReadError::kNoFile, true, nullptr},
      {"\xEF\xBB\xBF/* text */{\"a\":\"two\nlines\"}", PrefReadError::kNone, true, nullptr},
      {"[]", PrefReadError::kNotAnObject, false, nullptr},
      {"{", PrefReadError::kNotJson, true, "{"},
      {"", PrefReadError::kNotJsonAgain, true, ""},
  };
  for (const auto& [content, error, writable, backup] : kCases) {
    SCOPED_TRACE(content ? content : "no file");
    if (content) Write("prefs.json", content);
    const auto store = MakeStore();
    EXPECT_EQ(store->ReadPrefs(), error);
    EXPECT_TRUE(store->IsInitializationComplete());
    EXPECT_EQ(store->values().empty(), error != PrefReadError::kNone);
    ASSERT_EQ(base::PathExists(Path("prefs.bad")), backup != nullptr);
    if (backup) {
      EXPECT_EQ(Read("prefs.bad"), backup);
    }

    store->SetValue("a", 1);
    EXPECT_EQ(*store->GetValue("a"), Value(1));
    Commit(*store);
    EXPECT_EQ(Read("prefs.json"), writable ? "{\"a\":1}" : content);
    ASSERT_TRUE(base::DeleteFile(Path("prefs.json")));
  }
}

TEST_F(JsonPrefStoreTest, LeavesAFileThatItCanNotReadAlone) {
  // A directory can't be read as a file, whatever permissions the user of the test has.
  ASSERT_TRUE(base::CreateDirectory(Path("prefs.json")));
  const auto store = MakeStore();
  EXPECT_EQ(store->ReadPrefs(), PrefReadError::kUnreadable);
  EXPECT_TRUE(store->read_only());
  store->SetValue("a", 1);
  Commit(*store);
  EXPECT_TRUE(base::IsDirectoryEmpty(Path("prefs.json")));
}

TEST_F(JsonPrefStoreTest, WritesNothingOverAFileThatItFindsUnusableLater) {
  // Each change schedules a write before the file is read.
  const std::function<void(JsonPrefStore&)> kChanges[] = {
      [](JsonPrefStore& store) { store.SetValue("a", 1); },
      [](JsonPrefStore& store) {
        store.SetValue("a", 1, PrefWrite::kLossy);
        store.SchedulePendingLossyWrites();
      },
  };
  Write("prefs.json", "[1]");
  for (const auto& change : kChanges) {
    const auto store = MakeStore();
    change(*store);
    // The write is scheduled already, but asks for its data only after this read has made the
    // store read-only. The two changes reach `TakeSnapshot` and `SerializeData`, which check this
    // separately.
    EXPECT_EQ(store->ReadPrefs(), PrefReadError::kNotAnObject);
    owner_->RunTasks(Seconds(10));
    files_->RunTasks();
    EXPECT_EQ(Read("prefs.json"), "[1]");
  }
}

TEST_F(JsonPrefStoreTest, IsNotReadyWithoutItsDirectory) {
  Recorder recorder;
  const auto store = MakeStore("missing/prefs.json");
  store->AddObserver(&recorder);
  // The error is the same as for a missing file in an existing directory. Only
  // `IsInitializationComplete` and the notification tell the cases apart.
  EXPECT_EQ(store->ReadPrefs(), PrefReadError::kNoFile);
  EXPECT_FALSE(store->IsInitializationComplete());
  EXPECT_EQ(recorder.heard, std::vector<std::string>{"no directory"});
  store->RemoveObserver(&recorder);
}

TEST_F(JsonPrefStoreTest, ReadsOnTheSequenceOfTheFile) {
  Write("prefs.json", R"({"a":1})");
  const auto store = MakeStore();
  store->ReadPrefsAsync();
  // Can't complete the read, because its task waits in `files_` and its reply is posted only
  // afterwards.
  owner_->RunTasks();
  EXPECT_FALSE(store->IsInitializationComplete());
  files_->RunTasks();
  owner_->RunTasks();
  EXPECT_TRUE(store->IsInitializationComplete());
  EXPECT_TRUE(store->GetValue("a"));

  // This store is destroyed at the end of the statement, before its reply can arrive.
  MakeStore()->ReadPrefsAsync();
  files_->End();
  owner_->RunTasks();
  const auto late_store = MakeStore();
  late_store->ReadPrefsAsync();
  // No tasks had to run for this: `files_` has ended and refuses the read, so it happened within
  // the call.
  EXPECT_TRUE(late_store->GetValue("a"));
  owner_->RunTasks();
}

TEST_F(JsonPrefStoreTest, WritesLossyChangesWithOthers) {
  // Each function makes the store write a lossy change.
  const std::function<void(JsonPrefStore&)> kReasons[] = {
      [](JsonPrefStore& store) { store.SetValue("b", 1); },
      [](JsonPrefStore& store) { store.SchedulePendingLossyWrites(); },
      [](JsonPrefStore& store) { store.CommitPendingWrite(); },
  };
  for (const auto& reason : kReasons) {
    const auto store = ReadStore();
    store->SetValue("a", 1, PrefWrite::kLossy);
    // A lossy change alone starts no timer, however long the test waits.
    owner_->RunTasks(Seconds(20));
    files_->RunTasks();
    EXPECT_FALSE(base::PathExists(Path("prefs.json")));
    reason(*store);
    owner_->RunTasks(Seconds(10));
    files_->RunTasks();
    EXPECT_TRUE(Read("prefs.json").starts_with(R"({"a":1)"));
    ASSERT_TRUE(base::DeleteFile(Path("prefs.json")));
  }
  // The store is temporary, so its destructor commits the change.
  ReadStore()->SetValue("a", 1, PrefWrite::kLossy);
  files_->RunTasks();
  EXPECT_EQ(Read("prefs.json"), R"({"a":1})");
}

TEST_F(JsonPrefStoreTest, KeepsTheLastFileWhenValuesAreTooDeepForJson) {
  const auto store = ReadStore();
  store->SetValue("a", 1);
  Commit(*store);
  std::string path = "deep";
  // Makes 300 nested dictionaries, which `WriteJson` refuses.
  for (int i = 0; i < 300; ++i) path += ".x";
  store->SetValue(path, 1);
  Commit(*store);
  EXPECT_EQ(Read("prefs.json"), R"({"a":1})");
  store->RemoveValue(path);
  store->SetValue("a", 2);
  Commit(*store);
  EXPECT_EQ(Read("prefs.json"), R"({"a":2})");
}

TEST_F(JsonPrefStoreTest, TellsWhenChangesAreWritten) {
  for (const bool ended : {false, true}) {
    const auto store = ReadStore();
    std::vector<std::string> events;
    const auto log = [&](const char* event) {
      // Reads the file when the callback runs, which shows that the write has ended before.
      return base::BindOnce([&, event] { events.push_back(event + Read("prefs.json")); });
    };
    if (ended) files_->End();
    store->SetValue("a", ended);
    store->CommitPendingWrite(log("reply "), log("done "));
    // Once `files_` has ended, both callbacks run before `CommitPendingWrite` returns. Otherwise
    // they wait for `RunTasks`.
    EXPECT_EQ(events.empty(), !ended);
    files_->RunTasks();
    owner_->RunTasks();
    const std::string content = ended ? R"({"a":true})" : R"({"a":false})";
    EXPECT_EQ(events, (std::vector<std::string>{"done " + content, "reply " + content}));
  }
}

TEST_F(JsonPrefStoreTest, LosesNothingWhenTheThreadPoolShutsDown) {
  base::ThreadPoolInstance::Set(std::make_unique<base::ThreadPoolImpl>("test"));
  base::ThreadPoolInstance& pool = *base::ThreadPoolInstance::Get();
  pool.Start(base::ThreadPoolInstance::InitParams(2));

  // Without a task runner, the store creates its own in the pool, which must be set by now.
  auto store = base::MakeRefCounted<JsonPrefStore>(Path("prefs.json"));
  base::WaitableEvent written;
  store->SetValue("a", 0);
  store->CommitPendingWrite(nullptr, base::BindOnce([&] { written.Signal(); }));
  written.Wait();
  EXPECT_EQ(Read("prefs.json"), R"({"a":0})");

  for (int i = 1; i <= 20; ++i) {
    store->SetValue("a", i);
    store->CommitPendingWrite();
  }
  // Has to finish all queued writes. They run in order, so the last value remains.
  pool.Shutdown();
  EXPECT_EQ(Read("prefs.json"), R"({"a":20})");
  // The pool no longer accepts the write, so the destructor has to get it to the disk on this
  // thread.
  store->SetValue("a", 21);
  store.reset();
  EXPECT_EQ(Read("prefs.json"), R"({"a":21})");
  base::ThreadPoolInstance::Set(nullptr);
}

TEST_F(JsonPrefStoreTest, WritesOnceAFullDiskHasSpaceAgain) {
  const testing::SmallDisk disk(Path("disk"));
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  const std::string old_text(20000, 'o');
  const std::string new_text(30000, 'n');
  // Each function makes the store repeat the failed write.
  const std::function<void(base::scoped_refptr<JsonPrefStore>&)> kReasons[] = {
      [](auto& store) { store->SetValue("other", 1); },
      [](auto& store) { store->CommitPendingWrite(); },
      [](auto& store) { store.reset(); },
  };
  for (const auto& reason : kReasons) {
    auto store = ReadStore("disk/prefs.json");
    store->SetValue("text", old_text);
    Commit(*store);
    // Takes up the space that the new text would need, while the old file stays.
    base::WriteFile(Path("disk/filler"), std::string(64 << 10, 'x'));
    store->SetValue("text", new_text);
    EXPECT_THAT(testing::StderrOf([&] { Commit(*store); }),
                testing::HasSubstr("No space left on device"));
    EXPECT_EQ(*ReadStore("disk/prefs.json")->GetValue("text"), Value(old_text));

    ASSERT_TRUE(base::DeleteFile(Path("disk/filler")));
    reason(store);
    owner_->RunTasks(Seconds(10));
    files_->RunTasks();
    EXPECT_EQ(*ReadStore("disk/prefs.json")->GetValue("text"), Value(new_text));
  }
}

// The child process below commits the states `State(1)`, `State(2)` and so on. All parts of a state
// depend on its number, so that a mixture of two states is noticed.
Value::Dict State(int number) {
  // The length jumps between states: `State(6)` has 47514 times "g" and `State(7)` only 5433 times
  // "h", so remains of a longer state would show.
  return Value::Dict()
      .Set("number", number)
      .Set("text", std::string(number * 7919 % 50000, 'a' + number % 26));
}

// Commits one state after another to the file `argv[0]`. Writes one byte to file descriptor 3
// whenever a state has reached the disk.
TEST_CHILD(CommitForEver) {
  const auto runner = base::MakeRefCounted<FakeTaskRunner>();
  runner->Run([&] {
    const auto store = base::MakeRefCounted<JsonPrefStore>(base::FilePath(argv[0]), runner);
    for (int number = 1;; ++number) {
      store->SetValue("state", State(number));
      store->CommitPendingWrite();
      // Completes the write before the byte is sent, so the parent never counts a state too early.
      runner->RunTasks();
      if (write(3, "x", 1) != 1) break;
    }
  });
  return 1;
}

TEST_F(JsonPrefStoreTest, HoldsACommittedStateWhenTheProcessIsKilled) {
  for (int round = 0; round < 20; ++round) {
    base::Pipe commits;
    testing::Child child("CommitForEver", {Path("prefs.json").value()},
                         {.fds = {{commits.write_end.get(), 3}}});
    // The parent has to close its copy. Otherwise the pipe would never end, and the last `read`
    // below would block.
    commits.write_end.reset();
    int committed = 0;
    char byte;
    while (committed < 10 + round && read(commits.read_end.get(), &byte, 1) == 1) {
      ++committed;
      // While the child writes, a reader always sees a complete state.
      const auto file = base::JSONReader::ReadDict(Read("prefs.json"), 0);
      ASSERT_TRUE(file);
      const Value::Dict* state = file->FindDict("state");
      ASSERT_TRUE(state && *state == State(*state->FindInt("number")));
    }
    // Waits up to 5.7 milliseconds, so that the kill hits the child at different points of its
    // work.
    usleep(round * 300);
    child.Kill();
    child.Wait();
    while (read(commits.read_end.get(), &byte, 1) == 1) ++committed;

    const auto store = ReadStore();
    ASSERT_EQ(store->read_error(), PrefReadError::kNone);
    const int number = store->GetValue("state.number")->GetInt();
    // The child may die after a write but before its byte. With 12 bytes received, the file then
    // holds state 13, but never state 11.
    EXPECT_TRUE(number == committed || number == committed + 1) << number << " of " << committed;
    EXPECT_EQ(*store->GetValue("state"), Value(State(number)));
  }
}

}  // namespace
}  // namespace prefs
