/*
 * Serves small requests from chunks of 1000 words of 8 bytes and gives larger ones an allocation
 * of their own. A small request first looks in the bins for a free block, then cuts one off the
 * current chunk. Freed blocks join their free neighbours and return to the bins, until a whole
 * chunk is free and is deleted. Shared copies have a lock of their own, taken first because
 * keeping or leaving one calls `alloc` and `free`.
 */
#include "displaylist/generic_pool.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr int32_t smallest = 3;  // a free block holds its tags and two links
// 997 + 3 is just the 1000 words of a chunk, so a new chunk can take any small block and still
// keep the smallest free one in front.
constexpr int32_t largestSmall = 997;

// A block's own size stands in front of it and again above its end.
int16_t& endTag(auto* block, int32_t size) { return block[size].lower; }

[[noreturn]] void stomped() { throw "rd GenericPool stomped!"; }

}  // namespace

void* GenericPool::alloc(size_t bytes) {
  if (bytes > size_t(-1) / 2) throw std::bad_alloc();
  // Rounds up and adds one word for the tags: 17 bytes give 32 / 8 = 4 words; 1 byte gives 2,
  // raised to 3.
  const size_t words = std::max<size_t>((bytes + 15) / 8, smallest);
  std::lock_guard guard(lock_);
  if (words > largestSmall) {
    // `words` already counts one word of header and a LargeBlock has three, hence 2 more. Its
    // `zero` lies right before the payload, where `free` looks for tags.
    auto* block = static_cast<LargeBlock*>(::operator new((words + 2) * sizeof(Word)));
    *block = {large_, nullptr, 0};
    if (large_) large_->previous = block;
    large_ = block;
    return block + 1;
  }
  // A slightly larger block will do as well: it is handed out whole.
  for (size_t size = words; size < chunkWords && size - size / 16 <= words; ++size)
    if (bins_[size]) {
      // 100 words take a block of up to 106, since 106 - 6 = 100 but 107 - 6 = 101; below 15 words
      // just the exact size fits.
      auto* block = reinterpret_cast<Word*>(bins_[size]);
      unlinkFree(block);
      // Must follow `unlinkFree`, which finds the bin by the still positive size.
      block->own = static_cast<int16_t>(-block->own);
      endTag(block, -block->own) = block->own;
      return block + 1;
    }
  return carve(static_cast<int32_t>(words)) + 1;
}

void GenericPool::free(void* payload) {
  if (!payload) return;
  std::lock_guard guard(lock_);
  uint64_t tags;
  std::memcpy(&tags, static_cast<std::byte*>(payload) - sizeof tags, sizeof tags);
  if (tags != 0) return freeBlock(static_cast<Word*>(payload) - 1);
  LargeBlock* block = static_cast<LargeBlock*>(payload) - 1;
  (block->previous ? block->previous->next : large_) = block->next;
  if (block->next) block->next->previous = block->previous;
  ::operator delete(block);
}

void GenericPool::clear() {
  const std::scoped_lock guard(alikeLock_, lock_);
  newest_ = nullptr;
  while (current_) delete std::exchange(current_, current_->older);
  while (large_) ::operator delete(std::exchange(large_, large_->next));
  frontWords_ = 0;
  bins_.fill(nullptr);
}

const void* GenericPool::keepAlike(const void* records, size_t bytes) {
  std::lock_guard guard(alikeLock_);
  if (!newest_ || newest_->bytes != bytes || std::memcmp(newest_ + 1, records, bytes) != 0) {
    auto* const block = static_cast<Alike*>(alloc(sizeof(Alike) + bytes));
    *block = {1, uint32_t(bytes)};
    std::memcpy(block + 1, records, bytes);
    // `newest_` holds one use itself and each caller another: kept twice, a copy has 3 users, and
    // 2 once a different one follows.
    if (newest_) leave(newest_);
    newest_ = block;
  }
  ++newest_->users;
  return newest_ + 1;
}

void GenericPool::freeAlike(const void* kept) {
  if (!kept) return;
  std::lock_guard guard(alikeLock_);
  leave(static_cast<Alike*>(const_cast<void*>(kept)) - 1);
}

void GenericPool::leave(Alike* block) {
  if (--block->users == 0) free(block);
}

// Chunks are carved from their end; what is left in front always has room for a free block.
GenericPool::Word* GenericPool::carve(int32_t words) {
  // With 10 words in front, 7 can be cut and leave 3; 8 would leave 2, so a new chunk is opened.
  if (words + smallest > frontWords_) newChunk();
  frontWords_ -= words;
  Word* block = current_->words + frontWords_;
  *block = {static_cast<int16_t>(-words), 0, 0};
  endTag(block, words) = static_cast<int16_t>(-words);
  return block;
}

void GenericPool::newChunk() {
  auto* chunk = new Chunk;
  // Its size of 0 does not pass for a free neighbour, so no block joins past the end.
  chunk->words[chunkWords] = {};
  if (const int32_t front = std::exchange(frontWords_, 0); front > 0) {
    Word* block = current_->words;
    *block = {static_cast<int16_t>(-front), 0, 0};
    endTag(block, front) = static_cast<int16_t>(-front);
    freeBlock(block);
  }
  // Read only now: closing the old front may have freed that whole chunk and moved `current_` to
  // an older one.
  chunk->older = current_;
  chunk->newer = nullptr;
  if (current_) current_->newer = chunk;
  current_ = chunk;
  frontWords_ = chunkWords;
}

void GenericPool::freeBlock(Word* block) {
  // All tags are checked before one is changed.
  int32_t size = -block->own;
  if (size < 1 || size > chunkWords) throw "rd GenericPool error!";
  if (endTag(block, size) != -size) stomped();
  Word* upper = block + size;
  if (upper->own > 0 && endTag(upper, upper->own) != upper->own) stomped();
  Word* lower = block->lower > 0 ? block - block->lower : nullptr;
  if (lower && lower->own != block->lower) stomped();

  block->own = static_cast<int16_t>(size);  // a second free is told by this
  if (upper->own > 0) {
    unlinkFree(upper);
    size += upper->own;
  }
  if (lower) {
    unlinkFree(lower);
    size += lower->own;
    block = lower;
  }
  block->own = static_cast<int16_t>(size);
  endTag(block, size) = static_cast<int16_t>(size);
  if (size < chunkWords) return insertFree(block);

  // All 1000 words are free, so the block starts at the chunk's first member and shares its
  // address.
  auto* chunk = reinterpret_cast<Chunk*>(block);
  if (chunk->older) chunk->older->newer = chunk->newer;
  if (chunk->newer) {
    chunk->newer->older = chunk->older;
  } else {
    current_ = chunk->older;
    frontWords_ = 0;
  }
  delete chunk;
}

void GenericPool::insertFree(Word* word) {
  auto* block = reinterpret_cast<FreeBlock*>(word);
  FreeBlock*& head = bins_[word->own];
  block->previous = nullptr;
  block->next = head;
  if (head) head->previous = block;
  head = block;
}

void GenericPool::unlinkFree(Word* word) {
  auto* block = reinterpret_cast<FreeBlock*>(word);
  if (block->next) block->next->previous = block->previous;
  (block->previous ? block->previous->next : bins_[word->own]) = block->next;
}
