/*
 * Runs booleans on two meshes by turning each into a solid body with one face and leaving the work
 * to a boolean of bodies. Run prepares and combines the pair; GetResult then takes the operation
 * and gives a body, or a mesh converted from it. Tolerance and options outlast a run, whereas the
 * inner boolean and its operands are replaced by the next.
 */
#include "QORPolyMeshBodyBoolean.h"

#include <array>
#include <iterator>
#include <utility>
#include <vector>

#include "PolyWeldPoints.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshNormalComputer.h"

namespace {

using MeshPtr = zul::SharedPtr<QORIPolyMesh>;

/// Returns the mesh with one vertex for each position: itself, or a copy. Where triangles have vertices of
/// their own, equal ones would else be different ones, each cut along all others. Null after a failure.
MeshPtr JoinEqualVertices(QORIPolyMesh& mesh) {
  std::vector<QORMathPoint> points;
  std::vector<int> places(mesh.GetMaxVertexIndex() + 1);  // among the points
  for (int vertex = 1; vertex < std::ssize(places); ++vertex) {
    places[vertex] = static_cast<int>(points.size());
    if (QORMathPoint point; SUCCEEDED(mesh.GetVertexPosition(vertex, point))) points.push_back(point);
  }
  const std::vector<int> welded = Poly::WeldPoints(points);
  // `welded` has an entry for each former point while `points` has shrunk, so equal sizes mean
  // that nothing was joined and no copy is needed.
  if (points.size() == welded.size()) return &mesh;

  std::vector<std::array<int, 3>> triangles;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    std::array<int, 3> c;
    if (FAILED(mesh.GetTriangle(triangle, c.data()))) return nullptr;
    // Places count from 0 and vertices from 1: if vertices 2 and 5 were joined at place 1, both
    // corners become 2.
    for (int& corner : c) corner = welded[places[corner]] + 1;
    // Joining can turn two corners into one; such a triangle has collapsed and is dropped.
    if (c[0] != c[1] && c[1] != c[2] && c[2] != c[0]) triangles.push_back(c);
  }
  const auto copy = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  if (FAILED(copy->Fill(std::move(points), std::move(triangles)))) return nullptr;
  return copy;
}

zul::SharedPtr<QORPolyBody> MakeSolid(QORIPolyMesh& mesh) {
  const MeshPtr joined = JoinEqualVertices(mesh);
  zul::SharedPtr<QORPolyBody> body = QORPolyBody::NewNative(false);
  return joined && body->MakeFace(joined.get()) && SUCCEEDED(Poly::SetSolidType(*body)) ? body : nullptr;
}

}  // namespace

QORPolyMeshBodyBoolean::QORPolyMeshBodyBoolean(double tolerance) : _tolerance(tolerance) {
  // Must precede Reset, which hands the options to the new boolean. A later SetOptions replaces
  // them whole, this flag included.
  _options.SetDoTolerant(tolerance > 0);
  Reset();
}

// Copies the settings only; the copy has no operands and needs its own Run before GetResult.
QORPolyMeshBodyBoolean::QORPolyMeshBodyBoolean(const QORPolyMeshBodyBoolean& other)
    : _tolerance(other._tolerance), _options(other._options) {
  Reset();
}

QORPolyMeshBodyBoolean& QORPolyMeshBodyBoolean::operator=(const QORPolyMeshBodyBoolean& other) {
  if (this == &other) return *this;
  _tolerance = other._tolerance;
  _options = other._options;
  Reset();
  return *this;
}

QORPolyMeshBodyBoolean::~QORPolyMeshBodyBoolean() = default;

/// A boolean of bodies keeps its operands for good, so each run needs a new one.
void QORPolyMeshBodyBoolean::Reset() {
  // The old boolean is destroyed here, before the bodies it ran on are released below.
  _boolean = std::make_unique<QORPolyBodyBoolean>(_tolerance);
  _boolean->SetOptions(_options);
  _firstBody = _secondBody = nullptr;
}

void QORPolyMeshBodyBoolean::SetOptions(const QORPolyBodyBooleanOptions& options) {
  _options = options;
  _boolean->SetOptions(options);
}

HRESULT QORPolyMeshBodyBoolean::Run(QORIPolyMesh& first, const QORMathTransformation* firstTransformation,
                                    QORIPolyMesh& second, const QORMathTransformation* secondTransformation) {
  const zul::SharedPtr<QORPolyBody> firstBody = MakeSolid(first), secondBody = MakeSolid(second);
  // Comes before the check, so a failed conversion also discards the results of the previous run.
  Reset();
  if (!firstBody || !secondBody) return E_FAIL;
  _firstBody = firstBody;
  _secondBody = secondBody;
  return _boolean->Run(*_firstBody, firstTransformation, 0, *_secondBody, secondTransformation, 1);
}

HRESULT QORPolyMeshBodyBoolean::GetResult(QORPolyBody*& result, QORPolyBoolean::BooleanOperation operation) {
  return _boolean->GetResult(result, nullptr, operation);
}

HRESULT QORPolyMeshBodyBoolean::GetResult(QORIPolyMesh*& result, QORPolyBoolean::BooleanOperation operation) {
  result = nullptr;
  QORPolyBody* made = nullptr;
  const HRESULT code = GetResult(made, operation);
  // No body means a null mesh, with the code passed on unchanged.
  if (!made) return code;
  const auto body = zul::SharedPtr<QORPolyBody>::Attach(made);
  const auto mesh =
      zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(Poly::DoublePrecision, true));
  if (FAILED(QORPolyBodyToPolyMeshConverter().Run(*body, *mesh)) ||
      FAILED(QORPolyMeshNormalComputer::ComputeVertexNormals(*mesh)))
    return E_FAIL;
  // `mesh` gives up its reference on return, so the caller gets one of its own and must release
  // it.
  mesh->AddRef();
  result = mesh.get();
  return code;
}
