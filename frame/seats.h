// Back ends of one kind: windows whose frames are open at the same time each have their own, all others share.
#pragma once

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "frame/window_context.h"

template <class Glib>
class Seats {
 public:
  using Make = std::function<std::unique_ptr<Glib>()>;
  explicit Seats(Make make) : make_(std::move(make)) {}

  // The one that draws the window; null when none can be made.
  Glib* of(const RDWindowContext& user) {
    for (const Seat& seat : seats_)
      if (seat.user == &user) return seat.glib.get();
    Seat* const seat = idleSeat();
    if (!seat) return nullptr;
    seat->user = &user;
    return seat->glib.get();
  }
  // One that draws no open frame.
  Glib* idle() {
    Seat* const seat = idleSeat();
    if (!seat) return nullptr;
    seat->user = nullptr;
    return seat->glib.get();
  }
  template <class F>
  void forEach(F f) {
    for (const Seat& seat : seats_) f(*seat.glib);
  }
  // The window context goes.
  void forget(const RDWindowContext& user) {
    for (Seat& seat : seats_)
      if (seat.user == &user) seat.user = nullptr;
  }
  // Calls f for those that draw no open frame.
  template <class F>
  void forEachIdle(F f) {
    for (const Seat& seat : seats_)
      if (seat.isIdle()) f(*seat.glib);
  }
  void forgetAll() {
    for (Seat& seat : seats_) seat.user = nullptr;
  }

 private:
  struct Seat {
    std::unique_ptr<Glib> glib;
    const RDWindowContext* user = nullptr;
    bool isIdle() const { return !user || !user->frameKind; }
  };
  Seat* idleSeat() {
    for (Seat& seat : seats_)
      if (seat.isIdle()) return &seat;
    std::unique_ptr<Glib> made = make_();
    if (!made) return nullptr;
    return &seats_.emplace_back(Seat{std::move(made), nullptr});
  }

  Make make_;
  std::vector<Seat> seats_;
};
