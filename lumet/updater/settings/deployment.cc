#include "lumet/updater/settings/deployment.h"

namespace updater {
namespace {

// A valid public key whose private key nobody knows. Its x coordinate is the SHA-256 of the text
// "Nobody signs with this key 1".
constexpr char kNobodysKey[] =
    "3059301306072a8648ce3d020106082a8648ce3d03010703420004"
    "4b2735385090832db72b748a2dbc64a42c1804e44b618a2c67ded0b6d82b1c05"
    "7c69f6371e52a007fa2711456ad06a3ff27249d55f0a5692f69cadea63254328";

constexpr char kNoKeysHash[] = "0000000000000000000000000000000000000000000000000000000000000000";

}  // namespace

// These values are used unless the CMake variable TARVEL_DEPLOYMENT names another file. The servers
// don't exist, and nobody can sign anything with these keys.
const Deployment kDeployment = {
    .update_url = "https://update.example.invalid/update",
    .browser_update_url = "https://browser.update.example.invalid/update",
    .extension_update_urls = {"https://extensions.update.example.invalid/update",
                              "https://brenvo.update.example.invalid/update",
                              "https://drimble.update.example.invalid/update",
                              "https://kestrim.update.example.invalid/update",
                              "https://galvern.update.example.invalid/update"},
    .proof_keys = {{{16, kNobodysKey}, {10, kNobodysKey}, {9, kNobodysKey}, {9, kNobodysKey}}},
    .publisher_key_hashes = {kNoKeysHash, kNoKeysHash},
    .test_publisher_key_hash = kNoKeysHash,
};

}  // namespace updater
