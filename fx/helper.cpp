#include "fx/helper.h"

#include <algorithm>
#include <cmath>

#include "base/clip_params.h"
#include "fx/effects.h"

namespace {

// What the passes do to the stencil. Bit 2 marks where the element's lines were drawn, bit 4 where the view is clipped
// by its stencil.
struct StencilChange {
  int end = 0, remove = 0, setUp = 0, mode = 0;  // bits of the three calls, made in this order where they are not 0
};

using Stage = RDFXImpHelper::Stage;
using Event = RDFXImpHelper::Event;

constexpr struct {
  Event event;
  Stage stage;
  StencilChange plain, clipped;
} stencilRows[] = {
    {Event::ToNormal, Stage::First, {2, 2}, {6, 6}},
    {Event::ToNormal, Stage::FirstFilled, {0, 2}, {4, 2}},
    {Event::ToNormal, Stage::Second, {2}, {2}},
    {Event::ToFirst, Stage::None, {0, 0, 2, 0x31}, {0, 0, 6, 0x31}},
    {Event::ToFirst, Stage::Second, {2, 0, 2, 0x31}, {2, 0, 6, 0x31}},
    {Event::ToSecond, Stage::None, {0, 0, 2, 0}, {0, 0, 2, 0}},
    {Event::ToSecond, Stage::First, {2, 2, 2, 0}, {6, 6, 2, 0}},
    {Event::ToSecond, Stage::FirstFilled, {0, 2, 2, 0}, {4, 6, 2, 0}},
    {Event::Fill, Stage::First, {2}, {6, 4, 4, 0x31}},
    {Event::Lines, Stage::FirstFilled, {0, 2, 2, 0x31}, {4, 6, 6, 0x31}},
};

// How far an edge is pushed for each unit of its width: the cotangent of the angle between face and view.
float slopeFactor(float sine) {
  constexpr float least = 0.09f, most = 11.0660217f;  // sqrt(1 - least^2) / least
  return sine > 1 ? 0 : sine > least ? std::sqrt(1 - sine * sine) / sine : most;
}

bool comesFirst(const Vec3f& a, const Vec3f& b) { return a.x < b.x || (a.x == b.x && a.y <= b.y); }

}  // namespace

void RDFXImpHelper::reset() {
  pass_ = 0;
  stage_ = Stage::None;
  silhouettes_.clear();
  saved_.clear();
  hidden_.clear();
  hasSavedNormal_ = false;
}

void RDFXImpHelper::release() {
  silhouettes_ = EdgeList("silhouette");
  saved_ = EdgeList("saved");
  hidden_ = EdgeList("hidden");
  halfEdges_ = {};
}

void RDFXImpHelper::updateTolerances() {
  if (!fx_.context()) return;
  const RDRenderState& view = fx_.view();
  const ViewDefinition& def = view.def;
  tolerances_.nearDepth = -def.near;
  for (double k = 0x1p-24; k < 1 && tolerances_.nearDepth == -def.near && def.far > def.near; k *= 2)
    tolerances_.nearDepth = float(-(def.near * (1 - k) + def.far * k));
  tolerances_.halfPixel = std::max(0.5f / view.pixelsPerUnit[0], 0.5f / view.pixelsPerUnit[1]);
  if (def.perspective) {
    tolerances_.halfPixel = -(tolerances_.halfPixel / def.distance);
    tolerances_.perspectiveDepthTerm = def.near * def.far / (def.far - def.near);
  } else {
    tolerances_.orthoDepthStep = (def.far - def.near) * 0x1p-24f;
  }
}

void RDFXImpHelper::changeStencil(Event event) {
  const uint32_t clip = fx_.context()->stencilClip;
  RDGlib* glib = fx_.context()->glib;
  for (const auto& row : stencilRows) {
    if (row.event != event || row.stage != stage_) continue;
    StencilChange change = clip ? row.clipped : row.plain;
    if (event == Event::Fill && clip == 0x4000) change.mode = 0x30;
    if (change.end) glib->endStencil(change.end);
    if (change.remove) glib->removeStencilBits(uint32_t(change.remove));
    if (change.setUp) glib->setupStencil(uint32_t(change.setUp), change.mode);
  }
}

void RDFXImpHelper::setPass(int32_t pass) {
  if (!fx_.context() || fx_.exports()) return;
  if (fx_.silhouetteMode()) {
    pass_ = pass;
    if (pass == 2) RDFXImp::attempt([&] { replaySavedEdges(); });
    return;
  }
  const bool drives = fx_.paints() && !fx_.blendPass() && fx_.context()->glib;
  // While the visible edges have their marks, the hidden ones cannot cover them.
  if (drives && pass == 2 && stage_ == Stage::FirstFilled && fx_.view().edge.hiddenWidth)
    RDFXImp::attempt([&] { flushHiddenEdges(true); });
  if (drives && pass >= 0 && pass <= 2) changeStencil(Event(pass));
  if (drives && stage_ == Stage::Second) fx_.context()->currentState = 0;  // blending went with the marks
  if (drives && pass == 0) {
    if (fx_.view().edge.hiddenWidth) RDFXImp::attempt([&] { flushHiddenEdges(); });
    fx_.context()->glib->flush();
  }
  pass_ = pass;
  stage_ = pass == 1 ? Stage::First : pass == 2 ? Stage::Second : Stage::None;
  fx_.options.outlineMode = pass != 0;
}

void RDFXImpHelper::beforeFill() {
  if (pass_ != 1 || stage_ != Stage::First || !fx_.paints()) return;
  if (!fx_.blendPass()) changeStencil(Event::Fill);
  stage_ = Stage::FirstFilled;
}

void RDFXImpHelper::beforeLines() {
  if (pass_ != 1 || stage_ != Stage::FirstFilled) return;
  if (!fx_.blendPass()) changeStencil(Event::Lines);
  stage_ = Stage::First;
}

bool RDFXImpHelper::collectsHidden() const { return fx_.blendPass() || stage_ != Stage::Second; }

Vec3f RDFXImpHelper::elementColour() const {
  float rgba[4] = {};
  resolveEdgeColour(*fx_.context(), rgba, nullptr);
  return {rgba[0], rgba[1], rgba[2]};
}

float RDFXImpHelper::edgeWidth() const {
  // Edges without a style of their own are a pixel wide.
  return std::sqrt(std::max(1.0f, float(fx_.view().edge.width))) * 2 * tolerances_.halfPixel;
}

std::pair<Vec3f, Vec3f> RDFXImpHelper::movedOut(const Vec3f& a, const Vec3f& b, const EdgePushInfo& info) const {
  // Faces make room for half the width of a line themselves: this is for what strays further, at its joints.
  const float side = edgeWidth() / 2, unit = 1.4f * side - tolerances_.halfPixel;
  const bool byInclination = info.inclination >= 0;
  // Beside a contour there is a way out of the faces; those below an edge of their own leave its pixels alone.
  const bool aside = byInclination && info.hasNormals && !fx_.options.edgesOverFaces;
  if (fx_.view().def.perspective) {
    const auto moved = [&](const Vec3f& end, const Vec3f& normal) {
      const Vec3f toEye = normalized(-end);
      float offset = unit * end.z;
      if (byInclination)
        offset *= slopeFactor(info.inclination);
      else if (info.hasNormals)
        offset *= slopeFactor(dot(normal, toEye));
      // At least one step of the depth buffer.
      const double term = tolerances_.perspectiveDepthTerm;
      offset = std::max(offset, float(term / (term / end.z - 0x1p-24) - end.z));
      Vec3f p = end + toEye * offset;
      if (aside) p += cross(cross(toEye, normal), toEye) * (side * end.z);
      return p;
    };
    return {moved(a, info.normalA), moved(b, info.normalB)};
  }
  float offset = unit;
  if (byInclination)
    offset *= slopeFactor(info.inclination);
  else if (info.hasNormals)
    offset *= slopeFactor(std::fabs(info.normalA.z));
  const auto moved = [&](const Vec3f& end, const Vec3f& normal) {
    Vec3f p = end + Vec3f{0, 0, std::max(offset, tolerances_.orthoDepthStep)};
    if (aside) p += normalized(Vec3f{normal.x, normal.y, 0}) * side;
    return p;
  };
  return {moved(a, info.normalA), moved(b, info.normalB)};
}

void RDFXImpHelper::addSilhouetteEdge(const Vec3f& a, const Vec3f& b, EndColours colours, const EdgePushInfo& info) {
  const auto [p, q] = fx_.movesEdges() ? movedOut(a, b, info) : std::pair(a, b);
  const auto own = [&] { return elementColour(); };
  if (comesFirst(a, b))
    silhouettes_.add(p, q, colours, own);
  else
    silhouettes_.add(q, p, {colours.b, colours.a}, own);
  if (fx_.paints() && fx_.view().edge.hiddenWidth && !fx_.blendPass()) addHiddenEdge(p, q, colours, false);
}

void RDFXImpHelper::addHiddenEdge(const Vec3f& a, const Vec3f& b, EndColours colours, bool forceClip) {
  const RDRenderState& view = fx_.view();
  Vec3f p = a, q = b;
  if (forceClip || (view.def.perspective && (a.z >= 0 || b.z >= 0))) {
    float distancesA[6], distancesB[6];
    const uint32_t codeA = viewBoxOutcode(view.planes, a, distancesA),
                   codeB = viewBoxOutcode(view.planes, b, distancesB);
    if (codeA & codeB) return;
    const SegmentCut cut = cutSegment(codeA, distancesA, codeB, distancesB);
    if (!cut) return;
    if (codeA) p = b + (a - b) * cut.a;
    if (codeB) q = a + (b - a) * cut.b;
  }
  if (!comesFirst(p, q)) std::swap(p, q), std::swap(colours.a, colours.b);
  // On the plane nearest to the eye nothing hides them.
  const float z = tolerances_.nearDepth;
  for (Vec3f* end : {&p, &q}) {
    if (view.def.perspective) end->x *= z / end->z, end->y *= z / end->z;
    end->z = z;
  }
  hidden_.add(p, q, colours, [&] { return elementColour(); });
}

void RDFXImpHelper::findSilhouettes(size_t kept, FunctionRef<void(SilhouetteFinder&)> feed) {
  const auto add = [&](const Vec3f& a, const Vec3f& b, EndColours colours, const EdgePushInfo& info) {
    addSilhouetteEdge(a, b, colours, info);
  };
  SilhouetteFinder finder(halfEdges_, kept, fx_.view().def.perspective, fx_.movesEdges(), add);
  feed(finder);
}

void RDFXImpHelper::saveEdges(const LineSet& set, const Vec3f* points) {
  forEachSegment(set, [&](size_t i, size_t j) {
    saved_.add(points[i], points[j], coloursOf(set, i, j), [&] { return elementColour(); });
  });
}

void RDFXImpHelper::promoteSavedEdges(const FaceSet& set, const Vec3f* points, const Vec3f& normal) {
  if (saved_.empty()) return;
  if (!hasSavedNormal_) savedNormal_ = normal, hasSavedNormal_ = true;
  const bool perspective = fx_.view().def.perspective;
  halfEdges_.resize(set.indexCount);
  const auto triangle = [&](const Vec3f& a, const Vec3f& b, const Vec3f& c) {
    if (!faceFacing(a, b, c, perspective)) return;
    halfEdges_.push({&a, &b, &c, nullptr, nullptr, 0, nullptr});
    halfEdges_.push({&b, &c, &a, nullptr, nullptr, 0, nullptr});
    halfEdges_.push({&c, &a, &b, nullptr, nullptr, 0, nullptr});
  };
  forEachFace(set.kind, set.indexCount, set.indices, set.vertexCount, [&](const uint16_t* i, size_t corners) {
    triangle(points[i[0]], points[i[1]], points[i[2]]);
    if (corners == 4) triangle(points[i[2]], points[i[3]], points[i[0]]);
  });
  for (size_t k = 0; k < saved_.size(); ++k) {
    if (saved_.isUsed(k)) continue;
    const Vec3f &a = saved_.points()[2 * k], &b = saved_.points()[2 * k + 1];
    EdgePushInfo info;
    bool found = false;
    for (const HalfEdge* half : {halfEdges_.find(a, b), halfEdges_.find(b, a)}) {
      if (!half) continue;
      info.inclination = std::min(info.inclination, faceInclination(a, b, *half->third, perspective));
      found = true;
    }
    if (!found) continue;
    addSilhouetteEdge(a, b, {}, info);
    saved_.markUsed(k);
  }
}

void RDFXImpHelper::replaySavedEdges() {
  if (saved_.empty()) return;
  const EdgePushInfo info = {-1, hasSavedNormal_, savedNormal_, savedNormal_};
  for (size_t k = 0; k < saved_.size(); ++k)
    if (!saved_.isUsed(k))
      addSilhouetteEdge(saved_.points()[2 * k], saved_.points()[2 * k + 1], saved_.coloursOf(k), info);
  saved_.clear();
  hasSavedNormal_ = false;
  const Restore outline(fx_.options.outlineMode, true);
  flushSilhouetteEdges();
}

void RDFXImpHelper::draw(const EdgeList& list, uint32_t flags) {
  constexpr size_t most = 8192;  // points in one call
  const Restore transform(fx_.options.transformPoints, 0);
  for (size_t first = 0; first < 2 * list.size(); first += most) {
    const size_t count = std::min(most, 2 * list.size() - first);
    const Vec3f* colours = list.colours();
    const LineSet set{flags, {count, list.points() + first}, colours ? colours + first : nullptr};
    fx_.wireframe() ? fx_.paintLines(set) : fx_.sink().lines(set);
  }
}

void RDFXImpHelper::flushSilhouetteEdges(bool keep) {
  if (silhouettes_.empty() || (pass_ == 1 && fx_.blendPass())) return;
  fx_.selectDrawState(true, false);
  const bool overLitFaces = pass_ == 2 || fx_.context()->shadowPass == ShadowPass::Lit;
  const BlendOff opaque(*fx_.context(), overLitFaces && fx_.blendPass() && !fx_.wireframe());
  draw(silhouettes_, LineFlag::Segments | LineFlag::ScaledPattern);
  if (!keep) silhouettes_.clear();
}

void RDFXImpHelper::flushHiddenEdges(bool inOwnColour) {
  if (hidden_.empty()) return;
  RDDrawContext& context = *fx_.context();
  const auto& edge = fx_.view().edge;
  context.useEdge();
  context.glib->setLineWidth(edge.hiddenWidth);
  context.glib->setLineStyle(edge.hiddenStyle);
  inOwnColour &= edge.hiddenOptions & EdgeOption::Colour && !(context.requestedState & state::ConstantColour);
  if (inOwnColour) context.glib->setColor(context.colour2);
  draw(hidden_, LineFlag::Segments | LineFlag::ScaledPattern);
  context.glib->setLineWidth(context.lineWidth);
  context.glib->setLineStyle(context.lineStyleCode);
  if (inOwnColour) context.glib->setColor(context.colour);
  hidden_.clear();
}
