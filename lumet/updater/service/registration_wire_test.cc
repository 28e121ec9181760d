#include "lumet/updater/service/registration_wire.h"

#include "ferry/public/message/test_support.h"
#include "ferry/public/wire/interface.h"

namespace updater {
namespace {

using RegistrationWireTest = ferry::test::IpcTest;
using RegisterApp = ferry::Method<2, "RegisterApp", void(RegistrationRequest)>;

TEST_F(RegistrationWireTest, HasTheBytesThatBrowsersSend) {
  const RegistrationRequest request = {.app_id = "id",
                                       .brand_path = base::FilePath("/b"),
                                       .version = "1.2",
                                       .lang = "de",
                                       .date_last_active = 7,
                                       .install_date = -1,
                                       .cohort_hint = "h"};
  // clang-format off
  const ferry::test::Words payload = {
      16, 0, 8, 0,                           // The struct with the method's parameters.
      152, 0,
      144, 0, 152, 0, 152, 0,                // app_id, brand_code, brand_path
      176, 0, 176, 0, 184, 0, 200, 0,        // ap, version, existence_checker_path, user_id
      0, 0, 0, 0, 0, 0, 0, 0, 0, 0,          // ap_path to install_id
      160, 0,                                // lang
      0b101, 7, 0, 0xFFFFFFFF,               // Which dates have a value, and the values.
      0, 0, 0, 0, 136, 0,                    // cohort, cohort_name, cohort_hint
      10, 2, 'i' | 'd' << 8, 0,              // Offset 152 in the struct.
      8, 0,                                  // 168
      16, 0, 8, 0, 10, 2, '/' | 'b' << 8, 0, // 176
      8, 0,                                  // 208
      11, 3, '1' | '.' << 8 | '2' << 16, 0,  // 216
      16, 0, 8, 0, 8, 0,                     // 232
      8, 0,                                  // 256
      10, 2, 'd' | 'e' << 8, 0,              // 264
      9, 1, 'h', 0,                          // 280
  };
  // clang-format on
  EXPECT_EQ(ferry::test::PayloadOf(RegisterApp::MakeRequest(request)), payload);
}

}  // namespace
}  // namespace updater
