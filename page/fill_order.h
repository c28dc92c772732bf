// The fills of vector output as they were sent: element after element. No such order is right for solids that reach
// through each other. Where a fill has covered one that is in front, that one is sent once more, as far as it is seen.
// Glass waits for all this: it comes last, and only where nothing is in front of it. Pictures that one sees through
// come in their turn, and only there, too; what they cover of the glass that waits comes right before them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory_resource>
#include <optional>
#include <span>
#include <vector>

#include "base/vec.h"
#include "draw/covered_picture.h"
#include "draw/render_state.h"
#include "page/page_cells.h"
#include "page/seen_outline.h"
#include "platform/os.h"

class FillOrder {
 public:
  struct Source {
    ExportLooks looks;
    int32_t id = 0;
    uint32_t picture = 0;                // the turn of its element, whose pictures are one; 0: it is a path
    PagePiece piece = PagePiece::Solid;  // a line lies on what is in its plane, whichever comes first
    bool isNarrow = false;               // a character or a wide line
    bool operator==(const Source&) const = default;
    bool goesOn(const Source& last) const { return picture ? picture == last.picture : *this == last; }
  };

  // A convex polygon that the host has got, but for glass. Points are pixels of the page with their seenDepth.
  void add(const Source& source, std::span<const Vec3f> corners);
  // Pictures that are covered too early are returned, with what of them lies under the borders of fills before them:
  // these follow with the next call. Of one that is seen through, came alone and is to be sent after this, what earlier
  // fills of its layer leave, when they hide any of it.
  std::vector<CoveredPicture> sendCovered(const ExportCallbacks& host);
  void sendGlass(const ExportCallbacks& host);
  // What came so far lies in its right order, but for glass.
  void settle();
  // That came since.
  size_t size() const { return fills_.size() - settled_; }
  // Forgets fills that the page neither shows nor should.
  void dropUnseen();
  // What comes now belongs to this layer, and has this turn in the list: in a plane the last one lies on top.
  void enter(int32_t layer, uint32_t turn);

 private:
  // A fill that is to be sent in this box.
  struct Covered {
    uint32_t fill;
    PageBox box;
    std::vector<uint32_t> before;  // fills that may hide it there
    float overlap = 0;             // the area that their boxes share with this one
    bool followsCells = false;     // for there are too many
    float work() const;            // to cut them out
  };

  // How much of this work a page deserves: a small one shows less of it.
  float worth(float work) const;
  // Covered fills: more are not cut out one by one.
  size_t mostCut() const { return size_t(worth(1 << 20)); }
  // That waits.
  bool hasGlass() const { return firstGlass() < fills_.size(); }
  size_t firstGlass() const;
  void sendGlassBehindPicture(const ExportCallbacks& host);
  std::vector<CoveredPicture> seenPicture();
  bool hasColours() const;
  bool isNarrow(uint32_t fill) const { return sources_[fills_[fill].source].isNarrow; }
  bool looksLike(uint32_t source, uint32_t other) const;
  std::vector<Covered> findCovered(std::vector<CoveredPicture>& pictures);
  std::vector<uint32_t> fillsBefore(std::span<const Covered> covered);
  bool findBefore(std::span<Covered> covered);
  void addSeen(const Covered& covered, SeenOutline& outline) const;
  // What the cells show of sources.
  using SeenBoxes = std::map<uint32_t, std::vector<PageBox>>;
  SeenBoxes seenInCells(const std::vector<bool>& ofSources);
  // The same of those with more than a few layers before them, when they are tangled.
  SeenBoxes seenInTangles(std::span<const Covered> covered, float few);
  void sendAgain(std::vector<Covered> covered, const ExportCallbacks& host);
  // Calls visit(source, covered) with the covered fills of each source, which follow each other.
  template <class Visit>
  void forSources(std::span<const Covered> covered, Visit visit) const;
  // What is seen of a source, in these boxes when it is known already. None when they are too tangled for an outline.
  std::optional<SeenOutline::Path> outlineOf(std::span<const Covered> ofSource, const SeenBoxes& known,
                                             SeenOutline& outline) const;
  void send(uint32_t source, const SeenOutline::Path& path, const ExportCallbacks& host) const;
  // Of sources that are known already these boxes are sent, and what the cells show of those without an outline.
  void sendSeen(std::span<const Covered> covered, SeenBoxes known, const ExportCallbacks& host);

  std::vector<Source> sources_;
  std::pmr::vector<PageCells::Fill> fills_{largePages()};  // of the layer
  size_t settled_ = 0;                                     // of them lie in their right order
  size_t glassSent_ = 0;                                   // of them have no glass that waits
  std::vector<Covered> again_;                             // after the pictures that were returned
  PageCells page_;
  int32_t layer_ = 0;
  uint32_t turn_ = 0;
  bool hasGaps_ = false;  // between the cells, where fills were dropped
  bool inOrder_ = false;  // what was covered too early has been sent
};
