// The light on a pixel. Include common.glsl first, and say which lights are hidden: bool isHidden(int light), by their
// number among those that cast shadows.

#include "device/shaders/table.glsl"

// What a vertex says of its material; kinds of pixels.
const uint NumberMask = 0x3FFFFFFFu, OwnColours = 0x40000000u, FlatNormal = 0x80000000u;
const uint Unlit = 4u, Lit = 5u, Shaded = 6u, Coloured = 16u, Textured = 32u;

// What readLights tells: what holds for all, then the halves of each, for many devices have no block with room for
// both. Software drivers take far longer to read the table. Nothing here may branch on `all`: they make the shader anew
// for its values, and keep all of them.
const uint mostLights = 1025;
layout(std140, binding = 2) uniform Lights { mat4 all; mat2x4 each[mostLights]; } lights;
layout(std140, binding = 3) uniform Aims { mat2x4 each[mostLights]; } aims;
const bool corrects = (variant & 16u) != 0;  // gamma

const vec3 luminance = vec3(0.212671, 0.71516, 0.072169);

// Brings a colour into the range of the screen; its hue stays. Light that is measured stays as it is.
vec3 limited(vec3 colour) { return colour / max(lights.all[3].z * max(max(colour.r, colour.g), colour.b), 1); }
// How light changes before texels darken it: its tones are mapped, and it may be limited then. `whole` is there with no
// light hidden.
float scaleOf(vec3 whole) {
  const vec4 tone = lights.all[1];
  const float l = dot(whole, luminance) * tone.y;
  const float mapped = mix(1, tone.y * (1 + l * tone.z) / (1 + l), tone.x);
  return mapped / max(lights.all[3].y * mapped * max(max(whole.r, whole.g), whole.b), 1);
}
vec3 corrected(vec3 colour) { return corrects ? pow(colour, vec3(lights.all[1].w)) : colour; }

struct Light {  // that a pixel gets, and what is hidden from it
  vec3 diffuse, specular, hiddenDiffuse, hiddenSpecular;
};
struct Spot {
  vec3 place, normal, eye;
  float power;
};

// How much of a light comes to a place, from the direction l.
float reaching(mat4 light, vec3 place, out vec3 l) {
  const vec3 to = light[1].xyz - place;
  const float away = length(to), fall = light[0].w, inner = light[1].w, outer = light[2].w;
  l = mix(to / max(away, 1e-20), -light[2].xyz, float(inner < -1));
  const float t = clamp((-dot(l, light[2].xyz) - outer) / max(inner - outer, 1e-9), 0, 1);
  const float near = 1 / (0.5 - min(fall, 0) * away), far = fall / (away * away + 1);
  return mix(mix(1, near, float(fall < 0)), far, float(fall > 0)) * mix(1, t * t * (3 - 2 * t), float(outer >= -1));
}

void add(mat4 light, Spot p, inout Light sum) {
  vec3 l;
  const float f = reaching(light, p.place, l);
  const float towards = dot(p.normal, l), mirrored = dot(p.eye, 2 * towards * p.normal - l);
  const vec3 d = light[0].rgb * (towards > 0 ? f * towards : 0);
  const vec3 s = light[0].rgb * (towards > 0 && mirrored > 0 ? f * pow(mirrored, p.power) : 0);
  const float hidden = float(isHidden(int(light[3].x)));
  sum.hiddenDiffuse += hidden * d, sum.hiddenSpecular += hidden * s;
  sum.diffuse += (1 - hidden) * d, sum.specular += (1 - hidden) * s;
}

mat4 lightAt(uint i) { return mat4(lights.each[i][0], lights.each[i][1], aims.each[i][0], aims.each[i][1]); }

Light lightOn(Spot p) {
  Light sum = Light(vec3(0), vec3(0), vec3(0), vec3(0));
  // There is at least one. Software drivers go through a loop once more that asks at its beginning.
  for (uint i = 0;; ++i) {
    const mat4 light = lightAt(i);
    add(light, p, sum);
    if (light[3].y == 0) break;
  }
  return sum;
}

Spot spotAt(vec3 place, vec3 n, mat4 material) {
  return Spot(place, n, lights.all[2].x > 0 ? -normalize(place) : vec3(0, 0, 1), material[1].w);
}

// `own` is the colour of the vertex, where it has one; `texel` is 1 without a texture; `n` is the normal of the side that
// is seen.
vec4 shine(uint material, bool coloured, vec3 own, vec4 texel, vec3 place, vec3 n) {
  const mat4 m = entry(material);
  const vec3 base = coloured ? own : m[0].rgb, mirror = m[1].rgb;
  const Light sum = lightOn(spotAt(place, n, m));

  const vec3 dull = base * (m[3].y * lights.all[0].rgb + m[3].x * sum.diffuse) + m[2].rgb, bright = mirror * sum.specular;
  const vec3 whole = dull + bright + base * m[3].x * sum.hiddenDiffuse + mirror * sum.hiddenSpecular;
  const vec3 colour = scaleOf(whole) * (texel.rgb * dull + bright);
  return vec4(corrected(limited(colour)), m[0].a * texel.a);
}
