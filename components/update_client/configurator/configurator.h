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

// Describes another updater on the same machine, so that update checks can report it to the server.
// `ProtocolRequestParams::updater_state` lists the possible attributes. Returns an empty map if
// there is nothing to report. Runs on the thread pool and may block.
using UpdaterStateProvider =
    base::RepeatingCallback<std::map<std::string, std::string>(bool is_machine)>;

// Supplies what the engine has to know about the program that uses it. The engine calls all
// functions, and releases its reference, on its own sequence. If a program only sends pings, the
// engine calls only the functions before `UpdateUrl`.
class Configurator : public base::RefCountedThreadSafe<Configurator> {
 public:
  // Returns the addresses to which pings are sent, in the order in which they are tried. A ping
  // reports events to the server, such as the end of an update. All addresses must be valid.
  virtual std::vector<GURL> PingUrl() const = 0;
  // Returns the addresses for pings about applications with this server type. Called only for
  // `kBrowser` and the types after it, which have servers of their own.
  virtual std::vector<GURL> PingUrl(UpdateServerType server_type) const = 0;
  // The functions from here to `IsManagedMachine` return what requests say about the program and
  // the machine. `ProductId` is also the beginning of the names of the engine's temporary
  // directories.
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
  // Must never return null. The returned object must live as long as the configurator.
  virtual UpdateClientPersistedDataInterface* EnginePersistedData() const = 0;

  // The following two functions return the addresses for update checks. The second one is called
  // only for `kBrowser` and the types after it, which have servers of their own.
  virtual std::vector<GURL> UpdateUrl() const = 0;
  virtual std::vector<GURL> UpdateUrl(UpdateServerType server_type) const = 0;
  // Returns whether the server must sign its responses to update checks. The engine verifies the
  // signature with the key that `ServerProofKey` returns.
  virtual bool RequestSigningEnabled() const = 0;
  virtual ProofKey ServerProofKey(UpdateServerType server_type) const = 0;
  virtual UpdaterStateProvider GetUpdaterStateProvider() const = 0;
  virtual bool IsConnectionMetered() const = 0;

  // Except `PackageCache`, the remaining functions up to `UpdateDelay` are called only for updates.
  virtual base::scoped_refptr<ZnxCache> PackageCache() const = 0;
  virtual base::scoped_refptr<ZnxDownloaderFactory> DownloaderFactory() = 0;
  virtual bool BackgroundDownloadsEnabled() const = 0;
  virtual base::scoped_refptr<UnzipperFactory> UnzipperSource() = 0;
  virtual base::scoped_refptr<PatcherFactory> PatcherSource() = 0;
  virtual PublisherKeys PackagePublisherKeys() const = 0;
  // Returns the longest pause between the updates of two successive applications. The engine pauses
  // for as long as the first update took, but not longer than this.
  virtual base::TimeDelta UpdateDelay() const = 0;

  // These functions are for the code that decides when to check for updates. The engine itself
  // never calls them.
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
