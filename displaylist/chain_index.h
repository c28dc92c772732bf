// Finds the members of a long chain whose host asks for one after the other: a walk for each would take as long as the
// square of their number. The first ones are searched for all the same, which is quicker for a few.
#pragma once

#include <cstdint>
#include <new>
#include <optional>
#include <unordered_map>
#include <utility>

#include "base/function_ref.h"

// Each member has a key of its own. Whoever changes the chain in another way than told here has to forget it.
template <class Chain, class Key, class Member>
class ChainIndex {
 public:
  using Add = FunctionRef<void(Key, Member*)>;

  // Whether it can tell where the members of a chain lie; false while a search is good enough, or when a key comes
  // twice. `visit` calls what it is given with each member, and with what lies before the first one.
  bool knows(Chain chain, Member* before, FunctionRef<void(Add)> visit) {
    constexpr uint32_t quickerSearched = 16;
    if (chain != chain_) *this = {}, chain_ = chain;
    if (!before_.empty()) return true;
    if (++searches_ < quickerSearched) return false;
    searches_ = 0;
    bool unique = true;
    try {
      visit([&](Key key, Member* member) {
        unique = unique && before_.emplace(key, std::exchange(before, member)).second;
      });
    } catch (const std::bad_alloc&) { unique = false; }
    if (!unique) before_ = {};
    return !before_.empty();
  }
  void forget(Chain chain) {
    if (chain == chain_ && !before_.empty()) before_ = {};
  }

  // What lies before a member; nothing when the chain has none of this key.
  std::optional<Member*> before(Key key) const {
    const auto found = before_.find(key);
    return found == before_.end() ? std::nullopt : std::optional(found->second);
  }
  // A member goes; `behind` is the key of the next one, if there is any.
  void remove(Key key, std::optional<Key> behind) {
    const auto gone = before_.find(key);
    if (behind) before_.find(*behind)->second = gone->second;
    before_.erase(gone);
  }
  // Two keys take each other's members.
  void exchange(Key a, Key b) {
    auto ofA = before_.extract(a), ofB = before_.extract(b);  // their memory serves again
    if (ofA) ofA.key() = b, before_.insert(std::move(ofA));
    if (ofB) ofB.key() = a, before_.insert(std::move(ofB));
  }

 private:
  Chain chain_{};
  uint32_t searches_ = 0;  // since it knew them last
  std::unordered_map<Key, Member*> before_;
};
