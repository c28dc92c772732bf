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
  explicit Tracer(const AlphaImage& image)
      : image_(image), seen_(size_t(image.width) * size_t(image.height)), last_{image.width - 1, image.height - 1} {}

  std::vector<std::vector<Vec2f>> run() {
    for (const Place p : {Place{0, 0}, Place{last_.x, 0}, last_, Place{0, last_.y}}) border(p);
    for (const int32_t y : {0, last_.y})
      for (int32_t x = 1; x < last_.x; ++x) border({x, y});
    for (const int32_t x : {0, last_.x})
      for (int32_t y = 1; y < last_.y; ++y) border({x, y});
    if (borderIsOpaque_) rectangle({0, 0}, {image_.width, image_.height});
    for (int32_t y = 1; y < last_.y; ++y)
      for (int32_t x = 1; x < last_.x; ++x) {
        const Place p{x, y};
        if (isOpaque(p) || seen_[index(p)] & visited) continue;
        if (isOpaque(p + steps[Up]) && isOpaque(p + steps[Left]) && isOpaque(p + steps[Down]) &&
            isOpaque(p + steps[Right])) {
          visit(p);
          rectangle(p, p + Place{1, 1});
        } else {
          traceFrom(p);
        }
      }
    return std::move(outlines_);
  }

 private:
  static constexpr uint8_t visited = 0x10;  // beside a bit for each direction in which an outline passed the pixel

  bool isInside(Place p) const { return p.x >= 0 && p.y >= 0 && p.x < image_.width && p.y < image_.height; }
  size_t index(Place p) const { return size_t(p.y) * size_t(image_.width) + size_t(p.x); }
  bool isOpaque(Place p) const {
    return isInside(p) && image_.pixels[4 * (size_t(p.y) * image_.rowPixels + size_t(p.x)) + 3] > image_.threshold;
  }
  void visit(Place p) {
    if (isInside(p)) seen_[index(p)] |= visited;
  }

  void rectangle(Place low, Place high) {
    const float x0 = float(low.x), y0 = float(low.y), x1 = float(high.x), y1 = float(high.y);
    outlines_.push_back({{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}, {x0, y0}});
  }

  void border(Place p) {
    if (isOpaque(p)) return;
    borderIsOpaque_ = false;
    if (!(seen_[index(p)] & visited)) traceFrom(p);
  }

  // Along each side of a transparent pixel where an outline begins.
  void traceFrom(Place p) {
    const auto begins = [&](Direction opaque, Direction free) {
      return isOpaque(p + steps[opaque]) && !isOpaque(p + steps[free]);
    };
    if (begins(Right, Up)) trace({p.x + 1, p.y + 1}, Up);
    if (begins(Up, Left)) trace({p.x + 1, p.y}, Left);
    if (begins(Left, Down)) trace(p, Down);
    if (begins(Down, Right)) trace({p.x, p.y + 1}, Right);
  }

  void trace(const Place start, const Direction first) {
    if (seen_[index(start + aheadLeft[first])] & 1 << first) return;  // another side of an outline that is there
    std::vector<Vec2f> outline{{float(start.x), float(start.y)}};
    Place corner = start;
    Direction direction = first;
    for (bool ended = false; !ended;) {
      const Place left = corner + aheadLeft[direction];
      if (isInside(left)) seen_[index(left)] |= uint8_t(visited | 1 << direction);
      corner = corner + steps[direction];
      Direction next = direction;
      if (isOpaque(corner + aheadLeft[direction])) {
        next = turnedLeft(direction);
      } else if (!isOpaque(corner + aheadLeft[turnedRight(direction)])) {
        visit(corner + aheadLeft[direction]);
        next = turnedRight(direction);
      }
      ended = corner == start && next == first;
      if (next != direction && !ended) outline.push_back({float(corner.x), float(corner.y)});
      direction = next;
    }
    outline.push_back(outline[0]);
    if (outline.size() >= 5) outlines_.push_back(std::move(outline));
  }

  const AlphaImage& image_;
  std::vector<uint8_t> seen_;  // a byte a pixel
  const Place last_;
  bool borderIsOpaque_ = true;
  std::vector<std::vector<Vec2f>> outlines_;
};

}  // namespace

std::vector<std::vector<Vec2f>> traceAlphaOutline(const AlphaImage& image) {
  if (!image.pixels || image.width < 2 || image.height < 2) return {};
  return Tracer(image).run();
}
