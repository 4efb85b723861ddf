/*
 * Keeps a record for each vertex of a copy of a body: distance, projection, location, and the
 * surface and facet that were hit. The constructor copies the body, refines it if a limit is
 * given, and only then sizes the records, so vertices added later may have none. Faces and
 * vertices are numbered from 1. Getters and setters reach the records through Find, which checks
 * the numbers against the copy as it is now. The distances can also be exported as texture
 * coordinates.
 */
#include "QORPolyBodyVertexDistanceLayer.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "QORPolyBodyCopier.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyVertexDistanceLayerIterator.h"
#include "QORPolyLocalBisectionRefineOper.h"
#include "QORPolyVertexArrayLayer.h"

namespace {

// An estimate above this makes the constructor give up before it copies anything.
constexpr double MostTriangles = 1e8;

/// Whether cutting all bars down to that length leaves a number of triangles that can be dealt with.
bool CanRefine(const QORPolyBody& body, double longest) {
  // A double, because a tiny limit could make the estimate overflow an integer.
  double count = 0;
  for (const QORPolyFace* face : body.GetFaces())
    for (const int triangle : QORIPolyMeshTriangleIterator(face->GetMesh())) {
      QORMathPoint p[3];
      face->GetMesh()->GetTrianglePoints(triangle, p[0], p[1], p[2]);
      // The longest bar in units of the limit. Its square estimates the pieces: a bar of 5 with a
      // limit of 0.5 gives 1 + 10 * 10 = 101, so a million such triangles exceed the bound.
      const double bars =
          std::max({p[0].DistanceTo(p[1]), p[1].DistanceTo(p[2]), p[2].DistanceTo(p[0])}) / longest;
      count += 1 + bars * bars;
    }
  return count <= MostTriangles;
}

/// Faces beside a bar are cut together, so that an edge may get new bars from the next face.
void Refine(QORPolyBody& body, double longest) {
  // Faces that are parts of one mesh remain so in a copy, and cannot be cut.
  for (QORPolyFace* face : body.GetFaces())
    if (face->GetMesh()) Poly::SubstituteWithEditableGeometry(body, *face);
  // Cutting one face may change a neighbour that was already done, so the rounds go on until one
  // of them cuts nothing.
  for (bool hasHalved = true; hasHalved;) {
    hasHalved = false;
    for (const QORPolyFace* face : body.GetFaces())
      if (face->GetMesh())
        hasHalved |= QORPolyLocalBisectionRefineOper(*face->GetMesh(), longest).Run() == S_OK;
  }
}

}  // namespace

// When the refinement is refused or the copy fails, there is no body and no record; GetPolyBody,
// GetIterator and the export then return E_FAIL.
QORPolyBodyVertexDistanceLayer::QORPolyBodyVertexDistanceLayer(const QORPolyBody& body,
                                                               double refinementLimit) {
  const bool isRefined = refinementLimit > 0;
  if (isRefined && !CanRefine(body, refinementLimit)) return;
  _body =
      QORPolyBodyCopier(isRefined ? QORPolyBodyCopier::Editable : QORPolyBodyCopier::Compact).DoCopy(body);
  if (!_body) return;
  if (isRefined) Refine(*_body, refinementLimit);
  // This has to follow Refine, which adds vertices. The size is the highest index, not the number
  // of vertices, so gaps in the numbering do no harm. A face without a mesh gets an empty list,
  // which keeps the later faces at their positions.
  for (const QORPolyFace* face : _body->GetFaces())
    _records.emplace_back(face->GetMesh() ? face->GetMesh()->GetMaxVertexIndex() : 0);
}

QORPolyBodyVertexDistanceLayer::~QORPolyBodyVertexDistanceLayer() = default;

const QORPolyBodyVertexDistanceLayer::Record* QORPolyBodyVertexDistanceLayer::Find(int face,
                                                                                   int vertex) const {
  // The copy is within the caller's reach, and may have been edited.
  if (face < 1 || face > std::ssize(_records) || vertex > std::ssize(_records[face - 1])) return nullptr;
  // The records may outlive a face, mesh or vertex that was removed from the copy, hence the
  // second look at the body itself.
  const QORIPolyMesh* const mesh = _body->GetFace(face) ? _body->GetFace(face)->GetMesh() : nullptr;
  return mesh && mesh->IsVertex(vertex) ? &_records[face - 1][vertex - 1] : nullptr;
}
QORPolyBodyVertexDistanceLayer::Record* QORPolyBodyVertexDistanceLayer::Find(int face, int vertex) {
  // Casting const away is allowed, since this overload is called on an object that is not const.
  return const_cast<Record*>(std::as_const(*this).Find(face, vertex));
}

// Without a record the value becomes that of a fresh Record, so the caller's variable is set even
// on failure.
template <class Value>
HRESULT QORPolyBodyVertexDistanceLayer::Get(int face, int vertex, Value Record::*member, Value& value) const {
  const Record* const record = Find(face, vertex);
  value = record ? record->*member : Record().*member;
  return record ? S_OK : E_FAIL;
}
// Changes one member and leaves the rest of the record alone.
template <class Value>
HRESULT QORPolyBodyVertexDistanceLayer::Set(int face, int vertex, Value Record::*member, const Value& value) {
  Record* const record = Find(face, vertex);
  if (!record) return E_FAIL;
  record->*member = value;
  return S_OK;
}

HRESULT QORPolyBodyVertexDistanceLayer::GetDistance(int face, int vertex, double& distance) const {
  return Get(face, vertex, &Record::distance, distance);
}
HRESULT QORPolyBodyVertexDistanceLayer::GetProjection(int face, int vertex, QORMathPoint& projection) const {
  return Get(face, vertex, &Record::projection, projection);
}
HRESULT QORPolyBodyVertexDistanceLayer::GetLocation(int face, int vertex, Location& location) const {
  return Get(face, vertex, &Record::location, location);
}
HRESULT QORPolyBodyVertexDistanceLayer::GetIdxFacet(int face, int vertex, int& facet) const {
  return Get(face, vertex, &Record::facet, facet);
}
HRESULT QORPolyBodyVertexDistanceLayer::GetIdxSurface(int face, int vertex, int& surface) const {
  return Get(face, vertex, &Record::surface, surface);
}

HRESULT QORPolyBodyVertexDistanceLayer::SetData(int face, int vertex, double distance,
                                                const QORMathPoint& projection, Location location, int facet,
                                                int surface) {
  // The record is replaced as a whole, so nothing of an earlier measurement remains in it. Unlike
  // SetIdxFacet and SetIdxSurface, this does not check the two indices.
  Record* const record = Find(face, vertex);
  if (!record) return E_FAIL;
  *record = {location, distance, projection, surface, facet};
  return S_OK;
}
HRESULT QORPolyBodyVertexDistanceLayer::SetDistance(int face, int vertex, double distance) {
  return Set(face, vertex, &Record::distance, distance);
}
HRESULT QORPolyBodyVertexDistanceLayer::SetProjection(int face, int vertex, const QORMathPoint& projection) {
  return Set(face, vertex, &Record::projection, projection);
}
HRESULT QORPolyBodyVertexDistanceLayer::SetLocation(int face, int vertex, Location location) {
  return Set(face, vertex, &Record::location, location);
}
HRESULT QORPolyBodyVertexDistanceLayer::SetIdxFacet(int face, int vertex, int facet) {
  // Numbers below 1 are refused and the record keeps its old one.
  return facet < 1 ? E_FAIL : Set(face, vertex, &Record::facet, facet);
}
HRESULT QORPolyBodyVertexDistanceLayer::SetIdxSurface(int face, int vertex, int surface) {
  return surface < 1 ? E_FAIL : Set(face, vertex, &Record::surface, surface);
}

HRESULT QORPolyBodyVertexDistanceLayer::GetPolyBody(zul::SharedPtr<QORPolyBody>& body) const {
  body = _body;
  return body ? S_OK : E_FAIL;
}

HRESULT QORPolyBodyVertexDistanceLayer::GetIterator(
    std::unique_ptr<QORPolyBodyVertexDistanceLayerIterator>& iterator) const {
  iterator = _body ? std::make_unique<QORPolyBodyVertexDistanceLayerIterator>(*_body) : nullptr;
  return iterator ? S_OK : E_FAIL;
}

// Maps the distances linearly to 0 to 1 and writes the result as both coordinates. The first walk
// finds the range and the second writes, as no value can be scaled before the range is known.
HRESULT QORPolyBodyVertexDistanceLayer::ExportToTextureCoordLayer() const {
  if (!_body) return E_FAIL;
  // With these start values the first distance replaces both.
  double minimum = HUGE_VAL, maximum = -HUGE_VAL, distance;
  int face, vertex;
  QORPolyBodyVertexDistanceLayerIterator walk(*_body);
  for (; !walk.End(); walk.Next()) {
    walk.Get(face, vertex);
    // The result can be ignored, because the distance is set in any case; a vertex that was never
    // measured takes part with its default.
    GetDistance(face, vertex, distance);
    minimum = std::min(minimum, distance), maximum = std::max(maximum, distance);
  }
  // Each mesh needs its layer before the second walk writes to it; a layer that exists is reused
  // and overwritten.
  for (const QORPolyFace* each : _body->GetFaces()) {
    QORIPolyMesh* const mesh = each->GetMesh();
    if (!mesh) return E_FAIL;
    if (!mesh->GetVertexTextureCoordLayer())
      mesh->AddLayer(zul::MakeShared<QORPolyVertexArrayLayer<QORMathPoint2D>>(
                         Poly::LayerClass::VertexTextureCoord, Poly::DefaultTextureCoordSet)
                         .get());
  }
  HRESULT result = S_OK;
  for (walk.Begin(); !walk.End(); walk.Next()) {
    walk.Get(face, vertex);
    GetDistance(face, vertex, distance);
    // Distances 2, 3 and 6 become 0, 0.25 and 1. If all are equal, 0 avoids a division by zero.
    const double t = maximum > minimum ? (distance - minimum) / (maximum - minimum) : 0;
    const auto coordinates = _body->GetFace(face)->GetMesh()->GetVertexTextureCoordLayer();
    // A failure is remembered, but the remaining vertices are still written.
    result = FirstFailure(result, coordinates->Set(vertex, {t, t}));
  }
  return result;
}
