// What a view draws: entries, the clip sets above them, lights, bounding ranges and symbology.
#pragma once

#include <cstdint>
#include <memory>

#include "base/function_ref.h"
#include "base/handles.h"
#include "displaylist/cache.h"
#include "displaylist/clips.h"
#include "displaylist/entries.h"
#include "displaylist/multi_mat.h"
#include "resources/light.h"

struct DisplayList : EntrySlots {
  const std::shared_ptr<DisplayList> sourceList;  // of an alternate list: the main one, whose clips it knows too
  ClipTree clips{*this};
  LightList lights;
  MultiMatTable ownMultiMatTable;
  MultiMatTable* currentMultiMatTable = &ownMultiMatTable;
  std::shared_ptr<Cache> captureCache;  // receives what a capture paint draws
  std::shared_ptr<Cache> scratchCache;  // immediate elements
  std::shared_ptr<Cache> tileCache;     // where the host puts the tiles of images; repaints keep it
  std::shared_ptr<Cache> boundsCache;   // elements of temporary filled clips, which may stay over many paints

  explicit DisplayList(std::shared_ptr<DisplayList> source = nullptr);
  ~DisplayList();

  void reset();
  Pen& pen(const RDView& view);
  // The view no longer uses it.
  void forget(const RDView& view);
  // Brings up to date what is known of a group.
  void measure(EntryGroup& group);
  // These caches are made on first use.
  Cache& scratch();
  Cache& bounds();
  Cache& tiles();
};

// Visits every display list there is.
void forEachDisplayList(FunctionRef<void(DisplayList&)> visit);
// Whether some paint or capture still has to draw records that wait for their deletion.
bool elementsAreHeld();
// Frees what the host has deleted meanwhile once that is over.
void freeUnheldElements();
// An element that is known beside the lists. It becomes null when its record is freed, which another one may take.
std::shared_ptr<ElementRecord*> watch(ElementRecord* element);
// Take out of all lists what refers to records that are about to be freed: a chain marked so, or whatever is chosen.
void forgetElement(const ElementRecord* chain);
void forgetElements(FunctionRef<bool(const ElementRecord&)> gone);
// The same for these records of a cache, all that lists have of it.
void forgetElementsOf(const Cache& cache, EntrySlots::Records forEachRecord);
// How many entries all lists have.
size_t countEntries();
// Takes an element whose deletion waits out of what views show: only later passes, and captures, still have it.
void unlistElement(const ElementRecord* chain);
// Take out of the working slots alone what is chosen.
void forgetHeldElements(FunctionRef<bool(const ElementRecord&)> gone);
// Call it after a change of an element's ranges or flags: lists know them of groups of entries.
void changeGroupsOf(const ElementRecord* chain);
// What entries know of how their records lie to clips.
void forgetClipVisibility();
// Each of two records of an element takes the other's entries, or those of captures alone.
void exchangeRecords(ElementRecord* a, ElementRecord* b, bool capturesAlone = false);
