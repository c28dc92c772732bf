// Primitives painted by the software back end.
#pragma once

#include "fx/sink.h"

class KelvorSink : public Sink {
 public:
  void points(const PointArray& points, const uint8_t* colours) override;
  void lines(const LineSet& set) override;
  void faces(const FaceSet& set) override;

 private:
  std::vector<Vec3f> widened_;
};
