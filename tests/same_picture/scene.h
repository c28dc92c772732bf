// Scenes that every back end paints alike, made through the exported functions alone.
#pragma once

#include <cmath>
#include <string>
#include <vector>

#include "base/vec.h"
#include "rendara.h"
#include "tests/support/picture.h"

// How much two pictures may differ.
struct Tolerance {
  int levels = 0;         // of a channel
  bool beside = true;     // the like pixel may lie beside its place
  double others = 1e-5;   // share of pixels that may differ by more: corners where three colours meet
  double mean = 255;      // of all channels
  int litAtCorners = -1;  // levels where both back ends light corners, if these are others
};

// A window with what is needed to fill it.
class Stage {
 public:
  static constexpr int width = 640, height = 480;

  Stage();
  // A view of the window whose units are pixels, y up; or of a space of 100 units around the origin.
  RDView* flat(bool hasDepths = false);
  RDView* solid(bool perspective = true, uint32_t smoothFlags = 0);
  // The same with light that casts shadows, from one or two lamps.
  RDView* shadowed(int lights);

  RDElement* begin(const RDMatSymb* symbology);
  void end(RDView* view, RDElement* element);
  void shape(RDView* view, const RDMatSymb* symbology, const std::vector<double>& points);
  void line(RDView* view, const RDMatSymb* symbology, const std::vector<double>& points);
  void box(RDView* view, const RDMatSymb* symbology, Vec3d middleOfFloor, double half, double tall);
  // A tower of flat faces, narrower at the top.
  void tower(RDView* view, const RDMatSymb* symbology, Vec3d foot, double radius, double topRadius, double tall);
  // Of small squares, so that corners are lit as finely as pixels.
  void floor(RDView* view, const RDMatSymb* symbology, double z, int squares = 40);
  // Glass and solids on a floor.
  void room(RDView* view, bool glass);

  // Paints the view, notes who did, and deletes it.
  void show(RDView* view);
  Picture picture() const { return pictureOfDC(rdw_dc(window)); }

  int32_t painter = -1;  // what rd_isContextAccelerated said
  const RDMatSymb *blue, *red, *grey, *redGlass, *greenGlass, *blueGlass;
  HWND window;
  RDCache* cache;

 private:
  uint32_t nextId_ = 1;
};

struct Scene {
  using Paint = void (*)(Stage&);
  Scene(const char* sceneName, Tolerance mayDiffer, Paint paintIt)
      : name(sceneName), tolerance(mayDiffer), paint(paintIt) {
    all().push_back(this);
  }
  static std::vector<const Scene*>& all() {
    static std::vector<const Scene*> scenes;
    return scenes;
  }
  const std::string name;
  const Tolerance tolerance;
  const Paint paint;  // leaves the picture in the window
};
