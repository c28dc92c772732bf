// How an element looks in the frame that is painted: its symbology, and the view mode that it was made in.
#pragma once

#include "paint/walk.h"

// The symbology that an element is drawn with, never null: merged with the highlight when asked, colour indices looked
// up.
const MatSymb* resolveSymbology(const RDDrawContext& context, const MatSymb* symbology, bool highlight);
// Makes it current; the back end is told before the next primitive.
void useSymbology(RDDrawContext& context, const MatSymb* symbology);
// That of an entry, highlighted or not.
void takeLooks(RDDrawContext& context, const DisplayEntry& entry);

// While it lives, every entry is drawn in the view mode that it was made in; then the view's own comes back.
class EntryModes {
 public:
  EntryModes(const Paint& paint, bool on);
  ~EntryModes();
  EntryModes(const EntryModes&) = delete;
  EntryModes& operator=(const EntryModes&) = delete;

 private:
  RDView& view_;
  const uint32_t asked_;
  bool on_;
};
