#include "QORPolyMeshQueries.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathBox.h"
#include "QORMathOBB.h"
#include "QORMathTransformation.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyVertexArrayLayer.h"

namespace {

template <class Iterator>
HRESULT GetRange(const QORIPolyMesh& mesh, int& smallest, int& largest) {
  smallest = largest = 0;
  for (const int number : Iterator(mesh)) {
    if (!smallest) smallest = number;
    largest = number;
  }
  return S_OK;
}

}  // namespace

HRESULT Poly::GetFacetRange(const QORIPolyMesh& mesh, int& smallest, int& largest) {
  return GetRange<QORIPolyMeshTriangleIterator>(mesh, smallest, largest);
}
HRESULT Poly::GetVertexRange(const QORIPolyMesh& mesh, int& smallest, int& largest) {
  return GetRange<QORIPolySurfaceVertexIterator>(mesh, smallest, largest);
}

HRESULT Poly::AddToBox(const QORIPolyMesh& mesh, const QORMathTransformation* transformation,
                       QORMathBox& box) {
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    QORMathPoint corners[3];
    const HRESULT result = mesh.GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
    if (FAILED(result)) return result;
    for (const QORMathPoint& corner : corners)
      box.AddInside(transformation ? *transformation * corner : corner);
  }
  return S_OK;
}

HRESULT Poly::AddToBox(const QORIPolyCurve& curve, const QORMathTransformation* transformation,
                       QORMathBox& box) {
  for (const int vertex : QORPolyCurveVertexIterator(curve)) {
    QORMathPoint position;
    const HRESULT result = curve.GetVertexPosition(vertex, position);
    if (FAILED(result)) return result;
    box.AddInside(transformation ? *transformation * position : position);
  }
  return S_OK;
}

HRESULT QORPolyGetOBB(const QORIPolyMesh& mesh, QORMathOBB& box,
                      const QORMathTransformation* transformation) {
  std::vector<bool> used(mesh.GetMaxVertexIndex() + 1);
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    int corners[3];
    if (SUCCEEDED(mesh.GetTriangle(triangle, corners)))
      for (const int corner : corners) used[corner] = true;
  }
  std::vector<QORMathPoint> points;
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
    if (!used[vertex]) continue;
    QORMathPoint position;
    const HRESULT result = mesh.GetVertexPosition(vertex, position);
    if (FAILED(result)) return result;
    points.push_back(transformation ? *transformation * position : position);
  }
  if (points.empty()) return E_FAIL;
  box.DefineElements(points);
  return S_OK;
}

zul::SharedPtr<QORIPolySurfaceVertexDoublesLayer> Poly::AddNewLayer(QORIPolySurface& surface,
                                                                    const char* name) {
  using Layer = QORPolyVertexArrayLayer<double>;
  if (!name) name = "";
  if (auto* const held = dynamic_cast<Layer*>(surface.GetLayer(LayerClass::VertexDoubles, name).get()))
    return held;
  const auto made = zul::SharedPtr<Layer>::Attach(new Layer(LayerClass::VertexDoubles, name));
  surface.AddLayer(made.get());
  return made;
}

bool Poly::IsEditable(const QORIPolySurface* surface) {
  const auto* const mesh = dynamic_cast<const QORPolyMeshImpl*>(surface);
  return mesh && !mesh->IsFrozen();
}
