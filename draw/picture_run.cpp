#include "draw/picture_run.h"

#include <numeric>

#include "base/restore.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"

void PictureRun::add(RDDrawContext& context, TextureRecord& texture, const Vec3f (&corners)[4], Vec2f content) {
  if (&texture != texture_ || corners_.size() == 4 * most) draw(context);
  texture_ = &texture;
  corners_.insert(corners_.end(), std::begin(corners), std::end(corners));
  texCoords_.insert(texCoords_.end(), {{0, 0}, {content.x, 0}, content, {0, content.y}});
}

void PictureRun::draw(RDDrawContext& context) {
  if (corners_.empty()) return;
  const AtExit empty([this] { corners_.clear(), texCoords_.clear(); });
  if (const size_t known = indices_.size(); known < corners_.size()) {
    indices_.resize(corners_.size());
    std::iota(indices_.begin() + ptrdiff_t(known), indices_.end(), uint16_t(known));
  }
  const Restore inside(context.insideView, false);  // depths that are alike come out alike, also at the rim
  RDFX& fx = *context.fx;
  fx.setTransformPoints(false);
  fx.setTexture(texture_, pictureRole(*texture_));
  fx.faces({.kind = FaceKind::Quads,
            .indexCount = corners_.size(),
            .indices = indices_.data(),
            .vertexCount = corners_.size(),
            .positions = corners_.data(),
            .texData = texCoords_.data(),
            .texKind = TexKind::Coordinates});
  fx.setTexture(nullptr);
}
