#version 460
// Faces with the light on both of their sides, for a pixel knows which one is seen.
#include "device/shaders/common.glsl"

// A pass has some of the lights, and the tones that follow from all.
bool isHidden(int light);
#include "device/shaders/light.glsl"
const float CastingNone = 1, Single = 2;  // device::LightPass
bool isHidden(int light) {
  const float pass = lights.all[2].w;
  const uint none = uint(pass == CastingNone), single = uint(pass >= Single);
  return (none * uint(light >= 0) + single * uint(light != int(pass - Single))) != 0;
}

layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec4 colour;
layout(location = 3) in vec3 texel;
layout(location = 5) in uint material;

// What texels multiply, and what shines on them.
layout(location = 0) out vec4 frontDull;
layout(location = 1) out vec4 backDull;
layout(location = 2) out vec3 frontShine;
layout(location = 3) out vec3 backShine;
layout(location = 4) out vec3 outTexel;
layout(location = 5) flat out uint isLit;

invariant gl_Position;  // passes find the depths of others

void light(vec3 n, out vec4 dull, out vec3 shine) {
  const mat4 m = entry((material & NumberMask) - 1);
  const bool coloured = (material & OwnColours) != 0;
  const vec3 base = coloured ? colour.rgb : m[0].rgb, mirror = m[1].rgb;
  const Light sum = lightOn(spotAt(position, n, m));
  // What is there without any light comes once.
  const vec3 always = m[3].y * base * lights.all[0].rgb + m[2].rgb;
  const float once = float(lights.all[2].w < Single);
  dull.rgb = always * once + m[3].x * base * sum.diffuse, shine = mirror * sum.specular;
  const vec3 whole = dull.rgb + shine + always * (1 - once) + m[3].x * base * sum.hiddenDiffuse + mirror * sum.hiddenSpecular;
  const float scale = scaleOf(whole);
  dull.rgb *= scale, shine *= scale;
  dull.a = m[0].a;
}

void main() {
  gl_Position = placeOnScreen(position);
  outTexel = texel;
  isLit = uint(material != 0);
  frontDull = backDull = colour;
  frontShine = backShine = vec3(0);
  if (material == 0) return;
  const vec3 n = normalize(normal);
  light(n, backDull, backShine);
  if ((material & FlatNormal) != 0)  // it is that of the side that is seen
    frontDull = backDull, frontShine = backShine;
  else
    light(-n, frontDull, frontShine);
}
