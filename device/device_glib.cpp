#include "device/device_glib.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "base/restore.h"
#include "device/materials.h"
#include "draw/draw_context.h"
#include "kelvor/rdkelvor.h"
#include "resources/texture.h"
#include "system/log.h"
#include "system/settings.h"

using device::FaceStyle, device::LineGroup;

namespace {

// As the shaders have it (binding 1).
struct KindConstants {
  uint32_t projection;  // its entry in the table
  float alphaScale, alphaLimit;
  device::TextureConstants texture;
  device::TextureColours colours;
};

}  // namespace

bool DeviceGlib::makeShaders(std::initializer_list<gpu::Shader> shaders, const char* backEnd) {
  bool all = true;
  for (const gpu::Shader& shader : shaders) {
    if (device_->prepare(shader)) continue;
    all = false;
    if (settings().glstats) rd_log("\n  Create of Shader %s Failed  sts = %d\n", shader.name, device_->failure());
  }
  if (!all && settings().glstats) rd_log("\nCreate of %s Glib Failed\n\n\n", backEnd);
  return all;
}

std::vector<gpu::DrawFamily> DeviceGlib::withShared(std::span<const gpu::DrawFamily> own) {
  constexpr size_t few = 8;  // for most first pictures
  std::vector<gpu::DrawFamily> strokes, all;
  device::Strokes::addFamilies(strokes);
  // Both have the usual ones first.
  for (size_t i = 0; i < std::max(own.size(), strokes.size()); ++i) {
    if (i == few) device::Volumes::addFamilies(all), addGroundFamilies(all);
    if (i < own.size()) all.push_back(own[i]);
    if (i < strokes.size()) all.push_back(strokes[i]);
  }
  return all;
}

DeviceGlib::~DeviceGlib() { device_.forget(); }

bool DeviceGlib::leave() {
  if (inShadows_) {
    provide(Need::Faces), frame_.noteRefusals();
    frame_.putScratchAway();
    return true;
  }
  provide(Need::Light), frame_.noteRefusals();
  volumes_.forget();
  forgetLoans();
  return false;
}

void DeviceGlib::comeBack() {
  frame_.forgetRefusals();
  if (inShadows_) frame_.bringScratchBack();
}

bool DeviceGlib::bind(DeviceFrame& frame) {
  finish(), margin_ = {};
  frame_.bind(&frame);
  planner_.setPart({frame.x, frame.y, frame.width, frame.height}, frame.pageWidth, frame.pageHeight);
  return true;
}

void DeviceGlib::finish() {
  if (!device_.isNow() && lines_.empty() && !areas_.anyMarked()) return;  // it is finished
  provide(Need::Picture), frame_.noteRefusals();
  device_.endFrame();
  forgetLoans();
}

bool DeviceGlib::lacksDraws() {
  finish();
  return frame_.lacksDraws();
}

void DeviceGlib::beginFrame(RDDrawContext* context) {
  provide(Need::Faces), forgetPaintedLines();
  context_ = context;
  views_.begin(*context->renderState), lights_.begin();
  lines_.order.clear();
  resetPasses(), areas_.reset();
  planner_.beginFrame(context);
}

void DeviceGlib::endFrame() {
  provide(Need::Picture), forgetPaintedLines();
  context_ = nullptr;
}

void DeviceGlib::setMatrix(const float* m) {
  views_.setMatrix(m);
  planner_.setMatrix(m);
}

void DeviceGlib::setViewport(int x, int y, int width, int height) {
  forgetPaintedLines();  // those of another view
  planner_.setViewport(x, y, width, height);
  if (!frame_) return views_.setViewport({x, y, width, height}, {});
  views_.setViewport({x - frame_->x, y - frame_->y, width, height}, Vec2{frame_->width, frame_->height});
}

void DeviceGlib::setScissor(const std::optional<gpu::Area>& scissor) {
  views_.setScissor(scissor);
  planner_.setScissor(scissor);
}

void DeviceGlib::scissorOn(int left, int top, int right, int bottom) {
  const int32_t x = frame_ ? frame_->x : 0, y = frame_ ? frame_->y : 0;
  setScissor(gpu::Area{left - x, top - y, right - left, bottom - top});
}

void DeviceGlib::applyLights(LightRecord* lights) {
  if (!context_ || !lights || !lights_.read(*context_, lights)) return;
  provide(Need::Lines);  // in the old ones
  lights_.change();
}

// Their glass may lie behind lines.
void DeviceGlib::beginLaterPasses() {
  if (!lines_.empty()) provide(Need::Lines);
}

// Lines lie behind what comes now, as far as that hides them.
void DeviceGlib::beginSoftPass() {
  if (!lines_.empty()) provide(Need::Lines);
}

void DeviceGlib::beginDepthOnlyPass() {
  paintSteps();
  RDGlibD3D::beginDepthOnlyPass();
}

void DeviceGlib::endNoColorPass(Colourless why) {
  if (drawsDepthAlone()) provide(Need::Faces), flushLines(true);
  if (why == Colourless::FillDepth) endTogether();
  RDGlibD3D::endNoColorPass(why);
}

void DeviceGlib::forgetLoans() {
  lights_.forgetPlace();
  if (lines_.empty()) return table_.restart(), views_.clear(), forgetPaintedLines();
  table_.forgetRecords(), views_.forgetSlices();
}

device::DrawKind DeviceGlib::kindNow() {
  device::DrawKind kind;
  kind.projection = views_.number();
  kind.viewport = views_.viewport(), kind.scissor = views_.scissor();
  kind.colour = colourWrite_;
  kind.pass = turn_.pass;
  kind.lights = lights_.place(device_);

  using gpu::Blend;
  kind.blend = !colourWrite_ ? Blend::NoColour : !blends() ? Blend::Off : multiplyPass_ ? Blend::Multiply : Blend::Over;

  gpu::DepthStencil& d = kind.depth;
  d.test = depthTest_ || depthWriteFlag, d.write = depthWriteFlag;
  d.compare = depthTest_ ? gpu::Compare::GreaterEqual : gpu::Compare::Always;
  d.stencil = stencilTest_.mask || stencilPass_.clear || stencilFail_.clear;
  const auto operation = [](const StencilChange& c) {
    return !c.clear ? gpu::StencilOp::Keep : c.set ? gpu::StencilOp::Replace : gpu::StencilOp::Zero;
  };
  d.front = {stencilTest_.mask ? gpu::Compare::Equal : gpu::Compare::Always, gpu::StencilOp::Keep,
             operation(stencilFail_), operation(stencilPass_)};
  d.back = d.front;
  d.readMask = stencilTest_.mask, d.writeMask = stencilPass_.clear | stencilFail_.clear;
  d.reference = stencilTest_.reference | stencilPass_.set | stencilFail_.set;
  kind.area = areas_.now();
  return kind;
}

FaceStyle DeviceGlib::styleOf(bool hasNormals, const Vec3f* flatNormal, bool hasTexels, const Vec3f* colours) {
  FaceStyle style;
  style.colour = packColor(look_.colour);
  style.colours = look_.ownColours && !(multiplyPass_ && hasTexels) ? colours : nullptr;  // texels darken alone
  style.darkens = multiplyPass_ ? look_.alpha : 0;
  style.perspective = context_->renderState->def.perspective;
  if (!colourWrite_ || !isLit() || lights_.empty()) return style;
  const device::Entry entry = device::entryOf(look_.material);
  style.colour = packColor(entry.value.data());
  if (!hasNormals) return style;
  if (lights_.areEven() && flatNormal && !hasTexels && !style.colours) {
    style.colour = lights_.colourOf(*context_, look_.material, *flatNormal, entry.value[3]);
    return style;
  }
  style.material = table_.find(entry) + 1;
  if (style.colours) style.material |= FaceStyle::OwnColours;
  return style;
}

DeviceGlib::FaceLook DeviceGlib::lookNow(bool hasNormals, const Vec3f* flatNormal, bool hasTexels,
                                         const Vec3f* colours) {
  device::DrawKind kind = kindNow();
  const Look& asked = look_;
  hasTexels = hasTexels && asked.texture && asked.texture->hasSize();
  if (hasTexels) {
    kind.texture = device::readingOf(asked);
    // Glass has left its depths, but where nothing is to be seen.
    constexpr float unseen = 0.01f;
    if (asked.alphaMode)
      kind.alphaScale = asked.alpha, kind.alphaLimit = equalDepthPass_ ? std::min(unseen, asked.sampling.alphaThreshold)
                                                                       : asked.sampling.alphaThreshold;
  }
  FaceStyle style = styleOf(hasNormals, flatNormal, hasTexels, colours);
  if (cutsOut(style.material)) kind.blend = gpu::Blend::Off;
  const bool waits =
      kind.pass == Pass::Glass || (kind.pass == Pass::Solid && (kind.blend == gpu::Blend::Off || inShadows_));
  if (asked.light == Look::Light::ShadowsAlone && waits && lightsInMerge() && context_->renderState->phongDisplay)
    style.material = FaceStyle::Shadowed;
  kind.overLines = kind.pass == Pass::Solid && turn_.comesLater && kind.blend == gpu::Blend::Over;
  if (turn_.together) return {kind, style};
  takeTurn();
  if (!lines_.empty() && turn_.endsWaiting) provide(Need::Lines);
  return {kind, style};
}

void DeviceGlib::gather(const device::DrawKind& kind, size_t vertices, AddFaces add) {
  if (kind.pass == Pass::InOrder) {
    const auto* const alone = faces_.alone();
    if (!steps_.empty() || pass_ != Pass::InOrder || (alone && alone->kind != kind))
      return addStep(kind, vertices, add);
  }
  if (!stepsFollow())
    paintSteps();
  else if (meetSteps(kind, vertices, add))
    provide(Need::Lines);
  if (kind.pass == Pass::Glass && !glyphs_.empty()) paintGlyphsUnder(kind, vertices, add);
  if (kind.overLines && meetLaterLines(kind, vertices, add)) provide(Need::Faces);
  const auto isAdded = [&] {
    if (faces_.empty()) {
      faces_.begin(views_.of(kind), context_->placement.normalMatrix, 1 / context_->renderState->pixelsPerUnit[0]);
      if (kind.overLines) lines_.layFaces();
    }
    return faces_.add(kind, vertices, add);
  };
  if (!isAdded()) provide(Need::Faces), isAdded();
  if (faces_.triangles() >= device_->portion()) provide(Need::Faces);
  if (!faces_.empty()) wait();
}

void DeviceGlib::faces(const FaceSet& set, bool transform) {
  if (!context_) return;
  if (countFaces_) return volumes_.add(set);
  decideTurn(Drawn::Faces);
  const Placement& place = context_->placement;
  const bool over = lieOverLines(set, transform);
  const Vec3f* flat = over && !set.normals ? set.constantNormal : nullptr;
  Vec3f turned;
  if (flat && transform) turned = place.normalMatrix * *flat, flat = &turned;
  const FaceLook look =
      lookNow(set.normals || set.constantNormal, flat, set.texData && set.texKind != TexKind::None, set.colours);
  const PointPlacement toView(place.rotationD, place.originView);
  const auto add = [&](device::FaceBatch& batch) {
    batch.add(set, look.style, transform ? &toView : nullptr, transform ? &place.normalMatrix : nullptr);
  };
  if (turn_.together) return addStep(look.kind, set.vertexCount, add);
  if (!over || look.kind.overLines || !drawOverLines(look.kind, set.vertexCount, add))
    gather(look.kind, set.vertexCount, add);
}

void DeviceGlib::lists(const TessLists& lists) {
  if (!context_) return;
  decideTurn(Drawn::Faces);
  const bool over = lieOverLines(lists);
  const FaceLook look = lookNow(true, nullptr, true, nullptr);
  const auto add = [&](device::FaceBatch& batch) {
    // When they do not fit, no others wait.
    batch.add(lists, look.style, [&] { paintFaces(look.kind, batch), batch.clear(); });
  };
  if (!over || look.kind.overLines || !drawOverLines(look.kind, lists.vertexCount, add))
    gather(look.kind, lists.vertexCount, add);
}

void DeviceGlib::provide(Need what) {
  paintSteps();
  {
    const AtExit clear([this] { faces_.clear(), lines_.forgetFaces(); });
    faces_.forEach([this](const auto& batch) { paintFaces(batch.kind, batch.faces); });
  }
  if (what == Need::Textures && lines_.haveFaces()) what = Need::Lines;
  if (what >= Need::Light) finishLayers();
  if (what >= Need::Lines) flushLines(what < Need::Picture);
  if (what >= Need::Picture) hideAreas();
}

void DeviceGlib::paintFaces(const device::DrawKind& kind, const device::FaceBatch& faces) {
  if (faces.empty()) return;
  if (kind.pass == Pass::InOrder && !lines_.empty()) {
    if (lines_.join(kind, faces)) return;
    // Those beside the faces go on waiting for what may still lie behind them.
    if (lines_.meet(lines_.all(), kind, faces)) {
      if (lines_.add(kind, faces)) return wait();
      flushLines(true);
    }
  } else if (kind.overLines && lines_.meet(lines_.underFaces(), kind, faces)) {
    finishLayers(), flushLines(true, lines_.underFaces().size());
  }
  paintNow(kind, faces);
}

void DeviceGlib::paintNow(const device::DrawKind& kind, const device::FaceBatch& faces) {
  const std::span<const uint16_t> indices = faces.indices();
  const uint64_t pixels = faces.cover(views_.of(kind));
  const size_t portions = 1 + pixels / device_->portionPixels();
  const size_t together = 3 * std::max<size_t>(indices.size() / 3 / portions, 1);
  for (size_t i = 0; i < indices.size(); i += together)
    paint(kind, faces, {indices.subspan(i, std::min(together, indices.size() - i)), pixels / portions});
}

bool DeviceGlib::load(gpu::Draw& draw, const device::DrawKind& kind, const device::FaceBatch& faces,
                      const Corners& corners, gpu::Until until) {
  const KindConstants constants{views_[kind.projection].entry, kind.alphaScale, kind.alphaLimit, kind.texture.constants,
                                kind.texture.colours};
  draw = frame_.drawIn(views_, kind);
  draw.layout = &device::FaceBatch::layout;
  // A portion of the faces needs few of the vertices.
  const bool isPortion = corners.indices.size() < faces.indices().size();
  const auto [first, last] = isPortion ? std::ranges::minmax(corners.indices)
                                       : std::ranges::minmax_result{uint16_t(0), uint16_t(faces.vertices().size() - 1)};
  draw.vertices = put(&faces.vertices()[first], size_t(last) - first + 1, until);
  draw.indices = put(corners.indices.data(), corners.indices.size(), until);
  for (size_t i = 0; first && draw.indices.data && i < corners.indices.size(); ++i)
    reinterpret_cast<uint16_t*>(draw.indices.data)[i] = uint16_t(corners.indices[i] - first);
  draw.count = uint32_t(corners.indices.size()), draw.pixels = corners.pixels;
  draw.constants[1] = put(&constants, 1, until), draw.constants[2] = kind.lights.block;
  draw.constants[3] = kind.lights.aims;
  if (TextureRecord* const texture = kind.texture.texture) {
    draw.textures[0] = {texture->copyOn(*device_), kind.texture.sampler};
    if (!draw.textures[0].texture) return frame_.missDraw(), false;
  }
  if (faces.lit() && !(table_.write(*device_) && kind.lights.block.data)) return false;
  draw.depth = kind.depth, draw.blend = kind.blend;
  return draw.vertices.data && draw.indices.data && draw.constants[0].data && draw.constants[1].data;
}
