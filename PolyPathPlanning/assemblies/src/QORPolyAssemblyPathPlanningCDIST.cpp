#include "QORPolyAssemblyPathPlanningCDIST.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <queue>
#include <set>
#include <span>

#include "PolyPlacedBodies.h"
#include "PolyQuickHull3D.h"
#include "QOR3DPointSetKDTree.h"
#include "QORGetEnv.h"
#include "QORIPolyMesh.h"
#include "QORPolyAssemblyPathPlanning.h"
#include "QORPolyFace.h"

using Poly::Planning::GetCorner;

namespace {

constexpr unsigned NbAxes = 3, BoxImageDimension = 3 + 3 * NbAxes;

/// Returns the largest squared displacement in a box, which a corner has. It is given for the middle of the
/// box, and as what the ends of its three half axes do beside that.
double GetLargestInBox(const QORMathVector& middle, const QORMathVector& x, const QORMathVector& y,
                       const QORMathVector& z) {
  double largest = 0;
  for (const QORMathVector& arm : {x + y + z, x + y - z, x - y + z, x - y - z})  // and their opposites
    largest = std::max(largest, arm.SquareNorm() + 2 * std::abs(arm * middle));
  return middle.SquareNorm() + largest;
}

/// The difference of two placements, which gives each point its displacement. For a screw motion by the angle
/// t its square is 2 (1 - cos t) r^2 plus that of the advance, but this form needs no axis, which a small
/// turn leaves ill defined.
struct QORPolyPPDISP {
  QORMathVector columns[3], shift;

  QORPolyPPDISP(const QORMathTransformation& a, const QORMathTransformation& b)
      : shift(b.GetVector() - a.GetVector()) {
    for (int i = 0; i < 3; ++i) columns[i] = b.GetMatrix().GetColumn(i + 1) - a.GetMatrix().GetColumn(i + 1);
  }
  QORMathVector At(const QORMathPoint& p) const {
    return shift + p.x * columns[0] + p.y * columns[1] + p.z * columns[2];
  }

  double BoxBound(const QORBVHNodeConst& node) const {
    const QORMathBox box(node.GetBox());
    const QORMathVector half = box.GetDiagonal() * 0.5;
    return GetLargestInBox(At(box.GetBoxCenter()), half.x * columns[0], half.y * columns[1],
                           half.z * columns[2]);
  }

  void VisitLeaf(const QOR3DPointSetKDTree& points, const QORBVHNodeConst& leaf, double& largest) const {
    for (const QORMathPoint& point : points.GetPoints(leaf))
      largest = std::max(largest, At(point).SquareNorm());
  }

  /// Looks at the more promising child first, and at the other one only if it can still do better.
  void MaxSquareDistanceRecursive(const QOR3DPointSetKDTree& points, const QORBVHNodeConst& node,
                                  double& largest) const {
    if (node.IsLeaf()) return VisitLeaf(points, node, largest);
    const QORBVHNodeConst *first = node.GetChild(1), *second = node.GetChild(2);
    double firstBound = BoxBound(*first), secondBound = BoxBound(*second);
    if (secondBound > firstBound) {
      std::swap(first, second);
      std::swap(firstBound, secondBound);
    }
    if (firstBound > largest) MaxSquareDistanceRecursive(points, *first, largest);
    if (secondBound > largest) MaxSquareDistanceRecursive(points, *second, largest);
  }

  void MaxSquareDistanceBestFirst(const QOR3DPointSetKDTree& points, double& largest) const {
    using Entry = std::pair<double, const QORBVHNodeConst*>;
    constexpr auto isWorse = [](const Entry& a, const Entry& b) { return a.first < b.first; };
    std::priority_queue<Entry, std::vector<Entry>, decltype(isWorse)> open;
    for (open.emplace(HUGE_VAL, points.GetTree()->GetRoot()); !open.empty() && open.top().first > largest;) {
      const QORBVHNodeConst& node = *open.top().second;
      open.pop();
      if (node.IsLeaf()) VisitLeaf(points, node, largest);
      for (const QORBVHNodeConst& child : node.GetChildren()) open.emplace(BoxBound(child), &child);
    }
  }
};

/// Leaves out points that lie inside the convex hull of others, since some corner of the hull always moves
/// farther. Groups of neighbours go first: a hull costs the square of its size.
void ReduceToConvexHull(std::vector<QORMathPoint>& points) {
  for (const size_t groupSize : {64, 1024}) {
    std::vector<QORMathPoint> corners;
    for (size_t first = 0; first < points.size(); first += groupSize) {
      const std::span group(&points[first], std::min(groupSize, points.size() - first));
      std::vector<std::array<int, 3>> triangles;
      if (Poly::QuickHull3D(group, triangles) != S_OK) {  // flat
        corners.insert(corners.end(), group.begin(), group.end());
        continue;
      }
      std::set<int> indices;
      for (const auto& triangle : triangles) indices.insert(triangle.begin(), triangle.end());
      for (const int index : indices) corners.push_back(group[index]);
    }
    points = std::move(corners);
  }
}

void CollectPoints(const QORBVHTree& tree, const QORMathTransformation& position,
                   std::vector<QORMathPoint>& points) {
  Poly::Planning::PlacedBodies bodies;
  Poly::Planning::CollectTreeBodies(tree, bodies, position);
  for (const auto& [body, placement] : bodies)
    for (const QORPolyFace* face : body->GetFaces())
      if (const QORIPolyMesh* mesh = face->GetMesh())
        for (int vertex = 1; vertex <= mesh->GetMaxVertexIndex(); ++vertex)
          if (QORMathPoint point; mesh->GetVertexPosition(vertex, point) == S_OK)
            points.push_back(placement * point);
}

}  // namespace

QORPolyAssemblyPathPlanningCDIST::QORPolyAssemblyPathPlanningCDIST(const QORPolyAssemblyPathPlanning& problem)
    : QORPolyAssemblyPathPlanningCDIST(problem, QORGetEnv("QORPolyPPDISP_UseExactDISP") != nullptr) {}

QORPolyAssemblyPathPlanningCDIST::QORPolyAssemblyPathPlanningCDIST(const QORPolyAssemblyPathPlanning& problem,
                                                                   bool exact)
    : _problem(&problem) {
  constexpr int LeafSize = 16;
  constexpr size_t FewestForHull = 5;
  const QORBVHTreeSet& moving = problem.GetMovingObject();
  std::vector<QORMathPoint> points;
  for (const auto& object : problem.m_InitialPositions) {
    const QORBVHTree& tree = *moving.GetTree(*moving.GetObjectNode(object.id));
    const QORMathBox box(tree.GetRoot()->GetBox());
    for (int corner = 0; corner < 8; ++corner) _box.AddInside(object.inPart * GetCorner(box, corner));
    if (exact) CollectPoints(tree, object.inPart, points);
  }
  if (points.size() >= FewestForHull && !QORGetEnv("QORPolyPPDISP_UseAllPoints")) ReduceToConvexHull(points);
  _center = _box.GetBoxCenter();
  if (!points.empty()) {
    QORMathVector sum;
    for (const QORMathPoint& point : points) sum += point.ToVector();
    _center = QORMathPoint() + sum / points.size();
  }
  if (!points.empty()) _points = std::make_shared<QOR3DPointSetKDTree>(points, LeafSize);
  if (_points && !_points->GetTree()) _points.reset();
}

QORPolyAssemblyPathPlanningCDIST::QORPolyAssemblyPathPlanningCDIST(
    const QORPolyAssemblyPathPlanningCDIST& source, const QORPolyAssemblyPathPlanning& copy)
    : _problem(&copy), _box(source._box), _center(source._center), _points(source._points) {}

QORPolyAssemblyPathPlanningCDIST::~QORPolyAssemblyPathPlanningCDIST() = default;

HRESULT QORPolyAssemblyPathPlanningCDIST::SquareDistance(const QORPolyPPPosition& a,
                                                         const QORPolyPPPosition& b, double& square) {
  if (!_problem || _box.IsEmpty()) return E_FAIL;
  if (!_points) {
    double from[BoxImageDimension], to[BoxImageDimension];
    GetImage(a, from);
    GetImage(b, to);
    return SquareDistanceOfImages(from, to, square);
  }
  static const bool useQueue = QORGetEnv("QORPolyPPDISP_UseNonRecursive") != nullptr;
  const QORPolyPPDISP displacement(_problem->Convert(a), _problem->Convert(b));
  square = 0;
  if (useQueue)
    displacement.MaxSquareDistanceBestFirst(*_points, square);
  else
    displacement.MaxSquareDistanceRecursive(*_points, *_points->GetTree()->GetRoot(), square);
  return S_OK;
}

HRESULT QORPolyAssemblyPathPlanningCDIST::TravelLength(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                                       double& length) const {
  double sag;
  return GetTravel(a, b, length, sag);
}

// On a segment the pivot, the origin of the rotation frame, moves straight while the part turns about an axis
// through it at constant speed. Across that axis the two speeds of a point can add up.
HRESULT QORPolyAssemblyPathPlanningCDIST::GetTravel(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                                    double& length, double& sag) const {
  if (!_problem || _box.IsEmpty()) return E_FAIL;
  const QORMathTransformation from = _problem->Convert(a), to = _problem->Convert(b);
  const QORMathPoint& pivot = _problem->GetAxisForRotations().GetOrigin();
  const QORMathVector shift = to * pivot - from * pivot;
  const auto turn = [&](int row, int column) {
    return from.GetMatrix().GetColumn(row) * to.GetMatrix().GetColumn(column);
  };
  const QORMathVector twiceSine(turn(3, 2) - turn(2, 3), turn(1, 3) - turn(3, 1), turn(2, 1) - turn(1, 2));
  double angle = std::atan2(twiceSine.Norm(), turn(1, 1) + turn(2, 2) + turn(3, 3) - 1);
  // An angle in the plane that is limited may have to go the long way round.
  if (a.Dimension() == 3)
    angle = std::max(angle,
                     std::sqrt(_problem->GetSpace()->GetListOfTopoSpaces().back()->SqDistance(&a[2], &b[2])));

  constexpr double NoAxis = 1e-6;  // near no turn and half a turn: then any axis is allowed for
  const QORMathVector axis = twiceSine.Norm() > NoAxis ? twiceSine.Normalized() : QORMathVector();
  double squareRadius = 0;
  for (int corner = 0; corner < 8; ++corner) {
    const QORMathVector arm = GetCorner(_box, corner) - pivot;
    squareRadius = std::max(squareRadius, arm.SquareNorm() - (arm * axis) * (arm * axis));
  }
  const double along = shift * (from * axis);
  const double across = std::sqrt(std::max(0.0, shift.SquareNorm() - along * along));
  const double radius = std::sqrt(squareRadius);
  length = std::hypot(along, across + angle * radius);
  sag = radius * angle * angle / 8;  // an arc of that angle is never farther from its chord
  return S_OK;
}

// The mean square displacement of the corners is that of the centre plus those of the three half axes, and
// the largest displacement is not below the mean. The mean of vertices moves no farther than one of them,
// either.
void QORPolyAssemblyPathPlanningCDIST::GetImage(const QORPolyPPPosition& position, double* image) const {
  const QORMathTransformation placement = _problem->Convert(position);
  const QORMathVector center = placement * _center - QORMathPoint();
  image = std::copy_n(center.data(), 3, image);
  if (_points) return;
  for (unsigned axis = 0; axis < NbAxes; ++axis) {
    const QORMathVector half = _box.GetDiagonal()[axis] / 2 * placement.GetMatrix().GetColumn(axis + 1);
    image = std::copy_n(half.data(), 3, image);
  }
}

unsigned QORPolyAssemblyPathPlanningCDIST::GetImageDimension() const {
  return !_problem || _box.IsEmpty() ? 0 : _points ? 3 : BoxImageDimension;
}

HRESULT QORPolyAssemblyPathPlanningCDIST::SquareDistanceOfImages(const double* a, const double* b,
                                                                 double& square) const {
  if (_points) return E_NOTIMPL;
  const auto getChange = [&](int i) {
    return QORMathVector(b[3 * i] - a[3 * i], b[3 * i + 1] - a[3 * i + 1], b[3 * i + 2] - a[3 * i + 2]);
  };
  square = GetLargestInBox(getChange(0), getChange(1), getChange(2), getChange(3));
  return S_OK;
}
