#pragma once

#include <atomic>
#include <memory>

#include "QORIPolyCurveIterator.h"
#include "QORIPolyMesh.h"
#include "QORPolyBVHDescentSelf.h"
#include "QORPolyBodySimpleClashFaceEdgeIterator.h"
#include "QORPolySelfCheckSettings.h"
#include "QORTolerance.h"

/// Tests the triangles of couples of leaves against each other. What neighbours have in common, a corner or a
/// bar that is one in the body, is no intersection, and neighbours are never too close.
///
/// Whether triangles meet is decided exactly, by their coordinates alone.
class QOR_EXPORT QORPolyIntersectionChecker : public QORPolySelfCheckSettings {
 public:
  using Couple = QORPolyBVHDescentSelf::Couple;
  enum Option {
    AnyIntersection = 0,   ///< ends with the first one and reports nothing
    AllIntersections = 1,  ///< the others find and report these, too
    Clearance = 2,         ///< pairs closer than the clearance as well
    Curves = 4,            ///< makes the curves along which the body meets itself
    Outlines = 8,          ///< gives pairs of faces the outlines of triangles that are too close
  };
  enum Finding { Intersection = 1, TooClose = 2 };

  /// The couples come from a descent of the tree, which has to be one of faces; drop those that do not
  /// matter.
  QORPolyIntersectionChecker(const QORBVHTree& tree, std::vector<Couple> couples,
                             const QORTolerance& tolerance, const QORPolySelfCheckSettings& settings = {})
      : QORPolySelfCheckSettings(settings),
        _tree(tree),
        _couples(std::move(couples)),
        _tolerance(tolerance) {}

  /// Bits of Option.
  void SetCheckerOptions(int options) { _options = options; }
  /// The couples have to reach as far.
  void SetClearance(double clearance) { _clearance = clearance; }
  /// Lets triangles meet in any way that involves a vertex on the border of one of their meshes.
  void DiscardEdgeTriangles() { _tolerated = EdgeTriangles; }

  /// Bits of Finding, or E_ABORT when it was stopped. Can be repeated.
  int Check();

  /// Null when there are none. The caller gets them; a second call gives null.
  std::unique_ptr<QORIPolyCurveIterator> GetCurves() { return std::move(_curves); }
  /// Copies of the triangles that are too close, two a pair; null when there are none.
  zul::SharedPtr<QORIPolyMesh> GetTriangles() const { return _triangles; }
  /// The pairs of faces, perhaps of a face with itself, that meet (Clash) or are only too close (TooClose);
  /// null when there are none, and with `AnyIntersection`. With `AllIntersections` and `Curves` together each
  /// pair has its own curves, with `Outlines` these as well.
  zul::SharedPtr<QORPolyBodySimpleClashFaceEdgeIterator> GetCouples() const { return _faceCouples; }

  /// How many couples were ever tested in this process, for intersections and for contacts.
  struct QOR_EXPORT CoupleData {
    static std::atomic<int> nbintersectglobal, nbcontactglobal;
  };

 private:
  const QORBVHTree& _tree;
  std::vector<Couple> _couples;
  QORTolerance _tolerance;
  int _options = AnyIntersection;
  double _clearance = 0.0;
  std::unique_ptr<QORIPolyCurveIterator> _curves;
  zul::SharedPtr<QORIPolyMesh> _triangles;
  zul::SharedPtr<QORPolyBodySimpleClashFaceEdgeIterator> _faceCouples;
};
