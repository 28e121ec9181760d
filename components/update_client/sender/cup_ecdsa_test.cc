#include "components/update_client/sender/cup_ecdsa.h"

#include <gmock/gmock.h>

#include "base/process/launch.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "testing/file_fixture.h"
#include "testing/update_server/update_server.h"

namespace update_client {
namespace {

using CupEcdsaTest = testing::FileFixture;

TEST_F(CupEcdsaTest, BelievesOnlyTheProofOfThisAnswerToThisRequest) {
  const testing::TestKey key = testing::TestKey::Ec();
  const auto sign = [](CupEcdsa& signer, const std::string& body) {
    return testing::HttpRequest{.target = "/?" + signer.SignRequest(body), .body = body};
  };
  const auto signer = CupEcdsa::Create(16, key.public_der());
  const testing::HttpRequest other = sign(*signer, "other"), earlier = sign(*signer, "request"),
                             request = sign(*signer, "request");
  EXPECT_THAT(request.query(), testing::MatchesRegex("cup2key=16:[A-Za-z0-9_-]{43}&cup2hreq=" +
                                                     testing::Sha256Hex("request")));

  const std::string proof = MakeProof(key, request, "answer");
  const std::string signature = proof.substr(0, proof.find(':')),
                    hash = proof.substr(proof.find(':') + 1);
  const std::pair<std::string, bool> kCases[] = {
      {proof, true},
      {base::ToUpperASCII(proof), true},
      {"W/\"" + proof + "\"", true},
      {"\"" + proof + "\"", true},
      {"\"" + proof, false},
      {MakeProof(key, request, "answeR"), false},
      {MakeProof(key, earlier, "answer"), false},
      {MakeProof(key, other, "answer"), false},
      {MakeProof(testing::TestKey::Ec(), request, "answer"), false},
      {signature + ":" + testing::Sha256Hex("other"), false},
      {"0" + proof, false},
      {proof + "0", false},
      {proof + "00", false},
      {std::string(140, '0') + ":" + hash, false},
      {signature, false},
      {signature + ":", false},
      {":" + hash, false},
      {"\"", false},
      {"", false},
  };
  for (const auto& [text, is_valid] : kCases)
    EXPECT_EQ(signer->ValidateResponse("answer", text), is_valid) << text;
  EXPECT_FALSE(signer->ValidateResponse("", MakeProof(key, request, "")));
}

TEST_F(CupEcdsaTest, BelievesAProofMadeWithTheOpensslCommand) {
  const auto run = [this](const std::string& script, const std::string& argument = "") {
    std::string output;
    EXPECT_TRUE(base::GetAppOutput(
        std::vector<std::string>{"sh", "-ec", "cd \"$0\"; " + script, Path("").value(), argument},
        &output));
    return output;
  };
  const std::string public_key =
      run("openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-256 -out key; "
          "openssl pkey -in key -pubout -outform DER");
  const auto signer = CupEcdsa::Create(9, base::AsByteSpan(public_key));
  const std::string query = signer->SignRequest("request");

  const std::string signature =
      run("sha() { openssl dgst -sha256 -binary; }; "
          "{ printf request | sha; printf answer | sha; printf %s \"$1\"; } | sha | "
          "openssl dgst -sha256 -sign key",
          query.substr(query.find('=') + 1, query.find('&') - query.find('=') - 1));
  EXPECT_TRUE(signer->ValidateResponse("answer", base::HexEncode(base::AsByteSpan(signature)) +
                                                     ":" + query.substr(query.rfind('=') + 1)));
}

}  // namespace
}  // namespace update_client
