// The rule of draw/edge_rule.h: where a line is seen, by the depth of the faces. Places lie on the raster, where pixels
// are whole numbers. Declare `pictureSize` before this.
layout(binding = 6) uniform sampler2D depths;

float depthAt(ivec2 at) { return texelFetch(depths, at, 0).r; }
bool isSeenAt(vec3 p) {
  const ivec2 size = pictureSize, at = ivec2(floor(p.xy + 0.5));
  if (any(lessThan(at, ivec2(0))) || any(greaterThanEqual(at, size))) return true;
  const float here = depthAt(at);
  if (p.z >= here) return true;
  const vec2 beside = p.xy - vec2(at);
  float surface = here, slack = here * exp2(-21);
  for (int k = 0; k < 2; ++k) {
    const ivec2 step = k == 0 ? ivec2(1, 0) : ivec2(0, 1);
    const float low = here - depthAt(max(at - step, 0)), high = depthAt(min(at + step, size - 1)) - here;
    surface += min(low * beside[k], high * beside[k]);
    slack += min(abs(low), abs(high));
  }
  return p.z + slack >= surface;
}
// Two of three places a pixel apart decide; `before` and `after` are the pixels to the ends of the line.
bool isSeen(vec3 p, vec3 way, float before, float after) {
  const bool here = isSeenAt(p);
  if (before < 1 && after < 1) return here;
  if (before < 1 || after < 1) return here && isSeenAt(before < 1 ? p + way : p - way);
  return here == isSeenAt(p - way) ? here : isSeenAt(p + way);
}
// The same along a segment from its joint with another one, whose last place is `last`.
bool isSeenFromJoint(vec3 p, vec3 way, float before, vec3 last) {
  const bool here = isSeenAt(p);
  return here == isSeenAt(before < 1 ? last : p - way) ? here : isSeenAt(p + way);
}

// The rule of draw/line_depths.h: whether a nearer line runs along here.
layout(binding = 7) uniform sampler2D lineDepths;

bool isCoveredAt(vec3 p, float rise) {
  const ivec2 at = ivec2(floor(p.xy + 0.5));
  if (any(lessThan(at, ivec2(0))) || any(greaterThanEqual(at, pictureSize))) return false;
  return texelFetch(lineDepths, at, 0).r > p.z + 2 * abs(rise) + abs(p.z) * exp2(-20);
}
bool isBehindLine(vec3 p, vec3 way, float before, float after) {
  const float reach = 2;
  return isCoveredAt(p, way.z) && (before < reach || isCoveredAt(p - way * reach, way.z)) &&
         (after < reach || isCoveredAt(p + way * reach, way.z));
}
