#pragma once

#include <memory>
#include <unordered_map>

#include "BVHMeasureBetweenLocal_BVHContent.h"
#include "BVHMeasureBetweenLocal_NodePair.h"
#include "QORBVHTree.h"
#include "QORIPolyPoint.h"
#include "QORMathTransformation.h"
#include "QORPolyBVHMeasureBetweenObserver.h"
#include "QORPolyCellId.h"
#include "QORSharedPtr.h"
#include "QORTolerance.h"

class QORSoftwareConfiguration;

/// A measure between two bodies, each given by its tree and a position: one of the distances, or the angle.
///
/// Set the operands, run, read the result; it stays until an operand is set or `Reboot` is called. The bodies
/// must not be edited as long as their trees are used. A measure serves one thread at a time; any number of
/// measures may share a tree.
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

  virtual ~QORPolyBVHMeasureBetween() = default;

  /// Without a position the body stands as its tree does. Each of these does a `Reboot` that the other
  /// operand survives. E_INVALIDARG, and nothing changes, without a tree or when a position is not finite.
  HRESULT SetOperands(QORBVHTree* first, QORBVHTree* second,
                      const QORMathTransformation* positionOfFirst = nullptr,
                      const QORMathTransformation* positionOfSecond = nullptr);
  HRESULT SetFirstOperand(QORBVHTree* tree, const QORMathTransformation* position = nullptr);
  HRESULT SetSecondOperand(QORBVHTree* tree, const QORMathTransformation* position = nullptr);
  /// Only what is at least as good as this value is looked for: the next runs are quicker and may find
  /// nothing. A value that is not above 0 is none.
  void ForceInitCeilingMeasure(double value) { _ceiling = value; }

  /// Decides about ties in trees that mix points, curves and surfaces. From the level
  /// QORZULVersionLevel_MeasureBetween_QSortOptim_CellConvergence on, a run goes on looking for simpler
  /// elements (points before curves before surfaces) that are as good but for rounding. With null, it does
  /// when the environment variable MeasureBetween_ForceQSortOptimization is set.
  void SetSoftwareConfiguration(const QORSoftwareConfiguration* configuration);
  /// Sets who hears of trees that cannot be read. The observer stays the caller's; null for none. Returns
  /// E_FAIL if there is one already.
  HRESULT SetObserver(QORPolyBVHMeasureBetweenObserver* observer);
  QORPolyBVHMeasureBetweenObserver* GetObserver() const { return _observer; }
  const QORTolerance& GetTol() const { return _tolerance; }
  /// Returns the elements at a leaf of a tree. They are read when they are first asked for, and stay until
  /// `Reboot`, which the tree has to live to see. The body stands where the tree has it, or else at
  /// `position`, and `relative` moves it on from there. A cell that is given is noted in the result. Null for
  /// any other node, and for a leaf without geometry.
  BVHMeasureBetweenLocal_BVHContent* GetContent(const QORBVHNodeConst* leaf, QORCellId* cell,
                                                const QORMathTransformation* position,
                                                const QORMathTransformation* relative);

  /// Sets the operands and runs.
  virtual HRESULT Run(QORBVHTree* first, QORBVHTree* second,
                      const QORMathTransformation* positionOfFirst = nullptr,
                      const QORMathTransformation* positionOfSecond = nullptr);
  /// Descends both trees at once, the most promising places first, by the steps that the measure defines
  /// below. E_FAIL when an operand is missing, empty or cannot be read.
  virtual HRESULT Run();
  /// Forgets operands, ceiling and result.
  virtual void Reboot();

  /// Gives the measured value, and a point on each operand.
  virtual HRESULT GetResult(double& value, QORMathPoint& first, QORMathPoint& second,
                            DistanceType& type) const = 0;
  /// Gives the faces, edges or vertices on which the points lie.
  virtual HRESULT GetResultSupportCells(zul::SharedPtr<QORCellId>& first,
                                        zul::SharedPtr<QORCellId>& second) const = 0;
  /// Gives the points as places on the bodies' surfaces and curves. For a measure that has none, both are
  /// null and the answer is S_FALSE.
  virtual HRESULT GetResultPolyPoints(zul::SharedPtr<QORIPolyPoint>& first,
                                      zul::SharedPtr<QORIPolyPoint>& second) const;
  /// Returns true if value `a` is at least as good as value `b`.
  virtual bool BetterMeasure(double a, double b) const = 0;

 protected:
  /// Returns a negative number if the first pair comes before the second.
  using NodePairComparator = int (*)(const BVHMeasureBetweenLocal_NodePair* first,
                                     const BVHMeasureBetweenLocal_NodePair* second);
  /// The comparator gives the order of the descent, in which better keys have to come first. With null, it
  /// follows from `BetterMeasure`.
  QORPolyBVHMeasureBetween(NodePairComparator comparator, const QORTolerance& tolerance)
      : _comparator(comparator), _tolerance(tolerance) {}
  QORPolyBVHMeasureBetween(const QORPolyBVHMeasureBetween&) = default;
  QORPolyBVHMeasureBetween& operator=(const QORPolyBVHMeasureBetween&) = default;

  // What `Run` has to know of a measure. One that brings a `Run` of its own needs none of this.
  //
  // Volumes and contents come in one frame, that of the second tree, so the relative placement is always
  // null. Values are compared by `BetterMeasure` alone.
  using Content = BVHMeasureBetweenLocal_BVHContent;

  /// Returns the value that the search starts with: one that is no better than anything it can find in the
  /// two volumes.
  virtual double InitCeilingMeasure(const QORPolyBoundingVolume* first, const QORPolyBoundingVolume* second,
                                    const QORMathTransformation* relative);
  /// Returns a value that is at least as good as that of any pair of elements in the two volumes. If it is
  /// negative for the whole trees, there is nothing to measure.
  virtual double BoundingVolumeToBoundingVolumeMeasure(const QORPolyBoundingVolume* first,
                                                       const QORPolyBoundingVolume* second,
                                                       const QORMathTransformation* relative);
  /// Measures all pairs of elements of two contents. If one is better than the ceiling, the measure keeps it
  /// and its value becomes the ceiling. A failure ends the run.
  virtual HRESULT ElementToElementMeasure(const Content* first, const Content* second, double& ceiling);

  struct Operand {
    zul::SharedPtr<QORBVHTree> tree;
    QORMathTransformation position;
  };
  Operand _first, _second;
  double _ceiling = -1;  ///< not above 0: none
  bool _convergesOnCells = false;

 private:
  void Replace(Operand first, Operand second);

  /// Copies of a measure read what they need again.
  struct Contents {
    Contents() = default;
    Contents(const Contents&) {}
    Contents& operator=(const Contents&) {
      byLeaf.clear();
      return *this;
    }
    std::unordered_map<const QORBVHNodeConst*, std::unique_ptr<Content>> byLeaf;
  };

  Contents _contents;
  NodePairComparator _comparator;  ///< may be null
  QORTolerance _tolerance;
  QORPolyBVHMeasureBetweenObserver* _observer = nullptr;
};
