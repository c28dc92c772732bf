#include "d3d/strokes.h"

#include "d3d/face_batch.h"

namespace d3d {
namespace {

constexpr uint32_t vertexCode[] = {
#include "d3d/shaders/stroke.vert.inc"
};
constexpr uint32_t pixelCode[] = {
#include "d3d/shaders/stroke.frag.inc"
};
constexpr gpu::Shader vertexShader{"stroke.vert", vertexCode};
constexpr gpu::Shader pixelShaders[] = {  // by LineTest
    {"stroke.frag", pixelCode, 0},
    {"stroke.frag", pixelCode, 1},
    {"stroke.frag", pixelCode, 2}};

}  // namespace

void Strokes::add(const FaceBatch& faces, bool opaque) {
  const std::vector<uint16_t>& i = faces.indices();
  for (size_t k = 0; k < i.size();) {
    const bool quad = k + 6 <= i.size() && i[k + 4] == i[k] && i[k + 5] == i[k + 2];
    const uint16_t corners[] = {i[k], i[k + 1], i[k + 2], i[quad ? k + 3 : k + 2]};
    Face face;
    for (size_t c = 0; c < 4; ++c) {
      const FaceBatch::Vertex& v = faces.vertices()[corners[c]];
      face.x[c] = v.position.x, face.y[c] = v.position.y, face.z[c] = v.position.z;
      face.colours[c] = v.colour | (opaque ? 0xFF000000 : 0);
    }
    add(face);
    k += quad ? 6 : 3;
  }
}

bool Strokes::isPlain(const FaceBatch& faces) {
  const std::vector<uint16_t>& i = faces.indices();
  const auto colour = [&](size_t k) { return faces.vertices()[i[k]].colour; };
  for (size_t k = 0; k + 2 < i.size(); k += 3)
    if (colour(k) != colour(k + 1) || colour(k) != colour(k + 2)) return false;
  return true;
}

void Strokes::draw(gpu::Device& device, gpu::Draw draw, LineTest test) const {
  if (empty()) return;
  const size_t records = words_.size() * sizeof words_[0], order = order_.size() * sizeof order_[0];
  const gpu::TextureInfo& picture = gpu::infoOf(*draw.targets.depth);
  const int32_t constants[] = {int32_t(words_.size()), 0, picture.width, picture.height};
  draw.records = device.room(records + order), draw.constants[1] = device.room(sizeof constants);
  if (!draw.records.data || !draw.constants[1].data) return;
  std::memcpy(draw.records.data, words_.data(), records);
  std::memcpy(draw.records.data + records, order_.data(), order);
  std::memcpy(draw.constants[1].data, constants, sizeof constants);
  draw.vertex = &vertexShader, draw.pixel = &pixelShaders[size_t(test)];
  draw.count = uint32_t(6 * order_.size());
  device.draw(draw);
}

}  // namespace d3d
