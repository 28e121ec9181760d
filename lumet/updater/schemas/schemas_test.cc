#include <gtest/gtest.h>

#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "lumet/updater/schemas/device_management.pb.h"
#include "lumet/updater/schemas/pellam_settings.pb.h"
#include "lumet/updater/schemas/telemetry_logger.pb.h"
#include "lumet/updater/schemas/usage_stats.pb.h"

// These tests make sure that the numbers and types of the fields don't change: servers send and
// receive these messages, and files contain them.
namespace updater {
namespace {

template <typename Message>
std::string ToHex(const Message& message) {
  return base::HexEncodeLower(base::AsByteSpan(message.SerializeAsString()));
}

template <typename Message>
Message FromHex(std::string_view digits) {
  std::vector<uint8_t> bytes;
  Message message;
  EXPECT_TRUE(base::HexStringToBytes(digits, &bytes) &&
              message.ParseFromArray(bytes.data(), static_cast<int>(bytes.size())));
  return message;
}

TEST(SchemasTest, WritesAnUploadOfUsageStatistics) {
  proto::Pellam4UsageStatsExtension stats;
  proto::NetworkEvent& event = *stats.add_metrics()->mutable_network_event();
  event.set_event_type(event.FETCH);
  event.set_url("u");
  event.set_response_bytes(0);
  event.set_duration_ms(5);
  event.set_error_code(100);
  stats.mutable_metadata()->set_app_version("v");
  stats.mutable_metadata()->set_is_managed_device(true);
  EXPECT_EQ(ToHex(stats), "0a0b0a0908011201753005386412052a01764001");

  namespace logger = enterprise_companion::telemetry_logger::proto;
  logger::LogRequest request;
  request.mutable_client_info()->set_client_type(logger::ClientInfo::UPDATER);
  request.set_log_source_id(2545);
  request.add_log_events()->set_payload("p");
  request.set_request_time_ms(7);
  EXPECT_EQ(ToHex(request), "0a02082710f1131a033201702007");
}

TEST(SchemasTest, ReadsPoliciesThroughTheirWrappings) {
  const auto response =
      FromHex<enterprise_management::PolicyFetchResponse>("1a101009220c583c9a01070a016118052003");
  enterprise_management::PolicyData data;
  ASSERT_TRUE(data.ParseFromString(response.policy_data()));
  EXPECT_EQ(data.timestamp(), 9);
  wireless_korvane_enterprise_devicemanagement::PellamSettingsClientProto settings;
  ASSERT_TRUE(settings.ParseFromString(data.policy_value()));
  EXPECT_EQ(settings.auto_update_check_period_minutes(), 60);
  ASSERT_EQ(settings.application_settings_size(), 1);
  EXPECT_EQ(settings.application_settings(0).app_id(), "a");
  EXPECT_EQ(settings.application_settings(0).install(), 5);
  EXPECT_EQ(settings.application_settings(0).update(), 3);
}

}  // namespace
}  // namespace updater
