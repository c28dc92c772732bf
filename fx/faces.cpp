// Sets of triangles and quads, and characters.
#include "fx/effects.h"

#include <algorithm>

void RDFXImp::faces(const FaceSet& given) {
  if ((!given.positions && !given.positions2d) || !given.indices || given.vertexCount == 0) return;
  draw([&] {
    FaceSet set = given;
    if (!set.positions) {
      flatPoints_.resize(set.vertexCount);
      std::transform(set.positions2d, set.positions2d + set.vertexCount, flatPoints_.begin(), [](const Vec2f& p) {
        return Vec3f{p.x, p.y, 0};
      });
      set.positions = flatPoints_.data();
    }
    selectDrawState(false, set.normals || set.constantNormal, set.texKind == TexKind::Mapping);

    const bool mapped = mapsFaces() && set.texKind != TexKind::WideLine;
    if (!context_->look.texture || (set.texKind == TexKind::Mapping && !mapped))
      set.texKind = TexKind::None, set.texData = nullptr;

    if (options.fillFaces) mapped ? drawMapped(set) : sharesLight(set) ? drawInSharedLight(set) : sink_->faces(set);
    if (set.normals && options.extractEdges && !castsShadows()) findFaceSilhouettes(set);
  });
}

// A back end that lights pixels later does so by itself.
bool RDFXImp::sharesLight(const FaceSet& set) const {
  return paints() && context_->shadowPass && context_->look.role == Role::Mosaic &&
         set.texKind == TexKind::Coordinates && !options.transformPoints && SharedLight::isUneven(*context_);
}

void RDFXImp::drawInSharedLight(const FaceSet& set) {
  Look& look = context_->look;
  if (look.light == Look::Light::ShadowsAlone) look.ownColours = true, context_->glib->setLook(look);
  sharedLight_.draw(*context_, set, paintedLight_, [this](const FaceSet& part) { sink_->faces(part); });
}

void RDFXImp::glyphs(const GlyphRun& run) {
  draw([&] {
    options.lineState = true;
    selectDrawState(false, false);
    sink_->glyphs(run);
  });
}

// The edges of smooth faces are their silhouettes.
void RDFXImp::findFaceSilhouettes(const FaceSet& set) {
  const Vec3f* points = inView(set.vertexCount, set.positions, facePoints_);
  helper_.findSilhouettes([&](SilhouetteFinder& finder) {
    forEachFace(set.kind, set.indexCount, set.indices, set.vertexCount,
                [&](const uint16_t* i, size_t corners) { finder.face(i, corners, points); });
  });
  helper_.flushEdges();
}
