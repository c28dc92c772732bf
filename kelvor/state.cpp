// Setters and passes of the software back end, and its binding to a view and a target.
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstddef>
#include <limits>
#include <new>
#include <utility>

#include "base/left_out.h"
#include "draw/draw_context.h"
#include "draw/paint_mode.h"
#include "kelvor/raster/coverage.h"
#include "kelvor/rdkelvor.h"
#include "resources/texture.h"
#include "system/log.h"

namespace {

float leastDeep(const float* weights) {
  constexpr size_t half = 127;  // of a pixel is covered there
  return std::max(weights[half], 0.5f);
}

// How much an edge pixel counts. On a light background dark lines would look too heavy, so they rise later.
struct CoverageTables {
  std::array<std::array<float, 256>, 17> ramps;  // from that on a light background to that on a dark one
  std::array<float, 256>&onLight = ramps.front(), &onDark = ramps.back(), whole;
  std::array<float, 256> deepOnDark, deepOnLight;  // without pixels that get no depth
  CoverageTables() {
    for (size_t i = 0; i < 256; ++i) onDark[i] = std::sqrt(float(i) * kelvor::rampUnit);
    for (size_t i = 0; i < 256; ++i) onLight[i] = 1 - onDark[255 - i];
    for (size_t k = 1; k + 1 < ramps.size(); ++k)
      for (size_t i = 0; i < 256; ++i)
        ramps[k][i] = std::lerp(onLight[i], onDark[i], float(k) / float(ramps.size() - 1));
    whole.fill(1), whole[0] = 0;
    const auto deep = [](const auto& weights, auto& to) {
      std::ranges::transform(weights, to.begin(), [&](float w) { return w < leastDeep(weights.data()) ? 0 : w; });
    };
    deep(onDark, deepOnDark), deep(onLight, deepOnLight);
  }
  // Of a line in a picture for any page: it errs least on white pages, which count twice, and on black ones.
  const float* onAnyPage(const float* colour) const {
    float light = 0, dark = 0;
    for (int i = 0; i < 3; ++i) light += colour[i] * colour[i], dark += 2 * (1 - colour[i]) * (1 - colour[i]);
    const float share = light / (light + dark);
    return ramps[share > 0 ? size_t(share * float(ramps.size() - 1) + 0.5f) : 0].data();
  }
};
const CoverageTables& coverageTables() {
  static const CoverageTables tables;
  return tables;
}

}  // namespace

const float* RDKelvor::coverage() const {
  const CoverageTables& tables = coverageTables();
  if (look_.smoothing == Look::WholePixels) return tables.whole.data();
  // Each light adds lines in a part of their colour.
  if (target_.alpha && !multiplyPass_ && ramp_ == tables.onDark.data())
    return context_->shadowPass ? tables.onLight.data() : tables.onAnyPage(look_.colour);
  if (!multiplyPass_ || !hasOtherPaper() || plans_) return ramp_;
  return (ramp_ == tables.onDark.data() ? tables.deepOnDark : tables.deepOnLight).data();
}
const float* RDKelvor::discCoverage() const {
  return look_.smoothing == Look::WholePixels ? coverageTables().whole.data() : coverageTables().onDark.data();
}
void RDKelvor::setRamp(const float* weights) {
  draw_.state.ramp = weights;
  draw_.state.rise = weights == coverageTables().onDark.data()    ? kelvor::Rise::Early
                     : weights == coverageTables().onLight.data() ? kelvor::Rise::Late
                                                                  : kelvor::Rise::Table;
  draw_.state.leastDeep = leastDeep(weights);
}

std::unique_ptr<RDKelvor> RDKelvor::create() {
  std::unique_ptr<RDKelvor> kelvor(new RDKelvor());
  kelvor->init();
  return kelvor;
}

void RDKelvor::guarded(FunctionRef<void()> work) {
  try {
    work();
  } catch (const std::bad_alloc&) {
    set_ = {}, leftSomethingOut = true;
    static bool warned = false;
    if (std::exchange(warned, true)) return;
    try {
      rd_log("Rendara Warning: no memory to draw with\n");
    } catch (const std::bad_alloc&) { warned = false; }  // the log needs some too
  }
}

void RDKelvor::setRasterTarget(const kelvor::RasterTarget& target, kelvor::Tiles* tiles) {
  endShadowFinalPass();
  areas_.forgetMarks();
  counts_.drop();
  if (!target.word != !target_.word) late_.clear();  // they wait for a picture of the other kind
  page_.leave();
  // A pixel is found by a number of 31 bits.
  const bool usable = target.width > 0 && target.height > 0 &&
                      int64_t(target.width) * target.height <= std::numeric_limits<int32_t>::max();
  target_ = usable ? target : kelvor::RasterTarget();
  tiles_ = usable ? tiles : nullptr, ground_.reset();
  bands_.setTarget(target_);
}

void RDKelvor::setRasterTarget(const kelvor::RasterTarget& target, const kelvor::PageTile& on) {
  setRasterTarget(target);
  if (!target_.depth) return;
  target_ = page_.place(target, on);
  bands_.setTarget(target_);
}

void RDKelvor::bindView(RDDrawContext* context) {
  context_ = context;
  ownMatrix_ = false;
  set_ = {};
  lighting_.setList(nullptr);
}

void RDKelvor::prepareSceneSampling(RDDrawContext* context) { bindView(context); }

void RDKelvor::init() {
  RDGlib::init();
  depthWriteFlag = 1;
  ramp_ = coverageTables().onDark.data();
}

void RDKelvor::beginFrame(RDDrawContext* context) {
  endShadowFinalPass();
  bindView(context);
  kelvor::GlyphMasks::ofProcess().beginFrame();
  detail_.reset(), areas_.reset();
  const float* c = kelvor::readBackground(*context);
  const double luminance = 0.715158 * c[1] + 0.212656 * c[0] + 0.0721856 * c[2];
  ramp_ = luminance >= double(0.88f) ? coverageTables().onLight.data() : coverageTables().onDark.data();
  resetPasses();
}

void RDKelvor::endFrame() {
  endLines(), painted_.clear(), hideAreas();
  if (page_.hasOwn()) bands_.complete(), page_.copyToTile();
  context_ = nullptr, set_ = {};
}

void RDKelvor::setMatrix(const float* m) {
  ownMatrix_ = m != nullptr;
  if (m) std::copy_n(m, 16, matrixStore_);
}

void RDKelvor::setViewport(int x, int y, int width, int height) {
  endLines(), painted_.clear();  // those of another view
  viewport_ = {x - page_.x(), y - page_.y(), width, height};
  // The smallest power of two that makes 16384 subpixels or more of the larger side, and no less on a large page.
  const auto side = uint32_t(std::max({width, height, 0}));
  subpixelScale_ = side ? std::max(int(std::bit_ceil((16384 + side - 1) / side)), 8) : 1;
}

void RDKelvor::scissorOn(int left, int top, int right, int bottom) {
  const int x = page_.x(), y = page_.y();
  scissor_ = {left - x, top - y, right - x, bottom - y};
}

void RDKelvor::beginShadows() {
  counts_.open();
  lighting_.setOptions(true, nullptr);
  lightsAdded_ = 0, hasRests_ = showsThrough_ = false;
}
void RDKelvor::beginDepthOnlyPass() {
  PassState::beginDepthOnlyPass();
  counts_.countThrough();
}
void RDKelvor::endShadows() {
  counts_.close();
  lighting_.setOptions(false, nullptr);
}
