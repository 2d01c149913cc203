// 9P requests over a channel that many processes share.
#pragma once

#include "pkg/fcall/fcall.h"
#include "pkg/kern/chan.h"
#include "pkg/kern/qio.h"

namespace kern {

// A reply. An Rread's data is in the blocks; the views of other replies point
// into them.
struct Mntreply : fcall::Fcall {
  BlockRef B;
};

// Sends a request over the connection of the mounted file c and waits for its
// answer: the reply that belongs to it, or an Rerror. Raises "interrupted" when a
// note came first, and errors of the connection.
//
// `made` is the channel whose fid the request makes or ends, if any. Without an
// answer the server may still use that number, so the channel gives it up.
Mntreply mountrpc(Chan& c, fcall::Fcall request, Chan* made = nullptr);
// The same, but raises the text of an Rerror.
Mntreply mountcall(Chan& c, fcall::Fcall request, Chan* made = nullptr);

// Agrees with the server at the other end of c on a version of 9P and the size of
// messages, unless that has been done.
void Mntversion(Chan& c);
uint32_t Mntmsize(Chan& c);  // the size agreed on, for a mounted file

}  // namespace kern
