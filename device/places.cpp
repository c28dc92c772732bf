#include "device/places.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <new>
#include <vector>

#include "device/cover.h"

namespace device {

namespace {

constexpr uint32_t code[] = {
#include "device/shaders/place.vert.inc"
};
constexpr gpu::Shader shaders[] = {{"place.vert", code, 0}, {"place.vert", code, 1}};
constexpr gpu::Element place[] = {{0, 0, gpu::Format::RGB32F}};
constexpr gpu::Layout layout{sizeof(Vec3f), place};

// Corners in one place become one vertex, where they are not far apart in their order.
class SharedCorners {
 public:
  static constexpr size_t most = 0xFFFF;  // that 16 bits can number

  void share(std::span<const Vec3f> corners) {
    if (places_.size() < corners.size()) places_.resize(corners.size());
    numbers_.resize(corners.size());
    latest_.assign(size_t(1) << bits, 0);
    Vec3f* const places = places_.data();
    uint16_t *const latest = latest_.data(), *next = numbers_.data();
    count_ = 0;
    for (const Vec3f& corner : corners) {
      uint16_t& number = latest[slotOf(corner)];
      if (number >= count_ || places[number] != corner) places[number = uint16_t(count_++)] = corner;
      *next++ = number;
    }
  }
  std::span<const Vec3f> places() const { return std::span(places_).first(count_); }
  const std::vector<uint16_t>& numbers() const { return numbers_; }

 private:
  static constexpr int bits = 14;
  static size_t slotOf(const Vec3f& p) {
    uint32_t hash = 0;
    for (const float f : {p.x, p.y, p.z}) hash = (hash ^ std::bit_cast<uint32_t>(f)) * 0x9E3779B1u, hash ^= hash >> 15;
    return hash >> (32 - bits);
  }

  size_t count_ = 0;
  std::vector<Vec3f> places_;               // the first `count_` are in use
  std::vector<uint16_t> numbers_, latest_;  // the latter in each slot
};

}  // namespace

bool drawPlaces(gpu::Device& device, const View& view, gpu::Draw draw, std::span<const Vec3f> corners, Depth depth) {
  draw.vertex = &shaders[uint32_t(depth)], draw.layout = &layout;
  const size_t triangles = corners.size() / 3;
  const uint64_t pixels = coverOf(view, triangles, [=](size_t i) {
    return std::array{corners[3 * i], corners[3 * i + 1], corners[3 * i + 2]};
  });
  const size_t portions = 1 + pixels / device.portionPixels();
  const size_t most = std::min<size_t>(device.portion(), SharedCorners::most / 3);
  const size_t together = 3 * std::clamp<size_t>(triangles / portions, 1, most);
  draw.pixels = pixels / portions;
  const auto put = [&](const auto& values) {
    const std::span bytes = std::as_bytes(std::span(values));
    const gpu::Slice slice = device.room(bytes.size());
    if (slice.data) std::memcpy(slice.data, bytes.data(), bytes.size());
    return slice;
  };
  try {
    SharedCorners shared;
    for (; corners.size() > 2; corners = corners.subspan(std::min(corners.size(), together))) {
      shared.share(corners.first(std::min(corners.size(), together) / 3 * 3));
      draw.count = uint32_t(shared.numbers().size());
      draw.vertices = put(shared.places()), draw.indices = put(shared.numbers());
      if (!draw.vertices.data || !draw.indices.data) return false;
      device.draw(draw), device.flushPortion();
    }
  } catch (const std::bad_alloc&) { return false; }
  return true;
}

void addPlaceFamilies(std::vector<gpu::DrawFamily>& all) {
  for (const gpu::Shader& shader : shaders)
    all.push_back({.vertex = shader, .layout = &layout, .depth = true, .blend = gpu::Blend::NoColour});
}

}  // namespace device
