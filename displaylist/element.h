// The records of an element: its range, its geometry and its symbology.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/handles.h"
#include "base/vec.h"
#include "displaylist/geom.h"

struct OpenElementState;

// Names a symbology in a multi-material table; the handle of a symbology is a key too.
using SymbologyKey = std::uintptr_t;

namespace ElementFlag {
enum : uint16_t {
  Open = 0x1,  // of the head while the element is open, and of the records that may have got something since
  TwoD = 0x2,
  SubElement = 0x4,
  OwnSymbology = 0x8,  // given with rd_setElemMatSymb
  Highlighted = 0x10,
  HasIcon = 0x20,
  Held = 0x40,  // in a working slot of a view
  DeletePending = 0x80,
  NoHiddenEdges = 0x100,  // in wireframe display; in force
  NoVisibleEdges = 0x200,
  WantNoHiddenEdges = 0x400,  // requested, in force from the next assignment on
  WantNoVisibleEdges = 0x800,
  WireMode = 0xF00,
  Listed = 0x1000,       // display entries or filled clips may refer to the record
  ListedApart = 0x2000,  // entries also under another id
  HasImage = 0x4000,     // whose tiles are asked for when it is drawn
  Free = 0x8000,         // given back, or about to be
};
}

// A box around an origin. Elements have one, and geometry that is drawn at once brings one.
struct RangeRecord {
  Vec3d origin;
  Vec3f rangeMin, rangeMax;  // relative to the origin
  RDGeom* geometry = nullptr;
  uint32_t id = 0;
  uint16_t flags = 0;

  // Minimum and maximum corner: six doubles, or four and a depth.
  void set3d(const double* range);
  void set2d(const double* range, double depth);
  // Around points, relative to the first one.
  void setFromPoints3d(size_t n, const Vec3d* points);
  void setFromPoints2d(size_t n, const Vec2d* points, double depth);
  // The same, without the points whose x is DBL_MAX: they break a line strip.
  void setFromLineStrip3d(size_t n, const Vec3d* points);
  void setFromLineStrip2d(size_t n, const Vec2d* points, double depth);

  // Takes in points relative to the origin.
  void growRange(size_t n, const Vec3f* points);
  void growRange(size_t n, const Vec2f* points);

  bool is2d() const { return flags & ElementFlag::TwoD; }
};

// One symbology of an element. The head record is the handle that the host has.
struct RDElement : RangeRecord {
  uint16_t changes : 12 = 0;          // counts what a range test may depend on
  uint16_t facesChanged : 1 = false;  // of a head: its meshes have not shared out their edges since
  uint16_t originSet : 1 = false;     // by a point: an empty text has none
  uint16_t captured : 1 = false;      // entries of captures may refer to it
  uint16_t hasAreas : 1 = false;      // it may hide what lies behind it; known once it is closed
  SymbologyKey symbologyKey = 0;
  const MatSymb* matSymb = nullptr;
  ElementRecord* next = nullptr;  // of the same element
  union {
    ElementRecord* hashNext = nullptr;
    ElementRecord* head;  // of a sub-element: the record that the host has
  };
  Cache* cache = nullptr;
  OpenElementState* builder = nullptr;  // while the element is open

  bool isOpen() const { return flags & ElementFlag::Open; }
  // Something is to be drawn from it, though the host changes or deletes it.
  bool isHeld() const { return captured || flags & ElementFlag::Held; }
  ElementRecord* handle() { return flags & ElementFlag::SubElement ? head : this; }
};
static_assert(sizeof(ElementRecord) <= 112);

// A point amid it, which lies there however the host says where the element is: the middle of its box may not.
Vec3f middleOf(const ElementRecord& element);

// All records of an element from its head on: for (ElementRecord& record : records(head)).
template <class Record>
class RecordRange {
 public:
  struct Iterator {
    Record* record;
    Record& operator*() const { return *record; }
    Iterator& operator++() {
      record = record->next;
      return *this;
    }
    bool operator==(const Iterator&) const = default;
  };
  explicit RecordRange(Record* head) : head_(head) {}
  Iterator begin() const { return {head_}; }
  Iterator end() const { return {nullptr}; }

 private:
  Record* head_;
};
inline RecordRange<ElementRecord> records(ElementRecord* head) { return RecordRange<ElementRecord>(head); }
inline RecordRange<const ElementRecord> records(const ElementRecord* head) {
  return RecordRange<const ElementRecord>(head);
}
