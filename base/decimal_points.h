// While it lives, this thread reads and writes numbers with decimal points, whatever language the host has set.
#pragma once

class DecimalPoints {
 public:
  DecimalPoints();
  ~DecimalPoints();
  DecimalPoints(const DecimalPoints&) = delete;

 private:
  void *own_ = nullptr, *before_ = nullptr;  // of the system
};
