// Pictures that follow each other and look alike, drawn as one: a back end settles all for them once.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/vec.h"

struct RDDrawContext;
struct TextureRecord;

class PictureRun {
 public:
  // Takes a rectangle on the screen in view coordinates: top left, top right, bottom right, bottom left. `content` is
  // what it shows of the storage.
  void add(RDDrawContext& context, TextureRecord& texture, const Vec3f (&corners)[4], Vec2f content);
  bool empty() const { return corners_.empty(); }
  // Draws those that wait, in their order.
  void draw(RDDrawContext& context);

 private:
  static constexpr size_t most = 1024;
  TextureRecord* texture_ = nullptr;
  std::vector<Vec3f> corners_;
  std::vector<Vec2f> texCoords_;
  std::vector<uint16_t> indices_;
};
