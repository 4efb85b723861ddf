// Moves each point of the sheets, in all faces that have it, from where it lies in the work body.

#include "PolyExceptionHR.h"
#include "PolyIsBorder.h"
#include "QORIPolyMesh.h"
#include "QORPolyBodyOffsetThicknessImpl.h"
#include "QORPolyCellQueries.h"
#include "QORPolySurfaceVertex.h"

using namespace Poly::Offsets;
using Poly::ThrowIfFailed;

namespace {

// Callers use the result at once to ask whether the point lies in a vertex, an edge or a face.
// That answer decides which of the three passes below moves it, so that each point gets its final
// position from one pass.
QORPolyCell* FindCell(const QORPolyFace& face, int vertex) {
  QORPolyCell* cell = nullptr;
  int number;
  ThrowIfFailed(face.GetSurfaceVertexCellLayer()->GetCell(vertex, cell, number));
  return cell;
}

}  // namespace

// Returns the unit normal and weight of one face at the point and also adds them to sum, so one
// call per place builds the average. A normal stored with the face wins over the one summed in
// sums.
QORPolyBodyOffsetThicknessImpl::NormalRecord QORPolyBodyOffsetThicknessImpl::ComputeFaceVertexRecord(
    const Place& place, NormalSum& sum) {
  constexpr double WeightWithoutAngle = 0.0087;  // half a degree
  const NormalSum& own = place.face->sums[place.vertex];
  NormalRecord record{place.face->face->GetVolumeUses().size() == 1, {}, own.weights};
  if (place.face->normals) place.face->normals->Get(place.vertex, record.normal);
  if (record.normal == QORMathVector()) {
    record.normal = own.normals.Normalized();
    // The sums go in unnormalized, together with their weights, while the record keeps the unit
    // vector.
    sum.normals += own.normals, sum.weights += own.weights;
  } else {
    record.normal.Normalize();
    // With weight 0 a stored normal would drop out of the average.
    if (record.weight == 0) record.weight = WeightWithoutAngle;
    sum.Add(record.normal, record.weight);
  }
  return record;
}

// The places are one and the same point as seen from each face. One position is computed and
// written to all of them, which keeps the sheets joined. The index matters only if the cell is an
// edge, as the point's index on its curve.
void QORPolyBodyOffsetThicknessImpl::DisplacePoint(std::span<const Place> places, QORPolyCell* cell,
                                                   int index) {
  if (places.empty()) return;  // of a wire, or free
  NormalSum sum;
  _records.clear();
  NormalSum planes;
  for (const Place& place : places) {
    const NormalRecord& record = _records.emplace_back(ComputeFaceVertexRecord(place, sum));
    if (place.face->normals)
      planes.Add(record.normal, record.weight);
    else
      planes.Add(place.face->sums[place.vertex]);
  }
  const QORMathVector normal = sum.normals.Normalized();

  bool isSingleVolume = true;
  double cosines = 0, smallestCosine = 1;
  for (const NormalRecord& record : _records) {
    isSingleVolume = isSingleVolume && record.isSingleVolume;
    cosines += record.weight * (record.normal * normal);
    smallestCosine = std::min(smallestCosine, record.normal * normal);
  }
  const double meanCosine = sum.weights == 0 ? 1 : cosines / sum.weights;
  // Dividing by a cosine lengthens the step so that the faces, not just the point, move by the
  // distance. For two faces at a right angle with equal weights both cosines are 0.707, and a
  // divisor of 0.707 gives a length of 1.41. The smallest cosine gives every face at least the
  // full distance; the mean balances them.
  QORMathVector along = normal / ToDivisor(_heterogeneous ? smallestCosine : meanCosine);
  if (!_heterogeneous) along = planes.Improve(along);

  QORMathVector shift;
  if (_borderShift && cell)
    shift = cell->CastToVertex() ? ComputeBorderShift(*cell->CastToVertex(), normal)
                                 : ComputeBorderShift(*cell->CastToEdge(), index, normal);
  std::array<double, 2> distances = _distances;
  // A thickness of 2 on the positive side gives {2, 0}, so the second sheet stays in place, border
  // shift included.
  if (isSingleVolume && _volumeSide != 0)
    distances = {_volumeSide > 0 ? _volumeThickness : 0, _volumeSide < 0 ? _volumeThickness : 0};

  const QORMathPoint position = GetPosition(*places.front().face->face, places.front().vertex);
  for (int sheet = 0; sheet < _nbSheets; ++sheet) {
    // The sheets go opposite ways along the normal, but the border shift keeps its sign for both.
    const QORMathPoint moved = position + distances[sheet] * ((sheet == 0 ? along : -along) + shift);
    if (!moved.IsFinite()) Poly::ThrowExceptionHR(E_INVALIDARG);
    for (const Place& place : places)
      ThrowIfFailed(place.face->copies[sheet]->GetMesh()->SetVertexPosition(place.vertex, moved));
  }
}

QORMathVector QORPolyBodyOffsetThicknessImpl::ComputeBorderShift(const QORPolyVertex& vertex,
                                                                 const QORMathVector& normal) {
  std::vector<QORMathVector> shifts;
  QORMathVector mean;
  const QORPolyEdge* previous = nullptr;  // a loop stands twice in a row, once for each of its ends
  for (const QORPolyEdge* const edge : vertex.GetEdges()) {
    // The exchange has to run for every edge, border or not. For a loop the first pass yields the
    // start of the curve, and the second finds the same edge in previous and yields the end.
    const bool isStart = std::exchange(previous, edge) != edge && edge->GetStartVertex() == &vertex;
    if (QORIPolyCurve* curve = nullptr; Poly::IsBorder(edge, nullptr, &curve))
      mean += shifts.emplace_back(
          ComputeBorderShift(*edge, isStart ? curve->GetFirstVertex() : curve->GetLastVertex(), normal));
  }
  mean.Normalize();
  double smallestCosine = 1;
  for (const QORMathVector& shift : shifts) smallestCosine = std::min(smallestCosine, mean * shift);
  return mean / ToDivisor(smallestCosine);
}

// Crosses the border's direction at the point with the normal to get a unit vector sideways from
// the border. An edge that is no border gives no shift.
QORMathVector QORPolyBodyOffsetThicknessImpl::ComputeBorderShift(const QORPolyEdge& edge, int index,
                                                                 const QORMathVector& normal) {
  QORPolyFace* face = nullptr;
  QORIPolyCurve* curve = nullptr;
  if (!Poly::IsBorder(&edge, &face, &curve)) return {};
  const QORIPolySurfaceVertexLine& line = GetLine(curve);
  // Positions come from the work face, so neighbours already moved in the copies don't bend the
  // direction.
  const auto at = [&](int vertex) {
    return GetPosition(*GetWorkFace(face).face, line.GetSurfaceVertex(vertex));
  };
  QORMathVector direction;
  // Index 0 means no neighbour, so an end of the curve uses its one segment. Both segments are
  // normalized first, so a long one doesn't outweigh a short one.
  if (const int previous = line.GetPreviousVertex(index))
    direction += (at(index) - at(previous)).Normalized();
  if (const int next = line.GetNextVertex(index)) direction += (at(next) - at(index)).Normalized();
  return GetBorderOrientation(line) * (direction ^ normal).Normalized();
}

void QORPolyBodyOffsetThicknessImpl::DisplaceVertices() {
  std::vector<Place> places;
  for (QORPolyVertex* const vertex : _moving->GetVertices()) {
    places.clear();
    for (const QORPolyVertex::PointUse& use : vertex->GetPointUses()) {
      const QORPolySurfaceVertex* const point = QORPolySurfaceVertex::Cast(use.point.get());
      // Keeps only uses in faces of the first sheet; DisplacePoint reaches the second through
      // copies.
      if (use.face && point && GetWorkFace(use.face).copies[0] == use.face)
        places.push_back({&GetWorkFace(use.face), point->GetSurfaceVertex()});
    }
    DisplacePoint(places, vertex, 0);
  }
}

void QORPolyBodyOffsetThicknessImpl::DisplaceEdgePoints() {
  std::vector<Place> places;
  for (const Pair<QORPolyEdge>& edges : _edgePairs) {
    QORPolyEdge& edge = *edges[0];
    const QORIPolyCurve* const curve = Poly::GetCurve(&edge);
    if (!curve) continue;
    for (const int index : QORPolyCurveVertexIterator(*curve)) {
      places.clear();
      // The curve index is shared by the uses, but each face numbers its vertices itself, so each
      // use's line translates it.
      for (const QORPolyEdge::Use& use : edge.GetUses())
        if (use.face)
          places.push_back({&GetWorkFace(use.face), GetLine(use.curve.get()).GetSurfaceVertex(index)});
      // Curve ends that lie in a vertex are left to DisplaceVertices, which takes in all faces
      // around the vertex, not just those of this edge.
      if (!places.empty() &&
          !FindCell(*places.front().face->copies[0], places.front().vertex)->CastToVertex())
        DisplacePoint(places, &edge, index);
    }
  }
}

// Points inside a face have a single place and no cell to pass, hence no border shift. Mesh
// vertices count from 1.
void QORPolyBodyOffsetThicknessImpl::DisplaceFacePoints() {
  for (WorkFace& face : _faces)
    for (Place place{&face, 1}; place.vertex <= face.face->GetMesh()->GetMaxVertexIndex(); ++place.vertex)
      if (FindCell(*face.copies[0], place.vertex)->CastToFace()) DisplacePoint({&place, 1}, nullptr, 0);
}
