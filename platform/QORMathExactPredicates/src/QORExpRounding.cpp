/*
 * Holds the floating-point environment at round-to-nearest for the object's lifetime, then puts
 * back the mode that the constructor found.
 */
#include "QORExpRounding.h"

#include <cfenv>

QORExpRounding::QORExpRounding() : _callersMode(std::fegetround()) {
  if (_callersMode != FE_TONEAREST) _SetNearestMode();
}

QORExpRounding::~QORExpRounding() {
  if (std::fegetround() != _callersMode) std::fesetround(_callersMode);
}

int QORExpRounding::_GetRoundingMode() { return std::fegetround() - FE_TONEAREST; }

void QORExpRounding::_SetNearestMode() { std::fesetround(FE_TONEAREST); }
