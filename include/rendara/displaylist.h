/* Caches and elements, the display lists of views, clips and transforms, symbology tables, bounding ranges. Transforms
   are 4 x 4 doubles by rows, of which three rows count: x' = m[0] x + m[1] y + m[2] z + m[3]; null is the identity. */
#ifndef RENDARA_DISPLAYLIST_H
#define RENDARA_DISPLAYLIST_H

#include "rendara/base.h"

/* Caches hold elements, which any number of views show. */

/* A hashed cache finds its elements by id. */
RD_API RDCache* rd_createCache(int32_t hashed);
/* A cache for what a host builds to draw it at once: what is built in it while a capture is open belongs to the
   captured view, and stays when the cache goes. */
RD_API RDCache* rd_createTransientCache(void);
/* Deletes a cache with its elements, also from views. */
RD_API void rd_deleteCache(RDCache* cache);
/* Deletes the elements of a cache; it does nothing while a paint or a capture may need them. */
RD_API void rd_resetCache(RDCache* cache);
/* The newest element with this id in a hashed cache, or null. */
RD_API RDElement* rd_findElementByID(RDCache* cache, uint32_t id);
/* Smooths the outlines of complex shapes that are added after it, by this distance, and nothing else. */
RD_API void rd_filterAndThinPolys(RDCache* cache, double tolerance, int32_t on);
/* The largest angle, in radians, at which faces of a mesh without normals meet smoothly, for meshes that are added
   after it. At first 0.8. */
RD_API void rd_setMeshMaxSmoothAngle(RDCache* cache, double angle);

/* Elements: begin, add geometry and symbologies, end. Elements are painted in the order of their assignment, and within
   one each symbology in its turn, but the geometry under it from the newest to the oldest, solids and meshes before the
   rest. What is painted last lies on top where depth does not decide.
   Transforms and symbologies hold for the geometry that is added after them: to move an element that has ended, assign
   it under an rd_defineTransClip and define that anew. Before the first symbology geometry has that of the view,
   rd_matSymb with index 0. A key names a part of an element: the geometry that is added after it was given, until the
   next one.
   An element keeps its points as floats around its first one: 10 km from that they are in place to a millimetre. So
   national coordinates need no offset, but an element should not span a country. */

/* Opens an element, whose points go through the transform. */
RD_API RDElement* rd_beginElement(RDCache* cache, uint32_t id, const double* transform);
/* Opens a flat element for plans: the `2d` functions add to it, with x and y for each point. The depth is their z: what
   is nearer to the eye lies on top, whatever its order. Transforms move and scale it, too: leave z at 1 in those that
   scale a plan. */
RD_API RDElement* rd_beginElement2d(RDCache* cache, uint32_t id, const double* transform, double depth);
/* Returns 0 when nothing was added; the element is then deleted. Also while a sweep is open, and then it stays. */
RD_API int32_t rd_endElement(RDElement* element);
/* Opens an element that has ended again; assign it again to show symbologies that are new in it. */
RD_API void rd_expandElement(RDElement* element, const double* transform);
/* Another transform for what is added after it. */
RD_API void rd_setPlacementTransform(RDElement* element, const double* transform);
/* The looks of what is added after it. The handle of the symbology is the key of that part. */
RD_API void rd_setElemMatSymb(RDElement* element, const RDMatSymb* symbology);
/* What is added after it looks like the entry with this index, its key, that the symbology table of the view has when
   the element is assigned. */
RD_API void rd_setMatSymbIndex(RDElement* element, uintptr_t index);
/* rd_setElemMatSymb with a key of the host's, below 2^31, which rdi_locateElement delivers. */
RD_API void rd_setSubElemMatSymb(RDElement* element, uintptr_t key, const RDMatSymb* symbology);
/* Highlights the part of an element that has its first symbology, in all views; rd_selectElementIDsInView takes the
   whole element. Returns whether anything changed. */
RD_API int32_t rd_highlightElement(RDElement* element, int32_t on);
/* How wireframe display shows the shapes of an element, and its meshes that were added with `wire_mode`: with the first
   argument alone their edges, with the second alone their faces, else faces, which flag 1 of the display outlines. Amid
   a paint, also a stopped one, it holds from the next assignment on. */
RD_API void rd_setElemWireMode(RDElement* element, int32_t no_hidden_edges, int32_t no_visible_edges);
/* Deletes an element, also from views. */
RD_API void rd_deleteElement(RDElement* element);
/* Deletes the part with this key. */
RD_API void rd_deleteSubElement(RDElement* element, uintptr_t key);

/* Elements in views, assigned when they have ended. Flags: 1 hidden, 2 highlighted. Clip ids are lists that end with 0,
   the innermost clip first. They fit each clip set that has these clips in this order, with others too: {10, 0} also
   means what lies under clip 17 within 10. Null and an empty list fit all. */

/* The view shows its main list again; the functions below, and those of clips and lights, mean it. */
RD_API void rd_selectMainList(RDView* view);
/* The view shows its alternate list in place of the main one, from which it takes lights, clips and symbologies over;
   the functions below, and those of clips and lights, mean it. A clip that is pushed there stays as it was then, until
   it is defined anew while that list is selected. */
RD_API void rd_selectAltList(RDView* view);
/* Shows an element in the view, under the clips that are pushed. It takes the place of an earlier one with its id and
   its clips. What is removed and assigned again lies on top of all others: to undo a deletion in its place, hide the
   element with flag 1 and show it again. */
RD_API void rd_assignElementToView(RDView* view, RDElement* element, uint32_t flags);
/* Whether the view has an element with this id. */
RD_API int32_t rd_checkElementIDInView(RDView* view, uint32_t id, const uint32_t* clip_ids);
/* The elements with this id in the view, the first `maximum` of them; returns how many there are. */
RD_API int32_t rd_findElemHInView(RDView* view, uint32_t id, const uint32_t* clip_ids, uint32_t maximum,
                                  RDElement** elements);
/* Gives elements new flags, and returns 1 when it found any; the next whole paint shows them. */
RD_API int32_t rd_selectElementIDsInView(RDView* view, uint32_t count, const uint32_t* ids, const uint32_t* clip_ids,
                                         uint32_t flags);
/* Takes elements with this id out of the view; they stay in their cache. */
RD_API int32_t rd_removeElementIDFromView(RDView* view, uint32_t id, const uint32_t* clip_ids);

/* Clips and transforms hold for the elements that are assigned between rd_pushTransClip and rd_popTransClip; pushes
   nest. A definition is a chain of convex pieces, in the coordinates of these elements, before their transform; a point
   p is inside a plane when normal . p >= distance. Of an area that lies in a plane itself only the lines are left,
   unless its element reaches no farther. Lines with a width in units, finishes, dash lengths or a texture end at the
   plane, wherever their middle runs; others stay whole beside it where their middle is inside. Null clips nothing. What
   a clip takes away casts no shadow.
   Solids are open where a clip cuts them: the host adds the cut faces, shapes in the plane of the cut that are assigned
   outside the clip. Where these have edges, leave out those of the cut with view attribute 0x40. A hatch shows on them
   in every display as an rd_defineGeometryTexture in an rd_defineGeometryMapping, under mode flag 16. One element is
   shown in many places with a transform for each:
     rd_defineTransClip(view, id, 0, place, 0, 0);
     rd_pushTransClip(view, id), rd_assignElementToView(view, bolt, 0), rd_popTransClip(view);
   This keeps what lies below z = 1.2:
     ClipDefinitionPiece* piece = calloc(1, sizeof *piece + sizeof *piece->planes);
     piece->count = 1, piece->planes[0].normal[2] = -1, piece->planes[0].distance = -1.2; */
typedef struct ClipDefinitionPlane {
  double normal[3];
  double distance;
  uint32_t shared; /* not 0: a neighbouring piece lies behind a part of this plane */
} ClipDefinitionPlane;
typedef struct ClipDefinitionPiece {
  int32_t count;
  const struct ClipDefinitionPiece* next;
  RD_EXTENSION ClipDefinitionPlane planes[];
} ClipDefinitionPiece;

/* Changes only the planes of a clip that rd_defineTransClip has made. */
RD_API void rd_defineClip(RDView* view, uint32_t id, const ClipDefinitionPiece* definition);
/* Gives a clip that rd_defineTransClip has made the shapes of an element, as rd_defineTransClipFill does. */
RD_API void rd_defineClipFill(RDView* view, uint32_t id, RDElement* element);
/* A transform and a clip under an id; defined anew, they change for all that was assigned under them. With a frame mode
   other than 0 the transform's rotation and scale replace those of the clips around it, and what lies under it always
   faces the eye; transforms within it still move along the axes of the world. `depth_offset` lifts what is flat (2-D
   elements). So, with mode 1, labels keep their shape in a long section whose heights the root transform stretches. */
RD_API void rd_defineTransClip(RDView* view, uint32_t id, int32_t frame_mode, const double* transform,
                               double depth_offset, const ClipDefinitionPiece* definition);
/* rd_defineTransClip that clips like a window in a screen: it leaves what is seen where the shapes of the element would
   be. */
RD_API void rd_defineTransClipFill(RDView* view, uint32_t id, int32_t frame_mode, const double* transform,
                                   double depth_offset, RDElement* element);
/* Returns 0 for an id that was never defined, but pushes it too: it changes nothing until it is defined. */
RD_API int32_t rd_pushTransClip(RDView* view, uint32_t id);
/* Ends the clip that was pushed last. */
RD_API void rd_popTransClip(RDView* view);
/* Ends all clips that are pushed. */
RD_API void rd_popAll(RDView* view);
/* A transform of all elements that are assigned after it; defined anew, it changes for them. To have one later, begin
   with the identity: null stands for none, and leaves what is there under the last one. It pops all clips. The
   alternate list has one of its own. */
RD_API void rd_defineRootTransform(RDView* view, const double* transform);
/* Highlights what is assigned under a clip. */
RD_API int32_t rd_highlightTransClip(RDView* view, uint32_t id, int32_t on);
/* rd_defineTransClip and rd_pushTransClip in one, without an id, for what is drawn at once. Until it is popped, no
   clip with an id can be defined. */
RD_API void rdi_pushTransClip(RDView* view, int32_t frame_mode, const double* transform, double depth_offset,
                              const ClipDefinitionPiece* definition);
/* rd_defineTransClipFill and rd_pushTransClip in one, without an id, for what is drawn at once. */
RD_API void rdi_pushTransClipFill(RDView* view, int32_t frame_mode, const double* transform, double depth_offset,
                                  RDElement* element);
/* Whether a point, or a line through it, meets the current clip set between the near and the far side of the view. The
   shapes of an element clip nothing here, nor in the next two functions. */
RD_API int32_t rd_checkIntersectClipSet(RDView* view, const double* point, const double* direction);
/* The size of the buffer that rd_getCurrentClipSet needs. */
RD_API uint32_t rd_getSizeCurrentClipSet(RDView* view);
/* The current clip set as a union of convex pieces in the coordinates of the world, after all transforms, written into
   a buffer; returns the last piece, whose chain leads back to the first. */
RD_API ClipDefinitionPiece* rd_getCurrentClipSet(RDView* view, uint32_t size, void* buffer);

/* Symbology tables, for elements of rd_setMatSymbIndex. rd_matSymb fills the one that the view has selected. */

RD_API RDMultiMatTable* rd_createMultiMatTable(void);
RD_API void rd_deleteMultiMatTable(RDMultiMatTable* table);
/* Null selects the view's own. */
RD_API void rd_selectMultiMatTable(RDView* view, RDMultiMatTable* table);

/* Bounding ranges around groups of elements, for the time of a paint: minimum and maximum corner. */

/* 1: all of the group is in the view; 0: it may be; -1: leave it out. */
RD_API int32_t rdi_pushBoundingRange(RDView* view, const double* range);
/* rdi_pushBoundingRange for flat elements at this depth: x and y for each corner. */
RD_API int32_t rdi_pushBoundingRange2d(RDView* view, const double* range, double depth);
/* Ends the range that was pushed last. */
RD_API void rdi_popBoundingRange(RDView* view);
/* Ends all ranges that are pushed. */
RD_API void rdi_clearBoundingRange(RDView* view);

#endif
