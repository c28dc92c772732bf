#include "kelvor/shadow_light.h"

#include <algorithm>
#include <utility>

#include "draw/draw_context.h"
#include "kelvor/lighting.h"
#include "kelvor/view_input.h"
#include "resources/tone.h"

namespace kelvor {

bool ShadowLight::reserve(const RasterTarget& target, Settle settle) {
  return (!target.word || words_.of(target, settle)) && (!target.colour || colours_.of(target, settle, 3));
}

// Null without the memory for them.
uint32_t* ShadowLight::restsOf(const RasterTarget& target, Settle settle) {
  uint32_t* const rests = restWords_.of(target, settle);
  if (!rests || std::exchange(hasRests_, true)) return rests;
  settle();
  constexpr uint32_t halves = 0x80808080;  // so the sum is rounded
  std::fill_n(rests + target.first(), size_t(target.width) * size_t(target.height), halves);
  return rests;
}

// Painted like any other, so each pixel has the light of the face that is seen there, whatever lies in the same place.
Clearing ShadowLight::open(const RasterTarget& target, const LightRecord* light, const RDDrawContext* context,
                           Settle settle) {
  doublings_ =
      light && context && target.word ? doublingsOf(*light, readTone(*context), context->renderState->lightShare) : 0;
  rests_ = doublings_ ? restsOf(target, settle) : nullptr;
  if (!rests_) doublings_ = 0;
  planes_ = target, planes_.alpha = nullptr;
  if (target.word) ++added_, planes_.word = words_.of(target, settle);
  if (target.colour) planes_.colour = colours_.of(target, settle, 3);
  if (float* const own = showsThrough_ ? depths_.of(target, settle) : nullptr)
    planes_.depth = own, planes_.flat = nullptr;
  Clearing change;
  change.area = areaOf(target), change.ground = Ground::Dark, change.light = planes_;
  change.emptyDepth = emptyDepth;
  return change;
}

Clearing ShadowLight::close(const RasterTarget& target) {
  Clearing change;
  change.area = areaOf(target), change.ground = Ground::Lit, change.light = std::exchange(planes_, {});
  change.doublings = std::exchange(doublings_, 0), change.rests = rests_;
  return change;
}

}  // namespace kelvor
