// A picture at a point of the drawing, always as large as its texels and turned to the viewer.
#pragma once

#include "base/vec.h"
#include "displaylist/geom.h"

struct TextureRecord;

struct Icon : RDGeom {
  Vec3f position;
  Vec3f direction;  // along its rows, or 0
  TextureRecord* texture = nullptr;
  TextureRecord* alternateTexture = nullptr;  // while it is highlighted

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.icon = this, GeomCode::Icon; }
  void visitTextures(FunctionRef<void(const TextureRecord*)> visit) const override {
    visit(texture), visit(alternateTexture);
  }
  void extendRange(const RDDrawContext& context, Vec3f& low, Vec3f& high) const override;
  float reach() const override;
  void releaseStorage(GenericPool& pool) override;

  void drawHere(RDDrawContext& context, TextureRecord& picture) const;

 private:
  TextureRecord* shown(const RDDrawContext& context) const;
};
