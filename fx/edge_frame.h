// The order in which faces and their own edges are drawn, so that no face hides a part of them.
#pragma once

#include <cstdint>

// The faces lie in the depth buffer first, moved away from the eye. The edges then mark their pixels, which the faces
// leave out, and are drawn once more to take the marks away.
enum class FrameStep : uint8_t { CollectEdges, PushedFaces, FirstPass, KeepEdges, Faces, SecondPass, LastEdges };

constexpr FrameStep frameSteps[] = {FrameStep::CollectEdges, FrameStep::PushedFaces, FrameStep::FirstPass,
                                    FrameStep::KeepEdges,    FrameStep::Faces,       FrameStep::SecondPass,
                                    FrameStep::LastEdges};
