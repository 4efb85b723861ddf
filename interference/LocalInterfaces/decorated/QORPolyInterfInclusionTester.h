#pragma once

#include <optional>
#include <vector>

#include "PolySet.h"
#include "QORBVHAcceleratedPBRayFaceIntersectIterator.h"
#include "QORPolyInterfDecoratedPolyBody.h"
#include "QORPolyInterfDecoratedTriangle.h"
#include "QORPolyInterferenceWarning.h"

class QORPolyInterfFaceGroups;

/// Tells whether one of two bodies whose surfaces do not cross lies inside the other. It tests points of the
/// one that are away from where the two touch.
class QORPolyInterfInclusionTester {
 public:
  struct Options {
    bool checksWaterTightness = true;
    bool looksInsideOpenObjects = true;
    bool warnsOfSurfacic = false;
    bool isComplete = false;  ///< one point for each group of faces, not one for the body
  };
  /// Entry 0 is about the first body, entry 1 about the second.
  struct Inclusion {
    bool isInside[2] = {false, false};  ///< wholly, in the other one
    bool isPartial = false;             ///< some group of faces is inside
    QORPolyInterferenceWarning::WarningType asContainer[2] = {QORPolyInterferenceWarning::NoWarning,
                                                              QORPolyInterferenceWarning::NoWarning};
  };

  explicit QORPolyInterfInclusionTester(const Options& options) : _options(options) {}

  void SetBodies(QORPolyInterfDecoratedPolyBody& first, QORPolyInterfDecoratedPolyBody& second);
  /// The surfaces cross, so that neither body is inside.
  void MarkIntersection() { _intersect = true; }
  /// The two triangles touch.
  void RecordCouple(const QORPolyInterfDecoratedTriangle& first,
                    const QORPolyInterfDecoratedTriangle& second) {
    _touched[0].Insert(&first);
    _touched[1].Insert(&second);
  }
  bool IsCoupleRecorded(const QORPolyInterfDecoratedTriangle& first,
                        const QORPolyInterfDecoratedTriangle& second) const {
    return _touched[0].Contains(&first) && _touched[1].Contains(&second);
  }
  /// E_FAIL without bodies, and when no ray gives an answer.
  HRESULT ComputeInclusion(Inclusion& inclusion);
  void Clear();

 private:
  using TestPoints = std::vector<std::optional<QORMathPoint>>;  ///< one for each group

  /// Tests the body of that side against the other one; `isTested` is set when it had a point to test.
  HRESULT TestBodyInBody(int side, Inclusion& inclusion, bool& isTested);
  TestPoints FindTestPoints(int side, const QORPolyInterfFaceGroups& groups);
  std::optional<QORMathPoint> FindTestPoint(int side, const QORBVHNodeConst& leaf) const;
  std::optional<QORMathPoint> FindInnerTestPoint(int side, const QORBVHNodeConst& leaf);
  /// S_OK inside, S_FALSE outside.
  HRESULT IsPointInside(const QORPolyInterfDecoratedPolyBody& body, const QORMathPoint& point, int nbRays);

  Options _options;
  QORPolyInterfDecoratedPolyBody* _bodies[2] = {};
  Poly::Set<const QORPolyInterfDecoratedTriangle*> _touched[2];
  bool _intersect = false;
  QORBVHAcceleratedPBRayFaceIntersectIterator _iterator;
};
