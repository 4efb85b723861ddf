#pragma once

#include <atomic>
#include <memory>

#include "QORIPolyCurveIterator.h"
#include "QORIPolyMesh.h"
#include "QORPolyBVHDescentSelf.h"
#include "QORPolyBodySimpleClashFaceEdgeIterator.h"
#include "QORPolySelfCheckSettings.h"
#include "QORTolerance.h"

/// Tests the triangles of couples of nodes of one body's tree against each other: first for intersections,
/// then, on request, for what is too close. What neighbours have in common, a corner or a bar that is one in
/// the body, is no intersection, and neighbours are never too close.
///
///     QORPolyBVHDescentSelf descent(tree);
///     QORPolyIntersectionChecker checker(descent.FindCouples(), QORGetDefaultTolerance());
///     const int findings = checker.Check();
///
/// Whether triangles meet is decided exactly, by their coordinates alone.
class QOR_EXPORT QORPolyIntersectionChecker : public QORPolySelfCheckSettings {
 public:
  using Couple = QORPolyBVHDescentSelf::Couple;
  enum Option {
    AnyIntersection = 0,   ///< ends with the first one and reports nothing
    AllIntersections = 1,  ///< the others find and report these, too
    Clearance = 2,         ///< pairs closer than the clearance as well, of faces that neither meet nor touch
    Curves = 4,            ///< makes the curves along which the body meets itself
    Outlines = 8,  ///< with `Clearance`: also of faces that meet, and pairs of faces get the outlines of
                   ///< these triangles
  };
  enum Finding { Intersection = 1, TooClose = 2 };

  /// What a check found out about two faces, or a face and itself.
  struct QOR_EXPORT CoupleData {
    enum State {
      Apart = 0,
      Touching = 1,
      Intersecting = 2,
      TooClose = 3
    };                    ///< a touch is a tolerated intersection
    State state = Apart;  ///< the highest that was found: faces that meet can be too close elsewhere
    int nbIntersectionExaminations = 0, nbContactExaminations = 0;  ///< couples of their leaves

    /// How many couples were ever tested in this process, for intersections and for contacts.
    static std::atomic<int> nbintersectglobal, nbcontactglobal;
    /// What the timer read after each of the two passes of the last check; 0 without one.
    static std::atomic<double> intersecttime, contacttime;
  };
  /// The face with the lower index comes first.
  using MapOfCouplesToData = Poly::Map<std::pair<const QORPolyFace*, const QORPolyFace*>, CoupleData>;

  /// The stack has to outlive the checker. Each check reads it until it is finished, and rewinds it. Nodes
  /// that hold no triangles are passed over. The checker works on one thread until `ForceNumberOfThreads`
  /// allows more.
  QORPolyIntersectionChecker(QORPolyBVHNodePairStack& couples, const QORTolerance& tolerance)
      : _stack(&couples), _tolerance(tolerance) {
    _nbThreads = 1;
  }
  /// Couples of leaves, as QORPolyBVHDescentSelf::FindCouples gives them.
  QORPolyIntersectionChecker(std::vector<Couple> couples, const QORTolerance& tolerance,
                             const QORPolySelfCheckSettings& settings = {})
      : QORPolySelfCheckSettings(settings), _couples(std::move(couples)), _tolerance(tolerance) {}

  /// Bits of Option.
  void SetCheckerOptions(int options) { _options = options; }
  void ComputeCurves() { _options = Curves; }  ///< in place of all other options
  /// The couples have to reach as far. Below 0, as at first, twice the contact tolerance stands in.
  void SetClearance(double clearance) { _clearance = clearance; }
  void SetContactTolerance(double tolerance) { _contactTolerance = tolerance; }
  /// Lets triangles meet in any way that involves a vertex on the border of one of their meshes.
  void DiscardEdgeTriangles() { _tolerated = EdgeTriangles; }
  /// Faces that need no test against themselves. Not owned; null for none.
  void SetSetOfValidFaces(const QORSetOfPtr* faces) { _validFaces = faces; }
  /// The descent that each check has to run first to fill the stack. Not owned; null for none.
  void CouplesComputerToCallBack(QORPolyBVHDescentSelf* descent) { _descent = descent; }
  /// Called before and after each pass; either may be null.
  void SetTimerCallbacks(void (*start)(), double (*read)()) { _startTimer = start, _readTimer = read; }

  /// Bits of Finding, or E_ABORT when it was stopped; what it has found by then is there all the same. With
  /// `faces`, indices from 1, only couples in which one of them takes part. Can be repeated.
  int Check(const QORSetOfInt* faces = nullptr);

  /// Null when there are none. The caller gets them; a second call gives null.
  std::unique_ptr<QORIPolyCurveIterator> GetCurves() { return std::move(_outputs.curves); }
  /// Copies of the triangles that are too close, two a pair; null when there are none.
  zul::SharedPtr<QORIPolyMesh> GetTriangles() const { return _outputs.triangles; }
  /// The pairs of faces, perhaps of a face with itself, that meet (Clash) or are too close somewhere
  /// (TooClose), whether they also meet or not; null when there are none, and with `AnyIntersection`. With
  /// `AllIntersections` and `Curves` together each pair has its own curves, with `Outlines` these as well.
  zul::SharedPtr<QORPolyBodySimpleClashFaceEdgeIterator> GetCouples() const { return _outputs.faceCouples; }
  /// All pairs of faces that the last check looked at. The tree must still be there.
  MapOfCouplesToData GetMapOfCouplesToData() const;

 private:
  class Examination;
  struct Outputs {
    std::unique_ptr<QORIPolyCurveIterator> curves;
    zul::SharedPtr<QORIPolyMesh> triangles;
    zul::SharedPtr<QORPolyBodySimpleClashFaceEdgeIterator> faceCouples;
    MapOfCouplesToData states;        ///< of the faces that are not apart
    std::vector<Couple> examined[2];  ///< in each pass
  };

  double GetClearance() const { return _clearance >= 0 ? _clearance : 2 * std::max(_contactTolerance, 0.0); }
  void ReadStack();
  std::vector<Couple> SelectCouples(const QORSetOfInt* faces) const;

  QORPolyBVHNodePairStack* _stack = nullptr;
  QORPolyBVHDescentSelf* _descent = nullptr;
  std::vector<Couple> _couples;
  QORTolerance _tolerance;
  int _options = AnyIntersection;
  double _clearance = -1.0, _contactTolerance = 0.0;
  const QORSetOfPtr* _validFaces = nullptr;
  void (*_startTimer)() = nullptr;
  double (*_readTimer)() = nullptr;
  Outputs _outputs;
};
