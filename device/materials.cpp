#include "device/materials.h"

#include "draw/look.h"
#include "kelvor/lighting.h"

device::Entry device::entryOf(const LitMaterial& m) {
  return {{m.color[0], m.color[1], m.color[2], m.diffuse[3],                              //
           m.specular[0], m.specular[1], m.specular[2], kelvor::highlightPower(m.power),  //
           m.emissive[0], m.emissive[1], m.emissive[2], 0,                                //
           m.diffuseCoef, m.ambientCoef, 0, 0}};
}
