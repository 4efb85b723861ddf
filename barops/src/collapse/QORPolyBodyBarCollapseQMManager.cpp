/*
 * Gives bars a record of squared length and quadric error, by which they are ordered. ComputeData
 * fills the record for the place that the properties allow, and Compare and GetRank read it.
 * FreeData hands the record on to a later bar.
 */
#include "QORPolyBodyBarCollapseQMManager.h"

#include <limits>

#include "MeshPositions.h"

using Manager = QORPolyBodyBarCollapseQMManager;

namespace {

/// An error below this share of the bar's squared length counts as none.
constexpr double NegligibleShare = 1.52587890625e-5;

}  // namespace

double Manager::GetLastCost(const Bar_Data& bar) const {
  const double cost = _computer->GetLastCost();
  // At a squared length of 4, an error under about 0.000061 becomes 0, and such bars are then
  // ordered by length.
  return BarSquareLength(bar) * NegligibleShare > cost ? 0 : cost;
}

HRESULT Manager::ComputeData(Bar_Data& bar) {
  // A deque leaves its elements in place when it grows at the end, so the pointers that bars hold
  // stay valid.
  if (_free.empty()) _free.push_back(&_records.emplace_back());
  Record& record = *_free.back();
  _free.pop_back();
  bar.data.pointer = &record;
  record = {BarSquareLength(bar), 0};

  bool keepFirst = true, isEligible = true;
  double ratio = 0.5;
  QORMathPoint point;
  if (!_properties || !_properties->ComputeProperties(bar, keepFirst, ratio, isEligible, point))
    return E_FAIL;
  // The cost stays at the 0 set above, so among the bars with a record this one is ordered by its
  // length.
  if (!isEligible) return S_OK;

  QORPolyFace* face;
  int first, second;
  if (FAILED(bar.GetFirstFaceInformation(face, first, second)) ||
      FAILED(_computer->CalculatePoint(bar, ratio, *face, BarOps::MeshPositions(*face->GetMesh()), point)))
    return E_FAIL;
  record.cost = GetLastCost(bar);
  return S_OK;
}

void Manager::FreeData(const Bar_Data& bar) {
  // The bar keeps its pointer, so freeing it twice would lend one record to two bars.
  if (bar.data.pointer) _free.push_back(static_cast<Record*>(bar.data.pointer));
}

int Manager::Compare(const Bar_Data* a, const Bar_Data* b) const {
  const Record *const ofA = RecordOf(a), *const ofB = RecordOf(b);
  if (!ofA || !ofB) return BarOps::CompareNumbers(ofA != nullptr, ofB != nullptr);
  return BarOps::CompareNumbers(std::pair(ofA->cost, ofA->squareLength),
                                std::pair(ofB->cost, ofB->squareLength));
}

double Manager::GetRank(const Bar_Data& bar) const {
  // Bars without cost are many, so their length goes into the rank, below 0.
  const Record* const record = RecordOf(&bar);
  if (!record || (record->squareLength == 0 && record->cost == 0))
    return -std::numeric_limits<double>::infinity();
  // Squared lengths of 0.25 and 4 give -4 and -0.25, so the shorter bar ranks lower, as in
  // Compare.
  return record->cost > 0 ? record->cost : -1 / record->squareLength;
}
