#include "QORPolyAssemblyPathPlanningCDIST.h"

#include <algorithm>
#include <cmath>
#include <queue>

#include "PolyPlacedBodies.h"
#include "QOR3DPointSetKDTree.h"
#include "QORGetEnv.h"
#include "QORIPolyMesh.h"
#include "QORPolyAssemblyPathPlanning.h"
#include "QORPolyFace.h"

using Poly::Planning::GetCorner;

namespace {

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

  /// The largest squared displacement in a box, which a corner has. Opposite corners are taken together.
  double BoxBound(const QORMathBox& box) const {
    const QORMathVector middle = At(box.GetBoxCenter()), half = box.GetDiagonal() * 0.5;
    const QORMathVector x = half.x * columns[0], y = half.y * columns[1], z = half.z * columns[2];
    double largest = 0;
    for (const QORMathVector& arm : {x + y + z, x + y - z, x - y + z, x - y - z})
      largest = std::max(largest, arm.SquareNorm() + 2 * std::abs(arm * middle));
    return middle.SquareNorm() + largest;
  }

  double MaxSquareDistanceBestFirst(const QOR3DPointSetKDTree& points) const {
    std::priority_queue<std::pair<double, int>> open;
    const QORBVHTree& tree = *points.GetTree();
    double largest = 0;
    for (open.emplace(HUGE_VAL, 0); !open.empty() && open.top().first > largest;) {
      const QORBVHNodeConst& node = tree.GetNode(open.top().second);
      open.pop();
      if (node.IsLeaf())
        for (const QORMathPoint& point : points.GetPoints(node))
          largest = std::max(largest, At(point).SquareNorm());
      for (const QORBVHNodeConst& child : node.GetChildren())
        open.emplace(BoxBound(QORMathBox(child.GetBox())), tree.GetIndex(child));
    }
    return largest;
  }
};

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
  const QORBVHTreeSet& moving = problem.GetMovingObject();
  std::vector<QORMathPoint> points;
  for (const auto& object : problem.m_InitialPositions) {
    const QORBVHTree& tree = *moving.GetTree(*moving.GetObjectNode(object.id));
    const QORMathBox box(tree.GetRoot()->GetBox());
    for (int corner = 0; corner < 8; ++corner) _box.AddInside(object.inPart * GetCorner(box, corner));
    if (exact) CollectPoints(tree, object.inPart, points);
  }
  if (!points.empty()) _points = std::make_unique<QOR3DPointSetKDTree>(points, LeafSize);
  if (_points && !_points->GetTree()) _points.reset();
}

QORPolyAssemblyPathPlanningCDIST::~QORPolyAssemblyPathPlanningCDIST() = default;

HRESULT QORPolyAssemblyPathPlanningCDIST::SquareDistance(const QORPolyPPPosition& a,
                                                         const QORPolyPPPosition& b, double& square) const {
  if (!_problem || _box.IsEmpty()) return E_FAIL;
  const QORPolyPPDISP displacement(_problem->Convert(a), _problem->Convert(b));
  square = _points ? displacement.MaxSquareDistanceBestFirst(*_points) : displacement.BoxBound(_box);
  return S_OK;
}

// On a segment the pivot, the origin of the rotation frame, moves straight while the part turns about an axis
// through it at constant speed. Across that axis the two speeds of a point can add up.
HRESULT QORPolyAssemblyPathPlanningCDIST::TravelLength(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                                       double& length) const {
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
  length = std::hypot(along, across + angle * std::sqrt(squareRadius));
  return S_OK;
}

// The translation is the displacement of the pivot, which no corner of a box around it can stay below.
int QORPolyAssemblyPathPlanningCDIST::GetNbBoundingCoordinates() const {
  if (!_problem || _points || !_box.IsContaining(_problem->GetAxisForRotations().GetOrigin()) ||
      !_problem->GetTranslationChange().to.IsIsometry())
    return 0;
  return _problem->GetSpace()->GetListOfTopoSpaces().front()->Dimension();
}
