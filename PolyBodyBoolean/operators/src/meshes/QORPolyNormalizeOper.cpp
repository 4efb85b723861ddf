/*
 * Normalizes mesh vertices in place with an exact arithmetic. NormalizeOperands sizes one integer
 * grid by the largest absolute coordinate of both meshes and applies it to each, so that they
 * share it.
 */
#include "QORPolyNormalizeOper.h"

#include <algorithm>
#include <cfloat>

#include "QORIPolyMesh.h"

HRESULT QORPolyNormalizeOper::Run() {
  if (!_mesh) return E_FAIL;
  if (_arithmetic.GetMode() == QORPolyExactArithmetic::Floating) return S_OK;
  for (int vertex = 1; vertex <= _mesh->GetMaxVertexIndex(); ++vertex) {
    QORMathPoint position;
    if (FAILED(_mesh->GetVertexPosition(vertex, position))) continue;
    _arithmetic.Normalize(position);
    if (const HRESULT code = _mesh->SetVertexPosition(vertex, position); FAILED(code)) return code;
  }
  return S_OK;
}

HRESULT QORPolyNormalizeOper::NormalizeOperands(QORIPolyMesh& first, QORIPolyMesh& second,
                                                QORPolyExactArithmetic& arithmetic) {
  double largest = 0;
  for (const QORIPolyMesh* mesh : {&first, &second})
    for (int vertex = 1; vertex <= mesh->GetMaxVertexIndex(); ++vertex) {
      QORMathPoint p;
      if (FAILED(mesh->GetVertexPosition(vertex, p))) continue;
      largest = std::max({largest, std::fabs(p.x), std::fabs(p.y), std::fabs(p.z)});
      // The largest coordinate must fit a float, as it is cast to one below. Neither mesh has been
      // changed yet when this fails.
      if (!p.IsFinite() || largest > FLT_MAX) return E_INVALIDARG;
    }
  arithmetic = QORPolyExactArithmetic(QORPolyExactArithmetic::IntegerGrid);
  arithmetic.SetMaxCoord(static_cast<float>(largest));
  QORPolyNormalizeOper normalize(arithmetic);
  normalize.SetMesh(&first);
  const HRESULT code = normalize.Run();
  normalize.SetMesh(&second);
  // The second mesh is normalized even if the first one failed.
  return FirstFailure(code, normalize.Run());
}
