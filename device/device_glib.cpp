#include "device/device_glib.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "base/restore.h"
#include "device/lights.h"
#include "device/materials.h"
#include "draw/draw_context.h"
#include "kelvor/rdkelvor.h"
#include "resources/texture.h"
#include "system/log.h"
#include "system/settings.h"

using device::FaceStyle;

namespace {

// As the shaders have it (binding 1).
struct KindConstants {
  uint32_t projection;  // its entry in the table
  float alphaScale, alphaLimit;
  device::TextureConstants texture;
  device::TextureColours colours;
};

// The back end's colour, with opacity, for what has no light.
uint32_t packOpaque(const float* rgb, float alpha) {
  const float rgba[4] = {rgb[0], rgb[1], rgb[2], alpha};
  return packColor(rgba);
}

}  // namespace

bool DeviceGlib::makeShaders(std::initializer_list<gpu::Shader> shaders, const char* backEnd) {
  bool all = true;
  for (const gpu::Shader& shader : shaders) {
    if (device_->prepare(shader)) continue;
    all = false;
    if (settings().glstats) rd_log("\n  Create of Shader %s Failed\n", shader.name);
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
    flushFaces(), noteRefusals();
    away_ = std::exchange(*frame_->scratch, {});
    return true;
  }
  finishFaces(), noteRefusals();
  volumes_.forget();
  forgetLoans();
  return false;
}

void DeviceGlib::comeBack() {
  refusals_ = device_->totals().refusals;
  if (inShadows_) *frame_->scratch = std::exchange(away_, {});
}

bool DeviceGlib::bind(DeviceFrame& frame) {
  finish();
  frame_ = &frame;
  planner_.setPart({frame.x, frame.y, frame.width, frame.height}, frame.pageWidth, frame.pageHeight);
  lacksDraws_ = false;
  return true;
}

void DeviceGlib::finish() {
  if (!device_.isNow() && !lineGroups_ && !areas_.anyMarked()) return;  // it is finished
  completePicture(), noteRefusals();
  device_.endFrame();
  forgetLoans();
}

void DeviceGlib::noteRefusals() {
  const uint64_t before = std::exchange(refusals_, device_->totals().refusals);
  lacksDraws_ |= refusals_ != before;
}

bool DeviceGlib::lacksDraws() {
  finish();
  return lacksDraws_;
}

bool DeviceGlib::growScratch(std::initializer_list<DeviceScratch::Use> uses) {
  const bool good = frame_->scratch->grow(*device_, uses, frame_->width, frame_->height);
  lacksDraws_ |= !good;
  return good;
}

void DeviceGlib::beginFrame(RDDrawContext* context) {
  flushFaces(), forgetPaintedLines();
  context_ = context;
  ownMatrix_ = false, projectionChanged_ = true;
  layer_ = 0;
  order_.clear();
  lighting_.setList(nullptr), isLitEvenly_ = false;
  setLightPass(device::LightPass::All);
  resetPasses(), areas_.reset(), lastAreas_.clear();
  planner_.beginFrame(context);
}

void DeviceGlib::endFrame() {
  finishDraws(false), forgetPaintedLines();
  context_ = nullptr;
}

void DeviceGlib::setMatrix(const float* m) {
  ownMatrix_ = m != nullptr, projectionChanged_ = true;
  if (m) std::copy_n(m, 16, matrix_);
  planner_.setMatrix(m);
}

void DeviceGlib::setLayer(int layer) { projectionChanged_ |= std::exchange(layer_, layer) != layer; }

void DeviceGlib::setViewport(int x, int y, int width, int height) {
  forgetPaintedLines();  // those of another view
  planner_.setViewport(x, y, width, height);
  if (frame_) x -= frame_->x, y -= frame_->y;
  const gpu::Area whole{x, y, width, height};
  projectionChanged_ |= std::exchange(whole_, whole) != whole;
  viewport_ = whole;
  // Devices know no larger ones, and none that is turned inside out.
  constexpr int32_t most = 1 << 13;
  const bool fits = std::min(width, height) >= 0 && std::min(x, y) >= -most && width <= most - x && height <= most - y;
  if (fits || !frame_) return;
  const Rect seen = intersection({x, y, width, height}, {0, 0, frame_->width, frame_->height});
  viewport_ = {seen.x, seen.y, std::max(seen.w, 0), std::max(seen.h, 0)};
}

void DeviceGlib::scissorOn(int left, int top, int right, int bottom) {
  scissor_ = gpu::Area{left, top, right - left, bottom - top};
  if (frame_) scissor_->x -= frame_->x, scissor_->y -= frame_->y;
  planner_.setScissor(scissor_);
}

void DeviceGlib::scissorOff() {
  scissor_.reset();
  planner_.setScissor({});
}

void DeviceGlib::applyLights(LightRecord* lights) {
  if (!context_ || !lights) return;
  device::readLights(*context_, lights, nextLights_);
  lighting_.setList(lights);
  isLitEvenly_ = !context_->renderState->def.perspective && nextLights_[0].value[7] == 1;
  for (const LightRecord* l = lights; l; l = l->next) isLitEvenly_ &= !l->hasPlace();
  if (nextLights_ == lights_) return;
  finishDraws();  // in the old ones
  lights_.swap(nextLights_);
  placedLights_ = {};
}

// Their glass may lie behind lines.
void DeviceGlib::beginLaterPasses() {
  if (lineGroups_) finishDraws();
}

// Lines lie behind what comes now, as far as that hides them.
void DeviceGlib::beginSoftPass() {
  if (lineGroups_) finishDraws();
}

void DeviceGlib::beginDepthOnlyPass() {
  paintSteps();
  RDGlibD3D::beginDepthOnlyPass();
}

void DeviceGlib::endNoColorPass(Colourless why) {
  if (drawsDepthAlone()) flushFaces(), flushLines(true);
  if (why == Colourless::FillDepth) endTogether();
  RDGlibD3D::endNoColorPass(why);
}

void DeviceGlib::forgetLoans() {
  placedLights_ = {};
  projectionChanged_ = true;
  if (!lineGroups_) return table_.restart(), projections_.clear(), forgetPaintedLines();
  table_.forgetRecords();
  for (Projection& each : projections_) each.slice = {};
}

void DeviceGlib::setLightPass(uint32_t pass) {
  if (std::exchange(lightPass_, pass) != pass) placedLights_ = {};
}

const device::Lights& DeviceGlib::lightsNow() {
  if (placedLights_.block.data || lights_.empty()) return placedLights_;
  device::Entry all = lights_[0];
  all.value[11] = float(lightPass_);
  const size_t half = sizeof all / 2, count = lights_.size() - 1;
  const gpu::Slice block = device_->room(sizeof all + half * count, gpu::Until::FrameEnd),
                   aims = device_->room(half * count, gpu::Until::FrameEnd);
  if (!block.data || !aims.data) return placedLights_;
  std::memcpy(block.data, &all, sizeof all);
  for (size_t i = 0; i < count; ++i) {
    const float* const light = lights_[i + 1].value.data();
    std::memcpy(block.data + sizeof all + half * i, light, half);
    std::memcpy(aims.data + half * i, light + 8, half);
  }
  placedLights_ = {all.value[7] != 1, block, aims};
  return placedLights_;
}

uint32_t DeviceGlib::projectionNow() {
  if (!projectionChanged_) return projection_;
  const RDRenderState& state = *context_->renderState;
  const device::Projector projector{.matrix = ownMatrix_ ? matrix_ : state.projection[0],
                                    .perspective = state.def.perspective,
                                    .mirrored = state.plotMirror,
                                    .far = state.def.far,
                                    .layer = layer_,
                                    .whole = whole_,
                                    .viewport = viewport_};
  projectionChanged_ = false;
  return projection_ = projectionOf(projector.view(), inverseOf(projector));
}

uint32_t DeviceGlib::projectionOf(const device::View& view, const device::Entry& inverse) {
  const auto known = std::ranges::find(projections_, view, &Projection::view);
  const auto number = uint32_t(known - projections_.begin());
  if (known == projections_.end()) projections_.push_back({view, table_.find(inverse), inverse, {}});
  return number;
}

device::DrawKind DeviceGlib::kindNow(device::LineTest test) {
  const RDRenderState& state = *context_->renderState;
  device::DrawKind kind;
  kind.projection = projectionNow();
  kind.viewport = viewport_, kind.scissor = scissor_;
  kind.colour = colourWrite_;
  kind.pass = pass(test != device::LineTest::ByDepth);
  // Without light nothing has to wait that comes in its order.
  const bool hasLayers = inShadows_ && lightsInMerge();
  const bool isFlat = (state.view2d || state.wireframeDisplay) && !state.linesWait() && !hasLayers;
  const bool inOrder = isFlat && (context_->keepsOrder() || !context_->linesMayWait);
  if (kind.pass == Pass::Solid && (inOrder || context_->overlayLevel)) kind.pass = Pass::InOrder;
  kind.lights = lightsNow();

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

uint32_t DeviceGlib::litColour(Vec3f normal, float alpha) {
  if (normal.z < 0) normal = -normal;  // towards the eye
  lighting_.sortAll(), lighting_.setMaterial(kelvor::readLighting(*context_, look_.material));
  const Vec3f anywhere;
  kelvor::LitColour lit;
  lighting_.light({.positions = &anywhere, .constantNormal = kelvor::unit(normal)}, 1, &lit);
  float rgb[3], most = 1;
  for (int i = 0; i < 3; ++i) most = std::max(most, rgb[i] = lit.diffuse[i] + lit.specular[i]);
  for (float& c : rgb) c /= most;
  return packOpaque(rgb, alpha);
}

FaceStyle DeviceGlib::styleOf(bool hasNormals, const Vec3f* flatNormal, bool hasTexels, const Vec3f* colours) {
  FaceStyle style;
  style.colour = packColor(look_.colour);
  style.colours = look_.ownColours ? colours : nullptr;
  style.darkens = multiplyPass_ ? look_.alpha : 0;
  style.perspective = context_->renderState->def.perspective;
  if (!colourWrite_ || !isLit() || lights_.empty()) return style;
  const device::Entry entry = device::entryOf(look_.material);
  style.colour = packOpaque(entry.value.data(), entry.value[3]);
  if (!hasNormals) return style;
  if (isLitEvenly_ && flatNormal && !hasTexels && !style.colours) {
    style.colour = litColour(*flatNormal, entry.value[3]);
    return style;
  }
  style.material = table_.find(entry) + 1;
  if (style.colours && hasTexels) style.colours = nullptr;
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
  if (style.material && cutsOut()) kind.blend = gpu::Blend::Off;
  const bool waits =
      kind.pass == Pass::Glass || (kind.pass == Pass::Solid && (kind.blend == gpu::Blend::Off || inShadows_));
  if (asked.light == Look::Light::ShadowsAlone && waits && lightsInMerge() && context_->renderState->phongDisplay)
    style.material = FaceStyle::Shadowed;
  kind.overLines = kind.pass == Pass::Solid && context_->passKind == PassKind::Soft && kind.blend == gpu::Blend::Over;
  if (keepsTogether) return {kind, style};
  enter(kind.pass);
  if (lineGroups_ && !kind.colour && kind.pass != Pass::Depths) finishDraws();
  return {kind, style};
}

void DeviceGlib::gather(const device::DrawKind& kind, size_t vertices, FunctionRef<void(device::FaceBatch&)> add) {
  if (kind.pass == Pass::InOrder) {
    const auto* const alone = faces_.alone();
    if (!steps_.empty() || (alone && alone->kind != kind)) return addStep(kind, vertices, add);
  }
  paintSteps();
  if (kind.pass == Pass::Glass && !glyphAreas_.empty()) paintGlyphsUnder(kind, vertices, add);
  if (kind.overLines && meetLaterLines(kind, vertices, add)) flushFaces();
  const auto isAdded = [&] {
    if (faces_.empty()) {
      faces_.begin(viewOf(kind), context_->placement.normalMatrix, 1 / context_->renderState->pixelsPerUnit[0]);
      linesBeforeFaces_ = lineGroups_;
    }
    return faces_.add(kind, vertices, add);
  };
  if (!isAdded()) flushFaces(), isAdded();
  if (faces_.triangles() >= device_->portion()) flushFaces();
  if (!faces_.empty()) wait();
}

void DeviceGlib::faces(const FaceSet& set, bool transform) {
  if (!context_) return;
  if (countFaces_) return volumes_.add(set);
  const Placement& place = context_->placement;
  const bool over = lieOverLines(
      set.positions ? PointArray(set.vertexCount, set.positions) : PointArray(set.vertexCount, set.positions2d),
      transform);
  const Vec3f* flat = over && !set.normals ? set.constantNormal : nullptr;
  Vec3f turned;
  if (flat && transform) turned = place.normalMatrix * *flat, flat = &turned;
  const FaceLook look =
      lookNow(set.normals || set.constantNormal, flat, set.texData && set.texKind != TexKind::None, set.colours);
  const PointPlacement toView(place.rotationD, place.originView);
  const auto add = [&](device::FaceBatch& batch) {
    batch.add(set, look.style, transform ? &toView : nullptr, transform ? &place.normalMatrix : nullptr);
  };
  if (keepsTogether) return addStep(look.kind, set.vertexCount, add);
  if (!over || look.kind.overLines || !drawOverLines(look.kind, add)) gather(look.kind, set.vertexCount, add);
}

void DeviceGlib::lists(const TessLists& lists) {
  if (!context_) return;
  listed_.clear();
  if (!order_.empty()) forEachVertex(lists, [this](const TessVertex& v) { listed_.push_back(v.position); });
  const bool over = lieOverLines({listed_.size(), listed_.data()}, false);
  const FaceLook look = lookNow(true, nullptr, true, nullptr);
  const auto add = [&](device::FaceBatch& batch) {
    // When they do not fit, no others wait.
    batch.add(lists, look.style, [&] { paintFaces(look.kind, batch), batch.clear(); });
  };
  if (!over || look.kind.overLines || !drawOverLines(look.kind, add)) gather(look.kind, lists.vertexCount, add);
}

void DeviceGlib::settle() {
  flushFaces();
  const auto hasFaces = [](const LineGroup& group) { return !group.faces.empty(); };
  if (std::ranges::any_of(std::span(lines_).first(lineGroups_), hasFaces)) finishDraws();
}

void DeviceGlib::flushFaces() {
  paintSteps();
  const AtExit clear([this] { faces_.clear(), linesOverFaces_.clear(); });
  faces_.forEach([this](const auto& batch) { paintFaces(batch.kind, batch.faces); });
}

void DeviceGlib::paintFaces(const device::DrawKind& kind, const device::FaceBatch& faces) {
  if (faces.empty()) return;
  if (kind.pass == Pass::InOrder && lineGroups_) {
    if (joinLines(kind, faces)) return;
    // Those beside the faces go on waiting for what may still lie behind them.
    if (linesMeet(kind, faces, lineGroups_)) {
      if (waitAmongLines(kind, faces)) return;
      flushLines(true);
    }
  } else if (kind.overLines && linesMeet(kind, faces, linesBeforeFaces())) {
    finishLayers(), flushLines(true, std::exchange(linesBeforeFaces_, 0));
  }
  paintNow(kind, faces);
}

void DeviceGlib::paintNow(const device::DrawKind& kind, const device::FaceBatch& faces) {
  const std::span<const uint16_t> indices = faces.indices();
  const uint64_t pixels = faces.cover(viewOf(kind));
  const size_t portions = 1 + pixels / device_->portionPixels();
  const size_t together = 3 * std::max<size_t>(indices.size() / 3 / portions, 1);
  for (size_t i = 0; i < indices.size(); i += together)
    paint(kind, faces, {indices.subspan(i, std::min(together, indices.size() - i)), pixels / portions});
}

gpu::Draw DeviceGlib::drawIn(const device::DrawKind& kind) {
  Projection& projection = projections_[kind.projection];
  if (!projection.slice.data) projection.slice = put(&projection.view, 1, gpu::Until::FrameEnd);
  const float from = projection.view.depth[2];
  gpu::Draw draw;
  draw.constants[0] = projection.slice;
  draw.viewport = kind.viewport, draw.scissor = kind.scissor, draw.depths = {from, from + projection.view.depth[3]};
  if (kind.area) draw.scissor = within(kind.scissor.value_or(kind.viewport), kind.area->place.pixels);
  return draw;
}

bool DeviceGlib::load(gpu::Draw& draw, const device::DrawKind& kind, const device::FaceBatch& faces,
                      const Corners& corners, gpu::Until until) {
  const KindConstants constants{projections_[kind.projection].entry, kind.alphaScale, kind.alphaLimit,
                                kind.texture.constants, kind.texture.colours};
  draw = drawIn(kind);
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
    if (!draw.textures[0].texture) return lacksDraws_ = true, false;
  }
  if (faces.lit() && !(table_.write() && kind.lights.block.data)) return false;
  draw.depth = kind.depth, draw.blend = kind.blend;
  return draw.vertices.data && draw.indices.data && draw.constants[0].data && draw.constants[1].data;
}
