/*
 * Carries points on the faces and edges of the source body over to the target. The constructor
 * does the costly part once: for each source triangle it lists the target triangles that may lie
 * there, and for each edge it cuts the source bars at the target's vertices. The decimated body
 * links the two, since it shares vertex numbers with the target and the copy's index map leads
 * from its triangles to those of the source. The queries only read these tables: a face point is
 * projected onto its candidates, an edge point is rescaled within its piece.
 */
#include "QORPolyBodiesPositionMappingImpl.h"

#include <algorithm>
#include <cmath>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORMAPSPolyVertices.h"
#include "QORPolyBodyCopierIndicesObserver.h"
#include "QORPolyCellQueries.h"
#include "QORPolyPointMeshDistance.h"

using namespace Poly::Remeshing;
using Mapping = QORPolyBodiesPositionMappingImpl;

namespace {

/// The vertices of a curve in order; of a closed one the first once more.
std::vector<int> ListVertices(const QORIPolyCurve& curve) {
  std::vector<int> vertices;
  for (const int vertex : QORPolyCurveVertexIterator(curve)) vertices.push_back(vertex);
  // The closing bar thus becomes a pair of consecutive entries like the others: a closed 1, 2, 3
  // gives 1, 2, 3, 1.
  if (curve.IsClosed() && !vertices.empty()) vertices.push_back(vertices.front());
  return vertices;
}

QORMathBox BoxOf(const Corners& corners) {
  QORMathBox box(corners[0], corners[0]);
  for (const QORMathPoint& corner : corners) box.AddInside(corner);
  return box;
}

/// For each vertex of the target's mesh that the decimated one has lost, the triangle on which it lies there.
std::vector<int> FindHomes(const QORPolyFace& decimated, const QORPolyFace& target,
                           QORMAPSPolyVertices& points) {
  const QORIPolyMesh& mesh = *decimated.GetMesh();
  const int face = decimated.GetIndex() - 1;
  // A home of 0 means none, as for an inner vertex that the decimated mesh still has.
  std::vector<int> homes(target.GetMesh()->GetMaxVertexIndex() + 1);
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    // The first place is the one in this face, because the star locates a removed centre in its
    // first ring and later steps keep it in that face.
    for (const int point : points.GetParametrised(face, triangle))
      homes[points[point].places.front().vertex] = triangle;
  }
  // A vertex that has left an edge is listed by its first face only. In the others it lies on the bar that
  // took its place.
  for (const QORPolyEdge* const edge : target.GetEdges())
    for (const QORPolyEdge::Use& use : edge->GetUses()) {
      if (use.face != &target) continue;
      const auto& line = *QORIPolySurfaceVertexLine::Cast(use.curve.get());
      // Runs from one vertex that stayed to the next. With 4, 7, 9, 5 along the edge and 7 and 9
      // gone, the bar from 4 to 5 has replaced them, and its triangle becomes the home of all
      // four. The last vertex then starts the next stretch.
      std::vector<int> stretch;
      for (const int curveVertex : ListVertices(line)) {
        stretch.push_back(line.GetSurfaceVertex(curveVertex));
        if (!mesh.IsVertex(stretch.back())) continue;
        int triangle = 0, none = 0;
        if (stretch.size() > 2 &&
            SUCCEEDED(mesh.GetTriangleNeighborsOfBar(stretch.front(), stretch.back(), triangle, none)))
          for (const int vertex : stretch) homes[vertex] = triangle;
        stretch.erase(stretch.begin(), stretch.end() - 1);
      }
    }
  return homes;
}

}  // namespace

Mapping::QORPolyBodiesPositionMappingImpl(const QORPolyBody& source, const QORPolyBody& target,
                                          const QORPolyBody& decimated,
                                          const QORPolyBodyCopierIndicesObserver& copy,
                                          QORMAPSPolyVertices& points)
    : _source(&source), _target(&target) {
  // The decimated body and the points are read only during construction; the mapping keeps just
  // source and target.
  for (int f = 1; f <= decimated.GetNbFaces(); ++f)
    _faces.push_back(MapFace(*decimated.GetFace(f), *target.GetFace(f),
                             *copy.GetFaceTriangleIndicesMap(decimated.GetFace(f)), points));
  for (int e = 1; e <= decimated.GetNbEdges(); ++e)
    _edges.push_back(MapEdge(*decimated.GetEdge(e), *target.GetEdge(e)));
}

Mapping::FaceMapping Mapping::MapFace(const QORPolyFace& decimated, const QORPolyFace& target,
                                      const QORMapOfIntToInt& sourceTriangles, QORMAPSPolyVertices& points) {
  constexpr std::size_t Many = 32;
  const QORIPolyMesh &coarse = *decimated.GetMesh(), &fine = *target.GetMesh();
  const std::vector<int> homes = FindHomes(decimated, target, points);
  // Indexed by source triangle, so those numbers must run from 1 to the count; slot 0 stays
  // unused.
  FaceMapping mapping(coarse.GetNbTriangles() + 1);

  // From the triangles under its corners, each fine triangle spreads over the neighbours for as long as it
  // meets their boxes. So it finds all that it crosses, and none on another sheet of the surface that merely
  // comes near.
  std::vector<int> lastVisitor(coarse.GetMaxTriangleIndex() + 1), open;
  QORRawCollint around;
  for (const int triangle : QORIPolyMeshTriangleIterator(fine)) {
    const auto visit = [&](int other) {
      // 0 stands for no home or no neighbour. Marking with the number of the fine triangle opens
      // each coarse one at most once per fine one, without clearing the marks in between.
      if (other != 0 && std::exchange(lastVisitor[other], triangle) != triangle) open.push_back(other);
    };
    for (const int vertex : VerticesOf(fine, triangle)) {
      visit(homes[vertex]);
      // A corner that stayed has the same number in both meshes, and the fine triangle may lie on
      // any of the coarse ones around it.
      if (coarse.IsVertex(vertex) && SUCCEEDED(coarse.GetTriangleNeighborsOfVertex(vertex, around)))
        std::ranges::for_each(around, visit);
    }
    QORMathBox box = BoxOf(CornersOf(fine, triangle));
    box.Inflate(box.GetDiagonal().Norm() / 8);  // where it spans a fold, it lies beside both triangles
    while (!open.empty()) {
      const int under = open.back();
      open.pop_back();
      // A triangle out of reach is not recorded and does not pass the visit on, which ends the
      // spreading.
      if (!box.IsIntersecting(BoxOf(CornersOf(coarse, under)))) continue;
      mapping[*sourceTriangles.Find(under)].triangles.push_back(triangle);
      int neighbours[3] = {};
      coarse.GetTriangleNeighborsOfTriangle(under, neighbours);
      for (const int neighbour : neighbours) visit(neighbour);
    }
  }
  for (Candidates& candidates : mapping)
    if (candidates.triangles.size() > Many)
      candidates.accelerator = QORPolyPointMeshDistanceAccelerator::New(fine, candidates.triangles);
  return mapping;
}

Mapping::EdgeMapping Mapping::MapEdge(const QORPolyEdge& decimated, const QORPolyEdge& target) {
  const QORIPolyCurve *const coarse = Poly::GetCurve(&decimated), *const fine = Poly::GetCurve(&target);
  // The empty table makes MapEdgePoint refuse the edge.
  if (!coarse || !fine) return {};
  // Both curves come from one, and the vertices that stayed have kept their numbers.
  const std::vector<int> kept = ListVertices(*coarse), all = ListVertices(*fine);
  EdgeMapping mapping;
  int bar = 0;
  // Each entry is the start of a target bar. With 1, 5, 6, 2 on the target, 1 and 2 kept, and 5
  // and 6 at 0.3 and 0.7 between them, the entries are {1, 0}, {1, 0.3}, {1, 0.7}. The first
  // vertex must have been kept, or bar - 1 would be negative; AddEdge fixes it.
  for (std::size_t k = 0; k + 1 < all.size(); ++k) {
    if (all[k] == kept[bar]) {
      mapping.push_back({++bar, 0.0});
      continue;
    }
    QORMathPoint start, end, point;
    coarse->GetVertexPosition(kept[bar - 1], start);
    coarse->GetVertexPosition(kept[bar], end);
    fine->GetVertexPosition(all[k], point);
    const double square = start.SquareDistanceTo(end),
                 parameter = square > 0 ? (point - start) * (end - start) / square : 0.0;
    // A vertex that projects behind the one before is moved up to it, say from 0.5 to 0.6, as the
    // search in MapEdgePoint needs ascending parameters.
    mapping.push_back({bar, std::clamp(parameter, mapping.back().parameter, 1.0)});
  }
  return mapping;
}

HRESULT Mapping::MapEdgePoint(const PolyEdgePoint& point, const QORPolyBody* source,
                              PolyEdgePoint& mapped) const {
  if (source != _source.get() || point.edge < 1 || point.edge > std::ssize(_edges) ||
      !std::isfinite(point.parameter))
    return E_FAIL;
  const EdgeMapping& bars = _edges[point.edge - 1];
  if (bars.empty() || point.bar < 1 || point.bar > bars.back().sourceBar) return E_FAIL;
  // Finds the first start beyond the point. Starts at 0 count as passed, so next[-1] exists and
  // lies on the same source bar. With starts 0, 0.3 and 0.7 on bar 1, a point at 0.4 falls between
  // 0.3 and 0.7 and becomes target bar 2, parameter 0.25. A point exactly at 0.3 ends the piece
  // before.
  const auto next = std::partition_point(bars.begin(), bars.end(), [&](const BarStart& start) {
    return start.sourceBar != point.bar ? start.sourceBar < point.bar
                                        : start.parameter == 0 || start.parameter < point.parameter;
  });
  const double start = next[-1].parameter,
               end = next != bars.end() && next->sourceBar == point.bar ? next->parameter : 1.0;
  mapped = {point.edge, static_cast<int>(next - bars.begin()),
            end > start ? (point.parameter - start) / (end - start) : 0.0};
  return S_OK;
}

HRESULT Mapping::MapMeshPoint(const PolyMeshPoint& point, const QORPolyBody* source,
                              PolyMeshPoint& mapped) const {
  if (source != _source.get() || point.face < 1 || point.face > std::ssize(_faces)) return E_FAIL;
  const FaceMapping& face = _faces[point.face - 1];
  const QORIPolyMesh& mesh = *_source->GetFace(point.face)->GetMesh();
  if (point.triangle >= std::ssize(face) || !mesh.IsTriangle(point.triangle)) return E_FAIL;
  const QORMathPoint position =
      Combine(CornersOf(mesh, point.triangle), {point.weights[0], point.weights[1], point.weights[2]});

  // Searching the candidates instead of the whole face keeps the point from jumping to another
  // sheet that happens to be nearer.
  const Candidates& candidates = face[point.triangle];
  const QORPolyPointMeshDistance search;
  QORPolyPointMeshDistance::Result nearest;
  const HRESULT result =
      candidates.accelerator
          ? search.Run(position, *candidates.accelerator, nearest)
          : search.Run(position, *_target->GetFace(point.face)->GetMesh(), candidates.triangles, nearest);
  // On failure the output is left as it was.
  if (SUCCEEDED(result)) mapped = {point.face, nearest.triangle, nearest.weights};
  return result;
}
