#pragma once

#include <optional>
#include <span>
#include <vector>

#include "PolyDescendPairs.h"
#include "PolyFittedPair.h"
#include "PolyLargeFans.h"
#include "QORPolyBVHDescentSelf.h"
#include "QORPolyFace.h"
#include "QORPolySelfCheckSettings.h"
#include "QORPolyTriangleIntersector.h"

namespace Poly::SelfChecks {

/// Two triangles of a body that meet or are too close.
struct FoundPair {
  enum Kind { AtPoint, AlongSegment, OverArea, Tolerated, TooClose } kind;
  QORPolyFace* faces[2];
  int triangles[2];
  /// The common point, the ends of the segment, nothing for an area; else the closest points.
  QORMathPoint points[2];
  double distance;
};

}  // namespace Poly::SelfChecks

/// Tests the triangles of couple after couple, on one thread.
class QORPolyIntersectionCheckerJob {
 public:
  using Tolerated = QORPolySelfCheckSettings::Tolerated;
  /// Without a clearance it finds the triangles that meet; with one, those others that are too close.
  /// `fitted` is the tree of all couples paired with itself, and `fans` are those in it. They only spare
  /// tests; either may be null.
  QORPolyIntersectionCheckerJob(std::optional<double> clearance, Tolerated tolerated,
                                const Poly::Clashes::PolyFittedPair* fitted,
                                const Poly::SelfChecks::LargeFans* fans);
  void Check(const QORPolyBVHDescentSelf::Couple& couple, std::vector<Poly::SelfChecks::FoundPair>& pairs);

 private:
  struct Triangle {
    QORPolyFace* face;
    int number;
    int index;  ///< in its leaf
    int fan;    ///< 0 for none
    int vertices[3];
    QORMathPoint corners[3];
    QORPolyBoxf box;
  };
  using Places = std::span<const QORPolyIntersectionPoint>;

  /// The triangles of a leaf that come near the other one.
  void Load(const QORBVHNodeConst& leaf, const QORBVHNodeConst& other, std::vector<Triangle>& triangles);
  void TestForIntersection(const Triangle& a, const Triangle& b,
                           std::vector<Poly::SelfChecks::FoundPair>& pairs);
  void TestForContact(const Triangle& a, const Triangle& b, std::vector<Poly::SelfChecks::FoundPair>& pairs);
  static bool AreJoined(const Triangle& a, const Triangle& b, Places places);
  bool IsTolerated(const Triangle& a, const Triangle& b, Places places) const;
  static bool AreNeighbours(const Triangle& a, const Triangle& b);

  std::optional<double> _clearance;
  Poly::BoxOverlap _areClose;
  Tolerated _tolerated;
  const Poly::Clashes::PolyFittedPair* _fitted;
  const Poly::SelfChecks::LargeFans* _fans;
  std::vector<Poly::Clashes::PolyFittedPair::Candidate> _candidates;
  QORPolyTriangleIntersector _intersector;
  std::vector<Triangle> _first, _second;
};
