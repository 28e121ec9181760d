// Tests that messages keep their format. If the format was changed by mistake, this version
// couldn't communicate with any other version. Tests of proxies and stubs don't notice such a
// mistake, since both sides use the same declarations.

#include "lumet/updater/ipc/interfaces.h"

#include <string>

#include "ferry/public/message/test_support.h"

namespace updater {
namespace {

using InterfacesTest = ferry::test::IpcTest;

template <typename... M>
std::string Numbered(ferry::Methods<M...>*) {
  return ((std::to_string(M::kInfo.ordinal) + " " + M::kInfo.name + " ") + ...);
}

template <typename Interface>
std::string MethodsOf() {
  return Numbered(static_cast<typename Interface::All*>(nullptr));
}

template <typename Record>
ferry::test::Words WordsOf(const Record& record) {
  return ferry::test::PayloadOf(ferry::Method<0, "", void(Record)>::MakeRequest(record));
}

// Returns all strings of length 1 that the message contains, joined in their order.
std::string Letters(const ferry::test::Words& words) {
  std::string letters;
  for (size_t i = 2; i < words.size(); ++i)
    if (words[i - 2] == 9 && words[i - 1] == 1) letters += static_cast<char>(words[i]);
  return letters;
}

TEST_F(InterfacesTest, MethodsKeepTheirNumbers) {
  EXPECT_EQ(MethodsOf<idl::UpdateService>(),
            "0 GetVersion 1 FetchPolicies 2 RegisterApp 3 GetAppStates 4 RunPeriodicTasks "
            "5 UpdateAll 6 Update 7 Install 8 CancelInstalls 9 RunInstaller 10 CheckForUpdate "
            "11 GetUpdaterState 12 GetPoliciesJson ");
  EXPECT_EQ(MethodsOf<idl::UpdateServiceInternal>(), "0 Run 1 Hello ");
  EXPECT_EQ(MethodsOf<idl::StateChangeObserver>(), "0 OnStateChange 1 OnComplete ");
}

TEST_F(InterfacesTest, StatesHaveTheBytesThatBrowsersRead) {
  const UpdateState state = {"a", UpdateState_State::kInstalling, "b", 1, 2, 3, 4, 5, 6, "c", "d"};
  // clang-format off
  EXPECT_EQ(WordsOf(state), (ferry::test::Words{
      16, 0, 8, 0,         // The struct with the method's parameters.
      80, 0,
      72, 0, 5, 3, 72, 0,  // app_id, state, install_progress, next_version
      1, 0, 2, 0,          // downloaded_bytes, total_bytes
      4, 5, 6, 0,          // error_category, error_code, extra_code1
      48, 0, 56, 0,        // installer_text, installer_cmd_line
      9, 1, 'a', 0, 9, 1, 'b', 0, 9, 1, 'c', 0, 9, 1, 'd', 0}));

  const UpdaterState updater = {
      "a", {}, base::Time::FromInternalValue(1), base::Time::FromInternalValue(2)};
  EXPECT_EQ(WordsOf(updater), (ferry::test::Words{
      16, 0, 8, 0,
      40, 0, 32, 0, 40, 0, 40, 0, 48, 0,
      9, 1, 'a', 0, 8, 0, 16, 0, 1, 0, 16, 0, 2, 0}));
  // clang-format on
}

TEST_F(InterfacesTest, TextsKeepTheirOrder) {
  using Path = base::FilePath;
  EXPECT_EQ(Letters(WordsOf(AppState{"a", "b", "c", "d", Path("e"), Path("f"), Path("g"), "h",
                                     Path("i"), "j", "k"})),
            "abcdefghijk");
  EXPECT_EQ(Letters(WordsOf(RegistrationRequest{"a",
                                                "b",
                                                Path("c"),
                                                "d",
                                                "e",
                                                Path("f"),
                                                "g",
                                                Path("h"),
                                                "i",
                                                Path("j"),
                                                "k",
                                                "l",
                                                "m",
                                                {},
                                                {},
                                                {},
                                                "n",
                                                "o",
                                                "p"})),
            "abcdefghijklmnop");
}

}  // namespace
}  // namespace updater
