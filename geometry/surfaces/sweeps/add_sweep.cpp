// Sweeps as a host gives them: it begins one, adds the profile like other geometry, and ends it.
#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "displaylist/builder.h"
#include "geometry/surfaces/sweeps/recognise.h"
#include "geometry/surfaces/sweeps/sweep_builder.h"
#include "geometry/surfaces/sweeps/sweep_state.h"
#include "kernel/regions/region_tessellator.h"
#include "rendara/solids.h"

namespace {

using Kind = OpenConstruct::Sweep;

Vec3d vec(const double* p) { return p ? Vec3d{p[0], p[1], p[2]} : Vec3d(); }

bool areFinite(std::initializer_list<Vec3d> all) {
  return std::ranges::all_of(all, [](Vec3d v) { return isFinite(to<float>(v)); });
}

// Null when something else is open.
SweepState* begin(RDElement* element, Kind kind, int32_t capped) {
  OpenElementState* const builder = builderOf(element);
  if (addTo(builder) != AddTo::Element) return nullptr;
  builder->resetCollectors();
  builder->openSweep = std::make_shared<SweepState>();
  builder->construct.depth = 1, builder->construct.sweep = kind;
  builder->openSweep->capped = capped;
  return builder->openSweep.get();
}

// Any two directions that are square to the axis and to each other.
void setFrame(SweepState& sweep) {
  const Vec3d& a = sweep.axis;
  const double x = a.x * a.x, y = a.y * a.y, z = a.z * a.z;
  const Vec3d side = x <= y && x < z ? Vec3d{1, 0, 0} : y < x && y < z ? Vec3d{0, 1, 0} : Vec3d{0, 0, 1};
  sweep.xAxis = normalized(cross(side, a)), sweep.yAxis = normalized(cross(a, sweep.xAxis));
}

void findLostDepth(const OpenElementState& builder, SweepState& sweep) {
  if (!builder.hasPlacement) return;
  const Mat3d& m = builder.placement;
  const Mat3d normals{{cross(m[1], m[2]), cross(m[2], m[0]), cross(m[0], m[1])}};
  const Vec3d lost = normalized(*std::ranges::max_element(normals.row, {}, [](Vec3d v) { return dot(v, v); }));
  const double area = length(normals * lost), size = std::sqrt(area);  // of what was a square unit
  if (!(std::abs(dot(m[0], normals[0])) < 1e-9 * area * size)) return;
  sweep.lost = lost * size, sweep.normal = normalized(normals * lost);
}

// Gives it to the placement, or takes it away again.
void addDepth(OpenElementState& builder, const SweepState& sweep, double sign) {
  for (size_t k = 0; k < 3; ++k) builder.placement[k] += sweep.lost * (sweep.normal[k] * sign);
  builder.placementOffset -= sweep.depthOf(sweep.centre) * sign;
}

}  // namespace

void rd_beginSweepExtrude(RDElement* element, const double* direction, const double* scalePoint, double scale,
                          int32_t capped) {
  SweepState* const sweep = begin(element, Kind::Extrude, capped);
  if (!sweep) return;
  sweep->direction = vec(direction);
  if (scalePoint) sweep->scalePoint = vec(scalePoint), sweep->scale = scale;
  sweep->sound = direction && areFinite({sweep->direction, sweep->scalePoint}) && std::isfinite(float(sweep->scale));
}

void rd_beginSweepProject(RDElement* element, int32_t capped) { begin(element, Kind::Project, capped); }

void rd_beginSweepRevolve(RDElement* element, const double* xVector, const double* yVector, const double* center,
                          double xRadius, double yRadius, const double* axis, double angle, int32_t capped) {
  SweepState* const sweep = begin(element, Kind::Revolve, capped);
  if (!sweep) return;
  sweep->centre = vec(center), sweep->axis = vec(axis), sweep->angle = angle;
  if (!xVector || !yVector) {
    setFrame(*sweep);
  } else {
    sweep->xAxis = vec(xVector), sweep->yAxis = vec(yVector);
    if (axis)
      sweep->xRadius = xRadius, sweep->yRadius = yRadius;
    else
      sweep->axis = cross(normalized(sweep->xAxis), normalized(sweep->yAxis));
  }
  const auto isNothing = [](Vec3d v) { return !(dot(v, v) > 0); };
  sweep->sound = center && areFinite({sweep->centre, sweep->axis, sweep->xAxis, sweep->yAxis}) &&
                 std::isfinite(float(sweep->xRadius)) && std::isfinite(float(sweep->yRadius)) && std::isfinite(angle) &&
                 !isNothing(sweep->axis) && !isNothing(sweep->xAxis * sweep->xRadius) &&
                 !isNothing(sweep->yAxis * sweep->yRadius);
  if (!sweep->sound) return;
  element->builder->setOriginOnce(sweep->centre);
  findLostDepth(*element->builder, *sweep);
  addDepth(*element->builder, *sweep, 1);
}

void rd_endSweep(RDElement* element) {
  OpenElementState* const builder = builderOf(element);
  if (!builder || builder->construct.sweep == Kind::None || builder->construct.depth > 1) return;
  const Kind kind = builder->construct.sweep;
  const std::shared_ptr<const SweepState> open = builder->openSweep;
  const SweepState& sweep = *open;
  builder->dropConstruct();
  if (!sweep.sound) return;

  const SweptSolid solid = kind == Kind::Project   ? recogniseProjection(*builder->tessellator)
                           : kind == Kind::Revolve ? recogniseRevolution(*builder, sweep)
                                                   : SweptSolid();
  addDepth(*builder, sweep, -1);
  if (builder->tessellator->contours.empty()) return;
  const bool capped = sweep.capped && !(kind == Kind::Revolve && sweep.isWholeTurn());
  if (const auto* cone = std::get_if<SweptCone>(&solid)) {
    rd_addCone(element, &cone->axisA.x, &cone->axisB.x, &cone->centre1.x, &cone->centre2.x, cone->radius1,
               cone->radius2, capped);
  } else if (const auto* sphere = std::get_if<SweptSphere>(&solid)) {
    rd_addSpheroid(element, &sphere->pole.x, &sphere->side.x, &sphere->centre.x, sphere->polarRadius,
                   sphere->equatorialRadius, &sphere->start, &sphere->sweep);
  } else if (const auto* torus = std::get_if<SweptTorus>(&solid)) {
    const ArcRecord& profile = torus->profile;
    rd_addTorus(element, &profile.xAxis.x, &profile.yAxis.x, &profile.centre.x, profile.xRadius, profile.yRadius,
                &sweep.xAxis.x, &sweep.yAxis.x, &sweep.centre.x, sweep.xRadius, sweep.yRadius, &sweep.axis.x,
                sweep.angle, capped);
  } else if (kind == Kind::Extrude) {
    addExtrusion(*builder, sweep);
  } else if (kind == Kind::Project) {
    addProjection(*builder, sweep);
  } else {
    addRevolution(*builder, sweep);
  }
}
