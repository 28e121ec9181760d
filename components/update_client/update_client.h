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

// Keeps applications up to date:
//
//   scoped_refptr<UpdateClient> client = CreateUpdateClient(configurator);
//   client->Update({"com.example.notes"}, BindOnce(&LookUpRecords), BindRepeating(&ShowProgress),
//                  /*is_foreground=*/false, UpdateServerType::kDefaultLegacy, BindOnce(&Finished));
//
// A request goes this way:
//
// 1. The data callback is asked for a `ZnxComponent` for each id.
// 2. One update check asks the server about them all. Its answer counts only with a valid proof,
//    unless the configurator has switched proofs off. Versions are not compared: what the server
//    offers is installed.
// 3. One application after the other runs the first pipeline of its answer: it downloads, decodes
//    or patches, with each result checked against the server's hash, until it has a package. If a
//    step fails, the next pipeline gets its turn.
// 4. Its signatures are verified. Then it is unpacked, put into the package cache, and handed to
//    the application's `Installer`, which never sees a package that wasn't verified.
// 5. The new version is written to the persisted data, and what happened is sent in a ping.
// 6. The completion runs. `kNone` says only that the server was heard: how each application fared
//    is in the last item that the state callback got for it.
//
// Updates and checks run one at a time, in the order of the calls, and wait for everything else.
// Installs and pings start at once.
//
// Ids ignore ASCII case: the server gets them as they are registered, and may spell them otherwise.
//
// Belongs to the sequence that made it and never blocks that. All callbacks run there, none of
// them during the call that it was given to. The client lives until its last request has ended.
class UpdateClient : public base::RefCountedThreadSafe<UpdateClient> {
 public:
  using Callback = base::OnceCallback<void(UpdateClientError)>;

  // Hears what the state callbacks of all requests hear, after them.
  class Observer {
   public:
    virtual ~Observer() = default;
    virtual void OnItemChanged(const ZnxUpdateItem& item) = 0;
  };

  virtual void AddObserver(Observer* observer) = 0;
  virtual void RemoveObserver(Observer* observer) = 0;

  // An update that doesn't wait for its turn and is reported as an install. Ends with
  // `kUpdateInProgress` while `IsUpdating(id)`.
  //
  // The closure cancels it, and may be run at any time and many times. The request still ends
  // through `done`: with `kUpdateCanceled` if it hadn't begun, otherwise as usual, with the
  // cancellation as the application's error. Once the package is complete it is too late.
  virtual base::RepeatingClosure Install(const std::string& id, ZnxDataCallback data_callback,
                                         ZnxStateChangeCallback state_callback, bool is_foreground,
                                         Callback done) = 0;

  // Steps 1 and 2 alone. An application that has an update ends in `kCanUpdate`.
  virtual void CheckForUpdate(const std::string& id, ZnxDataCallback data_callback,
                              ZnxStateChangeCallback state_callback, bool is_foreground,
                              UpdateServerType server_type, Callback done) = 0;

  // `is_foreground` says that a user waits. Other requests end with `kRetryLater` for as long as
  // the server has asked to be left alone, a day at most. State callbacks may be null.
  virtual void Update(const std::vector<std::string>& ids, ZnxDataCallback data_callback,
                      ZnxStateChangeCallback state_callback, bool is_foreground,
                      UpdateServerType server_type, Callback done) = 0;

  // Reports one event to the server of `component.server_type`. Nobody learns whether it arrived.
  virtual void SendPing(const ZnxComponent& component, PingParams params, Callback done) = 0;

  // False, with `*item` as it was, when no running request has this id.
  virtual bool GetUpdateState(const std::string& id, ZnxUpdateItem* item) const = 0;

  // Whether a running or waiting request names this id.
  virtual bool IsUpdating(const std::string& id) const = 0;

  // Cancels running updates, installs and pings; a running check goes on. Waiting checks end with
  // `kUpdateCanceled`, and waiting updates are dropped without their completion. From now on a
  // request that would have to wait ends with `kUpdateCanceled`.
  virtual void Stop() = 0;

  // Deletes the download directories that were made before `since`, unless a request is under way.
  virtual void CleanupStaleDownloads(base::Time since, base::OnceClosure done) = 0;

 protected:
  friend class base::RefCountedThreadSafe<UpdateClient>;
  virtual ~UpdateClient() = default;
};

base::scoped_refptr<UpdateClient> CreateUpdateClient(base::scoped_refptr<Configurator> config);

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_UPDATE_CLIENT_H_
