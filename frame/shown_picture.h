// What a window shows of its view, and what it still owes its host.
#pragma once

#include "base/area_list.h"

struct ShownPicture {
  // After the others a picture has to begin anew: what a metered paint measured, and what went with its device.
  enum class Is : uint8_t { Current, Measured, Lost } is = Is::Current;

  // Around pixels of the host. Only it can paint them again: nothing that lies under them is ever stale.
  Rect hosts;
  AreaList stale;               // to be painted anew once the rest is done
  Rect begun;                   // the part of it that was stopped
  int32_t margin = 0;           // pixels that are painted around that
  bool hasMoved = false;        // by a scroll: its depths are by rounding beside those of what is drawn again
  bool startsOver = false;      // what was stopped cannot go on: a picture with shadows
  bool mends = false;           // what was stopped paints stale places anew
  int32_t hadMilliseconds = 0;  // that the last timed paint could take
  // Clock ticks of its last whole paint, and of a scroll that painted two strips beside what it moved.
  int64_t paintTook = 0, scrollTook = 0;

  // What is large and has very many points takes as long for a strip as for the whole.
  bool stripsAreSlow() const { return canGoOn() && isEmpty(hosts) && paintTook && scrollTook > paintTook; }
  bool canGoOn() const { return is == Is::Current; }
  bool owes() const { return !canGoOn() || !stale.empty() || !isEmpty(begun); }
  void takeFromHost(const Rect& area) { is = Is::Current, hosts = around(hosts, area); }
  // All is painted from the first element on.
  void beginAnew() { stale.clear(), begun = {}, startsOver = mends = false; }
};
