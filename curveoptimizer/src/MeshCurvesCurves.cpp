/*
 * Reads points, lengths, turns and canonic surfaces from curves, and builds new mesh curves and
 * edges from them. The measures all work on the positions that GetPositions lists in the order of
 * the curve. The canonics rest on GetSides, which picks at most one surface per side from the
 * layers; curves and vertices collect theirs from it. EdgeCopier remembers the vertices it has
 * made, so edges meet only if the same copier makes them.
 */
#include "MeshCurvesCurves.h"

#include <algorithm>
#include <bit>

#include "QORMathConstants.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMathSurfaceSupport.h"

namespace Poly::MeshCurves {

QORPolyMeshCurve* GetMeshCurve(const QORPolyEdge* edge) {
  return dynamic_cast<QORPolyMeshCurve*>(Poly::GetCurve(edge));
}

Points GetPoints(const QORPolyMeshCurve& curve) {
  Points points;
  for (const int vertex : QORPolyCurveVertexIterator(curve))
    curve.GetMeshPoint(vertex, points.emplace_back());
  return points;
}

std::vector<QORMathPoint> GetPositions(const QORIPolyCurve& curve) {
  std::vector<QORMathPoint> positions;
  for (const int vertex : QORPolyCurveVertexIterator(curve))
    curve.GetVertexPosition(vertex, positions.emplace_back());
  return positions;
}

Curve MakeCurve(const QORPolyMeshCurve& model, const Points& points, bool isClosed) {
  const Curve curve = Curve::Attach(QORPolyMeshCurve::New(model.GetMesh()));
  for (const QORPolyMeshPointDef& point : points) curve->AppendVertex(point);
  curve->SetClosed(isClosed);
  // Other kinds of layers are not carried over. The supports keep their order, on which the choice
  // in GetSides depends.
  for (const auto& layer : model.GetLayers())
    if (layer->GetClassId() == QORPolyMathSurfaceSupport::ClassId) curve->AddLayer(layer->Clone().get());
  return curve;
}

// ---- measures ----

double ComputeCurveLength(const QORIPolyCurve& curve) {
  const std::vector<QORMathPoint> p = GetPositions(curve);
  // The closing bar. It adds 0 if the list already repeats the first point at its end.
  double length = curve.IsClosed() && !p.empty() ? (p.front() - p.back()).Norm() : 0.0;
  for (std::size_t i = 1; i < p.size(); ++i) length += (p[i] - p[i - 1]).Norm();
  return length;
}

double ComputeRegularityTolerance(const QORIPolyCurve& curve) {
  // A quarter of pi below 16 points, halved each time that their number doubles, up to 64.
  const unsigned power = std::bit_floor(std::clamp(static_cast<unsigned>(curve.GetNbVertices()), 8u, 64u));
  // With 20 points the power is 16, which gives an eighth of pi for a closed curve and a sixteenth
  // for an open one.
  return (curve.IsClosed() ? QOR2PI : QORPI) / power;
}

std::vector<double> GetTurns(const QORIPolyCurve& curve) {
  const std::vector<QORMathPoint> p = GetPositions(curve);
  std::vector<double> turns;
  // The turn at point i - 1 lands at index i - 2, so an open curve of fewer than three points has
  // none.
  for (std::size_t i = 2; i < p.size(); ++i)
    turns.push_back((p[i] - p[i - 1]).GetAngleTo(p[i - 1] - p[i - 2]));
  if (curve.IsClosed() && p.size() >= 2)
    turns.push_back((p[1] - p[0]).GetAngleTo(p.back() - p[p.size() - 2]));
  return turns;
}

bool HasSharpTurn(const QORIPolyCurve& curve, double limit) {
  const std::vector<double> turns = GetTurns(curve);
  return std::any_of(turns.begin(), turns.end(), [&](double turn) { return turn > limit; });
}

// ---- canonics ----

std::array<QORPolyMathSurface*, 2> GetSides(const QORIPolyCurve& curve) {
  std::array<QORPolyMathSurface*, 2> sides = {};
  for (const auto& layer : curve.GetLayers()) {
    const auto* const support = dynamic_cast<const QORPolyMathSurfaceSupport*>(layer.get());
    // Orientation 0 fits both sides: it takes the left if that is free, else the right. Two
    // supports of 0 thus fill both, while a second one above 0 is dropped.
    if (support && !sides[0] && support->orientation >= 0)
      sides[0] = support->surface.get();
    else if (support && !sides[1] && support->orientation <= 0)
      sides[1] = support->surface.get();
  }
  return sides;
}

Surfaces GetCurveCanonics(const QORIPolyCurve& curve) {
  Surfaces surfaces;
  for (const QORPolyMathSurface* const surface : GetSides(curve))
    if (surface) surfaces.push_back(surface);
  return surfaces;
}

Surfaces GetVertexCanonics(const QORPolyVertex& vertex) {
  Surfaces surfaces;
  // Edges that meet here often name the same surface; comparing pointers keeps the first mention.
  for (const QORPolyEdge* const edge : vertex.GetEdges())
    if (const QORPolyMeshCurve* const curve = GetMeshCurve(edge))
      for (const QORPolyMathSurface* const surface : GetCurveCanonics(*curve))
        if (std::find(surfaces.begin(), surfaces.end(), surface) == surfaces.end())
          surfaces.push_back(surface);
  return surfaces;
}

// ---- edges ----

QORPolyVertex* EdgeCopier::GetImage(const QORPolyVertex* source, const QORIPolyCurve& curve, int end) {
  QORMathPoint p;
  curve.GetVertexPosition(end, p);
  // The reference is to the slot in the map, so the vertex made below is stored for the next edge.
  // Free ends join only when their coordinates are exactly equal.
  QORPolyVertex*& image = source ? _images[source] : _freeEnds[{p.x, p.y, p.z}];
  if (!image) image = _body.MakeVertex();
  return image;
}

QORPolyEdge* EdgeCopier::MakeEdgeFromCurve(const QORPolyEdge& source, QORPolyMeshCurve& curve) {
  if (curve.IsClosed()) return _body.MakeEdge(&curve);
  // The curve has to run the way of `source`, since its first vertex gets the image of the start.
  // A separate statement also makes the start vertex before the end vertex.
  QORPolyVertex* const start = GetImage(source.GetStartVertex(), curve, curve.GetFirstVertex());
  return _body.MakeEdge(&curve, start, GetImage(source.GetEndVertex(), curve, curve.GetLastVertex()));
}

}  // namespace Poly::MeshCurves
