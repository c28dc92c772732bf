// What is drawn in filled clips shows only there: the areas are marked in the stencil when something asks for them.
#include <cmath>

#include "draw/draw_context.h"
#include "kelvor/raster/selection.h"
#include "kelvor/rdkelvor.h"

void RDKelvor::beginClipArea(std::span<const Vec3f> triangles) {
  guarded([&] {
    setVertexArrays(triangles.size(), triangles.data());
    if (!context_ || !vertices_.count || !target_.depth) return void(areas_.begin({}));
    seen_.read(*context_);
    project();
    std::vector<Vec2f> corners;
    const std::span<const Vec3f> places = vertices_.places();
    const bool undivided = seen_.projection.perspective && vertices_.codes;
    for (const Vec3f& place : places) {
      const Vec3f p = undivided ? seen_.projection.divide(place) : place;
      corners.push_back(undivided && !(place.z > 0) ? Vec2f{INFINITY, INFINITY} : Vec2f{p.x, p.y});
    }
    const ClipPlace place = placeOnScreen(corners);
    kelvor::ClipFaces& faces = areas_.begin(place);
    draw_ = {};
    if (place.isBox || !setClip()) return;
    seen_.place(draw_.state);
    faces.state = draw_.state, faces.projection = seen_.projection;
    faces.places.assign(places.begin(), places.end());
    if (vertices_.codes) faces.codes.assign(vertices_.codes, vertices_.codes + places.size());
  });
}

static kelvor::ClipRect cutTo(const kelvor::ClipRect& clip, const Rect& r) {
  return intersection(clip, {r.x, r.y, r.x + r.w, r.y + r.h});
}

// The draw that is prepared shows only there.
void RDKelvor::limitTo(const kelvor::ClipAreas::Area& area) {
  if (!area) return;
  draw_.state.clip = cutTo(draw_.state.clip, area->place.pixels);
  const uint8_t bit = areas_.show(area, [this](const auto& shown, ClipMark mark) { markArea(shown, mark); });
  draw_.state.testMask |= bit, draw_.state.testRef |= bit;
}

void RDKelvor::mark(const kelvor::ClipAreas::Area& area) {
  areas_.show(area, [this](const auto& shown, ClipMark mark) { markArea(shown, mark); });
}

void RDKelvor::hideAreas() {
  areas_.hide([this](const auto& area, ClipMark mark) { markArea(area, mark); });
}

void RDKelvor::markArea(const ClipArea<kelvor::ClipFaces>& area, ClipMark mark) {
  const kelvor::ClipFaces& faces = *area.faces;
  if (!target_.stencil || faces.places.empty()) return;
  kelvor::Draw draw;
  kelvor::KelvorDrawState& s = draw.state = faces.state;
  s.target = target_, s.clip = cutTo(s.clip, area.place.pixels);
  if (s.clip.left >= s.clip.right || s.clip.top >= s.clip.bottom) return;
  if (tiles_) completeTiles(s.clip), tiles_->mark();
  s.testMask = s.testRef = mark.within;
  s.passSet = s.failSet = mark.set, s.passClear = s.failClear = mark.set | mark.clear;
  draw.setFills(kelvor::Features{.stencil = kelvor::Stencil::Mark});
  areaDraw_.set(draw);
  for (size_t i = areaVertices_.size(); i < faces.places.size(); ++i) areaVertices_.push_back(uint32_t(i));
  kelvor::FaceSource source;
  source.count = faces.places.size(), source.projected = faces.places.data();
  source.clipCodes = faces.codes.empty() ? nullptr : faces.codes.data();
  source.projection = faces.projection;
  bands_.begin();
  bands_.faces(areaDraw_, source, ++vertices_.number, {3, faces.places.size() / 3, nullptr, areaVertices_.data()});
  ++vertices_.number;  // what was loaded is copied again
}
