// While it lives, this thread reads and writes numbers with decimal points, whatever language the host has set.
#pragma once

#include <langinfo.h>
#include <locale.h>

class DecimalPoints {
 public:
  DecimalPoints() {
    if (*nl_langinfo(RADIXCHAR) == '.') return;
    own_ = newlocale(LC_NUMERIC_MASK, "C", duplocale(uselocale(nullptr)));
    if (own_) before_ = uselocale(own_);
  }
  ~DecimalPoints() {
    if (!own_) return;
    uselocale(before_);
    freelocale(own_);
  }
  DecimalPoints(const DecimalPoints&) = delete;

 private:
  locale_t own_ = nullptr, before_ = nullptr;
};
