#include "frame/known_drivers.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <optional>
#include <string>

namespace {

using Version = std::array<int, 4>;

// The first word that the card's name has tells the maker.
constexpr struct Maker {
  const char* word;
  uint16_t bit;
  const char* name;
} makers[] = {{"NVIDIA", Driver::NVIDIA, "NVIDIA"},
              {"ATI", Driver::AMD, "AMD"},
              {"AMD", Driver::AMD, "AMD"},
              {"Intel", Driver::Intel, "Intel"},
              {"Matrox", Driver::Matrox, "Matrox"},
              {"Microsoft", Driver::Microsoft, "Microsoft"},
              {"", Driver::Unknown, "unidentified vendor"}};

constexpr Version any{};
constexpr struct Rule {
  uint16_t maker;
  const char* word;  // of the card's name
  Version from, below;
  uint16_t verdict;
} rules[] = {{Driver::NVIDIA, "", any, {8, 17, 12, 7533}, Driver::NotDeferred},
             {Driver::NVIDIA, "", {8, 17, 12, 8000}, {8, 17, 12, 8500}, Driver::NotDeferred},
             {Driver::NVIDIA, "Quadro", {8, 16, 11, 9100}, {8, 16, 11, 9178}, Driver::NotAtAll},
             {Driver::AMD, "", any, {6, 14, 10, 6525}, Driver::NotAtAll},
             {Driver::Intel, "3600 Series", any, any, Driver::NotAtAll}};

// Other forms than four numbers tell nothing.
std::optional<Version> read(std::string_view text) {
  Version v;
  const int found = std::sscanf(std::string(text).c_str(), "%d . %d . %d . %d", &v[0], &v[1], &v[2], &v[3]);
  return found == 4 ? std::optional(v) : std::nullopt;
}

}  // namespace

uint16_t judgeDriver(std::string_view card, std::string_view version, bool conformant) {
  const auto has = [card](const char* word) { return card.find(word) != card.npos; };
  const uint16_t maker = std::ranges::find_if(makers, has, &Maker::word)->bit;
  const std::optional<Version> v = read(version);
  uint16_t verdict = conformant ? maker : maker | Driver::NotAtAll;
  for (const Rule& rule : rules)
    if (rule.maker == maker && has(rule.word) && (rule.below == any || (v && *v >= rule.from && *v < rule.below)))
      verdict |= rule.verdict;
  return verdict;
}

const char* makerOf(uint16_t driver) {
  return std::ranges::find_if(
             makers, [driver](uint16_t bit) { return driver & bit; }, &Maker::bit)
      ->name;
}
