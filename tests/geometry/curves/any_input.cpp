/*
 * Hands addAnyCurve to the shared check expectAnyInputIsHarmless, which decides the outcome.
 */
#include "tests/geometry/any_input.h"

TEST(Curves, TakeAnyInput) { expectAnyInputIsHarmless(addAnyCurve); }
