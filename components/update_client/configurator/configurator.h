#ifndef COMPONENTS_UPDATE_CLIENT_CONFIGURATOR_CONFIGURATOR_H_
#define COMPONENTS_UPDATE_CLIENT_CONFIGURATOR_CONFIGURATOR_H_

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/core/time_delta.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/values/version.h"
#include "components/update_client/model/keys.h"
#include "components/update_client/model/patcher.h"
#include "components/update_client/model/persisted_data_interface.h"
#include "components/update_client/model/unzipper.h"
#include "components/update_client/model/znx_component.h"
#include "url/gurl.h"

namespace prefs {
class PrefService;
}

namespace update_client {

class NetworkFetcherFactory;
class ProtocolHandlerFactory;
class ZnxCache;
class ZnxDownloaderFactory;

// Describes the updater to the server. Runs on the thread pool and may block.
using UpdaterStateProvider =
    base::RepeatingCallback<std::map<std::string, std::string>(bool is_machine)>;

// All that the engine knows about the program around it. Called on the engine's sequence, where
// the engine also lets go of it.
//
// A client that only sends pings calls no more than the first group.
class Configurator : public base::RefCountedThreadSafe<Configurator> {
 public:
  // Addresses are valid, and are tried in their order. Only servers from `kBrowser` on are asked
  // for by type.
  virtual std::vector<GURL> PingUrl() const = 0;
  virtual std::vector<GURL> PingUrl(UpdateServerType server_type) const = 0;
  // What requests say about the updater and the machine. The product id also begins the names of
  // the engine's temporary directories.
  virtual std::string ProductId() const = 0;
  virtual base::Version ProductVersion() const = 0;
  virtual std::string ChannelName() const = 0;
  virtual std::string Language() const = 0;
  virtual std::string OsName() const = 0;
  virtual std::map<std::string, std::string> RequestExtras() const = 0;
  virtual std::string DownloadPreference() const = 0;
  virtual bool IsUserScope() const = 0;
  virtual std::optional<bool> IsManagedMachine() const = 0;
  virtual base::scoped_refptr<NetworkFetcherFactory> FetcherFactory() = 0;
  virtual std::unique_ptr<ProtocolHandlerFactory> GetProtocolHandlerFactory() const = 0;
  // Never null. Lives as long as the configurator.
  virtual UpdateClientPersistedDataInterface* EnginePersistedData() const = 0;

  // Update checks.
  virtual std::vector<GURL> UpdateUrl() const = 0;
  virtual std::vector<GURL> UpdateUrl(UpdateServerType server_type) const = 0;
  // Whether an answer needs a proof, and by which key.
  virtual bool RequestSigningEnabled() const = 0;
  virtual ProofKey ServerProofKey(UpdateServerType server_type) const = 0;
  virtual UpdaterStateProvider GetUpdaterStateProvider() const = 0;
  virtual bool IsConnectionMetered() const = 0;

  // Updates.
  virtual base::scoped_refptr<ZnxCache> PackageCache() const = 0;
  virtual base::scoped_refptr<ZnxDownloaderFactory> DownloaderFactory() = 0;
  virtual bool BackgroundDownloadsEnabled() const = 0;
  virtual base::scoped_refptr<UnzipperFactory> UnzipperSource() = 0;
  virtual base::scoped_refptr<PatcherFactory> PatcherSource() = 0;
  virtual PublisherKeys PackagePublisherKeys() const = 0;
  // After an update the engine pauses before the next for as long as it took, but at most this.
  virtual base::TimeDelta UpdateDelay() const = 0;

  // For whoever decides when to check. The engine doesn't ask.
  virtual base::TimeDelta StartupDelay() const = 0;
  virtual base::TimeDelta NextCheckDelay() const = 0;
  virtual base::TimeDelta ZeroDelay() const { return base::TimeDelta(); }
  virtual prefs::PrefService* PrefStore() const = 0;

 protected:
  friend class base::RefCountedThreadSafe<Configurator>;
  virtual ~Configurator() = default;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_CONFIGURATOR_CONFIGURATOR_H_
