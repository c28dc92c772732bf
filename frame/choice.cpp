#include "frame/choice.h"

bool isGivenUp(const RasterizerFacts& facts) {
  return facts.lossesInRow >= mostLosses || facts.lossesWithShadows >= mostLosses;
}

uint16_t chooseRasterizer(const RasterizerFacts& facts) {
  const bool software = facts.softwareForced || facts.inMemory || isGivenUp(facts) ||
                        facts.recentLosses >= mostLosses || facts.refusedSize;
  return software || !facts.device ? 1 : uint16_t(facts.device);
}

int32_t deviceKind(int32_t level, int32_t version) { return level >= 11 && version >= 11 ? 11 : 9; }
