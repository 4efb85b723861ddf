// Says how far the vertices of two bodies have to move so that the bodies no longer overlap. The input is one
// piece of their intersection, and an *origin* is the cell of a body from which one of its cells comes. A
// vertex of one body that lies on the piece goes the shortest way to those faces of the piece that come from
// the other body.
//
// Where no vertex of a body has a way to go, its edges may still cut into the other one. Then the shortest
// way between bars of both is given to all its vertices. That search compares each bar with each, by their
// boxes first.

#include "RegionDepenetration.h"

#include "PolyDisjointSets.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyCellQueries.h"
#include "QORPolyInterfFaceGroups.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyMeshCopier.h"
#include "QORPolyPointMeshDistance.h"

namespace Poly::Interferences {

namespace {

using Bar = std::array<QORMathPoint, 2>;

bool HasMaterial(const QORPolyVolume& volume) { return !(volume.GetFlags() & Poly::VoidVolume); }

void AppendBars(const QORPolyEdge& edge, std::vector<Bar>& bars) {
  const QORIPolyCurve* const curve = Poly::GetCurve(&edge);
  if (!curve) return;
  std::vector<QORMathPoint> points;
  for (const int vertex : QORPolyCurveVertexIterator(*curve))
    curve->GetVertexPosition(vertex, points.emplace_back());
  // The first point is added again to close the ring: points a, b, c give the bars ab, bc and ca,
  // where an open curve gives ab and bc.
  if (curve->IsClosed() && !points.empty()) points.push_back(points[0]);
  for (std::size_t i = 1; i < points.size(); ++i) bars.push_back({points[i - 1], points[i]});
}

/// Each side of the triangles once.
void AppendBars(const QORIPolyMesh& mesh, std::vector<Bar>& bars) {
  Poly::Set<std::pair<int, int>> known;
  for (const int triangle : QORIPolyMeshTriangleIterator(&mesh)) {
    int corners[3];
    mesh.GetTriangle(triangle, corners);
    for (int k = 0; k < 3; ++k) {
      // The ends are sorted so that both triangles at a side find the same key: corners 5, 2 and
      // 2, 5 both give (2, 5), and the second one is passed over.
      const std::pair<int, int> ends = std::minmax(corners[k], corners[(k + 1) % 3]);
      if (known.Insert(ends) != S_OK) continue;
      Bar& bar = bars.emplace_back();
      mesh.GetVertexPosition(ends.first, bar[0]);
      mesh.GetVertexPosition(ends.second, bar[1]);
    }
  }
}

}  // namespace

// Two volumes with material are in one region if a chain of shared faces links them; touching
// along an edge or through a void volume does not count. A region holds one list of faces per
// volume.
std::vector<std::vector<VolumeFaces>> FindConnectedRegions(const QORPolyBody& body) {
  std::vector<std::vector<VolumeFaces>> regions;
  if (body.GetNbVolumes() == 0) {
    QORPolyInterfFaceGroups groups;
    groups.Build(body);
    regions.assign(groups.GetNbGroups(), {VolumeFaces()});
    for (QORPolyFace* const face : body.GetFaces()) regions[groups.GetGroup(*face)][0].push_back(face);
    return regions;
  }
  Poly::DisjointSets sets(body.GetNbVolumes());
  for (const QORPolyFace* const face : body.GetFaces())
    for (const QORPolyFace::VolumeUse& a : face->GetVolumeUses())
      for (const QORPolyFace::VolumeUse& b : face->GetVolumeUses())
        if (HasMaterial(*a.volume) && HasMaterial(*b.volume))
          sets.Unite(a.volume->GetIndex() - 1, b.volume->GetIndex() - 1);
  // There is one slot per volume at first, but only those that Find returns get filled. With
  // volumes 1 and 2 joined and 3 apart, one slot gets two lists, another gets one, and the empty
  // third is erased below.
  regions.resize(body.GetNbVolumes());
  for (const QORPolyVolume* const volume : body.GetVolumes()) {
    if (!HasMaterial(*volume)) continue;
    VolumeFaces& faces = regions[sets.Find(volume->GetIndex() - 1)].emplace_back();
    for (const QORPolyVolume::FaceUse& use : volume->GetFaceUses()) faces.push_back(use.face);
  }
  std::erase_if(regions, [](const std::vector<VolumeFaces>& region) { return region.empty(); });
  return regions;
}

QORPolyCell* RegionDepenetration::GetOrigin(const QORPolyCell& cell, int side, int dimension) const {
  for (const QORPolyBodyOperandCell& origin : _operands.origins.GetOperandCells(&cell))
    if (origin.cell && origin.tag == _operands.tags[side] && origin.cell->GetDimension() == dimension)
      return origin.cell;
  return nullptr;
}

QORPolyCell* RegionDepenetration::GetLowestOrigin(const QORPolyCell& cell, int side) const {
  for (int dimension = 0; dimension <= 3; ++dimension)
    if (QORPolyCell* const origin = GetOrigin(cell, side, dimension)) return origin;
  return nullptr;
}

// Finds the cell of the given body in or on which the vertex lies. A vertex in the interior of
// that body may have no origin there itself, so the volumes around it are asked, for cells of
// dimension 3 first.
QORPolyCell* RegionDepenetration::FindSupport(const QORPolyVertex& vertex, int side) const {
  if (QORPolyCell* const own = GetLowestOrigin(vertex, side)) return own;
  for (int dimension = 3; dimension >= 0; --dimension)
    for (const QORPolyVertex::PointUse& point : vertex.GetPointUses()) {
      if (!point.face) continue;
      for (const QORPolyFace::VolumeUse& use : point.face->GetVolumeUses())
        if (QORPolyCell* const origin = GetOrigin(*use.volume, side, dimension)) return origin;
    }
  return nullptr;
}

void RegionDepenetration::BuildBoundaries() {
  for (const VolumeFaces& faces : _region)
    for (const QORPolyFace* const face : faces) {
      // Material on both sides means a face within the piece, which bounds nothing. Two volumes
      // with material give 1 + 1, and a single use with orientation 0 gives 2 at once. An outer
      // face gets 1 and a face without volumes 0, and both can be kept.
      int nbFilledSides = 0;
      for (const QORPolyFace::VolumeUse& use : face->GetVolumeUses())
        if (HasMaterial(*use.volume)) nbFilledSides += use.orientation == 0 ? 2 : 1;
      // A face that both bodies have is no way out of either.
      const bool isFrom[2] = {GetOrigin(*face, 0, 2) != nullptr, GetOrigin(*face, 1, 2) != nullptr};
      if (nbFilledSides > 1 || !face->GetMesh() || isFrom[0] == isFrom[1]) continue;
      zul::SharedPtr<QORPolyMeshImpl>& boundary = _boundaries[isFrom[0] ? 0 : 1];
      if (!boundary) boundary = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
      QORPolyMeshCopier::Copy(*face->GetMesh(), nullptr, *boundary);
    }
  // The accelerators come last because they are built on the finished meshes. A side without faces
  // has none, and AddVertex then gives the vertices of the other body a zero way.
  for (int side = 0; side < 2; ++side)
    if (_boundaries[side]) _accelerators[side] = QORPolyPointMeshDistanceAccelerator::New(*_boundaries[side]);
}

void RegionDepenetration::AddVertex(const QORPolyVertex& vertex) {
  if (_handled.Insert(&vertex) != S_OK) return;
  for (int side = 0; side < 2; ++side) {
    QORPolyCell* const origin = GetOrigin(vertex, side, 0);
    // Several vertices of the piece may come from one vertex of the body; the first that is
    // handled decides.
    if (!origin || _record->HasVertex(side, origin->CastToVertex())) continue;
    QORMathVector way;
    QORMathPoint point;
    if (_accelerators[1 - side] && SUCCEEDED(Poly::GetPosition(origin->CastToVertex(), point))) {
      if (side == 1) point = _operands.fromSecond * point;
      QORPolyPointMeshDistance::Result nearest;
      // A vertex on the other surface is there only within rounding, and has no way to go.
      if (SUCCEEDED(QORPolyPointMeshDistance().Run(point, *_accelerators[1 - side], nearest)) &&
          nearest.distance > _operands.tolerance.GetLengthEpsilon())
        way = _operands.toWorld * (nearest.point - point);
    }
    // The vertex is recorded even with a zero way. LacksVectors looks for a side where no way
    // differs from zero, and that starts the search among the edges.
    _record->AddVertex(side, _operands.tags[side], origin->CastToVertex(), FindSupport(vertex, 1 - side),
                       way);
  }
}

QORMathVector RegionDepenetration::FindShortestWay(const std::vector<Bar>& from,
                                                   const std::vector<Bar>& to) const {
  double least = HUGE_VAL;
  QORMathVector way;
  const double epsilon = _operands.tolerance.GetLengthEpsilon();
  for (const Bar& a : from) {
    const QORMathBox around(a[0], a[1]);
    for (const Bar& b : to) {
      // Boxes are never farther apart than the bars in them, so a pair whose boxes are already as
      // far apart as the best bars cannot win.
      if (around.SquareDistanceTo(QORMathBox(b[0], b[1])) >= least) continue;
      QORPolyMathGeoDistanceUtil::Points at;
      const double square =
          QORPolyMathGeoDistanceUtil::SqDistanceMin_SegmentSegment({a[0], a[1]}, {b[0], b[1]}, &at);
      // Bars that touch or cross give no direction and are passed over. Squares of 0, 9 and 4 lead
      // to a way of length 2.
      if (square <= epsilon * epsilon || square >= least) continue;
      least = square;
      way = at.second - at.first;
    }
  }
  // If no pair was left, the way is zero and raises nothing.
  return _operands.toWorld * way;
}

void RegionDepenetration::AddEdges(const VolumeFaces& faces, const bool lacksVectors[2]) {
  std::vector<Bar> moving[2], obstacles[2];
  for (const QORPolyFace* const face : faces)
    for (const QORPolyEdge* const edge : face->GetEdges()) {
      if (_handled.Insert(edge) != S_OK) continue;
      QORPolyCell* const origins[2] = {GetOrigin(*edge, 0, 1), GetOrigin(*edge, 1, 1)};
      for (int side = 0; side < 2; ++side) {
        if (!origins[side]) continue;
        AppendBars(*edge, obstacles[side]);
        // An edge that both bodies have stands in the way of both but moves with neither.
        if (origins[1 - side] || !lacksVectors[side]) continue;
        AppendBars(*edge, moving[side]);
        // The ends have to be in the record before RaiseVectors, which changes only entries that
        // exist.
        const QORPolyEdge& origin = *origins[side]->CastToEdge();
        for (QORPolyVertex* const end : {origin.GetStartVertex(), origin.GetEndVertex()})
          if (end) _record->AddVertex(side, _operands.tags[side], end, nullptr, {});
      }
    }
  for (int side = 0; side < 2; ++side) {
    if (moving[side].empty()) continue;
    // The sides of the triangles let a bar find a way to the inside of a face, where no edge runs.
    if (_boundaries[1 - side]) AppendBars(*_boundaries[1 - side], obstacles[1 - side]);
    // This runs once per volume of the region and only lengthens, so a vertex keeps the longest of
    // the ways offered since it was recorded.
    _record->RaiseVectors(side, FindShortestWay(moving[side], obstacles[1 - side]));
  }
}

std::unique_ptr<QORPolyInterfDepenetrationImpl> RegionDepenetration::Run() {
  _record = std::make_unique<QORPolyInterfDepenetrationImpl>();
  BuildBoundaries();
  for (const VolumeFaces& faces : _region)
    for (const QORPolyFace* const face : faces)
      for (const QORPolyVertex* const vertex : face->GetVertices()) AddVertex(*vertex);

  // Asked once for both sides before any edge is handled: AddEdges raises vectors itself, and the
  // next volume must still get the same answer.
  const bool lacksVectors[2] = {_record->LacksVectors(0), _record->LacksVectors(1)};
  if (lacksVectors[0] || lacksVectors[1])
    for (const VolumeFaces& faces : _region) AddEdges(faces, lacksVectors);
  return _record->GetNbVertices() > 0 ? std::move(_record) : nullptr;
}

}  // namespace Poly::Interferences
