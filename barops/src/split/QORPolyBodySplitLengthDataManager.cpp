/*
 * Ranks bars by square length and picks where to cut them.
 */
#include "QORPolyBodySplitLengthDataManager.h"

#include <cmath>

using LengthManager = QORPolyBodySplitLengthDataManager;

HRESULT LengthManager::ComputeData(Bar_Data& bar) {
  bar.data.value = BarSquareLength(bar);
  return S_OK;
}

int LengthManager::Compare(const Bar_Data* a, const Bar_Data* b) const {
  return a && b ? BarOps::CompareNumbers(a->data.value, b->data.value) : 0;
}

// Bars whose squares differ by no more than a 1e-13 part of the larger count as equal, as does a
// missing bar.
int LengthManager::TolCompare(const Bar_Data* a, const Bar_Data* b) const {
  constexpr double RelativeTolerance = 1e-13;
  if (!a || !b) return 0;
  const double tolerance = RelativeTolerance * std::max(a->data.value, b->data.value);
  return b->data.value - tolerance > a->data.value ? -1 : a->data.value > b->data.value + tolerance;
}

double LengthManager::ComputeBestSplitRatio(const Bar_Data& bar) {
  if (_splitInTheMiddle) return 0.5;
  // With a limit of 1, a bar of length 4.5 needs 5 pieces and is cut at 2 / 5 = 0.4.
  const double nbPieces = std::ceil(std::sqrt(bar.data.value / _squareLength));
  return nbPieces >= 2 && std::isfinite(nbPieces) ? std::floor(nbPieces / 2) / nbPieces : 0.5;
}

QORPolyBodySplitRefiner::BarDataManager*
QORPolyBodySplitRefiner::BarDataManager::CreateSplitMiddleDataManager() {
  // The limit of 0 is not read, because the middle is returned first.
  return new LengthManager(0, true);
}
