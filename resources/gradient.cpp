#include "resources/gradient.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <mutex>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "platform/os.h"

namespace {

constexpr int32_t maxStops = 64, textureSize = 256;
constexpr size_t mostWithTexels = 768, newest = 64;
constexpr float halfPi = 1.5707964f;

// Four neighbouring texels at once.
using Four = float __attribute__((vector_size(16)));
using Words = int32_t __attribute__((vector_size(16)));

template <class F>
Four each(const Four& v, F f) {
  return Four{f(v[0]), f(v[1]), f(v[2]), f(v[3])};
}

// The colours along a gradient. Neighbouring places are cheap: it remembers between which stops the last one was.
class GradientRamp {
 public:
  explicit GradientRamp(const GradientFill& gradient)
      : positions_(gradient.positions), reversed_(gradient.mode < 0), last_(gradient.colors.size() - 1) {
    for (size_t i = 0; i <= last_; ++i) {
      const uint32_t color = gradient.colors[i];
      for (int c = 0; c < 4; ++c) stops_[i][c] = Four{} + float(color >> 8 * c & 255) / 255;
      stops_[i][3] = 1 - stops_[i][3];
    }
  }

  // Texels of blue, green, red, opacity.
  Words eval(Four t) {
    t = fromZeroToOne(t);
    if (reversed_) t = 1 - t;
    if (positions_.empty()) return mixed(0, last_ > 0 ? t : Four{});
    size_t stop[4];
    for (int i = 0; i < 4; ++i) {
      while (cursor_ > 0 && positions_[cursor_] > t[i]) --cursor_;
      while (cursor_ + 2 <= last_ && t[i] > positions_[cursor_ + 1]) ++cursor_;
      stop[i] = cursor_;
    }
    Words texels = from(stop[0], t);
    for (int i = 1; i < 4; ++i)
      if (stop[i] != stop[0]) texels[i] = from(stop[i], t)[i];
    return texels;
  }

 private:
  static Four fromZeroToOne(const Four& t) { return t > 0 ? (t < 1 ? t : Four{} + 1) : Four{}; }

  // Between a stop and the next one; before the first and after the last one their colours go on.
  Words from(size_t stop, const Four& t) const {
    const float begin = positions_[stop], width = std::max(positions_[stop + 1] - begin, 0.0001f);
    return mixed(stop, fromZeroToOne((t - begin) / width));
  }
  Words mixed(size_t stop, const Four& share) const {
    const Four *const a = stops_[stop], *const b = stops_[std::min(stop + 1, last_)], rest = 1 - share;
    const auto channel = [&](int c) { return __builtin_convertvector((a[c] * rest + b[c] * share) * 255, Words); };
    return channel(2) | channel(1) << 8 | channel(0) << 16 | channel(3) << 24;
  }

  const std::vector<float>& positions_;
  bool reversed_;
  size_t last_, cursor_ = 0;
  Four stops_[maxStops][4];  // red, green, blue, opacity
};

// Where in the ramp places of the unit square lie, by the shape of the gradient.
class GradientShape {
 public:
  explicit GradientShape(const GradientFill& gradient)
      : shape_(gradient.mode < 0 ? -int64_t(gradient.mode) : gradient.mode),
        c_(std::cos(gradient.angle)),
        s_(std::sin(gradient.angle)) {
    const float h = std::min(std::abs(gradient.shift), 1.0f);
    switch (shape_) {
      case 1:
      case 3:
        x_ = 0.5f - h * c_ / 4;
        y_ = 0.5f - h * s_ / 4;
        for (const float y : {0.0f, 1.0f}) {
          const Four d = along(Four{0, 1, 0, 1}, y);
          min_ = std::min({min_, d[0], d[1]});
          max_ = std::max({max_, d[0], d[1]});
        }
        break;
      case 2:
        x_ = (1 + s_) / 2 - h * c_ / 4;
        y_ = (1 - c_) / 2 - h * s_ / 4;
        break;
      case 4:
        radius_ = 0.5f + 0.125f * std::sin(2 * gradient.angle);
        x_ = 0.5f - (s_ + c_) * h * radius_ / 2;
        y_ = 0.5f - (s_ - c_) * h * radius_ / 2;
        break;
      default:
        x_ = (1 + s_) / 2 - h * c_ / 2;
        y_ = (1 - c_) / 2 - h * s_ / 2;
    }
  }

  Four at(const Four& u, float v) const {
    switch (shape_) {
      case 1: {
        const Four d = along(u, v);
        return d > 0 ? 0.5f + 0.5f * d / max_ : d < 0 ? 0.5f - 0.5f * d / min_ : Four{} + 0.5f;
      }
      case 3: {
        const Four d = along(u, v);
        return fade(d > 0 ? d / max_ : d < 0 ? d / min_ : Four{});
      }
      case 2: {
        const Four du = u - x_;
        const float dv = v - y_;
        const Four p = dv * c_ - du * s_, q = 0.8f * (du * c_ + dv * s_);
        return fade(root(p * p + q * q));
      }
      default: {
        const Four du = u - x_;
        const float dv = v - y_;
        return fade(root(du * du + dv * dv) / radius_);
      }
    }
  }

 private:
  Four along(const Four& u, float v) const { return (u - x_) * c_ + (v - y_) * s_; }
  static Four root(const Four& v) {
    return each(v, [](float x) { return std::sqrt(x); });
  }
  static Four fade(const Four& r) {
    return each((1 - r) * halfPi, [](float x) { return std::sin(x); });
  }

  int64_t shape_;
  float c_, s_;
  float x_ = 0, y_ = 0, radius_ = 1, min_ = 0, max_ = 0;
};

void renderGradient(const GradientFill& gradient, TextureRecord& texture) {
  GradientRamp ramp(gradient);
  const GradientShape shape(gradient);
  loadGradientTexture(texture, textureSize, textureSize);
  if (std::any_of(gradient.colors.begin(), gradient.colors.end(), [](uint32_t color) { return color >> 24; }))
    texture.alphaMode = 2;
  uint8_t* texel = texture.levels[0];
  for (int32_t y = 0; y < textureSize; ++y)
    for (int32_t x = 0; x < textureSize; x += 4, texel += sizeof(Words)) {
      const Words texels = ramp.eval(shape.at((Four{0, 1, 2, 3} + float(x)) / 255, float(y) / 255));
      std::memcpy(texel, &texels, sizeof texels);
    }
  texture.buildLevels();
}

Vec3f unitVector(const double* given, Vec3f otherwise) {
  const Vec3d v = given ? normalized(Vec3d{given[0], given[1], given[2]}) : Vec3d{};
  return dot(v, v) > 0 ? to<float>(v) : otherwise;
}

uint64_t bitsOf(const GradientFill& gradient) {
  return uint64_t(std::bit_cast<uint32_t>(gradient.angle)) << 32 | std::bit_cast<uint32_t>(gradient.shift);
}

// Of what equal ones have in common to the bit.
size_t hashOf(const GradientFill& gradient) {
  const std::string_view colours(reinterpret_cast<const char*>(gradient.colors.data()),
                                 gradient.colors.size() * sizeof gradient.colors[0]);
  return std::hash<std::string_view>()(colours) ^ std::hash<uint64_t>()(bitsOf(gradient) + uint32_t(gradient.mode));
}

// Nearly equal directions and positions are the same to the eye.
bool isSame(const GradientFill& a, const GradientFill& b) {
  return bitsOf(a) == bitsOf(b) && a.mode == b.mode && a.colors == b.colors && dot(a.vector1, b.vector1) >= 0.99996f &&
         dot(a.vector2, b.vector2) >= 0.99996f &&
         std::equal(a.positions.begin(), a.positions.end(), b.positions.begin(), b.positions.end(),
                    [](float p, float q) { return (p - q) * (p - q) <= 1e-7f; });
}

struct Gradients {
  std::mutex mutex;
  std::unordered_multimap<size_t, GradientFill> records;  // by hashOf
  std::unordered_set<const GradientFill*> handles;
  std::vector<GradientFill*> withTexels;
};

Gradients& gradients() {
  static auto& all = *new Gradients;
  return all;
}

}  // namespace

GradientFill* defineGradientFill(double angle, double shift, int32_t mode, int32_t count, const uint32_t* colors,
                                 const double* positions, const double* vector1, const double* vector2) {
  if (count < 1 || !colors) return nullptr;
  count = std::min(count, maxStops);
  GradientFill gradient;
  gradient.angle = float(angle);
  gradient.shift = float(shift);
  gradient.mode = mode;
  gradient.colors.assign(colors, colors + count);
  for (int32_t i = 0; count >= 3 && i < count; ++i) {
    const float even = float(i) / float(count - 1), place = positions ? float(positions[i]) : even;
    gradient.positions.push_back(std::isfinite(place) ? place : even);
  }
  gradient.vector1 = unitVector(vector1, gradient.vector1);
  gradient.vector2 = unitVector(vector2, gradient.vector2);

  const size_t key = hashOf(gradient);
  std::lock_guard guard(gradients().mutex);
  const auto [first, last] = gradients().records.equal_range(key);
  const auto found = std::find_if(first, last, [&](const auto& entry) { return isSame(entry.second, gradient); });
  gradient.texture = std::make_unique<TextureRecord>();
  GradientFill& kept = found != last ? found->second : gradients().records.emplace(key, std::move(gradient))->second;
  gradients().handles.insert(&kept);  // there may have been no memory for that before
  return &kept;
}

TextureRecord* RDGradientFill::drawn() {
  lastDrawn = counter();
  if (texture->hasSize()) return texture.get();
  std::lock_guard guard(gradients().mutex);
  // Who shows one drawing after the other leaves more of them behind in a minute than fit into memory.
  std::vector<GradientFill*>& kept = gradients().withTexels;
  const int64_t patience = 60 * ticksPerSecond / int64_t(1 + kept.size() / 20);
  std::erase_if(kept, [&](GradientFill* other) {
    if (lastDrawn - other->lastDrawn <= patience) return false;
    other->texture->release();
    return true;
  });
  // Where a drawing has more than fit into memory, its next paint finds the first ones as they were. The newest may
  // still be drawn with.
  if (kept.size() >= mostWithTexels) {
    const auto leaves = kept.end() - newest;
    (*leaves)->texture->release();
    kept.erase(leaves);
  }
  kept.push_back(this);
  try {
    renderGradient(*this, *texture);
  } catch (const std::bad_alloc&) {
    texture->release(), kept.pop_back();  // half of it is none
    throw;
  }
  return texture.get();
}

GradientFill* liveGradient(GradientFill* handle) {
  std::lock_guard guard(gradients().mutex);
  return gradients().handles.contains(handle) ? handle : nullptr;
}

void deleteGradients() {
  std::lock_guard guard(gradients().mutex);
  gradients().withTexels.clear();
  gradients().records.clear();
  gradients().handles.clear();
}
