// Pairs the two halves of an edge that neighbouring faces share: records found by the positions of their ends.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <vector>

#include "base/vec.h"

constexpr uint64_t mixBits(uint64_t h) { return (h ^ h >> 32) * 0x9E3779B97F4A7C15u; }

// All bits of the coordinates count; adding 0 makes -0 and 0 the same.
inline uint64_t hashOfPoint(const Vec3f& p) {
  const auto bits = [](float f) { return uint64_t(std::bit_cast<uint32_t>(f + 0.0f)); };
  return mixBits(mixBits(bits(p.x) << 32 | bits(p.y)) + bits(p.z));
}

// A record has `first` and `second`, pointers to the ends of a directed edge; the positions outlive the table.
template <class Record>
class EdgeHash {
 public:
  EdgeHash() = default;
  explicit EdgeHash(std::pmr::memory_resource* memory) : buckets_(memory), nodes_(memory) {}

  // Empties the table and makes room for about `count` records.
  void resize(size_t count) {
    buckets_.assign(std::bit_ceil(count < 32 ? size_t(32) : count), None);
    nodes_.clear();
    free_ = None;
    size_ = 0;
  }
  size_t size() const { return size_; }

  // Of an edge between two points with these hashes. It differs with the direction: of many faces on one another each
  // is found at once.
  static uint32_t hash(uint64_t a, uint64_t b) { return uint32_t(mixBits(mixBits(a) + b) >> 32); }
  static uint32_t hash(const Vec3f& a, const Vec3f& b) { return hash(hashOfPoint(a), hashOfPoint(b)); }

  void push(const Record& record) { push(record, hash(*record.first, *record.second)); }
  void push(const Record& record, uint32_t hashOfEdge) {
    if (size_ >= buckets_.size()) grow();
    uint32_t i = free_;
    if (i == None) {
      i = uint32_t(nodes_.size());
      nodes_.push_back({record, 0, 0});
    } else {
      free_ = nodes_[i].next & ~Taken;
      nodes_[i].record = record;
    }
    Node& node = nodes_[i];
    node.hash = hashOfEdge;
    uint32_t& head = buckets_[node.hash & (buckets_.size() - 1)];
    node.next = head;
    head = i;
    ++size_;
  }

  // The newest record from b to a, the other half of the edge from a to b; null when there is none. It stays in its
  // place until the next push or resize.
  Record* peek(const Vec3f& a, const Vec3f& b) {
    uint32_t* link = linkTo(a, b, hash(b, a));
    return link ? &nodes_[*link].record : nullptr;
  }
  // The same, taken out of the table.
  Record* find(const Vec3f& a, const Vec3f& b) { return find(a, b, hash(b, a)); }
  Record* find(const Vec3f& a, const Vec3f& b, uint32_t hashOfOther) {
    uint32_t* link = linkTo(a, b, hashOfOther);
    if (!link) return nullptr;
    const uint32_t i = *link;
    *link = nodes_[i].next;
    nodes_[i].next = free_ | Taken;
    free_ = i;
    --size_;
    return &nodes_[i].record;
  }

  // Visits what is left, about in the order in which it came: neighbours are near each other.
  template <class Visit>
  void forEach(Visit visit) const {
    for (const Node& node : nodes_)
      if (!(node.next & Taken)) visit(node.record);
  }

 private:
  static constexpr uint32_t Taken = 1u << 31, None = Taken - 1;  // the first in the links of nodes taken out
  struct Node {
    Record record;
    uint32_t hash, next;
  };

  uint32_t* linkTo(const Vec3f& a, const Vec3f& b, uint32_t h) {
    if (buckets_.empty() || !(a == a) || !(b == b)) return nullptr;  // what is no number has no other half
    for (uint32_t* link = &buckets_[h & (buckets_.size() - 1)]; *link != None; link = &nodes_[*link].next) {
      const Node& node = nodes_[*link];
      if (node.hash == h && *node.record.first == b && *node.record.second == a) return link;
    }
    return nullptr;
  }

  // Twice the buckets; each chain is split in two that keep its order.
  void grow() {
    const size_t old = buckets_.size();
    buckets_.resize(old ? 2 * old : 32, None);
    for (size_t b = 0; b < old; ++b) {
      uint32_t* tail[2] = {&buckets_[b], &buckets_[b + old]};
      for (uint32_t i = buckets_[b]; i != None; i = nodes_[i].next) {
        uint32_t*& end = tail[(nodes_[i].hash & old) != 0];
        *end = i;
        end = &nodes_[i].next;
      }
      *tail[0] = *tail[1] = None;
    }
  }

  std::pmr::vector<uint32_t> buckets_;  // a power of two
  std::pmr::vector<Node> nodes_;
  uint32_t free_ = None;  // of nodes taken out
  size_t size_ = 0;
};
