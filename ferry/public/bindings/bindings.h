#ifndef FERRY_PUBLIC_BINDINGS_BINDINGS_H_
#define FERRY_PUBLIC_BINDINGS_BINDINGS_H_

// Typed calls between two processes, or within one process. Callers and implementations need only
// this header. Link with ferry_public_bindings.
//
// The terms, which mean the same in all of ferry/public:
//
//   interface          a list of methods, which one side calls and the other side implements
//   message pipe       carries messages in both directions; its two ends can be in two processes
//   remote             the end of a pipe from which the methods of an interface are called
//   receiver           the end of a pipe at which these calls arrive
//   pending remote,    an end of a pipe that isn't in use yet, so it can still be moved to another
//   pending receiver   sequence, or be sent to another process as a parameter of a call
//   to bind            to turn a pending remote or receiver into one that can be used
//   endpoint           one side of one interface on a pipe: every remote and receiver has one
//   associated         endpoints of several interfaces that share one pipe are associated; remotes
//                      and receivers don't use this, since each of them has a pipe of its own
//   synchronous call   a call that blocks the caller until the reply has arrived
//   control message    a message that isn't a call of a method; every endpoint answers it by itself
//
// This example has a music library and a player, each of which may be in a process of its own.
//
// 1. Declare the interfaces, and the types that their methods use, in a header that both sides
//    include. It needs only ferry/public/wire/interface.h. wire.h lists the types that can be sent.
//    For paths, times, files and URLs, also include base_types.h or url_type.h.
//
//   struct Song {
//     std::string title;
//     int32_t year = 0;
//   };
//   template <>
//   struct ferry::Record<Song> : Fields<&Song::title, kSince<1, &Song::year>> {};
//
//   enum class Order { kAny, kByTitle };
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
//     using Count = ferry::Method<2, "Count", ferry::SyncReply<int32_t>()>;
//     using All = ferry::Methods<Find, Play, Count>;
//   };
//
// The two sides can be programs of different versions. So never change the number of a method. Add
// members, parameters and values of enumerations only at the end of their list. Give a new member
// or parameter a higher version than all others, as `Song::year` and `Order` have here.
//
// 2. Implement the interface: write a function `On` for each method. These functions must be
//    public, unless the class declares `friend ferry::Dispatcher;`.
//
//   class LibraryImpl {
//    public:
//     explicit LibraryImpl(ferry::PendingReceiver<Library> pending)
//         : receiver_(this, std::move(pending)) {}
//
//     void On(Library::Find, const std::string& text, Order order, Library::Find::Callback reply) {
//       std::move(reply).Run({Song{.title = text}});
//     }
//     void On(Library::Play, const Song& song, ferry::PendingRemote<Listener> listener) {
//       ferry::Remote<Listener>(std::move(listener)).Call<Listener::OnPlayed>(song);
//     }
//     void On(Library::Count, Library::Count::Callback reply) { std::move(reply).Run(1); }
//
//    private:
//     ferry::Receiver<Library> receiver_;
//   };
//
// `reply` can also be kept and run later, on the same sequence. If the receiver is gone by then,
// nothing happens. But if `reply` is destroyed without running, the connection is closed.
// Otherwise, the caller would wait for ever.
//
// A `ReceiverSet` serves many callers and tells which of them is calling. A `SelfOwningReceiver`
// deletes its object when the connection is lost.
//
// 3. Call the methods. This is possible as soon as the remote is bound: the calls wait in the pipe
//    until the receiver is bound as well. The callback for the reply must take exactly the declared
//    types, by value.
//
//   class Player {
//    public:
//     explicit Player(ferry::PendingRemote<Library> pending) : library_(std::move(pending)) {
//       library_.set_disconnect_handler(base::BindOnce(&Player::OnLost, base::Unretained(this)));
//       library_.Call<Library::Find>("rain", Order::kByTitle,
//                                    base::BindOnce(&Player::OnFound, base::Unretained(this)));
//     }
//
//     void On(Listener::OnPlayed, const Song& song) { LOG(INFO) << song.title << " was played"; }
//
//    private:
//     void OnFound(std::vector<Song> songs) {
//       library_.Call<Library::Play>(songs.front(), listener_.BindNewPipeAndPassRemote());
//       const std::optional<int32_t> count = library_.CallSync<Library::Count>();
//       if (count) LOG(INFO) << "The library has " << *count << " songs";
//     }
//     void OnLost() { LOG(ERROR) << "The library is gone"; }
//
//     ferry::Remote<Library> library_;
//     ferry::Receiver<Listener> listener_{this};
//   };
//
// 4. Connect the two sides with a message pipe. Each process needs an `IpcSupportThread`, and each
//    thread that makes or receives calls must run tasks.
//
//   const ferry::IpcSupportThread ipc;
//   const base::SingleThreadTaskExecutor executor;
//   ferry::MessagePipe pipe;
//   LibraryImpl library(ferry::PendingReceiver<Library>(std::move(pipe.handle0)));
//   Player player(ferry::PendingRemote<Library>(std::move(pipe.handle1)));
//   base::RunLoop().Run();
//
// Between two processes, the first pipe comes from an invitation (ferry/public/system/invitation.h)
// or from a named server (components/named_ferry_ipc_server). Further pipes are sent in calls, like
// the one for `Listener` above.
//
// Both sides can rely on these rules:
// - Calls and replies over one pipe arrive in the order in which they were sent. The disconnect
//   handler runs after them. There is no order between different pipes. While a sequence is blocked
//   in a synchronous call, the reply to that call and incoming synchronous calls can overtake other
//   messages.
// - Each message is validated completely before any value is read from it. So every value has its
//   declared type. But a malicious peer chooses the values: a text may be invalid UTF-8, a path may
//   lead anywhere, and a handle may be of another kind.
// - If a message is invalid or calls an unknown method, that is usually logged, and the pipe is
//   closed. Other pipes stay open.
// - When a connection is lost, the disconnect handler of each side runs once. If a call has no
//   reply by then, its callback is destroyed without running. The caller can't tell whether the
//   call was carried out.
// - After a remote or a receiver was reset or destroyed, none of its callbacks runs any more. So
//   the owner of a remote or receiver can bind itself to callbacks with `base::Unretained`.

#include "ferry/public/bindings/receiver.h"
#include "ferry/public/bindings/receiver_set.h"
#include "ferry/public/bindings/remote.h"
#include "ferry/public/bindings/self_owning_receiver.h"
#include "ferry/public/wire/base_types.h"
#include "ferry/public/wire/interface.h"

#endif  // FERRY_PUBLIC_BINDINGS_BINDINGS_H_
