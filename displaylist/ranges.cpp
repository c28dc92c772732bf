#include "displaylist/ranges.h"

BoundingRangeRecord* RangeStack::push() {
  BoundingRangeRecord* range = pool_.take();
  range->next = top_;
  return top_ = range;
}
void RangeStack::pop() {
  if (top_) pool_.giveBack(std::exchange(top_, top_->next));
}
void RangeStack::clear() {
  top_ = nullptr;
  pool_.clear();
}
