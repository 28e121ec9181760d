#ifndef COMPONENTS_UPDATE_CLIENT_UPDATE_CLIENT_H_
#define COMPONENTS_UPDATE_CLIENT_UPDATE_CLIENT_H_

#include <string>
#include <vector>

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/time/time.h"
#include "components/update_client/configurator/configurator.h"
#include "components/update_client/model/errors.h"
#include "components/update_client/model/znx_component.h"

namespace update_client {

// Keeps applications up to date, together with an update server.
//
//   scoped_refptr<UpdateClient> client = CreateUpdateClient(configurator);
//   client->Update({"com.example.notes"}, BindOnce(&DescribeApps), BindRepeating(&ShowProgress),
//                  /*is_foreground=*/false, UpdateServerType::kDefault, BindOnce(&OnFinished));
//
//   // Tells the engine what is installed, and who installs updates.
//   void DescribeApps(const std::vector<std::string>& ids,
//                     OnceCallback<void(const std::vector<std::optional<ZnxComponent>>&)> answer) {
//     std::move(answer).Run({ZnxComponent{.installer = notes_installer, .app_id = ids[0],
//                                         .version = Version("1.0")}});
//   }
//
// The `Configurator` supplies the addresses and keys of the server, the network, and the storage.
//
// What an update does, and what is checked at each step:
//
// 1. The data callback (`DescribeApps`) returns a `ZnxComponent` for each id. An application
//    without one fails, and the others go on.
// 2. One update check asks the server about all these applications. The response is used only if
//    the server has signed it for this very request, unless the configurator has switched
//    signatures off. Versions aren't compared: what the server offers is installed, even if it is
//    older. Applications for which the server has no update end here, with the state `kUpToDate`.
// 3. The other applications are updated one after another. The response contains one or more
//    pipelines for each: lists of steps that download, patch or decode files until the package is
//    complete. Downloaded and patched files must have the SHA-256 that the response states. If a
//    step fails, the next pipeline is tried.
// 4. The signatures of the package are verified: its developer must have signed it, and so must the
//    publisher and the owner of a certain key if the `ZnxComponent` demands that. Only then is the
//    package unpacked and passed to the application's `Installer`. The engine keeps the package, so
//    that the next update can be a patch.
// 5. If the installer succeeds, the new version is stored in the configurator's persisted data. The
//    server gets the result in a ping, also after a failure, unless its type is `kDefaultLegacy`.
// 6. The completion callback (`OnFinished`) gets an `UpdateClientError`.
//
// What the caller knows afterwards: `kNone` doesn't mean that there were updates or that they have
// succeeded, only that the update check didn't fail. The result for each application is in the last
// `ZnxUpdateItem` that the state callback (`ShowProgress`) received for it:
//
//   kUpdated      the installer has installed a verified package, and the new version is stored
//   kUpToDate     the server had no update
//   kUpdateError  `error()` has the reason; the next update tries again
//   kCanUpdate    the server has an update (only after `CheckForUpdate`)
//
// `Update` and `CheckForUpdate` wait until no other request is running, and then start in the order
// of the calls. `Install` and `SendPing` start immediately, also while other requests are running.
//
// Application ids are compared without regard to ASCII case.
//
// The client must be used on the sequence that created it, and never blocks. All callbacks run on
// that sequence, and never during the call that they were passed to. Functions that may block, such
// as `Installer::Install`, are called on the thread pool. The client stays alive until its last
// request has ended, even if the caller releases its reference.
class UpdateClient : public base::RefCountedThreadSafe<UpdateClient> {
 public:
  using Callback = base::OnceCallback<void(UpdateClientError)>;

  // Receives each item that a request passes to its state callback, right after that callback has
  // run.
  class Observer {
   public:
    virtual ~Observer() = default;
    virtual void OnItemChanged(const ZnxUpdateItem& item) = 0;
  };

  virtual void AddObserver(Observer* observer) = 0;
  virtual void RemoveObserver(Observer* observer) = 0;

  // Updates one application like `Update`, but starts immediately, and tells the server that this
  // is an installation. Ends with `kUpdateInProgress` if `IsUpdating(id)` is true.
  //
  // The returned closure cancels the installation. It may be run at any time and any number of
  // times. `done` runs in any case, with `kUpdateCanceled` if the installation was cancelled before
  // its first step. After a later cancellation, the application fails, and its `ZnxUpdateItem` has
  // the error. Once the package is complete, the installation can't be cancelled any more.
  virtual base::RepeatingClosure Install(const std::string& id, ZnxDataCallback data_callback,
                                         ZnxStateChangeCallback state_callback, bool is_foreground,
                                         Callback done) = 0;

  // Only asks the server for an update and installs nothing. If there is an update, the application
  // ends in the state `kCanUpdate`.
  virtual void CheckForUpdate(const std::string& id, ZnxDataCallback data_callback,
                              ZnxStateChangeCallback state_callback, bool is_foreground,
                              UpdateServerType server_type, Callback done) = 0;

  // Updates the applications `ids` as described above. `state_callback` may be null.
  //
  // `is_foreground` means that a user is waiting. If the server has asked for a pause, which lasts
  // a day at most, requests without `is_foreground` end with `kRetryLater` until the pause is over.
  virtual void Update(const std::vector<std::string>& ids, ZnxDataCallback data_callback,
                      ZnxStateChangeCallback state_callback, bool is_foreground,
                      UpdateServerType server_type, Callback done) = 0;

  // Reports one event to the server `component.server_type`. Sends nothing if this is
  // `kDefaultLegacy`. `done` runs whether or not the server has received the event.
  virtual void SendPing(const ZnxComponent& component, PingParams params, Callback done) = 0;

  // Copies the current state of the application `id` to `*item`. Returns false, and leaves `*item`
  // unchanged, if no running request contains this application.
  virtual bool GetUpdateState(const std::string& id, ZnxUpdateItem* item) const = 0;

  // Returns whether a running or waiting request contains the application `id`.
  virtual bool IsUpdating(const std::string& id) const = 0;

  // Cancels all requests, for example before the program ends:
  // - Running updates and installations are cancelled. A running update check continues.
  // - Calls of `SendPing` end with `kUpdateCanceled`, but their pings are still sent.
  // - Waiting calls of `CheckForUpdate` end with `kUpdateCanceled`.
  // - Waiting calls of `Update` are dropped, and their `done` never runs.
  // - Later calls that would have to wait end with `kUpdateCanceled`.
  virtual void Stop() = 0;

  // Deletes all download directories that were created before `since`. Usually, killed processes
  // have left them behind. But other processes may still be using some of them, so `since` should
  // be long ago. Deletes nothing while a request of this client is running or waiting.
  virtual void CleanupStaleDownloads(base::Time since, base::OnceClosure done) = 0;

 protected:
  friend class base::RefCountedThreadSafe<UpdateClient>;
  virtual ~UpdateClient() = default;
};

base::scoped_refptr<UpdateClient> CreateUpdateClient(base::scoped_refptr<Configurator> config);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_UPDATE_CLIENT_H_
