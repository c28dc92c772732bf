// The rule of draw/edge_rule.h: where a line is seen, by the depth of the faces. Places lie on the raster, where pixels
// are whole numbers. Before this declare `pictureSize` and the ClipPlace in which the lines lie: `clipPixels`, from the
// first to the end, and `clipSides`.
layout(binding = 6) uniform sampler2D depths;

// Surfaces that end before the ground fall as steeply there as on every back end.
float depthAt(ivec2 at) {
  const float emptyDepth = -257, scene = 0.25, depth = texelFetch(depths, at, 0).r;
  return depth > 0 ? depth : emptyDepth * scene;
}
// The pixels of the view, as far as the clip has them.
ivec2 viewFirst() { return max(max(ivec2(view.viewport.xy), ivec2(0)), clipPixels.xy); }
ivec2 viewEnd() { return min(min(ivec2(view.viewport.xy + view.viewport.zw), pictureSize), clipPixels.zw); }
// ClipPlace::within.
vec2 withinClip(vec2 at) {
  for (int i = 0; i < 4; ++i) at -= clipSides[i].xy * min(dot(clipSides[i].xyz, vec3(at, 1)), 0);
  return at;
}
// edgeRule::Surface along one axis: how much nearer it is at the place, its rise, and the depth of the next pixel.
// Depths beside these are unknown: there the surface goes on as it does within.
vec3 surfaceAt(float here, ivec2 at, int axis, float beside) {
  const ivec2 way = axis == 0 ? ivec2(1, 0) : ivec2(0, 1);
  const int place = at[axis], first = viewFirst()[axis], end = viewEnd()[axis];
  const bool hasBefore = place > first, hasAfter = place + 1 < end;
  const float before = hasBefore ? depthAt(at - way) : 0, after = hasAfter ? depthAt(at + way) : 0;
  float low = hasBefore ? here - before : 0, high = hasAfter ? after - here : 0;
  if (!hasBefore) low = high;
  if (!hasAfter) high = low;
  const bool back = beside < 0;
  const float beyond = back ? high : low;
  const bool hasFurther = back ? place + 2 < end : place > first + 1;
  const float next = hasFurther ? depthAt(back ? at + 2 * way : at - 2 * way) : 0;
  const float further = !hasFurther ? beyond : back ? next - after : before - next;
  const float goesOn = min((back ? low : high) * beside, max(beyond * beside, -2 * abs(further * beside)));
  return vec3(goesOn, min(abs(low), abs(high)), abs(beside) < 0.25 ? here : back ? here - low : here + high);
}
bool isSeenAt(vec3 p) {
  const ivec2 at = ivec2(clamp(floor(withinClip(p.xy) + 0.5), vec2(viewFirst()), vec2(viewEnd() - 1)));
  const float here = depthAt(at), own = inPicture(p.z);
  if (own >= here) return true;
  const vec2 beside = p.xy - vec2(at);
  const vec3 x = surfaceAt(here, at, 0, beside.x), y = surfaceAt(here, at, 1, beside.y);
  const float depth = own + here * exp2(-21);
  return depth >= min(x.z, y.z) || depth + x.y + y.y >= here + x.x + y.x;
}

// What lies farther back than this is not seen in a pixel.
float limitAt(ivec2 at) {
  const float here = depthAt(at), rounding = exp2(-19);
  const vec3 left = surfaceAt(here, at, 0, -0.5), right = surfaceAt(here, at, 0, 0.5);
  const vec3 up = surfaceAt(here, at, 1, -0.5), down = surfaceAt(here, at, 1, 0.5);
  const float goesOn = min(min(left.x, right.x), 0) + min(min(up.x, down.x), 0) - left.y - up.y;
  return min(here + goesOn, min(min(left.z, right.z), min(up.z, down.z))) - abs(here) * rounding;
}
// The farthest of them for each square of the picture. Where nobody made them there are zeros, and all may be seen.
layout(binding = 9) uniform sampler2D limits;
const int squareSide = 8;

// Whether no place within a box is seen. At the borders of the view surfaces go on in another way.
bool isHidden(vec3 low, vec3 high) {
  bool isWithin = all(greaterThan(low.xy, vec2(viewFirst() + 2))) && all(lessThan(high.xy, vec2(viewEnd() - 3)));
  for (int i = 0; i < 4; ++i) {
    const float reach = dot(abs(clipSides[i].xy), high.xy - low.xy);
    isWithin = isWithin && dot(clipSides[i].xyz, vec3(low.xy + high.xy, 2)) >= reach;
  }
  const ivec2 first = ivec2(low.xy) / squareSide, squares = ivec2(high.xy + 1) / squareSide - first + 1;
  const int most = 64, count = isWithin ? squares.x * squares.y : most + 1;  // more take longer than they save
  const float nearest = inPicture(high.z);
  int i = 0;
  while (i < count && count <= most) {
    if (texelFetch(limits, first + ivec2(i % squares.x, i / squares.x), 0).r <= nearest) break;
    ++i;
  }
  return i == count;
}

// The rule of draw/line_depths.h: whether a nearer line runs along here, of those that wait or of the painted ones.
layout(binding = 7) uniform sampler2D lineDepths;
layout(binding = 8) uniform sampler2D paintedDepths;

bool isNearer(float line, float own, float rise) {
  return line > own + 2 * view.depth.w * abs(rise) + own * exp2(-20);
}
// The pixel of a place on a line. Lines often lead between two: there rounding must not choose.
const float halfPixel = 0.5 + exp2(-9);
int cellOf(float place) { return int(floor(place + halfPixel)); }
bool isCoveredAt(vec3 p, float rise) {
  const ivec2 at = ivec2(cellOf(p.x), cellOf(p.y));
  if (any(lessThan(at, ivec2(0))) || any(greaterThanEqual(at, pictureSize))) return false;
  return isNearer(texelFetch(lineDepths, at, 0).r, inPicture(p.z), rise);
}

// Where a pixel of a line asks: the place on the middle, the way to the next pixel, and how many there are to both ends.
// At the joint with another segment the line goes on: there `other` is its place a pixel before.
struct Foot {
  vec3 place, way;
  float before, after;
  bool isJoint;
  vec3 other;
  float halfWidth;
};

// The place so many pixels along the way. At the ends the last pixels begin and end with the line.
vec3 placeAt(Foot foot, float along) { return foot.place + foot.way * clamp(along, -foot.before, foot.after); }

// How many pixels along a line the closest place is that a nearer one covers: beyond `most` when there is none.
float toCovered(Foot foot, float most) {
  float at = 0;
  while (at <= most && !isCoveredAt(placeAt(foot, at), foot.way.z)) at = at > 0 ? -at : 1 - at;
  return at;
}

// Two of three places a pixel apart decide, and near an end of the line both of two. Where a nearer line covers a place,
// `covered` pixels along the way, the line is followed to both sides: edgeRule::goesBelow. Software drivers go through
// both sides of each branch, but leave a loop: so what each place asks stands there once.
bool isSeen(Foot foot, bool matters, bool isCovered, float covered, out bool isBelow) {
  const int count = foot.isJoint ? 3 : 1 + int(foot.before >= 1) + int(foot.after >= 1), most = 4, around = 4;
  const vec3 second = foot.before >= 1 ? foot.place - foot.way : foot.isJoint ? foot.other : foot.place + foot.way;
  int asked = 0, side = -1, step = 1, beyond = 0, together = 1;
  bool seen = false;
  isBelow = false;
  while (matters) {
    const bool follows = asked == count;
    const vec3 next = follows      ? placeAt(foot, covered + side * step)
                      : asked == 1 ? second
                                   : foot.place + foot.way * min(asked, 1);
    const bool now = isSeenAt(next);
    if (!follows) {
      const bool isSure = asked == 1 && now == seen;
      if (!isSure) seen = now && !(asked == 1 && count == 2);
      asked = isSure ? count : asked + 1;
      if (asked == count && !(seen && isCovered)) break;
      continue;
    }
    const bool ends = float(step) > (side < 0 ? foot.before + covered : foot.after - covered) + halfPixel;
    if (!ends && (beyond > 0 || !isCoveredAt(next, foot.way.z)))
      ++beyond;
    else if (!ends)
      ++together;
    isBelow = ends ? beyond == 0 : !now || together > most;
    if (isBelow) break;
    ++step;
    if (!ends && beyond < around) continue;
    if (side > 0) break;
    side = 1, step = 1, beyond = 0;
  }
  return seen;
}

// Not in the gaps of its dashes, nor where it was hidden: there the picture has no depth like that of the line.
bool isPaintedOverAt(vec3 p, float rise) {
  const ivec2 at = ivec2(floor(p.xy + 0.5));
  if (any(lessThan(at, viewFirst())) || any(greaterThanEqual(at, viewEnd()))) return false;
  const float own = inPicture(p.z), line = texelFetch(paintedDepths, at, 0).r;
  return isNearer(line, own, rise) && 2 * depthAt(at) > own + line;
}
// Most of the pixels around have to be covered: one may miss its line, where the middle lies between two.
bool isBehindPainted(vec3 p, vec3 way, float before, float after) {
  const int reach = 2, first = -int(min(before, reach)), last = int(min(after, reach));
  int covered = 0;
  for (int i = first; i <= last; ++i) covered += int(isPaintedOverAt(p + way * i, way.z));
  return 3 * covered > 2 * (last - first + 1);
}
