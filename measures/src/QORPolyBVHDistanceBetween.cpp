/*
 * Finds the best pair of points between two placed trees and keeps it until the next run or
 * reboot. Run may exchange the operands, moves both into a common frame and asks MakeGoal what to
 * look for. A record is then filled, either by the direct search for closest triangles or by the
 * general one over two measured trees. It is turned back to the caller's order and stored with its
 * way to the world, from which the getters work; without a result they give null or default
 * values.
 */
#include "QORPolyBVHDistanceBetween.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "BVHMeasureBetweenLocal_CreatePolyPoint.h"
#include "FindBestPair.h"
#include "FindClosestTriangles.h"
#include "SmallestDistance.h"

using namespace Poly::Measures;

namespace {

using Record = BVHMeasureBetweenLocal_DistanceRecord;

/// The two positions seen from the frame in which distances are taken: that of the second body, where its
/// points keep all their digits, or the world when the second position does not keep lengths.
struct CommonFrame {
  QORMathTransformation fromWorld, toWorld, first, second;

  CommonFrame(const QORMathTransformation& positionOfFirst, const QORMathTransformation& positionOfSecond) {
    QORMathTransformation inverse;
    const QORMath3x3Matrix& matrix = positionOfSecond.GetMatrix();
    // Only the matrix is inverted here, as the shift is handled separately below. When this fails,
    // both positions are used as they are, and toWorld and fromWorld stay the identity.
    if (!positionOfSecond.IsIsometry() || FAILED(QORMathTransformation(matrix, {}).ComputeInverse(inverse))) {
      first = positionOfFirst, second = positionOfSecond;
      return;
    }
    toWorld = positionOfSecond;
    // Undoes x -> M * x + t, which gives inverse * x - inverse * t.
    fromWorld = {inverse.GetMatrix(), -(inverse * positionOfSecond.GetVector())};
    // The difference comes first: both bodies may be far away.
    const QORMathVector shift = inverse * (positionOfFirst.GetVector() - positionOfSecond.GetVector());
    // For equal matrices the product with the inverse is skipped, since rounding could make it
    // differ slightly from the identity. Bodies at 1000000 and 1000003 along x, not turned, are
    // then just 3 apart.
    if (positionOfFirst.GetMatrix() == matrix)
      first = QORMathTransformation(shift);
    else
      first = {inverse.GetMatrix() * positionOfFirst.GetMatrix(), shift};
  }
};

/// Puts two placed trees in an order that does not depend on which of them was given first. One that is not
/// moved comes last, so that the search keeps the coordinates of the world.
bool ComesBefore(const QORBVHTree& a, const QORMathTransformation& positionOfA, const QORBVHTree& b,
                 const QORMathTransformation& positionOfB) {
  if (positionOfA != positionOfB) {
    if (positionOfA == QORMathTransformation()) return false;
    if (positionOfB == QORMathTransformation()) return true;
    double ofA[12], ofB[12];
    positionOfA.GetCoefficients(ofA), positionOfB.GetCoefficients(ofB);
    return std::ranges::lexicographical_compare(ofA, ofB);
  }
  const auto itemsOfA = a.GetItems(*a.GetRoot()), itemsOfB = b.GetItems(*b.GetRoot());
  // The tree with fewer items comes first. A tree compared with itself gives false, without going
  // through its items.
  if (&a == &b || itemsOfA.size() != itemsOfB.size()) return itemsOfA.size() < itemsOfB.size();
  const auto getKey = [](const QORBVHItem& item) {
    const auto &low = item.box.low, &high = item.box.high;
    return std::tie(low[0], low[1], low[2], high[0], high[1], high[2], item.number);
  };
  // With the same number of items, boxes and then item numbers decide. If these agree too, the
  // result is false and the given order stays.
  return std::ranges::lexicographical_compare(itemsOfA, itemsOfB, {}, getKey, getKey);
}

}  // namespace

struct QORPolyBVHDistanceBetween::Result {
  Record record;
  QORMathTransformation toWorld;  ///< from the frame of the record
};

HRESULT QORPolyBVHDistanceBetween::Run() {
  // Cleared first, so that no early return leaves the result of an earlier run behind.
  _result.reset();
  if (!_first.tree || !_second.tree || !_first.tree->GetRoot() || !_second.tree->GetRoot()) return E_FAIL;
  const bool isReversed =
      IsReversible() && ComesBefore(*_second.tree, _second.position, *_first.tree, _first.position);
  const Operand &a = isReversed ? _second : _first, &b = isReversed ? _first : _second;
  const CommonFrame frame(a.position, b.position);
  const std::unique_ptr<MeasureGoal> goal = MakeGoal(frame.fromWorld, isReversed);
  // Without a goal there is nothing to measure. That is no failure of the run, but no result is
  // stored either.
  if (!goal) return S_OK;

  const auto getOptions = [this](bool isFirst) -> MeasuredTree::Options {
    return {.isEndless = isFirst ? _isFirstInfinite : _isSecondInfinite,
            .flatness = GetTol().GetResolution(),
            .onlyTriangles = _readsOnlyTriangles,
            .observer = GetObserver()};
  };
  // A positive ceiling sets the cost at which the record starts; otherwise it starts at infinity.
  Record record(_ceiling > 0 ? _sign * _ceiling : HUGE_VAL, GetTol().GetLengthEpsilon());
  const bool isPlain =
      dynamic_cast<const SmallestDistance*>(goal.get()) && !_isFirstInfinite && !_isSecondInfinite;
  HRESULT result = S_OK;
  // When the direct search is not possible or returns false, the measured trees are built.
  if (!isPlain ||
      !FindClosestTriangles({*a.tree->GetRoot(), frame.first}, {*b.tree->GetRoot(), frame.second}, record)) {
    // The options are chosen by the caller's order: after an exchange, a is the caller's second
    // operand and needs that one's setting.
    MeasuredTree first(*a.tree, frame.first, getOptions(!isReversed));
    MeasuredTree second(*b.tree, frame.second, getOptions(isReversed));
    result = FindBestPair(first, second, *goal, record, _convergesOnCells);
  }
  if (FAILED(result) || !record.HasDistance()) return result;
  // Has to come before storing, because the getters take the record's first side for the caller's
  // first operand.
  if (isReversed) record.Reverse();
  _result = std::make_shared<Result>(Result{record, frame.toWorld});
  return S_OK;
}

void QORPolyBVHDistanceBetween::Reboot() {
  _result.reset();
  QORPolyBVHMeasureBetween::Reboot();
}

double QORPolyBVHDistanceBetween::GetSquareDistance() const {
  // Costs are squares that may carry a minus sign, as for the largest distance: a cost of -29 is
  // given as 29.
  return _result ? std::abs(_result->record.GetCost()) : _valueOfNothing;
}

HRESULT QORPolyBVHDistanceBetween::GetResult(double& value, QORMathPoint& first, QORMathPoint& second,
                                             DistanceType& type) const {
  // All arguments are filled even when there is no result; the points are then default ones and
  // the type is NoDistance.
  value = GetSquareDistance();
  first = _result ? _result->toWorld * _result->record.GetFirst().point : QORMathPoint();
  second = _result ? _result->toWorld * _result->record.GetSecond().point : QORMathPoint();
  type = _result ? _result->record.GetType() : NoDistance;
  return GetCode();
}

HRESULT QORPolyBVHDistanceBetween::GetResultSupportCells(zul::SharedPtr<QORCellId>& first,
                                                         zul::SharedPtr<QORCellId>& second) const {
  const auto makeId = [](const Record::Side& side) {
    return zul::SharedPtr<QORCellId>::Attach(QORCellId::New(side.attribute->GetOwnerCell()));
  };
  first = _result ? makeId(_result->record.GetFirst()) : nullptr;
  second = _result ? makeId(_result->record.GetSecond()) : nullptr;
  return GetCode();
}

HRESULT QORPolyBVHDistanceBetween::GetResultPolyPoints(zul::SharedPtr<QORIPolyPoint>& first,
                                                       zul::SharedPtr<QORIPolyPoint>& second) const {
  first = second = nullptr;
  if (!_result) return GetCode();
  QORMathTransformation toSecond;  // stays the identity where the record has that frame already
  // Both points are wanted in the frame of the second operand. After an exchange the record can be
  // in that of the first, so its points go through the world and back by the inverse of the second
  // position.
  if (_result->toWorld != _second.position && SUCCEEDED(_second.position.ComputeInverse(toSecond)))
    toSecond = toSecond * _result->toWorld;
  first = BVHMeasureBetweenLocal_CreatePolyPoint(_result->record.GetFirst(), toSecond);
  second = BVHMeasureBetweenLocal_CreatePolyPoint(_result->record.GetSecond(), toSecond);
  return S_OK;
}
