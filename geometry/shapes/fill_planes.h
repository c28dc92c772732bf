// Filled areas as clips: a plane for each side of their triangles.
#pragma once

struct PlaneSet;
struct RDView;
struct Region;

// In the view's current placement and as fine as it shows them; null when nothing can be seen. The planes lie in the
// pool of the current list.
PlaneSet* fillPlanes(RDView& view, const Region& region);
