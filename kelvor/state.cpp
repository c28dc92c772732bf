// Setters and passes of the software back end, and its binding to a view and a target.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <limits>

#include "draw/draw_context.h"
#include "draw/guarded.h"
#include "draw/paint_mode.h"
#include "kelvor/raster/coverage.h"
#include "kelvor/rdkelvor.h"
#include "resources/texture.h"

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
  if (!multiplyPass_ || !hasOtherPaper()) return ramp_;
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

void RDKelvor::guarded(const FunctionRef<void()>& work) {
  if (!::guarded(work)) vertices_.load({});
}

void RDKelvor::setRasterTarget(const kelvor::RasterTarget& target, kelvor::Tiles* tiles) {
  endShadowFinalPass();
  areas_.forgetMarks();
  counts_.drop();
  if (!target.word != !target_.word) waiting_.lines.clear();  // they wait for a picture of the other kind
  page_.leave(), margin_ = {};  // that of the last target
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

void RDKelvor::releaseMemory() {
  setRasterTarget({});
  page_ = {}, depthAside_ = {}, light_ = {}, counts_.releaseMemory();
  pausedBefore_ = nullptr, waiting_.releaseMemory(), bands_.releaseMemory();
}

void RDKelvor::bindView(RDDrawContext* context) {
  context_ = context;
  seen_.setMatrix(nullptr);
  vertices_.load({});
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
  ramp_ = (kelvor::hasLightPaper(*context) ? coverageTables().onLight : coverageTables().onDark).data();
  resetPasses();
}

void RDKelvor::endFrame() {
  endLines(), waiting_.painted.clear(), hideAreas();
  if (page_.hasOwn()) bands_.complete(), page_.copyToTile();
  context_ = nullptr, vertices_.load({});
}

void RDKelvor::setViewport(int x, int y, int width, int height) {
  endLines(), waiting_.painted.clear();  // those of another view
  seen_.setViewport({x - page_.x(), y - page_.y(), width, height});
}

void RDKelvor::scissorOn(int left, int top, int right, int bottom) {
  const int x = page_.x(), y = page_.y();
  seen_.setScissor({left - x, top - y, right - x, bottom - y});
}

void RDKelvor::beginShadows() {
  endLines();  // lights take the marks that they ask for
  counts_.open();
  lighting_.setOptions(true, nullptr);
  light_.begin();
}
void RDKelvor::beginDepthOnlyPass() {
  PassState::beginDepthOnlyPass();
  counts_.countThrough();
}
void RDKelvor::endShadows() {
  counts_.close();
  lighting_.setOptions(false, nullptr);
}
