/*
 * Finds where the surfaces of two bodies cross and turns each crossing or inclusion into a record.
 * ProcessPolyBodies resets the state of the pair, DoProcessTriangles cuts triangles against each
 * other and feeds segments and cuts to the two surfaces, and EndProcessPolyBodies builds the
 * regions and calls MakeRecord. EdgeCutter does the geometry: exact signs choose the case, and
 * floating-point lengths only place the cut.
 */
#include "CrossingBuilder.h"

#include <algorithm>

#include "QORIPolyPrimitiveSupport.h"
#include "QORPolyInterfBVHDescent.h"
#include "QORPolySurfaceQueries.h"

namespace Poly::Interferences {

namespace {

using Corners = std::array<QORMathPoint, 3>;

BuilderSettings GetBaseSettings(const CrossingSettings& crossing) {
  BuilderSettings settings;
  settings.detectsInclusion = crossing.detectsInclusion;
  settings.inclusion = {.checksWaterTightness = crossing.checksWaterTightness,
                        .looksInsideOpenObjects = crossing.looksInsideOpenObjects};
  return settings;
}

/// Cuts the edges of one triangle, P, with another one, Q. All signs are exact.
class EdgeCutter {
 public:
  EdgeCutter(const Corners& p, const Corners& q, double tolerance)
      : _p(p), _q(q), _normal(((q[1] - q[0]) ^ (q[2] - q[0])).Normalized()), _tolerance(tolerance) {
    // The sign tells on which side of the plane of Q the corner lies, and 0 means exactly on it.
    for (int k = 0; k < 3; ++k) _sides[k] = _arithmetic.Orientation3D(q[0], q[1], q[2], p[k]);
  }

  /// Whether P reaches the plane of Q without lying in it.
  bool Straddles() const { return _sides[0] != _sides[1] || _sides[1] != _sides[2]; }

  /// Appends the points of the cuts.
  EdgeCuts Cut(std::vector<QORMathPoint>& points) const {
    EdgeCuts cuts;
    for (int k = 0; k < 3; ++k) {
      const int next = (k + 1) % 3;
      // A corner exactly on the plane counts as lying below it, so that each corner has one of two
      // sides.
      cuts.sides[k] = _sides[k] > 0 ? 1 : -1;
      // An edge wholly on one side cannot cut Q and is skipped. One with both ends in the plane
      // goes on to CutInPlane, and one with ends of different sign must pass through Q.
      if (_sides[k] == _sides[next] ? _sides[k] != 0 : !PassesThrough(_p[k], _p[next])) continue;
      // How far the edge rises, and how high above its begin the plane lies.
      const double speed = _normal * (_p[next] - _p[k]), height = _normal * (_q[0] - _p[k]);
      // An edge almost parallel to the plane is treated as lying in it, because dividing by its
      // tiny speed would give a meaningless parameter.
      if (_sides[k] == _sides[next] || std::abs(speed) < _tolerance) {
        CutInPlane(k, cuts, points);
        continue;
      }
      cuts.kinds[k] = EdgeCuts::Crossing;
      // The parameter is taken as if the plane lay higher by the tolerance, while the point stays
      // on the real plane. With height 1, speed 4 and tolerance 0.01, the parameter is 0.2525 and
      // the point lies at 0.25.
      cuts.parameters[k] = std::clamp((height + _tolerance) / speed, 0.0, 1.0);
      points.push_back(_p[k] + (_p[next] - _p[k]) * std::clamp(height / speed, 0.0, 1.0));
    }
    return cuts;
  }

 private:
  /// Whether the line through the two points meets Q.
  bool PassesThrough(const QORMathPoint& a, const QORMathPoint& b) const {
    int turns[3];
    for (int j = 0; j < 3; ++j) turns[j] = _arithmetic.Orientation3D(a, b, _q[j], _q[(j + 1) % 3]);
    // Only turns of opposite sign make the product negative. A zero is accepted, so a line through
    // a side or corner of Q still meets it.
    return std::ranges::min(turns) * std::ranges::max(turns) >= 0;
  }

  // Clips an edge lying in the plane of Q, or nearly so, against the three sides of Q. The kind
  // stays None if the edge neither crosses a side nor has both ends inside.
  void CutInPlane(int k, EdgeCuts& cuts, std::vector<QORMathPoint>& points) const {
    const QORMathPoint &a = _p[k], &b = _p[(k + 1) % 3];
    // Seen from a point above the plane, turns within it become orientations in space.
    const QORMathPoint above = a + _normal * a.DistanceTo(b);
    int ofA[3], ofB[3];
    for (int j = 0; j < 3; ++j) {
      ofA[j] = _arithmetic.Orientation3D(a, _q[j], _q[(j + 1) % 3], above);
      ofB[j] = _arithmetic.Orientation3D(b, _q[j], _q[(j + 1) % 3], above);
    }
    // Three equal turns put the end strictly within Q; an end on its border has a zero among them
    // and is left to the crossings below.
    const bool isAInside = ofA[0] == ofA[1] && ofA[1] == ofA[2],
               isBInside = ofB[0] == ofB[1] && ofB[1] == ofB[2];
    if (isAInside) points.push_back(a);
    if (isBInside) points.push_back(b);

    double sum = 0.0;
    int count = 0;
    for (int j = 0; j < 3 && !(isAInside && isBInside); ++j) {
      const QORMathPoint &from = _q[j], &to = _q[(j + 1) % 3];
      // The edge and the side of Q cross only if each separates the ends of the other.
      if (ofA[j] == ofB[j] ||
          _arithmetic.Orientation3D(a, b, from, above) == _arithmetic.Orientation3D(a, b, to, above))
        continue;
      const QORMathVector across = ((to - from) ^ _normal).Normalized();
      const double speed = across * (b - a);
      // If the edge runs almost along the side, the division is avoided and an end is used
      // instead: b if it alone is inside, otherwise a.
      const double parameter = std::abs(speed) >= _tolerance
                                   ? std::clamp(across * (from - a) / speed, 0.0, 1.0)
                                   : (!isAInside && isBInside ? 1.0 : 0.0);
      points.push_back(a + (b - a) * parameter);
      sum += parameter;
      ++count;
    }
    if (count == 0 && !(isAInside && isBInside)) return;
    // Opposite normals make the edge a crossing. With normals in the same direction it is merely
    // alongside, which still decides the sides of its ends but adds no cut edge to the surface.
    const bool faceEachOther = ((_p[1] - _p[0]) ^ (_p[2] - _p[0])) * _normal < 0;
    cuts.kinds[k] = faceEachOther ? EdgeCuts::Crossing : EdgeCuts::Alongside;
    // The middle of the overlap stands for the whole: crossings at 0.2 and 0.6 give 0.4, and an
    // edge entirely inside Q gives 0.5.
    cuts.parameters[k] = count > 0 ? sum / count : 0.5;
  }

  const QORPolyExactArithmetic _arithmetic{QORPolyExactArithmetic::Floating};
  // Only references are held, so the corners must outlive the cutter.
  const Corners &_p, &_q;
  const QORMathVector _normal;  ///< of Q, with the length 1
  const double _tolerance;      ///< a length
  int _sides[3];                ///< of the corners of P
};

}  // namespace

CrossingBuilder::CrossingBuilder(const CrossingSettings& settings, const QORTolerance& tolerance)
    : QORIPolyInterfBuilder(GetBaseSettings(settings), tolerance), _crossing(settings) {}

Answer CrossingBuilder::ProcessInputs(Tree&, Tree&) {
  constexpr double OfEpsilon = 0.01;
  _cutTolerance = OfEpsilon * _scaledEpsilon;
  _descent->SetBVTolerance(_cutTolerance);
  // Triangles that do not meet are of no interest, whatever the accuracies.
  _descent->SetTriangleBoxTolerance(_cutTolerance);
  return Answer::Enter;
}

Answer CrossingBuilder::ProcessPolyBodies(Body& first, Body& second) {
  if (_crossing.penetrationOper) {
    const auto a = QORPolyGetSupport(*first.GetPolyBody()), b = QORPolyGetSupport(*second.GetPolyBody());
    QORPolyPenetrationDataOper::ClashStatus status = QORPolyPenetrationDataOper::Undecided;
    QORPolyCollisionInterf* given = nullptr;
    if (a && b) _crossing.penetrationOper->ComputePenetration(a.get(), b.get(), status, given);
    // Ownership of the returned object is taken at once, so it is released even if the status is
    // still undecided.
    std::unique_ptr<QORIPolyInterference> record = Adopt(std::unique_ptr<QORPolyCollisionInterf>(given));
    // A decided status settles the pair, with or without a record, and the triangles are not
    // visited.
    if (status != QORPolyPenetrationDataOper::Undecided)
      return record ? AddInterference(std::move(record)) : Answer::Continue;
  }

  constexpr double ParameterToleranceBySize = 1e-9;
  _isCollisionFound = false;
  _accuracies[0] = _accuracies[1] = 0.0;
  // The smaller body sets the scale: diagonals of 200 and 50 give a parameter tolerance of 5e-8.
  _size = std::min(QORMathBox(first.GetCorrespondingNode().GetBox()).GetDiagonal().Norm(),
                   QORMathBox(second.GetCorrespondingNode().GetBox()).GetDiagonal().Norm());
  _parameterTolerance = ParameterToleranceBySize * _size;
  _surfaces[0].Start(first, _parameterTolerance);
  _surfaces[1].Start(second, _parameterTolerance);
  StartBodies();
  return Answer::Enter;
}

Answer CrossingBuilder::ProcessBaseSurfaces(const QORPolyFace& first, const QORPolyFace& second) {
  unsigned ids[2] = {0, 0};
  QORPolyGetID(*first.GetSurface(), ids[0]);
  QORPolyGetID(*second.GetSurface(), ids[1]);
  return _crossing.facesFilter->IsFilteredOut(GetFirstInputId(), GetSecondInputId(), ids[0], ids[1])
             ? Answer::Continue
             : Answer::Enter;
}

Answer CrossingBuilder::DoProcessTriangles(Triangle& first, Triangle& second) {
  const TrianglePair pair(first, second);
  const EdgeCutter ofSecond(pair.corners[1], pair.corners[0], _cutTolerance);
  // Each triangle must reach the plane of the other. Testing one first saves building the second
  // cutter for many pairs.
  if (!ofSecond.Straddles()) return Answer::Continue;
  const EdgeCutter ofFirst(pair.corners[0], pair.corners[1], _cutTolerance);
  if (!ofFirst.Straddles()) return Answer::Continue;

  std::vector<QORMathPoint> points;
  const EdgeCuts cuts[2] = {ofFirst.Cut(points), ofSecond.Cut(points)};
  const auto isCut = [](const EdgeCuts& each) { return each.kinds[0] || each.kinds[1] || each.kinds[2]; };
  if (!isCut(cuts[0]) && !isCut(cuts[1])) return Answer::Continue;

  _isCollisionFound = true;
  // A single point still counts as a collision but makes no segment.
  if (points.size() >= 2) {
    const auto farthest = std::ranges::max_element(
        points, {}, [&](const QORMathPoint& point) { return point.SquareDistanceTo(points[0]); });
    AddSegment({points[0], *farthest}, pair);
  }
  _surfaces[0].AddTriangle(first, cuts[0]);
  _surfaces[1].AddTriangle(second, cuts[1]);
  return Answer::Continue;
}

Answer CrossingBuilder::EndProcessPolyBodies() {
  std::unique_ptr<QORIPolyInterference> record;
  if (_isCollisionFound) {
    // The regions must be complete before MakeRecord, which may read the inner triangles.
    for (CrossedSurface& surface : _surfaces) surface.BuildRegion();
    record = MakeRecord(false);
    // Solids cross in loops. Two that give no record have only grazed each other, and one may still be
    // inside.
    if (_settings.detectsInclusion && (record || !_bodies[0]->IsClosed() || !_bodies[1]->IsClosed()))
      _tester.MarkIntersection();
  }
  // An inclusion replaces the record of a crossing, if there was one.
  if (IsInclusion() != QORPolyClashInterf::NoInclusion) record = MakeRecord(true);
  return record ? AddInterference(std::move(record)) : Answer::Continue;
}

}  // namespace Poly::Interferences
