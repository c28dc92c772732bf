// What the host says that a view sees: frustums and cameras.
#include "frame/window_context.h"
#include "rendara/view.h"
#include "view/view.h"

namespace {

int32_t define(RDView* view, const double* p0, const double* p1, const double* p2, const double* p3, double fraction,
               bool flat) {
  if (!isLive(view)) return 0;
  if (view->asked) return 12;  // the open frame needs the definition that it began with
  if (!p0 || !p1 || !p2 || !p3) return 15;
  const auto point = [](const double* p) { return Vec3d{p[0], p[1], p[2]}; };
  const RDWindowContext* window = windowOf(view);
  return view->renderState.defineFrustum(point(p0), point(p1), point(p2), point(p3), fraction, flat,
                                         window && window->isPlot);
}

}  // namespace

int32_t rd_defineFrustum(RDView* view, const double* p0, const double* p1, const double* p2, const double* p3,
                         double fraction) {
  return define(view, p0, p1, p2, p3, fraction, false);
}

int32_t rd_defineFrustum2d(RDView* view, const double* p0, const double* p1, const double* p2, const double* p3) {
  return define(view, p0, p1, p2, p3, 1.0, true);
}

int32_t rd_defineCamera(RDView* view, const double* eye, const double* direction, const double* up, double left,
                        double right, double bottom, double top, double near, double far, double distance,
                        int32_t perspective) {
  if (!eye || !direction || !up) return isLive(view) ? 15 : 0;
  const Vec3d from{eye[0], eye[1], eye[2]};
  const Vec3d ahead = normalized(Vec3d{direction[0], direction[1], direction[2]});
  const Vec3d x = normalized(cross(ahead, Vec3d{up[0], up[1], up[2]}));
  const Vec3d y = normalized(cross(x, ahead));
  const auto corner = [&](double depth, double across, double along) {
    const double scale = perspective ? depth / distance : 1.0;
    return from + ahead * depth + (x * across + y * along) * scale;
  };
  const Vec3d p0 = corner(far, left, bottom), p1 = corner(far, right, bottom), p2 = corner(far, left, top);
  const Vec3d p3 = corner(near, left, bottom);
  return define(view, &p0.x, &p1.x, &p2.x, &p3.x, perspective ? near / far : 1.0, false);
}
