#include "page/face_cells.h"

FaceCells::FaceCells(std::span<const PageFace> faces, size_t cells, float around)
    : grid_(faces, cells), ends_(grid_.count() + 2) {
  const auto forCells = [&](const PageFace& face, auto visit) {
    grid_.forRowsUnder(face, around, [&](int row, int first, int end) {
      for (size_t cell = grid_.at(first, row); first < end; ++first, ++cell) visit(cell);
    });
  };
  for (const PageFace& face : faces) forCells(face, [&](size_t cell) { ++ends_[cell + 2]; });
  for (size_t i = 2; i < ends_.size(); ++i) ends_[i] += ends_[i - 1];
  which_.resize(ends_.back());
  for (uint32_t i = 0; i < faces.size(); ++i) forCells(faces[i], [&](size_t cell) { which_[ends_[cell + 1]++] = i; });
}
