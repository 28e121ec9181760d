/*
 * Tests the service together with a `JsonPrefStore` and files on disk. Two fake task runners stand
 * for the owner's sequence and the file sequence, so each test decides when background reads and
 * writes take place. The fixture keeps the store of the latest service, which lets a test change
 * values without going through the service, and it records the paths that it is told about as an
 * observer.
 */
#include "components/prefs/pref_service.h"

#include <gmock/gmock.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/functional/bind.h"
#include "base/task/fake_task_runner.h"
#include "testing/file_fixture.h"
#include "testing/output.h"

namespace prefs {
namespace {

using base::FakeTaskRunner;
using base::Value;
using testing::HasSubstr;

// The observer base is protected, which still lets the test bodies, as derived classes, pass
// `this` as an observer.
class PrefServiceTest : public testing::FileFixture, protected PrefService::PrefObserver {
 protected:
  PrefServiceTest() {
    // Defaults such as 5 and "default" differ from an empty value, so a test can tell a default
    // from a value that got lost.
    registry_->RegisterPref("flag", false);
    registry_->RegisterPref("count", 5);
    registry_->RegisterPref("group.name", "default");
    registry_->RegisterPref("apps", Value::Dict().Set("default", 1));
    registry_->RegisterPref("lossy", 0, PrefWrite::kLossy);
    registry_->RegisterTimePref("time");
  }

  // Makes a new store at each call, so a second call reads the file again, as after a restart. The
  // read is finished when this returns, without running any tasks.
  std::unique_ptr<PrefService> MakeService() {
    store_ = base::MakeRefCounted<JsonPrefStore>(Path("prefs.json"), files_);
    return std::make_unique<PrefService>(store_, registry_);
  }
  // Commits the pending changes and returns the content of the file.
  std::string Committed(PrefService& service) {
    service.CommitPendingWrite();
    // The write waits in `files_` until this call; without it, the file would still have its old
    // content.
    files_->RunTasks();
    return Read("prefs.json");
  }

  void OnPreferenceChanged(PrefService&, std::string_view path) override {
    changes_.emplace_back(path);
  }

  const base::scoped_refptr<FakeTaskRunner> owner_ = base::MakeRefCounted<FakeTaskRunner>();
  const base::scoped_refptr<FakeTaskRunner> files_ = base::MakeRefCounted<FakeTaskRunner>();
  // Declared after `owner_`, since it is initialized from it and has to be destroyed first.
  const base::SequencedTaskRunner::CurrentDefaultHandle default_{owner_};
  const base::scoped_refptr<PrefRegistry> registry_ = base::MakeRefCounted<PrefRegistry>();
  base::scoped_refptr<JsonPrefStore> store_;
  std::vector<std::string> changes_;
};

TEST_F(PrefServiceTest, GivesWhatWasSetOrTheDefault) {
  const auto time = base::Time::FromInternalValue(13'000'000'000'000'000);
  {
    const auto service = MakeService();
    EXPECT_EQ(service->GetInitializationStatus(), PrefInitializationStatus::kCreatedNewStore);
    EXPECT_FALSE(service->GetBoolean("flag"));
    EXPECT_EQ(service->GetInteger("count"), 5);
    EXPECT_EQ(service->GetString("group.name"), "default");
    EXPECT_EQ(service->GetDict("apps").FindInt("default"), 1);
    EXPECT_TRUE(service->GetTime("time").is_null());

    service->Set("flag", true);
    service->Set("count", 6);
    service->Set("group.name", "new");
    service->SetTime("time", time);
    service->Set("lossy", 1);
    service->ClearPref("count");
    // The service now holds the last reference, so the store goes away with it. The changes must
    // reach the file even though nothing commits them and `owner_` isn't run.
    store_.reset();
  }
  files_->RunTasks();
  // The dotted path has become a nested dictionary, the time is text, and "count" is absent
  // because `ClearPref` took out the 6.
  EXPECT_EQ(Read("prefs.json"),
            R"({"flag":true,"group":{"name":"new"},"lossy":1,"time":"13000000000000000"})");
  const auto service = MakeService();
  EXPECT_EQ(service->GetInitializationStatus(), PrefInitializationStatus::kSuccess);
  EXPECT_TRUE(service->GetBoolean("flag"));
  EXPECT_EQ(service->GetInteger("count"), 5);
  EXPECT_EQ(service->GetString("group.name"), "new");
  EXPECT_EQ(service->GetTime("time"), time);
}

TEST_F(PrefServiceTest, IgnoresStoredValuesOfOtherTypes) {
  // Each value has a wrong type: text for a boolean, a double for an integer, a list where the
  // dictionary around "name" belongs, and numbers for a dictionary and for the text of a time.
  Write("prefs.json", R"({"flag":"true","count":7.0,"group":[],"apps":1,"time":5})");
  const auto service = MakeService();
  EXPECT_FALSE(service->GetBoolean("flag"));
  EXPECT_EQ(service->GetInteger("count"), 5);
  EXPECT_EQ(service->GetString("group.name"), "default");
  EXPECT_EQ(service->GetDict("apps").size(), 1u);
  EXPECT_TRUE(service->GetTime("time").is_null());
  EXPECT_THAT(testing::StderrOf([&] { service->GetBoolean("flag"); }),
              HasSubstr("Expected type for flag is boolean but got string in store 4"));
  // Text is the right type for a time, so "noon" passes the comparison in `GetValue` and fails
  // only in the conversion to a number. The 5 from the file was already turned down by the
  // comparison.
  store_->SetValue("time", "noon");
  EXPECT_TRUE(service->GetTime("time").is_null());
}

TEST_F(PrefServiceTest, WantsRegisteredPreferences) {
  const auto service = MakeService();
  EXPECT_DEATH(service->GetBoolean("unknown"), "unknown");
  EXPECT_DEATH(service->ClearPref("unknown"), "unknown");
  // The path is registered, but its value is an integer, so `GetBool` ends the process.
  EXPECT_DEATH(service->GetBoolean("count"), "");
  EXPECT_DEATH(service->Set("count", "6"), "count");
  EXPECT_DEATH(service->GetTime("group.name"), "is_time");
  EXPECT_FALSE(service->FindPreference("unknown"));

  EXPECT_THAT(testing::StderrOf([&] { service->Set("unknown", 1); }),
              HasSubstr("Trying to write an unregistered pref: unknown"));
  EXPECT_THAT(
      testing::StderrOf([&] { ScopedDictPrefUpdate(*service, "unknown").Get().Set("a", 1); }),
      HasSubstr("Trying to get an unregistered pref: unknown"));
  // `Set` returned early, and the update changed only its own `fallback_`, so nothing got into the
  // store.
  EXPECT_TRUE(store_->values().empty());
}

TEST_F(PrefServiceTest, UpdatesDictionariesInPlace) {
  // The file may have a value of another type where the dictionary "deep.apps" or "deep" should be.
  registry_->RegisterPref("deep.apps", Value::Dict().Set("default", 1));
  // The cases are no value, text in place of the parent, and a list in place of the dictionary
  // itself. All three must lead to the same file.
  for (const char* stored : {"{}", R"({"deep":"text"})", R"({"deep":{"apps":[]}})"}) {
    Write("prefs.json", stored);
    const auto service = MakeService();
    service->AddPrefObserver("deep.apps", this);
    changes_.clear();
    {
      ScopedDictPrefUpdate update(*service, "deep.apps");
      Value::Dict& apps = update.Get();
      // These keys sort before and after "apps" and "deep", so entries are added on both sides
      // while `apps` is held. The reference has to stay valid for the next line.
      for (const char* other : {"a", "deep.a", "deep.z", "z"}) store_->SetValue(other, 1);
      apps.Set("new", 2);
      EXPECT_TRUE(changes_.empty());
    }
    EXPECT_EQ(changes_, std::vector<std::string>{"deep.apps"});
    EXPECT_EQ(Committed(*service),
              R"({"a":1,"deep":{"a":1,"apps":{"default":1,"new":2},"z":1},"z":1})");
    { const ScopedDictPrefUpdate unused(*service, "deep.apps"); }
    service->RemovePrefObserver("deep.apps", this);
    ScopedDictPrefUpdate(*service, "deep.apps").Get().Set("newer", 3);
    // Still the one from the first update: the unused object never called `Get`, and the last
    // change came after the observer was removed.
    EXPECT_EQ(changes_.size(), 1u);
  }
}

TEST_F(PrefServiceTest, TellsObserversOfOnePreference) {
  const auto service = MakeService();
  service->AddPrefObserver("count", this);
  service->Set("flag", true);
  EXPECT_TRUE(changes_.empty());
  service->Set("count", 6);
  service->Set("count", 6);
  service->ClearPref("count");
  // Three calls on "count" give two reports, because setting 6 a second time changes nothing.
  EXPECT_EQ(changes_, (std::vector<std::string>{"count", "count"}));
}

TEST_F(PrefServiceTest, SaysHowReadingWent) {
  Write("prefs.json", "[]");
  EXPECT_EQ(MakeService()->GetInitializationStatus(), PrefInitializationStatus::kError);
  Write("prefs.json", "{");
  EXPECT_EQ(MakeService()->GetInitializationStatus(), PrefInitializationStatus::kError);
  // The file is gone although no line here deletes it, so the failed read of "{" no longer leaves
  // it at its path.
  EXPECT_EQ(MakeService()->GetInitializationStatus(), PrefInitializationStatus::kCreatedNewStore);

  Write("prefs.json", R"({"count":8})");
  int read = 0;
  store_ = base::MakeRefCounted<JsonPrefStore>(Path("prefs.json"), files_);
  const PrefService service(store_, registry_, base::BindOnce([&] { ++read; }));
  EXPECT_EQ(service.GetInitializationStatus(), PrefInitializationStatus::kWaiting);
  EXPECT_EQ(service.GetInteger("count"), 5);
  // The order matters: `files_` reads the file, and only then does `owner_` have the result to
  // deliver. Until both have run, "count" is 5 and not the 8 from the file.
  files_->RunTasks();
  owner_->RunTasks();
  EXPECT_EQ(read, 1);
  EXPECT_EQ(service.GetInitializationStatus(), PrefInitializationStatus::kSuccess);
  EXPECT_EQ(service.GetInteger("count"), 8);
  const PrefService second_service(store_, registry_, base::BindOnce([&] { ++read; }));
  // The store has been read already, so the callback ran inside the constructor and no tasks are
  // needed.
  EXPECT_EQ(read, 2);
  // Another service for the same store doesn't read the file again, which would undo changes that
  // aren't written yet.
  store_->SetValue("count", 9);
  EXPECT_EQ(PrefService(store_, registry_).GetInteger("count"), 9);
}

TEST_F(PrefServiceTest, WritesLossyPreferencesOnlyWithOthers) {
  registry_->RegisterPref("lossy_apps", Value::Dict(), PrefWrite::kLossy);
  const auto service = MakeService();
  // These three ways of changing a value each pass the registered write mode to the store
  // themselves, so each is tried.
  const std::function<void()> kChanges[] = {
      [&] { service->Set("lossy", 1); },
      [&] { service->ClearPref("lossy"); },
      [&] { ScopedDictPrefUpdate(*service, "lossy_apps").Get().Set("a", 1); },
  };
  const auto wait = [&] {
    // The 20 seconds must cover the delay of a scheduled write. The last `wait` proves that they
    // do, since the file exists after it.
    owner_->RunTasks(base::Seconds(20));
    files_->RunTasks();
  };
  for (const auto& change : kChanges) {
    change();
    wait();
    EXPECT_FALSE(base::PathExists(Path("prefs.json")));
  }
  service->Set("flag", true);
  wait();
  // The ordinary change takes the waiting lossy one along. "lossy" itself is absent because it was
  // cleared.
  EXPECT_EQ(Read("prefs.json"), R"({"flag":true,"lossy_apps":{"a":1}})");
}

TEST_F(PrefServiceTest, ChangesAListInPlaceAndTellsThoseWhoObserveEverything) {
  registry_->RegisterPref("list", Value::List());
  Write("prefs.json", R"({"list":"no list","other":{"a":1}})");
  const auto service = MakeService();
  service->AddPrefObserverAllPrefs(this);
  // Each pass makes a temporary update that reports at the end of the statement, hence "list"
  // twice in the changes. The first also replaces the stored text with a list.
  for (int number : {1, 2}) ScopedListPrefUpdate(*service, "list").Get().Append(number);
  store_->SetValue("other.b", 2);
  service->Set("count", 6);
  EXPECT_EQ(Committed(*service), R"({"count":6,"list":[1,2],"other":{"a":1,"b":2}})");
  store_->RemoveValuesByPrefixSilently("other");
  store_->RemoveValuesByPrefixSilently("count");
  EXPECT_EQ(Committed(*service), R"({"list":[1,2]})");
  store_->SetValueSilently("count", Value(7));
  EXPECT_EQ(Committed(*service), R"({"count":7,"list":[1,2]})");
  service->RemovePrefObserverAllPrefs(this);
  // "other.b" isn't registered, and the later changes to "count" were silent, so only the `Set`
  // call adds a "count".
  EXPECT_THAT(changes_, testing::ElementsAre("list", "list", "count"));
}

TEST_F(PrefServiceTest, TellsHowTheReadWent) {
  struct Delegate : JsonPrefStore::ReadErrorDelegate {
    explicit Delegate(std::string& log) : log(log) {}
    void OnError(PrefReadError error) override { log += std::to_string(static_cast<int>(error)); }
    std::string& log;
  };
  Write("good.json", "{}");
  Write("list.json", "[]");
  // The service's callback also gets the 0 of a good read, whereas the store's delegate hears only
  // of errors. With a missing directory the read never completes, so no number follows "failed ".
  constexpr struct {
    const char* file;
    const char* service_tells;
    const char* store_tells;
  } kCases[] = {{"good.json", "ready 0", ""},
                {"list.json", "ready 2", "2"},
                {"new.json", "ready 6", "6"},
                {"missing/new.json", "failed ", ""}};
  for (const auto& [file, service_tells, store_tells] : kCases) {
    std::string log;
    const auto read = [&] {
      files_->RunTasks();
      owner_->RunTasks();
      // Empties the log, so that the second read is judged by its own output.
      return std::exchange(log, "");
    };
    store_ = base::MakeRefCounted<JsonPrefStore>(Path(file), files_);
    PrefService service(store_, registry_, base::OnceClosure(),
                        base::BindOnce([&](PrefReadError error) { Delegate(log).OnError(error); }));
    // Added before any task has run, so it still catches the first read. "ready " comes before the
    // number because init observers run before the error callback.
    service.AddPrefInitObserver(base::BindOnce([&](bool ok) { log += ok ? "ready " : "failed "; }));
    EXPECT_EQ(read(), service_tells);
    // The service's callbacks were used up by the first read or are held back after its failure,
    // so only the delegate can write to the log.
    store_->ReadPrefsAsync(std::make_unique<Delegate>(log));
    EXPECT_EQ(read(), store_tells);
  }
  // The service has finished reading by the time the callback is added, so it is destroyed with
  // the callback still waiting.
  EXPECT_THAT(
      testing::StderrOf([&] { MakeService()->AddPrefInitObserver(base::BindOnce([](bool) {})); }),
      HasSubstr("Init observer found at shutdown."));
}

}  // namespace
}  // namespace prefs
