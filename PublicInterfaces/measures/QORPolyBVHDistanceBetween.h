#pragma once

#include <memory>

#include "QORPolyBVHMeasureBetween.h"

namespace Poly::Measures {

class MeasureGoal;

}  // namespace Poly::Measures

/// What the distances between two bodies have in common. They are taken between the elements that the trees
/// hold (triangles, bars of edges, or vertices), and all values are squared.
///
/// Where it does not matter which body comes first, exchanging the operands exchanges the two points exactly,
/// also when many pairs of points are equally good.
class QOR_EXPORT QORPolyBVHDistanceBetween : public QORPolyBVHMeasureBetween {
 public:
  using QORPolyBVHMeasureBetween::Run;
  /// Measures the distance. Returns S_OK even if there is nothing to be found, and E_FAIL if an operand is
  /// missing, empty or cannot be read.
  HRESULT Run() override;
  void Reboot() override;

  /// The points lie on the two bodies in their positions. When nothing was found the type is NoDistance and
  /// the points are the origin; each measure tells the value and the code that it answers then.
  HRESULT GetResult(double& value, QORMathPoint& first, QORMathPoint& second,
                    DistanceType& type) const override;
  /// Gives the face, edge or vertex on which each point lies; null if nothing was found.
  HRESULT GetResultSupportCells(zul::SharedPtr<QORCellId>& first,
                                zul::SharedPtr<QORCellId>& second) const override;
  /// Gives the points as places on their bodies: vertices of a surface, points on a mesh or a curve, or free
  /// points. Both tell their position in the frame of the second tree. A point is null if nothing was found,
  /// and on a plane without end.
  HRESULT GetResultPolyPoints(zul::SharedPtr<QORIPolyPoint>& first,
                              zul::SharedPtr<QORIPolyPoint>& second) const override;
  /// Returns true if `a` is at least as good as `b`. A negative value stands for no result, and is never
  /// good.
  bool BetterMeasure(double a, double b) const override { return a >= 0 && b >= 0 && _sign * a <= _sign * b; }

 protected:
  enum Wanted { Smallest = 1, Largest = -1 };
  /// With a negative `valueOfNothing` the questions answer S_FALSE when nothing was found.
  QORPolyBVHDistanceBetween(Wanted wanted, double valueOfNothing, const QORTolerance& tolerance)
      : QORPolyBVHMeasureBetween(nullptr, tolerance), _sign(wanted), _valueOfNothing(valueOfNothing) {}

  bool HasResult() const { return _result != nullptr; }
  double GetSquareDistance() const;

  /// Open curves of that operand go on beyond their ends, and its flat faces are planes.
  bool _isFirstInfinite = false, _isSecondInfinite = false;

 private:
  friend class QORPolyFastMinimalDistance;
  friend class QORPolySetMeasureBetween;
  struct Result;

  /// Returns true if the operands may change places for the search.
  virtual bool IsReversible() const { return true; }
  /// Makes the goal of the search, for elements in the frame to which `fromWorld` leads. Returns null if no
  /// pair can have this distance.
  virtual std::unique_ptr<Poly::Measures::MeasureGoal> MakeGoal(const QORMathTransformation& fromWorld,
                                                                bool isReversed) const = 0;
  HRESULT GetCode() const { return _result || _valueOfNothing >= 0 ? S_OK : S_FALSE; }

  int _sign;  ///< times a value gives its cost
  double _valueOfNothing;
  bool _readsOnlyTriangles = false;
  std::shared_ptr<const Result> _result;  ///< never changed, so that copies of the measure may share it
};
