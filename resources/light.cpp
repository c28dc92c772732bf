#include "resources/light.h"

#include <algorithm>
#include <cmath>
#include <memory>

namespace {

constexpr double portraitA[] = {0.25, -0.25, -0.5}, portraitB[] = {-0.3, -0.0, -0.7};
constexpr double portraitSingle[] = {-0.27216554, -0.68041378, -0.68041378};

// One channel that is no number would make the whole picture black.
void setColour(LightRecord& light, const float* colour) {
  for (int i = 0; colour && i < 3; ++i) light.colour[i] = std::isfinite(colour[i]) ? colour[i] : 0;
  light.colour[3] = 1;
}

LightRecord viewFixedLight(const double* direction, const float* colour) {
  LightRecord light;
  light.viewDirection = to<float>(normalized(Vec3d{direction[0], direction[1], direction[2]}));
  setColour(light, colour);
  light.kind = LightKind::Directional, light.isViewFixed = light.castsShadows = 1;
  return light;
}

// Keeps the record's place in the list.
void replace(LightRecord* light, const LightRecord& by) {
  LightRecord* next = light->next;
  *light = by;
  light->next = next;
}

}  // namespace

LightList& LightList::operator=(const LightList& other) {
  if (this == &other) return *this;
  clear();
  for (const LightRecord* light = other.head_; light; light = light->next) append(*light);
  return *this;
}

void LightList::clear() {
  used_ = 0;
  head_ = tail_ = nullptr;
}

LightRecord* LightList::append(const LightRecord& light) { return insertAfter(tail_, light); }

LightRecord* LightList::insertAfter(LightRecord* place, const LightRecord& light) {
  if (used_ == records_.size()) records_.emplace_back();
  LightRecord* added = &records_[used_++];
  *added = light;
  added->next = place ? place->next : head_;
  (place ? place->next : head_) = added;
  if (!added->next) tail_ = added;
  return added;
}

LightRecord* LightList::ambient() {
  if (!head_) {
    constexpr float dim[] = {0.2f, 0.2f, 0.2f};
    setColour(*append({}), dim);
  }
  return head_;
}

bool addLight(LightList& lights, ClipSetEntry* clipSet, const LightArgs& args) {
  lights.ambient();
  LightRecord light;
  light.clipSet = clipSet;
  setColour(light, args.colour);
  if (args.position) light.position = {args.position[0], args.position[1], args.position[2]};
  if (args.direction) light.direction = normalized(Vec3d{args.direction[0], args.direction[1], args.direction[2]});
  const bool isAimed = length(light.direction) > 0;
  if (!args.position && !isAimed) return false;
  light.kind = !args.position ? LightKind::Directional : isAimed ? LightKind::Spot : LightKind::Point;
  if (args.outerAngle > 0.001) {
    light.outerAngle = float(args.outerAngle);
    const double inner = std::min(args.innerAngle, args.outerAngle);
    light.innerAngle = float(inner);
    light.cosHalfOuter = float(std::cos(args.outerAngle * 0.5));
    light.cosHalfInner = float(std::cos(inner * 0.5));
  }
  if (args.position && args.attenuationDistance >= 0.001) {
    light.isAttenuated = 1;
    light.attenuationDistance = float(args.attenuationDistance);
  }
  if (args.position && args.d2Factor >= 0.001 && std::isfinite(float(args.d2Factor))) {
    light.isD2Intensity = 1;
    light.d2Factor = float(args.d2Factor);
  }
  light.castsShadows = args.castsShadows;
  lights.append(light);
  return true;
}

void setAmbientLight(LightList& lights, const float* colour) { setColour(*lights.ambient(), colour); }

void setFlashLight(LightList& lights, ClipSetEntry* clipSet, const float* colour) {
  LightRecord* ambient = lights.ambient();
  LightRecord light;
  light.clipSet = clipSet;
  light.isFlash = 1;
  setColour(light, colour);
  if (ambient->next && ambient->next->isFlash) {
    replace(ambient->next, light);
  } else {
    lights.insertAfter(ambient, light);
  }
}

void setPortraitLights(LightList& lights, const float* colourA, const float* colourB, bool single) {
  LightRecord* place = lights.ambient();
  if (place->next && place->next->isFlash) place = place->next;
  const auto set = [&](const LightRecord& light) {
    if (place->next && place->next->isViewFixed) {
      replace(place->next, light);
    } else {
      lights.insertAfter(place, light);
    }
    place = place->next;
  };
  if (single) {
    set(viewFixedLight(portraitSingle, colourA));
  } else {
    set(viewFixedLight(portraitA, colourA));
    set(viewFixedLight(portraitB, colourB));
  }
}

const LightList& defaultLights() {
  static const LightList& lights = *[] {
    constexpr float half[] = {0.5f, 0.5f, 0.5f}, third[] = {0.3f, 0.3f, 0.3f};
    auto made = std::make_unique<LightList>();
    made->ambient();
    made->append(viewFixedLight(portraitA, half));
    made->append(viewFixedLight(portraitB, third));
    return made.release();
  }();
  return lights;
}
