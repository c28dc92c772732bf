// Prints each shader whose variants are drawn, with their numbers, for script/bytecode.

#include <filesystem>
#include <iostream>
#include <map>
#include <set>

#include "d3d11/d3d11_glib.h"
#include "d3d9/d3d9_glib.h"

int main() {
  std::map<std::string, std::set<uint32_t>> all{{"tests/platform/gpu/shaders/shape.frag", {0, 1, 2}},
                                                {"tests/platform/gpu/shaders/shape.vert", {0, 1}}};
  const auto add = [&](const std::string& folder, const std::vector<gpu::DrawFamily>& families) {
    for (const gpu::DrawFamily& family : families)
      for (const gpu::Shader& shader : {family.vertex, family.pixel}) {
        const std::string file = std::string("/shaders/") + shader.name;
        if (!shader.code.empty())
          all[(std::filesystem::exists(folder + file) ? folder : "device") + file].insert(shader.variant);
      }
  };
  add("d3d11", D3D11Glib::families()), add("d3d9", D3D9Glib::families());
  for (const auto& [file, variants] : all) {
    std::cout << file;
    for (const uint32_t variant : variants) std::cout << ' ' << variant;
    std::cout << '\n';
  }
}
