#include "paint/page_order.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "base/restore.h"
#include "displaylist/display_list.h"
#include "draw/colour.h"
#include "draw/page_piece.h"
#include "draw/rdfx.h"
#include "paint/export.h"
#include "paint/looks.h"
#include "paint/placement.h"
#include "paint/ranges.h"
#include "resources/symbology.h"
#include "resources/texture.h"

namespace {

struct Place : PageTurn {
  Extent extent;
};

// Whether one sees through an image, or through parts of it. The looks are those of its element.
bool isClearImage(const RDDrawContext& context, const RDGeom& image, bool clearFills) {
  Role role = Role::Picture;  // also of images in tiles, which the host has
  bool hasGaps = false;
  image.visitTextures([&](const TextureRecord* texture) {
    if (texture) role = pictureRole(*texture), hasGaps |= texture->alphaMode != 0;
  });
  return hasGaps || (role == Role::Mosaic ? clearFills : transparencyOf(context, role) > 0.01f);
}

// What else of an element in its looks does so: glass and hatches, and clear lines unless only areas count; no texts.
class SeenThrough {
 public:
  explicit SeenThrough(const RDDrawContext& context, bool onlyAreas = false)
      : context_(context),
        fills_(isClear(Role::Area)),
        lines_(!onlyAreas && (isClear(Role::Line) || (paintsLines(context) && context.lineTexture->alphaMode))) {}

  bool has(RDGeom& geometry) const {
    if (isText(geometry)) return false;
    if (isImage(geometry)) return isClearImage(context_, geometry, fills_);
    return showsFill(context_, geometry) ? fills_ : lines_;
  }
  bool hasAnyOf(const ElementRecord& record, const Part& part = Part::All) const {
    RDGeom* geometry = part.firstOf(record);
    while (geometry != part.end && !has(*geometry)) geometry = geometry->next;
    return geometry != part.end;
  }

 private:
  bool isClear(Role role) const {
    const PagePiece piece = pieceOf(context_, lookOf(context_, role), true);
    return piece == PagePiece::Glass || piece == PagePiece::ClearPicture;
  }

  const RDDrawContext& context_;
  const bool fills_, lines_;
};

// Texts come after all that lies in their plane, unless the window keeps the order. Blank ones never wait.
bool haveTextsLast(const RDRenderState& state) {
  return state.order == ListOrder::ByDepth && !(state.viewAttributes & ViewBit::PlainText);
}
bool isBlank(const DisplayEntry& entry) { return entry.matSymb->flags & symb::Blank; }

// What of an element in its looks comes in a turn of this share, one run after the other.
std::vector<Part> runsOf(const RDDrawContext& context, const DisplayEntry& entry, PageTurn::Share share) {
  const SeenThrough clear(context);
  const bool textsWait = haveTextsLast(*context.renderState) && !isBlank(entry);
  std::vector<Part> runs;
  bool goesOn = false;
  for (RDGeom* geometry = entry.record->geometry; geometry; geometry = geometry->next) {
    const bool waits = isText(*geometry) ? textsWait : clear.has(*geometry),
               belongs = waits == (share == PageTurn::Clear);
    if (belongs && !goesOn) runs.push_back({Part::All, geometry});
    if (!belongs && goesOn) runs.back().end = geometry;
    goesOn = belongs;
  }
  return runs;
}

// The texts of an element by themselves, and whether it has anything else.
struct Contents {
  RangeRecord texts;
  bool hasTexts = false, hasOthers = false;
};
Contents contentsOf(const RDDrawContext& context, const ElementRecord& record) {
  Contents found{record};
  found.texts.flags &= uint16_t(~ElementFlag::HasIcon);
  found.texts.rangeMin = {HUGE_VALF, HUGE_VALF, HUGE_VALF}, found.texts.rangeMax = -found.texts.rangeMin;
  for (RDGeom* geometry = record.geometry; geometry; geometry = geometry->next) {
    const bool text = isText(*geometry);
    if (text) geometry->extendRange(context, found.texts.rangeMin, found.texts.rangeMax);
    (text ? found.hasTexts : found.hasOthers) = true;
  }
  return found;
}

// Tells which of two elements has to come first.
class Occlusion {
 public:
  explicit Occlusion(const RDRenderState& view) : tolerance_((view.def.far - view.def.near) * 0x1p-22f) {
    // In view coordinates the eye is at 0, or endlessly far where z leads.
    const auto eyeAlong = [&](float z) {
      if (view.def.perspective) return 0.0f;
      return std::fabs(z) < 1e-6f ? NAN : std::copysign(HUGE_VALF, z);
    };
    const Vec3d& z = view.def.rows[2];
    eye_ = {eyeAlong(-1), eyeAlong(float(z.x)), eyeAlong(float(z.y)), eyeAlong(float(z.z))};
  }

  // Whether a cannot hide b, but b may hide a.
  bool isBehind(const Extent& a, const Extent& b) const { return isBeyond(a, b) && !isBeyond(b, a); }

 private:
  // Whether some plane has the eye and b on one side, and a on the other.
  bool isBeyond(const Extent& a, const Extent& b) const {
    for (size_t i = 0; i < eye_.size(); ++i) {
      const Extent::Reach &p = a.along[i], &q = b.along[i];
      if (p.high <= q.low + tolerance_ && eye_[i] >= p.high) return true;
      if (p.low >= q.high - tolerance_ && eye_[i] <= p.low) return true;
    }
    return false;
  }

  float tolerance_;
  std::array<float, 4> eye_;
};

// Puts places of one layer into order. Where nothing lies behind anything else, as in a plan, they stay in the order of
// their assignment.
void orderFromBehind(std::span<Place> places, const Occlusion& occlusion) {
  struct Pair {
    uint32_t first, then;
  };
  std::vector<Pair> pairs, texts;  // texts and what may lie in their plane
  std::vector<uint32_t> fromLeft(places.size()), open;
  for (uint32_t i = 0; i < fromLeft.size(); ++i) fromLeft[i] = i;
  std::ranges::sort(fromLeft, {}, [&](uint32_t i) { return places[i].extent.across.low; });
  const auto farthest = [](const Place& place) { return place.extent.along[0].high; };
  constexpr size_t mostTests = 1 << 24, mostPairs = 1 << 19;
  size_t tests = 0;
  for (const uint32_t i : fromLeft) {
    const Extent& a = places[i].extent;
    std::erase_if(open, [&](uint32_t k) { return places[k].extent.across.high <= a.across.low; });
    tests += open.size();
    if (tests > mostTests || pairs.size() > mostPairs) {  // it would take too long
      std::ranges::stable_sort(places, std::greater(), farthest);
      return;
    }
    for (const uint32_t k : open) {
      const Extent& b = places[k].extent;
      if (b.down.high <= a.down.low || a.down.high <= b.down.low) continue;
      if (occlusion.isBehind(a, b)) {
        pairs.push_back({i, k});
      } else if (occlusion.isBehind(b, a)) {
        pairs.push_back({k, i});
      } else if (places[i].isText != places[k].isText && texts.size() < mostPairs) {
        texts.push_back(places[i].isText ? Pair{k, i} : Pair{i, k});
      }
    }
    open.push_back(i);
  }
  if (pairs.empty()) return;
  pairs.insert(pairs.end(), texts.begin(), texts.end());
  std::ranges::sort(pairs, [&](const Pair& a, const Pair& b) {
    return a.then != b.then ? a.then < b.then : farthest(places[a.first]) > farthest(places[b.first]);
  });
  // Each comes after all that lies behind it, but for what already waits for it: they lie behind each other in a ring.
  struct Waiting {
    uint32_t place;
    std::vector<Pair>::const_iterator behind;
  };
  std::vector<Waiting> waiting;
  std::vector<bool> met(places.size());
  std::vector<Place> ordered;
  const auto meet = [&](uint32_t i) {
    met[i] = true;
    waiting.push_back({i, std::ranges::lower_bound(pairs, i, {}, &Pair::then)});
  };
  for (uint32_t i = 0; i < places.size(); ++i) {
    if (!met[i]) meet(i);
    while (!waiting.empty()) {
      auto& [place, behind] = waiting.back();
      while (behind != pairs.end() && behind->then == place && met[behind->first]) ++behind;
      if (behind != pairs.end() && behind->then == place) {
        meet(behind->first);
      } else {
        ordered.push_back(places[place]);
        waiting.pop_back();
      }
    }
  }
  std::ranges::copy(ordered, places.begin());
}

// Only what a clip leaves of an element hides others: a cut face lies on its solid then, not within it.
void cutAtClips(Extent& extent, const ClipSetEntry& clipSet, const ViewDefinition& view) {
  if (!clipSet.planeSets) return;
  WorldBox box;
  for (size_t i = 0; i < 3; ++i)
    box.low[i] = view.origin[i] + extent.along[i + 1].low, box.high[i] = view.origin[i] + extent.along[i + 1].high;
  box = boxInClip(view, box, clipSet);
  if (box.isEmpty()) extent.across = {HUGE_VALF, HUGE_VALF};
  for (size_t i = 0; i < 3; ++i)
    extent.along[i + 1] = {float(box.low[i] - view.origin[i]), float(box.high[i] - view.origin[i])};
}

// A line along a row of pixels or a column covers these.
void widen(Extent::Reach& reach) {
  if (reach.high - reach.low < 1) reach.low -= 0.5f, reach.high += 0.5f;
}

// The range is that of the entry's element, or of a part.
Place placeOf(RDView& view, DisplayEntry& entry, const RangeRecord& record) {
  ClipSetEntry& clipSet = *entry.clipSet;
  const bool ownDepth = record.is2d() && entry.priority & EntryFlag::ElementDepth;
  Vec3d origin = record.origin;
  if (ownDepth) origin.z = entry.depth;
  if (view.renderState.view2d) {
    const double layer = origin.z + clipSet.transform.translation.z + clipSet.depthOffset;
    const double towardsEye = layer * view.renderState.def.rows[2].z;
    return {{std::isfinite(towardsEye) ? towardsEye : 0, &entry}, {}};
  }
  if (record.is2d()) origin.z += clipSet.depthOffset;
  prepareElement(view.drawContext, &clipSet, &origin.x);
  Extent extent = extentOf(record, view.drawContext);
  widen(extent.across), widen(extent.down);
  cutAtClips(extent, clipSet, view.renderState.def);
  return {{double(entry.layer()), &entry}, extent};
}

// Whether texts of a view come by turns with the lines that wait for areas.
bool haveTextsAmongLines(const RDView& view) {
  return view.renderState.order == ListOrder::Sorted && view.drawContext.fx->keepsLines();
}

// The entries of a view from behind, else as they were assigned, and texts after what lies in their plane. Those that
// cannot be seen are left out.
std::vector<PageTurn> turnsFromBehind(RDView& view) {
  const RDRenderState& state = view.renderState;
  DisplayList& list = *view.currentList;
  const bool inTurn = state.order == ListOrder::InTurn;
  const auto wanted = [&](EntryGroup& group) {
    // A clip shows its own fill with the first of its elements, wherever that lies.
    return group.clipSet->fillSource ? ~uint64_t(0) : entriesInView(group, view.drawContext);
  };
  const bool textsLast = haveTextsLast(state), textsAmongLines = haveTextsAmongLines(view);
  const bool waitsForOthers = state.sortsGlass();
  const auto turnOf = [&](DisplayEntry& entry, const RangeRecord& range) {
    Place place = inTurn ? Place{{list.sorted ? double(entry.sortKey) : 0, &entry}, {}} : placeOf(view, entry, range);
    if (state.highlightToOverlay && state.highlightSymbology && isHighlighted(entry)) place.layer = PageTurn::overAll;
    return place;
  };
  std::vector<Place> places, later;
  DisplayEntry* head = nullptr;
  forEachEntry(list, head, wanted, [&](DisplayEntry& entry) {
    if (waitsForOthers) takeLooks(view.drawContext, entry);
    if (waitsForOthers && SeenThrough(view.drawContext).hasAnyOf(*entry.record)) {
      later.push_back(turnOf(entry, *entry.record));
      if (runsOf(view.drawContext, entry, PageTurn::Solid).empty()) return Walk::Next;
      places.push_back(later.back());
      later.back().share = PageTurn::Clear, places.back().share = PageTurn::Solid;
      return Walk::Next;
    }
    const Contents contents = contentsOf(view.drawContext, *entry.record);
    const bool textsWait = (textsLast || textsAmongLines) && contents.hasTexts && !isBlank(entry);
    if (!textsWait || contents.hasOthers) places.push_back(turnOf(entry, *entry.record));
    if (!textsWait) return Walk::Next;
    Place texts = turnOf(entry, contents.texts);
    texts.isText = true;
    if (contents.hasOthers) places.back().textsFollow = true, texts.part = Part::Texts;
    (textsLast ? later : places).push_back(texts);
    return Walk::Next;
  });
  places.insert(places.end(), later.begin(), later.end());
  std::ranges::stable_sort(places, {}, &Place::layer);
  for (uint32_t number = 0; Place & place : places) place.inList = ++number;
  const Occlusion occlusion(state);
  for (auto first = places.begin(); !state.view2d && first != places.end();) {
    const auto end = std::find_if(first, places.end(), [&](const Place& p) { return p.layer != first->layer; });
    orderFromBehind({first, end}, occlusion);
    first = end;
  }
  return {places.begin(), places.end()};
}

}  // namespace

// The host may take entries away meanwhile: they are dead then.
void PageOrder::send(FunctionRef<bool()> goesOn) {
  turns_ = turnsFromBehind(view_);
  std::vector<const PageTurn*> clearPictures;
  const bool textsAmongLines = haveTextsAmongLines(view_);
  bool hasPanes = false;
  for (size_t i = 0, end = 0, lastTexts = 0; i < turns_.size(); ++i) {
    if (i == end) {
      while (++end < turns_.size() && turns_[end].layer == turns_[i].layer) continue;
      for (lastTexts = end; lastTexts > i && turns_[lastTexts - 1].isText;) --lastTexts;
      hasPanes = std::any_of(turns_.begin() + ptrdiff_t(i), turns_.begin() + ptrdiff_t(end),
                             [this](const PageTurn& turn) { return hasGlass(*turn.entry); });
    }
    if (turns_[i].isText && textsAmongLines) {
      texts_.emplace_back(&turns_[i], view_.drawContext.fx->linesKept());
    } else {
      const Restore taker(amongGlass_, hasPanes ? &clearPictures : nullptr);
      if (i == lastTexts) settleFills();
      if (turns_[i].isText && view_.renderState.view2d) view_.drawContext.fx->sendLines();  // which lie below it
      if (!texts_.empty() && letsThrough(*turns_[i].entry)) sendTextsAmongLines();
      show(turns_[i]);
    }
    if (i + 1 == end) endLayer(std::exchange(clearPictures, {}));
    if (!goesOn()) return;
  }
}

// Whether its fills are kept until all is there that shows through them.
bool PageOrder::hasGlass(const DisplayEntry& entry) const {
  RDDrawContext& context = view_.drawContext;
  if (!view_.renderState.exports.raster || !context.fx->keepsFills() || entry.isDead() || entry.isHidden())
    return false;
  takeLooks(context, entry);
  return pieceOf(context, lookOf(context, Role::Area), true) == PagePiece::Glass;
}

// Whether it has areas that show what lies below them.
bool PageOrder::letsThrough(const DisplayEntry& entry) const {
  if (entry.isDead() || entry.isHidden()) return false;
  takeLooks(view_.drawContext, entry);
  return SeenThrough(view_.drawContext, true).hasAnyOf(*entry.record);
}

// Lines and texts lie over each other as they came.
void PageOrder::sendTextsAmongLines() {
  RDFX& fx = *view_.drawContext.fx;
  size_t sent = 0;
  for (const auto& [turn, linesBefore] : std::exchange(texts_, {})) {
    fx.sendLines(sent, linesBefore), sent = linesBefore;
    const size_t own = fx.linesKept();
    show(*turn);
    fx.sendLines(own, fx.linesKept());  // characters may consist of lines, too
  }
  fx.sendLines();
}

void PageOrder::show(const PageTurn& turn) {
  DisplayEntry& entry = *turn.entry;
  const bool shown = !entry.isDead() && !entry.isHidden();
  if (shown && (!(entry.record->flags & ElementFlag::HasImage) || askForTiles(view_, entry, place_))) deliver(turn);
}

// The host that gets it may take the entry out of the list.
void PageOrder::deliver(const PageTurn& turn) {
  DisplayEntry own = *turn.entry;
  const Restore now(turn_, &turn);
  view_.drawContext.fx->setTurn(turn.inList);
  if (turn.share == PageTurn::Whole) {
    draw_(own, turn.part);
  } else {
    takeLooks(view_.drawContext, own);
    for (const Part& run : runsOf(view_.drawContext, own, turn.share)) draw_(own, run);
  }
  if (now.saved()) view_.drawContext.fx->setTurn(now.saved()->inList);  // this came amid it
}

// What of an element goes the same way to the host, one run after the other as it is painted.
std::vector<Part> PageOrder::partsOf(const ElementRecord& record, const Part& whole) const {
  const RDDrawContext& context = view_.drawContext;
  std::vector<Part> parts;
  for (RDGeom* geometry = whole.firstOf(record); geometry != whole.end; geometry = geometry->next) {
    if (turn_->textsFollow && isText(*geometry)) continue;
    const Part::Kind way = wayToHost(context, *geometry);
    if (!parts.empty() && parts.back() == way) continue;
    if (!parts.empty()) parts.back().end = geometry;
    parts.push_back({way, geometry, whole.end});
  }
  constexpr size_t most = 16;  // each picture takes a frame
  if (parts.size() <= most && !context.fx->keepsFills()) return parts;
  // Else all that goes the same way comes at once, as late as the last of it, and the pictures follow each other.
  std::vector<Part> ways;
  for (const Part& part : parts) std::erase(ways, part.kind), ways.push_back({part.kind, whole.first, whole.end});
  const auto paths = std::ranges::find(ways, Part::Paths, &Part::kind);
  if (paths != ways.end() && paths + 1 != ways.end()) std::rotate(ways.begin(), paths, paths + 1);
  return ways;
}

bool PageOrder::sendPictures(DisplayEntry& entry, const Part& whole) {
  RDDrawContext& context = view_.drawContext;
  if (!view_.renderState.exports.raster) return false;
  bool fills = false, images = false, lines = false, borders = false;
  for (RDGeom* geometry = whole.firstOf(*entry.record); geometry != whole.end; geometry = geometry->next) {
    const bool fill = isTexturedFill(context, *geometry), image = isImage(*geometry);
    fills |= fill, images |= image, lines |= !fill && !image && isPicture(context, *geometry);
    borders |= isTexturedBorder(context, *geometry);
  }
  const auto sendPaths = [&](const Part& part) {
    draw_(entry, part);
    const Part around{Part::Borders, part.first, part.end};
    if (borders) paintPictures(view_, entry, false, nullptr, [&] { draw_(entry, around); });
  };
  if (!fills && !images && !lines) {
    if (covered_) return true;  // the host has taken its texture away meanwhile
    if (borders) sendPaths({Part::Paths, whole.first, whole.end});
    return borders;
  }
  const PagePiece piece =
      images || lines ? PagePiece::ClearPicture : pieceOf(context, lookOf(context, Role::Area), true);
  const bool isClear = piece == PagePiece::ClearPicture, hidesLines = piece == PagePiece::Picture;
  const bool keepsFills = context.fx->keepsFills();
  const bool linesWait = hidesLines || keepsFills || !SeenThrough(context).hasAnyOf(*entry.record, whole);
  const std::vector<Part> parts = partsOf(*entry.record, whole);
  const auto send = [&](std::span<const Part> pictures, const CoveredPicture* seenPart) {
    for (const Part& part : pictures)
      if (part == Part::Places)
        sendPlaces(view_, entry, part);
      else if (part != Part::Paths)
        paintPictures(view_, entry, linesWait, seenPart, [&] { draw_(entry, part); });
  };
  if (covered_) {
    if (!hidesLines && !images) context.fx->sendLines();  // which show through it
    send(parts, covered_);
    return true;
  }
  if (amongGlass_ && keepsFills && isClear) {
    amongGlass_->push_back(turn_);
    return true;
  }
  for (auto part = parts.begin(); part != parts.end();) {
    if (*part == Part::Paths) {
      sendPaths(*part++);
      continue;
    }
    const std::span pictures(part, std::ranges::find(part, parts.end(), Part::Paths, &Part::kind));
    part += ptrdiff_t(pictures.size());
    const auto sendOutlines = [&] {
      const Restore sent(context.fillsSent, true);
      draw_(entry, {Part::Outlines, pictures.front().first, pictures.back().end});
    };
    if (keepsFills && !hidesLines) sendCoveredPictures(), context.fx->beginPicture();
    if (isClear && (keepsFills || (linesWait && context.fx->keepsLines()))) {
      sendOutlines();
      const std::vector<CoveredPicture> seen = context.fx->sendCoveredFills();
      send(pictures, seen.empty() ? nullptr : &seen[0]);
    } else {
      send(pictures, nullptr);
      if (fills) sendOutlines();
    }
  }
  return true;
}

// That have to be sent once more, and then what lies over them.
void PageOrder::sendCoveredPictures() {
  const std::vector<CoveredPicture> pictures = view_.drawContext.fx->sendCoveredFills();
  for (const CoveredPicture& picture : pictures) {
    const auto found = std::ranges::find(turns_, picture.turn, &PageTurn::inList);
    const Restore part(covered_, &picture);
    if (found != turns_.end() && !found->entry->isDead()) deliver(*found);
  }
  if (!pictures.empty()) sendCoveredPictures();
}

// So that what comes now lies on them.
void PageOrder::settleFills() {
  RDDrawContext& context = view_.drawContext;
  if (context.fx->keepsFills()) sendCoveredPictures(), context.fx->beginPicture();
}

// What is seen through comes when all is there that shows through it, and all glass that may lie before it.
void PageOrder::endLayer(std::span<const PageTurn* const> clearPictures) {
  for (const PageTurn* const turn : clearPictures) show(*turn);
  sendCoveredPictures(), sendTextsAmongLines();
}
