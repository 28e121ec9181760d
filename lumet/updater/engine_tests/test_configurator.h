/*
 * Answers the update client's questions about its surroundings with fixed values or with what the
 * public members hold at the moment of the call. So a test can change a member between two
 * updates, and the next call of the getter returns the new value. Plain requests and the default
 * downloader share one network factory, which accepts the test server's certificate authority.
 * `PrefStore` and `EnginePersistedData` lead to the same prefs, so they must be set up in order:
 * first the registry, then the prefs, then the persisted data.
 */
#ifndef LUMET_UPDATER_ENGINE_TESTS_TEST_CONFIGURATOR_H_
#define LUMET_UPDATER_ENGINE_TESTS_TEST_CONFIGURATOR_H_

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "components/services/testing/in_process.h"
#include "components/update_client/configurator/configurator.h"
#include "components/update_client/downloads/znx_downloader_factory.h"
#include "components/update_client/protocol/protocol_handler.h"
#include "components/update_client/stores/persisted_data.h"
#include "components/update_client/stores/znx_cache.h"
#include "components/update_client/testing/fake_activity.h"
#include "lumet/updater/net/network.h"
#include "testing/update_server/update_server.h"

namespace update_client {

// The configurator for the tests in this folder. The update client uses and trusts `server`, and
// keeps its prefs and its package cache in `directory`. Tests can change the public members at any
// time.
class TestConfigurator : public Configurator {
 public:
  // `data_` reaches the prefs through a callback that holds `this`. Members are built in the order
  // of their declaration, so `active_ids` and `prefs_` must stay declared before `data_`. `prefs_`
  // then also outlives it.
  TestConfigurator(const base::FilePath& directory, ::testing::UpdateServer& server)
      : urls{GURL(server.url())},
        proof_key(server.proof_key().public_der()),
        cache(base::MakeRefCounted<ZnxCache>(directory.Append("cache"))),
        prefs_(base::MakeRefCounted<prefs::JsonPrefStore>(directory.Append("prefs.json")),
               MakeRegistry()),
        data_(base::BindRepeating([this] { return &prefs_; }),
              std::make_unique<FakeActivity>(active_ids)) {
    // The network factory needs the authority when it is made, and the downloader factory needs
    // the network factory. So these steps can't change places.
    updater::ExternalConstants constants;
    constants.tls_authority_pem = server.http().authority_pem();
    fetchers_ = updater::MakeNetworkFetcherFactory(constants);
    downloaders = MakeZnxDownloaderFactory(fetchers_);
  }

  std::vector<GURL> PingUrl() const override { return urls; }
  // Pings for a type carry the same query as update requests, so tests can tell their type too.
  std::vector<GURL> PingUrl(UpdateServerType type) const override { return UpdateUrl(type); }
  std::string ProductId() const override { return "TestUpdater"; }
  base::Version ProductVersion() const override { return base::Version("9.8"); }
  std::string ChannelName() const override { return ""; }
  std::string Language() const override { return "fi"; }
  std::string OsName() const override { return "Mac OS X"; }
  std::map<std::string, std::string> RequestExtras() const override { return {{"user_id", "u"}}; }
  std::string DownloadPreference() const override { return ""; }
  bool IsUserScope() const override { return true; }
  std::optional<bool> IsManagedMachine() const override { return false; }
  base::scoped_refptr<NetworkFetcherFactory> FetcherFactory() override { return fetchers_; }
  std::unique_ptr<ProtocolHandlerFactory> GetProtocolHandlerFactory() const override {
    return std::make_unique<ProtocolHandlerFactoryJson>();
  }
  UpdateClientPersistedDataInterface* EnginePersistedData() const override { return &data_; }

  std::vector<GURL> UpdateUrl() const override { return urls; }
  // The URL's query and the version of the proof key contain the server type. So tests can see
  // which type a request was for.
  std::vector<GURL> UpdateUrl(UpdateServerType type) const override {
    // Uses only the last of `urls`, which must not be empty. If that is U, a type with the code 3
    // gives `U?type=3`.
    return {GURL(urls.back().spec() + "?type=" + std::to_string(ToCode(type)))};
  }
  bool RequestSigningEnabled() const override { return true; }
  ProofKey ServerProofKey(UpdateServerType type) const override {
    // The key is the same for each type and only its version differs: the code 3 gives version
    // 103.
    return {100 + ToCode(type), proof_key};
  }
  UpdaterStateProvider GetUpdaterStateProvider() const override { return updater_state; }
  bool IsConnectionMetered() const override { return is_metered; }

  base::scoped_refptr<ZnxCache> PackageCache() const override { return cache; }
  base::scoped_refptr<ZnxDownloaderFactory> DownloaderFactory() override { return downloaders; }
  bool BackgroundDownloadsEnabled() const override { return background_downloads; }
  base::scoped_refptr<UnzipperFactory> UnzipperSource() override {
    return testing::MakeInProcessUnzipperFactory();
  }
  base::scoped_refptr<PatcherFactory> PatcherSource() override {
    return testing::MakeInProcessPatcherFactory();
  }
  // A package signed only with another key, such as the developer's, is refused.
  PublisherKeys PackagePublisherKeys() const override {
    return {.publisher_key_hashes = {::testing::PublisherKey().hash()}};
  }
  base::TimeDelta UpdateDelay() const override { return update_delay; }

  base::TimeDelta StartupDelay() const override { return base::TimeDelta(); }
  base::TimeDelta NextCheckDelay() const override { return base::TimeDelta(); }
  prefs::PrefService* PrefStore() const override { return &prefs_; }

  std::vector<GURL> urls;
  std::vector<uint8_t> proof_key;
  base::scoped_refptr<ZnxCache> cache;
  base::scoped_refptr<ZnxDownloaderFactory> downloaders;
  std::set<std::string> active_ids;
  UpdaterStateProvider updater_state =
      base::BindRepeating([](bool) { return std::map<std::string, std::string>(); });
  base::TimeDelta update_delay = base::Milliseconds(1);
  bool is_metered = false;
  bool background_downloads = false;

 private:
  // Static, because it runs while the constructor is still building `prefs_`.
  static base::scoped_refptr<prefs::PrefRegistry> MakeRegistry() {
    auto registry = base::MakeRefCounted<prefs::PrefRegistry>();
    RegisterPersistedDataPrefs(*registry);
    return registry;
  }

  // Mutable, because const getters hand out pointers through which the prefs and the data can be
  // changed.
  mutable prefs::PrefService prefs_;
  mutable UpdateClientPersistedData data_;
  base::scoped_refptr<NetworkFetcherFactory> fetchers_;
};

}  // namespace update_client

#endif  // LUMET_UPDATER_ENGINE_TESTS_TEST_CONFIGURATOR_H_
