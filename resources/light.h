// The lights of a display list, and the default lights.
#pragma once

#include <cstdint>
#include <deque>

#include "base/vec.h"

struct ClipSetEntry;

// Where a light shines from.
enum class LightKind : uint8_t {
  Eye,          // in parallel views from everywhere before it
  Point,        // its place, all around
  Directional,  // afar
  Spot,         // its place, in a cone
};

struct LightRecord {
  LightRecord* next = nullptr;
  ClipSetEntry* clipSet = nullptr;    // position and direction are in its coordinates
  Vec3d position, direction;          // the direction is that of the light's travel
  Vec3f viewPosition, viewDirection;  // in the view, of those that its frames have placed
  float colour[4] = {0, 0, 0, 1};
  // Full angles of the cone: no light outside the outer, full light within the inner one.
  float outerAngle = 1.5707964f, innerAngle = 1.5707964f;
  float cosHalfOuter = 0, cosHalfInner = 0;  // both 0: no cone
  float attenuationDistance = 0;             // where an attenuated light has fallen to a half
  float d2Factor = 0;
  LightKind kind = LightKind::Eye;
  uint16_t isAttenuated = 0, isD2Intensity = 0;
  uint16_t isFlash = 0;      // at the eye
  uint16_t isViewFixed = 0;  // viewDirection was given, not direction
  uint16_t castsShadows = 0;

  bool hasPlace() const { return kind == LightKind::Point || kind == LightKind::Spot; }
};

// Starts with the ambient light, unless it is empty. Then the flash light, portrait lights, all others. Records stay
// readable as long as the list lives: a back end may still have them when an open frame's list is filled anew.
class LightList {
 public:
  LightList() = default;
  LightList(const LightList& other) { *this = other; }
  LightList& operator=(const LightList& other);

  LightRecord* head() const { return head_; }
  LightRecord* tail() const { return tail_; }
  bool empty() const { return !head_; }
  void clear();
  LightRecord* append(const LightRecord& light);
  LightRecord* insertAfter(LightRecord* place, const LightRecord& light);
  // Made when the list is empty.
  LightRecord* ambient();

 private:
  std::deque<LightRecord> records_;
  size_t used_ = 0;
  LightRecord *head_ = nullptr, *tail_ = nullptr;
};

// What the host tells of a light. Position and direction may be null.
struct LightArgs {
  const float* colour = nullptr;
  bool castsShadows = true;
  const double *position = nullptr, *direction = nullptr;
  double outerAngle = 0, innerAngle = 0;
  double attenuationDistance = 0, d2Factor = 0;  // below 0.001: none
};
// Adds a light at the end; false for one without position and direction.
bool addLight(LightList& lights, ClipSetEntry* clipSet, const LightArgs& args);
void setAmbientLight(LightList& lights, const float* colour);
void setFlashLight(LightList& lights, ClipSetEntry* clipSet, const float* colour);
// Two lights from the viewer's side, or a single one.
void setPortraitLights(LightList& lights, const float* colourA, const float* colourB, bool single);

// A fixed list: ambient, and two lights from the viewer's side.
const LightList& defaultLights();
