#pragma once

#include <memory>

#include "QORBVHTree.h"
#include "QORIPolyPoint.h"
#include "QORMathTransformation.h"
#include "QORPolyCellId.h"
#include "QORSharedPtr.h"
#include "QORTolerance.h"

class MeasureGoal;
struct BestPair;

/// A measure between the elements (triangles, bars of edges, or vertices) of two bodies, each given by its
/// tree and a position. The measures that derive from it say what they look for.
///
/// All values are squared distances. Set the operands, run, read the result; it stays until an operand is set
/// or `Reboot` is called. The bodies must not be edited as long as their trees are used.
class QOR_EXPORT QORPolyBVHMeasureBetween {
 public:
  /// Between which kinds of elements a distance was found, the first operand's first.
  enum DistanceType {
    NoDistance = 0,
    PointPoint = 1,
    PointCurve = 2,
    CurvePoint = 3,
    CurveCurve = 4,
    PointSurface = 8,
    SurfacePoint = 9,
    CurveSurface = 16,
    SurfaceCurve = 17,
    SurfaceSurface = 32
  };

  virtual ~QORPolyBVHMeasureBetween();
  QORPolyBVHMeasureBetween(const QORPolyBVHMeasureBetween&) = delete;
  QORPolyBVHMeasureBetween& operator=(const QORPolyBVHMeasureBetween&) = delete;

  /// Without a position the body stands as its tree does. E_INVALIDARG, and nothing changes, without a tree.
  HRESULT SetOperands(QORBVHTree* first, QORBVHTree* second,
                      const QORMathTransformation* positionOfFirst = nullptr,
                      const QORMathTransformation* positionOfSecond = nullptr);
  HRESULT SetFirstOperand(QORBVHTree* tree, const QORMathTransformation* position = nullptr);
  HRESULT SetSecondOperand(QORBVHTree* tree, const QORMathTransformation* position = nullptr);
  /// Only what is at least as good as this value is looked for: the next run is quicker and may find nothing.
  /// Forgotten when an operand is set.
  void ForceInitCeilingMeasure(double value) { _ceiling = value; }

  HRESULT Run(QORBVHTree* first, QORBVHTree* second, const QORMathTransformation* positionOfFirst = nullptr,
              const QORMathTransformation* positionOfSecond = nullptr);
  /// S_OK as well when there is nothing to be found. E_FAIL when an operand is missing or empty.
  virtual HRESULT Run();

  /// The points lie on the two bodies in their positions. S_FALSE, and the value -1, when the last run found
  /// nothing.
  HRESULT GetResult(double& value, QORMathPoint& first, QORMathPoint& second, DistanceType& type) const;
  /// The faces, edges or vertices on which they lie.
  HRESULT GetResultSupportCells(zul::SharedPtr<QORCellId>& first, zul::SharedPtr<QORCellId>& second) const;
  /// The points as places on the bodies' surfaces and curves. Their positions are those in the bodies, before
  /// these are moved. Null on a line or plane without end.
  HRESULT GetResultPolyPoints(zul::SharedPtr<QORIPolyPoint>& first,
                              zul::SharedPtr<QORIPolyPoint>& second) const;

  /// Whether a value is at least as good as another one.
  bool BetterMeasure(double a, double b) const { return _sign * a <= _sign * b; }
  const QORTolerance& GetTol() const { return _tolerance; }
  /// Forgets operands, ceiling and result.
  void Reboot();

 protected:
  enum Wanted { Smallest = 1, Largest = -1 };
  QORPolyBVHMeasureBetween(Wanted wanted, const QORTolerance& tolerance);

  struct Operand {
    zul::SharedPtr<QORBVHTree> tree;
    QORMathTransformation position;
    bool isInfinite = false;  ///< its curves go on beyond their ends, and its flat faces are planes
  };
  Operand _first, _second;

  bool HasResult() const;
  double GetValue() const;  ///< -1 without result

 private:
  friend class QORPolySetMeasureBetween;
  /// For elements in a frame to which `fromWorld` leads.
  virtual std::unique_ptr<MeasureGoal> MakeGoal(const QORMathTransformation& fromWorld) const = 0;
  HRESULT Set(Operand& operand, QORBVHTree* tree, const QORMathTransformation* position);

  int _sign;  ///< times a value gives its cost
  QORTolerance _tolerance;
  double _ceiling = -1;  ///< not above 0: none
  std::unique_ptr<BestPair> _result;
  QORMathTransformation _resultToWorld;
};
