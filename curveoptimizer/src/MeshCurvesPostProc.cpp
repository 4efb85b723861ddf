// Cuts the mesh into faces along the curves.

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <memory>
#include <ostream>
#include <string>
#include <utility>
#include <vector>

#include "MeshCurvesCurves.h"
#include "MeshCurvesEnergy.h"
#include "MeshCurvesNetwork.h"
#include "MeshCurvesWalker.h"
#include "QORGetEnv.h"
#include "QORIPolyMesh.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORMathConstants.h"
#include "QORPolyBodyGeodesic.h"
#include "QORPolyBodyMeshCurveOptimizer.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodySplitter.h"
#include "QORPolyCellPoint.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMathSurfaceSupport.h"
#include "QORPolyStreamPolyBody.h"
#include "QORZULOutput.h"

using namespace Poly::MeshCurves;
using Body = zul::SharedPtr<QORPolyBody>;

namespace {

/// A curve through these points, with the surfaces on its sides that the model has there.
Curve MakePiece(const QORPolyMeshCurve& model, const Points& points, bool isReversed) {
  const Curve piece = Curve::Attach(QORPolyMeshCurve::New(model.GetMesh()));
  for (const QORPolyMeshPointDef& point : points) piece->AppendVertex(point);
  const std::array<QORPolyMathSurface*, 2> sides = GetSides(model);
  for (const bool isRight : {false, true}) {
    if (!sides[isRight]) continue;
    const auto support = zul::MakeShared<QORPolyMathSurfaceSupport>();
    support->surface = sides[isRight];
    support->orientation = isRight == isReversed ? 1 : -1;
    piece->AddLayer(support.get());
  }
  return piece;
}

/// Adds points to curves until each of their bars lies in one triangle, and takes out where they double back.
class Attacher {
 public:
  Attacher(QORPolyBody& sheet, const QORTolerance& tolerance)
      : _sheet(sheet), _tolerance(tolerance), _walker(*sheet.GetFace(1)->GetMesh(), tolerance) {}

  /// Makes edges that together run where those of the source do.
  HRESULT AttachMeshCurves(const QORPolyBody& source, QORPolyBody& wires) {
    std::vector<const QORPolyMeshCurve*> models;
    std::vector<Points> curves;
    for (const QORPolyEdge* const edge : source.GetEdges()) {
      const QORPolyMeshCurve* const curve = GetMeshCurve(edge);
      if (!curve) return E_FAIL;
      Points given = GetPoints(*curve);
      if (given.size() < 2) continue;
      if (curve->IsClosed()) given.push_back(QORPolyMeshPointDef(given.front()));
      _canonics = GetCurveCanonics(*curve);
      // What has walked to the canonics, or is left without the returns, need not lie in common triangles.
      if (FAILED(Connect(given, /*mayLeaveBars=*/true))) return E_FAIL;
      RemoveReturns(curve->IsClosed());
      if (FAILED(Connect(Points(_points), /*mayLeaveBars=*/false))) return E_FAIL;
      models.push_back(curve);
      curves.push_back(_points);
    }
    const Network network = MakeNetwork(_walker, curves, _tolerance.GetResolution());
    std::map<int, QORPolyVertex*> vertices;
    for (const Network::Piece& piece : network.pieces) {
      Points points;
      for (const int place : piece.places) points.push_back(network.places[place]);
      for (const int end : {piece.places.front(), piece.places.back()})
        if (!vertices[end]) vertices[end] = wires.MakeVertex();
      const Curve curve = MakePiece(*models[piece.curve], points, piece.isReversed);
      if (!wires.MakeEdge(curve.get(), vertices[piece.places.front()], vertices[piece.places.back()]))
        return E_FAIL;
    }
    return S_OK;
  }

 private:
  QORMathPoint PositionOf(const QORPolyMeshPointDef& point) const { return _walker.Locate(point).position; }

  /// Makes a way through these points of which each bar lies in one triangle, but for where points between
  /// them leave the bars that it crosses.
  HRESULT Connect(Points points, bool mayLeaveBars) {
    _mayLeaveBars = mayLeaveBars;
    _points.clear();
    for (QORPolyMeshPointDef& point : points) {
      if (FAILED(_walker.RedefineMeshPoint(point))) return E_FAIL;
      _walker.ApproximateMeshPoint(point);
      if (!_points.empty() && !CheckEasyPath(QORPolyMeshPointDef(_points.back()), point) &&
          FAILED(AppendGeodesic(point)))
        return E_FAIL;
      Append(point);
    }
    return S_OK;
  }

  void Append(const QORPolyMeshPointDef& point) {
    if (_points.empty() || _walker.MeshPointDistance(_points.back(), point) > 0) _points.push_back(point);
  }

  /// Returns true if the two points lie in one triangle; or in two, after it has appended the point between
  /// them.
  bool CheckEasyPath(const QORPolyMeshPointDef& from, const QORPolyMeshPointDef& to) {
    std::vector<int> all, common;
    for (const QORPolyMeshPointDef* const point : {&from, &to})
      for (const int vertex : point->vertices)
        if (vertex) (std::find(all.begin(), all.end(), vertex) == all.end() ? all : common).push_back(vertex);
    if (all.size() <= 3) {
      all.resize(3);
      return _walker.FindTriangle({all[0], all[1], all[2]}) != 0;
    }
    if (common.size() != 2) return false;
    const QORMathPoint flat =
        ProjectOnTrianglePlane(PositionOf(to), _walker.At(from.vertices[0]), _walker.At(from.vertices[1]),
                               _walker.At(from.vertices[2]));
    bool missesBar, missesWay;
    const QORMathPoint a = _walker.At(common[0]), b = _walker.At(common[1]);
    CrossBar(a, b, PositionOf(from), flat, missesWay);
    QORPolyMeshPointDef crossing =
        _walker.Define({CrossBar(PositionOf(from), flat, a, b, missesBar), {}, from.triangle});
    if (missesBar || missesWay) return false;
    KeepToCanonics(crossing, from, to);
    _walker.ApproximateMeshPoint(crossing);
    Append(crossing);
    return true;
  }

  /// Appends what lies between the last point and this one.
  HRESULT AppendGeodesic(const QORPolyMeshPointDef& to) {
    if (!_geodesic) _geodesic = std::make_unique<QORPolyBodyGeodesic>(&_sheet, &_tolerance);
    if (FAILED(_geodesic->ComputeGeodesic({_sheet.GetFace(1), _points.back()}, {_sheet.GetFace(1), to})))
      return E_FAIL;
    const Body way = _geodesic->GetGeodesicCurves();
    const QORPolyMeshCurve* const curve = way ? GetMeshCurve(way->GetEdge(1)) : nullptr;
    if (!curve) return E_FAIL;
    Points points = GetPoints(*curve);
    const QORPolyMeshPointDef from(_points.back());
    for (std::size_t i = 1; i + 1 < points.size(); ++i) {
      KeepToCanonics(points[i], from, to);
      if (FAILED(_walker.RedefineMeshPoint(points[i]))) return E_FAIL;
      _walker.ApproximateMeshPoint(points[i]);
      Append(points[i]);
    }
    return S_OK;
  }

  /// Moves a point between two others until its distances from the canonics are between theirs as well. The
  /// straight way would leave the level at which both of them are. The point stays on its bar if that reaches
  /// the level, else it walks over the mesh, if it may.
  void KeepToCanonics(QORPolyMeshPointDef& point, const QORPolyMeshPointDef& from,
                      const QORPolyMeshPointDef& to) const {
    if (_canonics.empty()) return;
    const PointLocation location = _walker.Locate(point);
    const QORMathPoint start = PositionOf(from), end = PositionOf(to);
    const double before = start.DistanceTo(location.position), after = end.DistanceTo(location.position);
    std::vector<double> wanted;
    for (const QORPolyMathSurface* const surface : _canonics) {
      QORMathVector unused;
      wanted.push_back((ComputeDistance(*surface, start, unused) * after +
                        ComputeDistance(*surface, end, unused) * before) /
                       (before + after));
    }

    if (location.GetNbVertices() == 2) {
      const auto [a, b, none] = location.vertices;
      const QORMathVector bar = _walker.At(b) - _walker.At(a);
      double t = (location.position - _walker.At(a)) * bar / bar.SquareNorm();
      for (int step = 0; step < NbSteps && t > 0 && t < 1; ++step)
        t += GetMoveAlong(bar, GetPulls(_walker.At(a) + bar * t, wanted)) * bar / bar.SquareNorm();
      if (t > 0 && t < 1) {
        point = QORPolyMeshPointDef(a, b, 1 - t, t);
        return;
      }
    }
    if (_mayLeaveBars) WalkToCanonics(point, wanted, before + after);
  }

  /// Leaves the point where it is if it would have to go further than `farthest`, or cannot get there.
  void WalkToCanonics(QORPolyMeshPointDef& point, const std::vector<double>& wanted, double farthest) const {
    PointLocation location = _walker.Locate(point);
    for (int step = 0; step < NbSteps; ++step) {
      const std::vector<Pull> pulls = GetPulls(location.position, wanted);
      QORMathVector way;
      for (const Pull& pull : pulls) way += pull.direction * pull.length;
      const QORMathVector normal = _walker.ComputeNormal(location);
      const QORMathVector move = GetMoveAlong(way - normal * (way * normal), pulls);
      if (move.Norm() > farthest) return;
      if (!(move.Norm() > 0)) break;
      _walker.StrongProjection(location, location.position + move, _tolerance.GetLengthEpsilon());
    }
    const auto isThere = [&](const Pull& pull) {
      return std::abs(pull.length) <= _tolerance.GetResolution();
    };
    if (std::ranges::all_of(GetPulls(location.position, wanted), isThere)) point = _walker.Define(location);
  }

  static constexpr int NbSteps = 5;  ///< of Gauss and Newton; a plane needs one in each triangle
  /// The way to where the distance from one canonic is as wanted.
  struct Pull {
    QORMathVector direction;  ///< a unit
    double length;
  };
  std::vector<Pull> GetPulls(const QORMathPoint& position, const std::vector<double>& wanted) const {
    std::vector<Pull> pulls(wanted.size());
    for (std::size_t i = 0; i < wanted.size(); ++i)
      pulls[i].length = wanted[i] - ComputeDistance(*_canonics[i], position, pulls[i].direction);
    return pulls;
  }
  /// Returns their common step along a way; not a number where no pull has a part in that.
  static QORMathVector GetMoveAlong(const QORMathVector& way, const std::vector<Pull>& pulls) {
    double sum = 0, squares = 0;
    for (const Pull& pull : pulls) {
      sum += pull.length * (pull.direction * way);
      squares += (pull.direction * way) * (pull.direction * way);
    }
    return way * (sum / squares);
  }

  /// Returns true if the way from a by b to c turns back at b and runs along itself within the resolution.
  bool IsReturn(const QORPolyMeshPointDef& a, const QORPolyMeshPointDef& b,
                const QORPolyMeshPointDef& c) const {
    const QORMathPoint turn = PositionOf(b);
    const QORMathVector back = PositionOf(a) - turn, ahead = PositionOf(c) - turn;
    return back * ahead > 0 &&
           (back ^ ahead).Norm() <= _tolerance.GetResolution() * std::max(back.Norm(), ahead.Norm());
  }

  /// Takes out the stretches that only lead somewhere and back, and all but one of points in the same place.
  /// The splitter would make slivers of them.
  void RemoveReturns(bool isClosed) {
    Points kept;
    for (const QORPolyMeshPointDef& point : _points) {
      while (kept.size() >= 2 && IsReturn(kept[kept.size() - 2], kept.back(), point)) kept.pop_back();
      if (kept.size() >= 2 && IsSamePlace(kept.back(), point)) kept.pop_back();
      if (kept.size() != 1 || &point == &_points.back() || !IsSamePlace(kept[0], point))
        kept.push_back(point);
    }
    // A closed curve may turn back where it starts, too.
    while (isClosed && kept.size() > 3 && IsReturn(kept[kept.size() - 2], kept.front(), kept[1])) {
      kept.erase(kept.begin());
      kept.back() = QORPolyMeshPointDef(kept.front());
      if (IsSamePlace(kept[kept.size() - 2], kept.back())) kept.erase(kept.end() - 2);
    }
    _points = std::move(kept);
  }
  bool IsSamePlace(const QORPolyMeshPointDef& a, const QORPolyMeshPointDef& b) const {
    return _walker.MeshPointDistance(a, b) <= _tolerance.GetResolution();
  }

  QORPolyBody& _sheet;
  const QORTolerance& _tolerance;
  const Walker _walker;
  /// Made when it is first needed, since it reads the whole mesh.
  std::unique_ptr<QORPolyBodyGeodesic> _geodesic;
  Points _points;  ///< of the curve at hand
  Surfaces _canonics;
  bool _mayLeaveBars = false;
};

/// Returns true if a piece runs the same way as the curve on which it lies: judged by the piece's longest
/// bar, and the bar of the curve that is nearest to its middle.
bool RunsAlong(const std::vector<QORMathPoint>& piece, const std::vector<QORMathPoint>& curve) {
  QORMathPoint middle;
  QORMathVector direction;
  for (std::size_t i = 1; i < piece.size(); ++i)
    if (const QORMathVector bar = piece[i] - piece[i - 1]; bar.SquareNorm() > direction.SquareNorm())
      direction = bar, middle = piece[i - 1] + bar / 2;
  double least = QORMathInfinite;
  bool isAlong = true;
  for (std::size_t i = 1; i < curve.size(); ++i) {
    const QORMathVector bar = curve[i] - curve[i - 1], offset = middle - curve[i - 1];
    const double distance = (offset - bar * std::clamp(offset * bar / bar.SquareNorm(), 0.0, 1.0)).Norm();
    if (distance < least) least = distance, isAlong = bar * direction > 0;
  }
  return isAlong;
}

/// Gives each face of the split the surface that the curves along it name for its side.
class SupportTransferObserver final : public QORPolyBodyNaryObserver {
 public:
  void EndEdge(QORPolyEdge* result, Origins origins) override {
    for (const QORPolyBodyOperandCell& origin : origins) {
      const QORPolyMeshCurve* const curve = origin.cell ? GetMeshCurve(origin.cell->CastToEdge()) : nullptr;
      if (!curve || origin.orientation == 0) continue;
      const std::array<QORPolyMathSurface*, 2> sides = GetSides(*curve);
      if (!sides[0] && !sides[1]) continue;
      // The splitter names the origins of an edge, but not which way it runs along them.
      const auto [known, isNew] = _positions.try_emplace(curve);
      if (isNew) known->second = GetPositions(*curve);
      const bool isAlong = RunsAlong(GetPositions(*Poly::GetCurve(result)), known->second);
      for (int side = 0; side < 2; ++side)
        if (QORPolyMathSurface* const surface = sides[isAlong ? side : 1 - side])
          _surfaces[side][result->GetTag()] = surface;
    }
  }

  void Result(QORPolyBody* body, const QORMathTransformation*) override {
    std::map<const QORPolyFace*, QORPolyMathSurface*> byFace;
    for (int side = 0; side < 2; ++side)
      for (const auto& [tag, surface] : _surfaces[side])
        if (QORPolyCell* const cell = body->FindCell(1, tag))
          for (const QORPolyEdge::Use& use : cell->CastToEdge()->GetUses()) {
            const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
            if (line && Poly::GetRelativeOrientation(*line) == (side == 0 ? 1 : -1))
              byFace[use.face] = surface;
          }
    for (const QORPolyFace* const face : body->GetFaces()) {
      if (!byFace.contains(face)) continue;
      const auto support = zul::MakeShared<QORPolyMathSurfaceSupport>();
      support->surface = byFace[face];
      face->GetSurface()->AddLayer(support.get());
    }
  }

 private:
  /// On the left and on the right, by the tags of the edges.
  std::map<unsigned, QORPolyMathSurface*> _surfaces[2];
  /// Of the curves on which pieces lie, as these may be thousands.
  std::map<const QORPolyMeshCurve*, std::vector<QORMathPoint>> _positions;
};

Body MakeOperand(int dimension) {
  const Body body = QORPolyBody::NewNative(false);
  body->GetAttributes()->dimensions[dimension] = true;
  body->GetAttributes()->dimensions[3] =
      false;  // wires split skins only, and a closed mesh would pass for a solid
  return body;
}

}  // namespace

HRESULT QORPolyBodyMeshCurveOptimizer::PostProc(Body& body) const {
  if (!body || !IsPolyBodyWithUniqueMeshAndMeshCurves(*body)) return E_FAIL;
  std::ostream& out = QORZULOutput::GetOut();
  const Body sheet = MakeOperand(2), wires = MakeOperand(1);
  sheet->MakeFace(body->GetFace(1)->GetSurface());

  out << "Splitting closed edges...\nMaking sure mesh-curves are lying completely on mesh...\n";
  if (const HRESULT result = Attacher(*sheet, Tolerance).AttachMeshCurves(*body, *wires); FAILED(result))
    return result;
  static const char* const folder = QORGetEnv("FolderToCapturePolyData");
  if (folder) {
    QORPolyFace* face = wires->MakeFace(body->GetFace(1)->GetSurface());
    QORPolyStreamPolyBody(std::string(folder) + "PostPro_OperandForBodySplitter.poly", *wires);
    wires->DeleteFace(face);
  }

  out << "Constructing faces and poly-body (splitter)...\n";
  if (wires->GetNbEdges() == 0) {
    Poly::LetShapeTellSolid(*sheet);
    body = sheet;
    return S_FALSE;
  }
  QORPolyBodyOverlayOptions options;
  options.SetSoftwareConfiguration(SoftwareConfiguration.get());
  options.SetGMTolerance(&Tolerance);
  QORPolyBodySplitter splitter;
  splitter.SetOptions(options);
  splitter.AddOperand(*sheet);
  splitter.AddOperand(*wires);
  const HRESULT result = splitter.Run();
  if (FAILED(result)) return result;
  QORPolyBodySplitter::Status status;
  SupportTransferObserver observer;
  const Body split = splitter.GetResult(status, &observer, QORPolyBodySplitter::eBothSides, 0);
  if (!split) return E_FAIL;
  Poly::LetShapeTellSolid(*split);
  body = split;
  return split->GetNbEdges() > 0 ? result : S_FALSE;
}
