#include "PolyOverlayTipGeometry.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numbers>
#include <vector>

#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTriangleIterator.h"
#include "PolyOverlayExactVertexCache.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "QORMath3x3SymMatrix.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyComputeTriangleNormal.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolyMeshNormalsChecker.h"

namespace PolyOverlay {

namespace {

constexpr double GridStepsOfTolerance = 1.1;
/// A normal is repaired when its cosine with that of a triangle around it is smaller.
constexpr double LeastNormalCosine = -0.5;

/// Returns the position that lies nearest to the mean of all; the first of equally near ones.
QORMathPoint NearestToMean(const std::vector<QORMathPoint>& positions) {
  QORMathVector mean;
  for (const QORMathPoint& position : positions)
    mean += position.ToVector() / static_cast<double>(positions.size());
  const QORMathPoint centre = QORMathPoint() + mean;
  return *std::min_element(positions.begin(), positions.end(),
                           [&](const QORMathPoint& a, const QORMathPoint& b) {
                             return a.SquareDistanceTo(centre) < b.SquareDistanceTo(centre);
                           });
}

/// The planes of the triangles around some tips. Places are given by their way from an origin near the tips.
class PlanesAround {
 public:
  /// Returns false if no triangle with an area lies around the tip. Around a tip that is not in the mesh yet,
  /// it is the triangle in which it lies, or those along its bar.
  bool Add(const QORPolyOverlayTip* tip, const QORMathPoint& origin) {
    const std::size_t before = _planes.size();
    for (const OrientedTriangle& around : ElementTriangleIterator(GetExplicitTip(tip))) {
      if (IsTriangleDegenerated(around.face, around.triangle)) continue;
      const QORMathPoint apex = around.GetPosition(0);
      const QORMathVector across = (around.GetPosition(1) - apex) ^ (around.GetPosition(2) - apex);
      const QORMathVector normal = across.Normalized();
      _planes.push_back({normal, normal * (apex - origin), across.Norm() / 2});
    }
    return _planes.size() > before;
  }

  double GetFarthestDistance(const QORMathVector& place) const {
    double farthest = 0;
    for (const Plane& plane : _planes) farthest = std::max(farthest, plane.GetDistanceTo(place));
    return farthest;
  }

  /// Returns the volume over which the triangles sweep if their corners at the tips go to a place.
  double GetSweptVolume(const QORMathVector& place) const {
    double volume = 0;
    for (const Plane& plane : _planes) volume += plane.area * plane.GetDistanceTo(place) / 3;
    return volume;
  }

  /// Returns the place with the least squared distances to the planes; of several, the one nearest to the
  /// origin.
  QORMathVector FindCommonPlace() const {
    constexpr double LeastShare = 1e-6;  // Planes that differ by less than a thousandth count as one.
    QORMath3x3SymMatrix matrix;
    QORMathVector sum;
    for (const Plane& plane : _planes) {
      for (const int row : {0, 1, 2})
        for (int column = row; column < 3; ++column)
          matrix.SetCoef(row + 1, column + 1,
                         matrix.GetCoef(row + 1, column + 1) + plane.normal[row] * plane.normal[column]);
      sum += plane.normal * plane.height;
    }
    double values[3];
    bool valid[3];
    QORMathVector axes[3], place;
    if (matrix.EigenVectors(values, valid, axes) != 3) return place;
    for (const int i : {0, 1, 2})
      if (values[i] > LeastShare * values[2]) place += axes[i] * (axes[i] * sum / values[i]);
    return place;
  }

 private:
  struct Plane {
    QORMathVector normal;
    double height;  ///< over the origin
    double area;    ///< of the triangle

    double GetDistanceTo(const QORMathVector& place) const { return std::fabs(normal * place - height); }
  };
  std::vector<Plane> _planes;
};

/// What the triangles of one face add up to at a tip.
struct Fan {
  QORPolyOverlayFace* face;
  int vertex;
  double angle = 0;
  QORMathVector byAngle{};         ///< their normals, each as long as its angle
  QORMathVector byAngleAndSine{};  ///< the same, shortened by the sines of these angles
};

std::vector<Fan> CollectFans(const QORPolyBodyOverlay& overlay, const Tip& tip) {
  std::vector<Fan> fans;
  for (const OrientedTriangle& around : TipTriangleIterator(overlay, tip)) {
    if (fans.empty() || fans.back().face != around.face || fans.back().vertex != around.vertex[0])
      fans.push_back({around.face, around.vertex[0]});
    if (IsTriangleDegenerated(around.face, around.triangle)) continue;
    const QORMathPoint apex = around.GetPosition(0), b = around.GetPosition(1), c = around.GetPosition(2);
    const double angle = (b - apex).GetAngleTo(c - apex);
    const QORMathVector weighted = QORPolyComputeTriangleNormal(apex, b, c) * angle;
    fans.back().angle += angle;
    fans.back().byAngle += weighted;
    fans.back().byAngleAndSine += weighted * std::sin(angle);
  }
  return fans;
}

QORPolyOverlayExactPoint GetExactPosition(QORPolyOverlayCell* cell, int vertex, HRESULT* status) {
  HRESULT code = E_FAIL;
  QORPolyOverlayExactPoint point;
  if (cell && cell->GetOverlay().IsExactArithmetic())
    IterateOnIncidentFaceCells(cell, [&](const QORPolyOverlayFace* face) {
      if (face->exact)
        code =
            face->exact->GetExactPosition(face == cell ? vertex : face->GetVertexIndex(cell, vertex), point);
      return SUCCEEDED(code) ? E_ABORT : S_OK;  // The first face that answers ends the walk.
    });
  if (status) *status = code;
  return point;
}

}  // namespace

QORPolyOverlayExactPoint GetExactPosition(const QORPolyBodyOverlay& overlay, const Tip& tip,
                                          HRESULT* status) {
  return GetExactPosition(overlay.GetCell(tip.cellId), tip.vertex, status);
}

QORPolyOverlayExactPoint GetExactPosition(const QORPolyOverlayTip* tip, HRESULT* status) {
  return GetExactPosition(tip->cell, tip->index, status);
}

QORMathPoint GetPositionFromTipsCluster(std::span<QORPolyOverlayTip* const> tips) {
  KeySet<const QORPolyOverlayPoint*> points;
  std::vector<QORMathPoint> ofPoints, ofTips;
  for (const QORPolyOverlayTip* tip : tips) {
    if (!tip) continue;
    ofTips.push_back(tip->position);
    for (const QORPolyCopoint* side : tip->Points()) {
      const QORPolyOverlayPoint* point = side->GetPoint();
      if ((point->flags & QORPolyOverlayPoint::OwnPosition) && point->IsBetweenTips() &&
          !point->IsSingleSided() && points.Insert(point) == S_OK)
        ofPoints.push_back(point->position);
    }
  }
  if (ofTips.empty()) return {DBL_MAX, DBL_MAX, DBL_MAX};
  return NearestToMean(ofPoints.empty() ? ofTips : ofPoints);
}

QORMathPoint GetPositionInPlanesOfTips(std::span<QORPolyOverlayTip* const> tips) {
  return MoveIntoPlanesOfTips(tips, GetPositionFromTipsCluster(tips));
}

QORMathPoint MoveIntoPlanesOfTips(std::span<QORPolyOverlayTip* const> tips, const QORMathPoint& usual) {
  constexpr double ShareOfReach = 0.01;  // Planes that miss a place by so little agree about it.
  double reach = 0;
  for (const QORPolyOverlayTip* tip : tips) reach = std::max(reach, tip->position.DistanceTo(usual));
  if (reach == 0 || tips.front()->GetOverlay()->GetNbOperands() < 2) return usual;

  PlanesAround planes;
  for (const QORPolyOverlayTip* tip : tips)
    if (!planes.Add(tip, usual)) return usual;
  // Detail no larger than the tolerance may change its shape, and is cut more often if each tip gets a place
  // of its own.
  const double tolerance = tips.front()->GetOverlay()->GetOptions().GetOverlayingTolerance();
  const double ball = 4 * std::numbers::pi / 3 * tolerance * tolerance * tolerance;
  if (planes.GetSweptVolume({}) <= ball) return usual;

  const auto isCommon = [&](const QORMathVector& place) {
    return planes.GetFarthestDistance(place) <= ShareOfReach * reach;
  };
  for (const QORPolyOverlayTip* tip : tips)
    if (isCommon(tip->position - usual)) return tip->position;
  const QORMathVector place = planes.FindCommonPlace();
  return place.Norm() <= tolerance && isCommon(place) ? usual + place : usual;
}

void ComputeTipNormal(QORMathVector& normal, const QORPolyBodyOverlay& overlay, const Tip& tip) {
  normal = {};
  for (const Fan& fan : CollectFans(overlay, tip)) {
    QORMathVector stored;
    if (fan.face->normals) fan.face->normals->Get(fan.vertex, stored);
    normal += stored == QORMathVector() ? fan.byAngleAndSine : stored * fan.angle;
  }
  normal.Normalize();
}

HRESULT UpdateTipNormals(QORPolyBodyOverlay& overlay, const Tip& tip) {
  for (const Fan& fan : CollectFans(overlay, tip)) {
    if (!fan.face->normals) continue;
    if (!fan.face->RebuildEditableMesh()) return E_FAIL;
    if (const HRESULT code = fan.face->normals->Set(fan.vertex, fan.byAngle.Normalized()); FAILED(code))
      return code;
  }
  return S_OK;
}

HRESULT RepairFaceNormals(QORPolyOverlayFace* face) {
  if (!face || !face->normals) return S_OK;
  QORSetOfInt vertices, triangles;
  QORPolyMeshNormalsChecker::Check(*face->mesh, LeastNormalCosine, vertices, triangles);
  for (const int vertex : vertices)
    if (const HRESULT code = UpdateTipNormals(face->GetOverlay(), Tip(face, vertex)); FAILED(code))
      return code;
  return S_OK;
}

HRESULT ComputeMeshVertexNormal(int vertex, const QORIPolyMesh& mesh,
                                QORIPolySurfaceVertexNormalLayer& normals) {
  QORMathVector normal;
  const HRESULT code = QORPolyMeshNormalComputer::ComputeVertexNormal(mesh, vertex, normal);
  return FAILED(code) ? code : normals.Set(vertex, normal);
}

double GetGridTolerance(const QORPolyExactArithmetic& arithmetic) {
  return arithmetic.GetMode() == QORPolyExactArithmetic::IntegerGrid
             ? GridStepsOfTolerance * arithmetic.GetStep()
             : 0.0;
}

double GetFlooredTolerance(const QORPolyBodyOverlay& overlay, bool forReclassification) {
  const QORPolyBodyOverlayOptions& options = overlay.GetOptions();
  const double tolerance = options.DoTolerant() && !forReclassification
                               ? options.GetOverlayingTolerance()
                               : options.GetReclassificationTolerance();
  return std::max(tolerance, overlay.GetArithmetic() ? GetGridTolerance(*overlay.GetArithmetic()) : 0.0);
}

double GetTriangleVertexSpread(const QORPolyOverlayFace* face, int triangle, int vertex) {
  QORMathPoint corners[3], position;
  if (!face || FAILED(face->mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2])) ||
      FAILED(face->mesh->GetVertexPosition(vertex, position)))
    return 0;
  double spread = 0;
  for (const QORMathPoint& corner : corners)
    for (int axis = 0; axis < 3; ++axis) spread = std::max(spread, std::fabs(corner[axis] - position[axis]));
  return spread;
}

}  // namespace PolyOverlay
