// Faces of a solid in the form that rd_addFaceTriStrips takes, with their neighbours found.
#pragma once

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "rendara/meshes.h"

struct StripInput {
  std::vector<double> points, normals;
  std::vector<uint32_t> records, ids;
  std::vector<int32_t> twins, vertices, positionIndices, normalIndices;

  // Faces name points from 0; each corner has a vertex of its own, with the normal of its face.
  StripInput(const std::vector<double>& given, const std::vector<std::vector<int32_t>>& faces,
             const std::vector<uint32_t>& faceIds)
      : points(given), ids(faceIds) {
    std::map<std::pair<int32_t, int32_t>, int32_t> cornerOf;  // by the edge to the previous corner
    for (uint32_t f = 0; f < faces.size(); ++f) {
      const auto& face = faces[f];
      const size_t n = face.size();
      double normal[3] = {};
      for (size_t i = 0; i < n; ++i) {
        const double *a = &points[3 * size_t(face[i])], *b = &points[3 * size_t(face[(i + 1) % n])];
        for (size_t k = 0; k < 3; ++k) normal[k] += a[(k + 1) % 3] * b[(k + 2) % 3] - a[(k + 2) % 3] * b[(k + 1) % 3];
      }
      normals.insert(normals.end(), normal, normal + 3);
      for (size_t i = 0; i < n; ++i) {
        const auto corner = int32_t(vertices.size());
        records.insert(records.end(), {f, uint32_t(corner)});
        cornerOf[{face[i], face[(i + n - 1) % n]}] = corner;
        vertices.push_back(corner);
        positionIndices.push_back(face[i]);
        normalIndices.push_back(int32_t(f));
      }
    }
    twins.resize(vertices.size(), -1);
    for (const auto& [edge, corner] : cornerOf)
      if (const auto other = cornerOf.find({edge.second, edge.first}); other != cornerOf.end())
        twins[size_t(corner)] = other->second;
  }

  void add(RDElement* e) const {
    rd_addFaceTriStrips(e, 0, 0, int32_t(vertices.size()), int32_t(records.size() / 2), records.data(), twins.data(),
                        vertices.data(), positionIndices.data(), normalIndices.data(), nullptr, points.data(),
                        normals.data(), nullptr, ids.data(), 0);
  }
};
