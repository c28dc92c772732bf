// What comes before what on a page. The readers of vector output know no depths: what is sent later covers what came
// before it.
//
// 1. Elements come in layers, and from behind within each; texts come after what lies in their plane, and highlights
//    that lie over everything last.
// 2. Solid pieces and pictures are sent in their turn. Where one has covered another that is in front, for they reach
//    through each other, that one is sent once more, as far as it is seen: once for all, before the last texts, for
//    these cover only a part of the pixels at their border. Earlier ones that lie before it follow it once more.
// 3. Then follow the lines of the layer, as far as nothing solid is in front of them, and the glass. In sorted plans
//    the texts of the layer come by turns with its lines.
// 4. A picture that one sees through comes after all that shows through it. In a layer with glass it waits for that.
#pragma once

#include <functional>
#include <limits>
#include <span>
#include <utility>
#include <vector>

#include "base/function_ref.h"
#include "draw/covered_picture.h"
#include "paint/walk.h"

// One element on its way to the host, or a part of it.
struct PageTurn {
  enum Share : uint8_t { Whole, Solid, Clear };
  static constexpr double overAll = std::numeric_limits<double>::infinity();
  double layer;  // the higher, the later; `overAll` has highlighted ones
  DisplayEntry* entry;
  Part part = Part::All;     // or Texts
  bool isText = false;       // and comes after what lies in its plane
  bool textsFollow = false;  // in a turn of their own
  Share share = Whole;       // of an element that comes in two turns, for in plans what one sees through waits
  uint32_t inList = 0;       // from 1 on: as they were assigned, in their layer
};

class PageOrder {
 public:
  // `place` follows the walk while the host is asked for images. `draw` sends a part of an entry; for one of the kind
  // All it calls sendPictures once the entry is entered.
  PageOrder(RDView& view, DisplayEntry*& place, std::function<void(DisplayEntry&, const Part&)> draw)
      : view_(view), place_(place), draw_(std::move(draw)) {}

  // Sends all that is seen of the view. `goesOn` is asked after each element.
  void send(FunctionRef<bool()> goesOn);
  // Pictures come with the paths of their element, in the order in which it is painted. False when the part has none.
  bool sendPictures(DisplayEntry& entry, const Part& whole);
  const PageTurn& turn() const { return *turn_; }

 private:
  bool hasGlass(const DisplayEntry& entry) const;
  bool letsThrough(const DisplayEntry& entry) const;
  void sendTextsAmongLines();
  void show(const PageTurn& turn);
  void deliver(const PageTurn& turn);
  std::vector<Part> partsOf(const ElementRecord& record, const Part& whole) const;
  void sendCoveredPictures();
  void settleFills();
  void endLayer(std::span<const PageTurn* const> clearPictures);

  RDView& view_;
  DisplayEntry*& place_;
  const std::function<void(DisplayEntry&, const Part&)> draw_;
  std::vector<PageTurn> turns_;
  std::vector<std::pair<const PageTurn*, size_t>> texts_;  // that wait, and how many lines came before each
  const PageTurn* turn_ = nullptr;                         // whose turn it is
  const CoveredPicture* covered_ = nullptr;                // that is sent once more
  std::vector<const PageTurn*>* amongGlass_ = nullptr;     // takes the pictures that have to wait
};
