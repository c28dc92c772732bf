// Makes a swept surface of the profile that an element has collected.
#pragma once

struct OpenElementState;
struct SweepState;

void addExtrusion(OpenElementState& builder, const SweepState& sweep);
void addRevolution(OpenElementState& builder, const SweepState& sweep);
// From each profile to the next.
void addProjection(OpenElementState& builder, const SweepState& sweep);
