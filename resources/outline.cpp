#include "resources/outline.h"

#include <utility>

namespace {

struct Place {
  int32_t x, y;
  bool operator==(const Place&) const = default;
};
Place operator+(Place a, Place b) { return {a.x + b.x, a.y + b.y}; }

// Of travel, each a left turn after the one before; what is opaque lies to the right.
enum Direction { Up, Left, Down, Right };
constexpr Place steps[] = {{0, -1}, {-1, 0}, {0, 1}, {1, 0}};
// The pixel ahead on the left of a corner; that on the right is the same for a right turn.
constexpr Place aheadLeft[] = {{-1, -1}, {-1, 0}, {0, 0}, {0, -1}};

constexpr Direction turnedLeft(Direction d) { return Direction((d + 1) % 4); }
constexpr Direction turnedRight(Direction d) { return Direction((d + 3) % 4); }

class Tracer {
 public:
  explicit Tracer(const AlphaImage& image) : image_(image), passed_(size_t(image.width) * size_t(image.height)) {}

  // Each side between an opaque pixel and a transparent one lies on one outline.
  std::vector<std::vector<Vec2f>> run() {
    for (int32_t y = 0; y < image_.height; ++y)
      for (int32_t x = 0; x < image_.width; ++x) {
        const Place p{x, y};
        if (!isOpaque(p)) continue;
        const Place starts[] = {{x, y + 1}, {x + 1, y + 1}, {x + 1, y}, p};
        for (const Direction d : {Right, Down, Left, Up})
          if (!isOpaque(p + steps[turnedLeft(d)]) && !(passed_[index(p)] & 1 << d)) trace(starts[d], d);
      }
    return std::move(outlines_);
  }

 private:
  size_t index(Place p) const { return size_t(p.y) * size_t(image_.width) + size_t(p.x); }
  bool isOpaque(Place p) const {
    return p.x >= 0 && p.y >= 0 && p.x < image_.width && p.y < image_.height &&
           image_.pixels[4 * (size_t(p.y) * image_.rowPixels + size_t(p.x)) + 3] > image_.threshold;
  }

  void trace(const Place start, const Direction first) {
    std::vector<Vec2f> outline{{float(start.x), float(start.y)}};
    Place corner = start;
    Direction direction = first;
    bool isCorner = true;
    for (bool ended = false; !ended;) {
      passed_[index(corner + aheadLeft[turnedRight(direction)])] |= uint8_t(1 << direction);
      corner = corner + steps[direction];
      Direction next = direction;
      if (isOpaque(corner + aheadLeft[direction])) {
        next = turnedLeft(direction);
      } else if (!isOpaque(corner + aheadLeft[turnedRight(direction)])) {
        next = turnedRight(direction);
      }
      ended = corner == start && next == first;
      isCorner = next != direction;
      if (isCorner && !ended) outline.push_back({float(corner.x), float(corner.y)});
      direction = next;
    }
    if (!isCorner) outline.erase(outline.begin());  // it began in the middle of a side
    outline.push_back(outline[0]);
    outlines_.push_back(std::move(outline));
  }

  const AlphaImage& image_;
  std::vector<uint8_t> passed_;  // of each opaque pixel the directions in which an outline passed it
  std::vector<std::vector<Vec2f>> outlines_;
};

}  // namespace

std::vector<std::vector<Vec2f>> traceAlphaOutline(const AlphaImage& image) {
  if (!image.pixels || image.width < 2 || image.height < 2) return {};
  return Tracer(image).run();
}
