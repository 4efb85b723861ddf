#include "QORPolyMeshQueries.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathBox.h"
#include "QORMathTransformation.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyVertexArrayLayer.h"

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
