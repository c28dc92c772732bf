// The light on a pixel. Include common.glsl first, and say which lights are hidden: bool isHidden(int light), by their
// number among those that cast shadows.

// What a vertex says of its material; kinds of pixels.
const uint NumberMask = 0x3FFFFFFFu, OwnColours = 0x40000000u, FlatNormal = 0x80000000u;
const uint Unlit = 4u, Lit = 5u, Coloured = 16u, Textured = 32u;

// Brings a colour into the range of the screen, whose whole brightness may be larger where lights are hidden.
vec3 screened(vec3 colour, vec3 whole, vec4 tone) {
  if (tone.x > 0) {
    const float l = dot(whole, vec3(0.212671, 0.71516, 0.072169)) * tone.y, k = tone.y * (1 + l * tone.z) / (1 + l);
    colour *= k;
  }
  colour /= max(max(colour.r, colour.g), max(colour.b, 1));  // the hue stays
  return tone.w != 1 ? pow(colour, vec3(tone.w)) : colour;
}

// `own` is the colour of the vertex or the texel, as `kind` tells; `n` is the normal of the side that is seen.
vec4 shine(uint lights, uint material, uint kind, vec4 own, vec3 place, vec3 n) {
  const mat4 m = entry(material), all = entry(lights);
  const bool coloured = (kind & Coloured) != 0, textured = (kind & Textured) != 0;
  const vec3 base = coloured ? own.rgb : m[0].rgb, mirror = coloured ? m[3].z * own.rgb : m[1].rgb;
  const vec3 eye = all[2].x > 0 ? -normalize(place) : vec3(0, 0, 1);

  vec3 diffuse = vec3(0), specular = vec3(0), hiddenDiffuse = vec3(0), hiddenSpecular = vec3(0);
  const uint last = lights + uint(all[0].w);
  for (uint i = lights + 1; i <= last; ++i) {
    const mat4 light = entry(i);
    const vec3 to = light[1].xyz - place;
    const float away = length(to);
    const vec3 l = light[1].w < 0 ? -light[2].xyz : to / away;
    const float towards = dot(n, l);
    if (!(towards > 0)) continue;
    const float fall = light[0].w;
    float f = fall < 0 ? 1 / (0.5 - fall * away) : fall > 0 ? fall / (away * away + 1) : 1;
    if (light[2].w >= 0) {
      const float cone = -dot(l, light[2].xyz), inner = light[1].w, outer = light[2].w;
      const float t = inner > outer ? clamp((cone - outer) / (inner - outer), 0, 1) : 1;
      f *= cone > outer ? t * t * (3 - 2 * t) : 0;
    }
    const float mirrored = dot(eye, 2 * towards * n - l);
    const vec3 d = light[0].rgb * (f * towards), s = light[0].rgb * (mirrored > 0 ? f * pow(mirrored, m[1].w) : 0);
    const bool hidden = isHidden(int(light[3].x));
    diffuse += hidden ? vec3(0) : d, specular += hidden ? vec3(0) : s;
    hiddenDiffuse += hidden ? d : vec3(0), hiddenSpecular += hidden ? s : vec3(0);
  }
  const vec3 texel = textured ? own.rgb : vec3(1);
  const vec3 colour = texel * (base * (m[3].y * all[0].rgb + m[3].x * diffuse) + m[2].rgb) + mirror * specular;
  const vec3 whole = colour + texel * base * m[3].x * hiddenDiffuse + mirror * hiddenSpecular;
  return vec4(screened(colour, whole, all[1]), textured ? m[0].a * own.a : m[0].a);
}
