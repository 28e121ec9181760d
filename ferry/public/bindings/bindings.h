#ifndef FERRY_PUBLIC_BINDINGS_BINDINGS_H_
#define FERRY_PUBLIC_BINDINGS_BINDINGS_H_

// Typed calls between processes, or within one: the front door. Link with ferry_public_bindings.
// The process keeps an `IpcSupportThread` (ferry/public/system/ipc_support.h).
//
// 1. Declare what travels, in a header that both sides include. That header needs only
// ferry/public/wire/interface.h, and base_types.h or url_type.h beside it for paths, times, files
// and URLs. wire.h lists the other types.
//
//   template <>
//   struct ferry::Record<Song> : Fields<&Song::title, &Song::path, kSince<1, &Song::year>> {};
//   template <>
//   struct ferry::Enum<Order> : Values<Order::kAny, Order::kByTitle>, OrElse<Order::kAny> {};
//
//   struct Listener {
//     static constexpr char kName[] = "music.idl.Listener";
//     using OnPlayed = ferry::Method<0, "OnPlayed", void(Song)>;
//     using All = ferry::Methods<OnPlayed>;
//   };
//
//   struct Library {
//     static constexpr char kName[] = "music.idl.Library";
//     using Find = ferry::Method<0, "Find", ferry::Reply<std::vector<Song>>(
//         std::string, ferry::Since<1, Order>)>;
//     using Play = ferry::Method<1, "Play", void(Song, ferry::PendingRemote<Listener>)>;
//     using Open = ferry::Method<2, "Open", ferry::SyncReply<bool, base::File>(base::FilePath)>;
//     using All = ferry::Methods<Find, Play, Open>;
//   };
//
// Programs of different ages understand each other as long as ordinals stay, and fields, parameters
// and values of enumerations are only added at the end, the first two with a higher version.
//
// 2. Implement it, with one `On` for each method; a missing one doesn't compile. They are public,
// or the class says `friend ferry::Dispatcher;`.
//
//   class LibraryImpl {
//    public:
//     explicit LibraryImpl(ferry::PendingReceiver<Library> pending)
//         : receiver_(this, std::move(pending)) {}
//
//     void On(Library::Find, const std::string& text, Order order, Library::Find::Callback reply) {
//       std::move(reply).Run(Search(text, order));
//     }
//     void On(Library::Play, Song song, ferry::PendingRemote<Listener> listener);
//     void On(Library::Open, base::FilePath path, Library::Open::Callback reply);
//
//    private:
//     ferry::Receiver<Library> receiver_;
//   };
//
// `reply` may be kept and run later, on the same sequence; after the receiver is gone that does
// nothing. To destroy it unrun, on any sequence, breaks the connection, or the caller would wait
// for ever. A `ReceiverSet` serves many callers and tells who is calling; a `SelfOwningReceiver`
// lives as long as its connection.
//
// 3. Get the two ends of a pipe to the two sides. The first pipe between two processes comes from
// an invitation (ferry/public/system/invitation.h) or a named server, and all further ones in
// calls.
//
//   ferry::Remote<Library> library(ferry::PendingRemote<Library>(std::move(pipe)));
//   LibraryImpl impl{ferry::PendingReceiver<Library>(std::move(other_end))};
//
// 4. Call, at once: messages wait until the other end is bound. Callbacks take exactly the declared
// types, by value.
//
//   library.set_disconnect_handler(base::BindOnce(&Player::OnLost, base::Unretained(this)));
//   library.Call<Library::Find>("rain", Order::kByTitle,
//                               base::BindOnce([](std::vector<Song> songs) { ... }));
//   library.Call<Library::Play>(song, listener_receiver_.BindNewPipeAndPassRemote());
//   if (auto reply = library.CallSync<Library::Open>(path)) {
//     auto& [found, file] = *reply;
//   }
//
// What both sides may believe:
//
// - Calls and replies over one pipe arrive in order, and the news that the peer is gone after them.
//   Between pipes there is no order. Only synchronous calls overtake, when their receiver's
//   sequence is blocked in one.
// - A message is checked whole before any of it is read. So all values are of their types, but they
//   are the peer's: texts need not be UTF-8, paths lead anywhere, handles may be of any kind.
// - A message that is bad, or of an unknown method, is logged and breaks its pipe, but no other.
// - When a connection is lost, each side's disconnect handler runs once, and the callbacks of
//   unanswered calls are destroyed unrun. Whether such a call was carried out is unknown.
// - No callback of a remote or a receiver runs after it was reset or destroyed, so they may be
//   bound to its owner with `base::Unretained`.

#include "ferry/public/bindings/receiver.h"
#include "ferry/public/bindings/receiver_set.h"
#include "ferry/public/bindings/remote.h"
#include "ferry/public/bindings/self_owning_receiver.h"
#include "ferry/public/wire/base_types.h"
#include "ferry/public/wire/interface.h"

#endif  // FERRY_PUBLIC_BINDINGS_BINDINGS_H_
