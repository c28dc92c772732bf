#include "fx/effects.h"

#include <list>

#include "draw/placed_faces.h"
#include "draw/rdglib_d3d.h"
#include "kelvor/rdkelvor.h"
#include "resources/texture.h"

RDFX* effects(const RDDrawContext* context) {
  static auto& all = *new std::list<RDFXImp>;
  RDFXImp* free = nullptr;
  for (RDFXImp& fx : all) {
    if (context && fx.context() == context) return &fx;
    if (!free && !fx.context()) free = &fx;
  }
  return free ? free : &all.emplace_back();
}

void RDFXImp::attach(RDDrawContext* context, int32_t mode) {
  context_ = context;
  mode_ = mode;
  options = {};
  wanted_ = {.paths = exports(), .places = mode == FxMode::Locate};
  if (wanted_.places) {
    wanted_.triangles = context->locate.mode & LocateBit::Faces;
    wanted_.normals = context->locate.mode & LocateBit::Normals;
  }
  helper_.dropEdges();
  deferred_.clear();
  sink_ = painter();
  if (mode == FxMode::Locate) sink_ = &locate_;
  if (mode == FxMode::Vectors) sink_ = &vectors_;
  for (Sink* sink : {static_cast<Sink*>(&kelvor_), static_cast<Sink*>(&device_), static_cast<Sink*>(&marks_),
                     static_cast<Sink*>(&lineOrder_), sink_, static_cast<Sink*>(&shadows_)})
    sink->bind(context, &options);
  if (!context) return;
  if (paints() && context->glib) context->glib->beginFrame(context);
  updateViewTolerances();
}

void RDFXImp::detach() {
  if (!context_) return;
  helper_.dropEdges();
  deferred_.clear();
  if (exports()) vectors_.releaseMemory();
  if (mode_ == FxMode::Paint && context_->glib) context_->glib->endFrame();
  context_ = nullptr;
}

void RDFXImp::collectFaces(std::vector<Vec3f>& triangles, FunctionRef<void()> draw) {
  if (!context_) return;
  const Restore mode(mode_, int32_t(FxMode::Area));
  const Restore wanted(wanted_, Wanted{.triangles = true});
  const Restore sink(sink_, static_cast<Sink*>(&area_));
  const Restore given(options, DrawOptions());
  area_.triangles = &triangles;
  area_.bind(context_, &options);
  draw();
}

// Only in the volume pass do faces become shadows.
void RDFXImp::enterShadowPass(uint32_t pass) {
  context_->shadowPass = pass;
  sink_ = pass == ShadowPass::Volume ? &shadows_ : painter();
}

void RDFXImp::beginShadowPass() {
  if (!context_ || !context_->glib) return;
  enterShadowPass(ShadowPass::Ambient);
  paintedLight_ = nullptr;
  context_->glib->beginShadows();
}

void RDFXImp::shadowVolumePass(LightRecord* light) {
  if (!context_ || !context_->glib) return;
  enterShadowPass(ShadowPass::Volume);
  context_->glib->shadowVolumePass();
  shadows_.light.set(*light, view());
  if (context_->softTarget) {
    kelvor::ShadowCounts& counts = context_->softTarget->shadowCounts();
    // Models mostly stand along the axes of the world.
    const Mat3f axes = transposed(to<float>(view().def.rows));
    kelvor::ShadowCounts::Extent extents[ShadowLightState::directions];
    if (counts.measure(false, {&axes[0], 3}, extents))
      shadows_.light.setSeen(axes, {extents[0].low, extents[1].low, extents[2].low},
                             {extents[0].high, extents[1].high, extents[2].high}, view().def);
    const auto directions = shadows_.light.usefulDirections();
    const bool any = counts.measure(counts.countsThrough(), directions, extents);
    for (size_t i = 0; i < directions.size(); ++i) {
      const float nothing = dot(directions[i], shadows_.light.centre);
      shadows_.light.setExtent(directions[i], any ? extents[i].low : nothing, any ? extents[i].high : nothing);
    }
    // Volumes are open towards the eye. Behind their casters they only add up to nothing when all of them count.
    if (!counts.hidesCasters()) counts.follow(shadows_.light.rays());
  } else if (context_->deviceGlib) {
    if (const auto ground = context_->deviceGlib->shadowGround()) shadows_.light.setSeen(*ground, view().def);
  }
  shadows_.nearDepth = helper_.nearDepth();
  shadows_.withCasters = false;
}

void RDFXImp::endShadowVolumes() {
  shadows_.finish();
  if (context_) enterShadowPass(ShadowPass::None);
}

bool RDFXImp::testCasterBox(const Vec3f* corners) const {
  return shadows_.light.reaches(corners) &&
         (!context_->softTarget || context_->softTarget->shadowCounts().darkens({corners, 8}));
}

void RDFXImp::shadowFinalPass(LightRecord* light) {
  if (!context_ || !context_->glib) return;
  enterShadowPass(ShadowPass::Lit);
  paintedLight_ = light;
  context_->glib->shadowFinalPass(light);
}

void RDFXImp::endShadows() {
  if (!context_ || !context_->glib) return;
  lineOrder_.begin();
  enterShadowPass(ShadowPass::None);
  context_->glib->endShadows();
}

// Of a textured line only strokes and large text carry the texture: points, and lines that the back end draws, have the
// line's colour.
void RDFXImp::selectDrawState(bool isLine, bool isSurface, bool isMapped) {
  if (mode_ == FxMode::Area) return;
  if (isLine && drawsEdges() && !options.lineState) return context_->use(Role::Edge);
  if (!isLine && !options.lineState) return context_->use(isSurface ? Role::Surface : options.role, options.texture);
  const bool carries = !isLine && (options.texture || isMapped);
  context_->use(paints() && options.softRims ? Role::Boundary
                : carries                    ? Role::Stroke
                                             : Role::Line,
                isLine ? nullptr : options.texture);
}

const Vec3f* RDFXImp::inView(size_t count, const Vec3f* points, std::vector<Vec3f>& store) const {
  if (!options.transformPoints || !points) return points;
  toView(*context_, {count, points}, true, store);
  return store.data();
}

const Vec3f* RDFXImp::normalsInView(size_t count, const Vec3f* normals, std::vector<Vec3f>& store) const {
  if (!options.transformPoints || !normals) return normals;
  store.resize(count);
  for (size_t i = 0; i < count; ++i) store[i] = normalInView(context_->placement, normals[i]);
  return store.data();
}
