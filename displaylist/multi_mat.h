// Symbologies by key, for elements that look different in different views.
#pragma once

#include <unordered_map>

#include "base/handles.h"
#include "displaylist/element.h"

struct RDMultiMatTable {
  std::unordered_map<SymbologyKey, const MatSymb*> entries;  // null: what has this key is not drawn

  // Returns the key: for 0 it is the handle of the symbology itself.
  SymbologyKey setEntry(SymbologyKey key, const MatSymb* symbology) {
    if (key == 0) key = reinterpret_cast<SymbologyKey>(symbology);
    entries[key] = symbology;
    return key;
  }
  // Where the key's symbology stands, or null when the table does not have the key.
  const MatSymb* const* find(SymbologyKey key) const {
    const auto found = entries.find(key);
    return found == entries.end() ? nullptr : &found->second;
  }
};

MultiMatTable* createMultiMatTable();
void deleteMultiMatTable(MultiMatTable* table);
void deleteAllMultiMatTables();
bool isLive(const MultiMatTable* table);
