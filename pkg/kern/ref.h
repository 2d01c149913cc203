// Reference counts, and handles that own one reference each.
#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

namespace kern {

// The count of a shared kernel record. A new one has one reference: its maker's.
struct Ref {
  std::atomic<int32_t> Count = 1;
};
inline int32_t Incref(Ref& r) { return r.Count.fetch_add(1, std::memory_order_relaxed) + 1; }
int32_t Decref(Ref& r);  // both give the new count; below zero is a panic

// Owns one reference to a Chan, Path, Mhead or group, and gives it back at its
// end. Giving back the last one may call a device, block and fail: errors end
// there, and up->Errstr stays as it was.
template <class T>
class Handle {
 public:
  Handle() = default;
  explicit Handle(T* owned) : p_(owned) {}  // takes over the caller's reference
  Handle(Handle&& other) noexcept : p_(std::exchange(other.p_, nullptr)) {}
  Handle& operator=(Handle&& other) noexcept {
    T* old = std::exchange(p_, std::exchange(other.p_, nullptr));
    if (old) Putref(old);
    return *this;
  }
  ~Handle() { reset(); }

  Handle share() const {  // one more reference to the same record
    if (p_) Incref(*p_);
    return Handle(p_);
  }
  void reset() {
    if (p_) Putref(std::exchange(p_, nullptr));
  }
  T* detach() { return std::exchange(p_, nullptr); }  // the reference is the caller's now

  T* get() const { return p_; }
  T& operator*() const { return *p_; }
  T* operator->() const { return p_; }
  explicit operator bool() const { return p_ != nullptr; }

 private:
  T* p_ = nullptr;
};

// One more reference to a record that somebody else keeps alive.
template <class T>
Handle<T> Share(T& record) {
  Incref(record);
  return Handle<T>(&record);
}

struct Chan;
struct Path;
struct Mhead;
struct Pgrp;
struct Fgrp;
struct Rgrp;
struct Egrp;
using ChanRef = Handle<Chan>;
using PathRef = Handle<Path>;
using MheadRef = Handle<Mhead>;
using PgrpRef = Handle<Pgrp>;
using FgrpRef = Handle<Fgrp>;
using RgrpRef = Handle<Rgrp>;
using EgrpRef = Handle<Egrp>;

// Give back one reference; the last one releases the record. Called by handles.
void Putref(Chan* c);
void Putref(Path* p);
void Putref(Mhead* m);
void Putref(Pgrp* g);
void Putref(Fgrp* g);
void Putref(Rgrp* g);
void Putref(Egrp* g);

}  // namespace kern
