#include "displaylist/multi_mat.h"

#include <memory>
#include <mutex>

#include "displaylist/display_list.h"

namespace {

struct Tables {
  std::mutex lock;
  std::unordered_map<const MultiMatTable*, std::unique_ptr<MultiMatTable>> live;
};

Tables& tables() {
  static auto& t = *new Tables;  // a host may delete its tables when the program ends
  return t;
}

}  // namespace

MultiMatTable* createMultiMatTable() {
  auto table = std::make_unique<MultiMatTable>();
  MultiMatTable* handle = table.get();
  std::lock_guard guard(tables().lock);
  tables().live.emplace(handle, std::move(table));
  return handle;
}

bool isLive(const MultiMatTable* table) {
  std::lock_guard guard(tables().lock);
  return tables().live.contains(table);
}

void deleteMultiMatTable(MultiMatTable* table) {
  if (!isLive(table)) return;
  forEachDisplayList([=](DisplayList& list) {
    if (list.currentMultiMatTable == table) list.currentMultiMatTable = &list.ownMultiMatTable;
  });
  std::lock_guard guard(tables().lock);
  tables().live.erase(table);
}

void deleteAllMultiMatTables() {
  forEachDisplayList([](DisplayList& list) { list.currentMultiMatTable = &list.ownMultiMatTable; });
  std::lock_guard guard(tables().lock);
  tables().live.clear();
}
