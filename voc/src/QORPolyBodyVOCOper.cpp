/*
 * Holds what mesh operations share: the input, the result, a builder that adds to the result, and
 * the frame in which a computation runs. RunRecorded surrounds a computation with monitoring
 * calls, while BuildResult prepares the result and builder and turns exceptions into codes. The
 * AddTriangleToResult overloads without a builder argument use the shared builder, so they belong
 * inside a computation started by BuildResult.
 */
#include "QORPolyBodyVOCOper.h"

#include "PolyExceptionHR.h"
#include "QORPolyMeshCheckpoint.h"
#include "QORPolyMeshImpl.h"
#include "QORechHandle.h"

// The caller must pass a null pointer and gets a reference of its own to release. S_FALSE counts
// as success although the pointer is still null, so testing with SUCCEEDED alone is not enough.
HRESULT QORPolyBodyVOCOper::GetResult(QORIPolyMesh*& result) const {
  if (result) return E_INVALIDARG;
  if (!_result) return S_FALSE;
  result = _result.get();
  result->AddRef();
  return S_OK;
}

HRESULT QORPolyBodyVOCOper::SetWorkingResult(QORIPolyMesh* mesh) {
  if (!mesh) return E_INVALIDARG;
  _result = mesh;
  return S_OK;
}

HRESULT QORPolyBodyVOCOper::RunRecorded(const char* key, const Computation& computation) {
  constexpr unsigned BeforeRun = 0x1000000, AfterRun = 0x2000000;
  constexpr int Idle = 0, Finished = 2;
  if (QORechHandle::IsMonitoringEnabled(key, BeforeRun) == S_OK)
    QORechHandle::ManageBehavior(key, BeforeRun, this, nullptr);
  const HRESULT result = computation();
  // The exchange empties _extension, so an extension serves one run only. Without one, the
  // monitoring after the run is left out as well.
  if (const auto extension = std::exchange(_extension, nullptr)) {
    if (QORechHandle::IsMonitoringEnabled(key, AfterRun) == S_OK)
      QORechHandle::ManageBehavior(key, AfterRun, this, extension.get());
    extension->OverloadInvokeChangeComponentState(Idle, Finished, nullptr);
  }
  return result;
}

HRESULT QORPolyBodyVOCOper::BuildResult(int tableFactor, const Computation& computation) {
  if (!_mesh) return E_FAIL;
  // The computation reads the input while adding to the result, so the two must not be the same
  // mesh.
  if (_mesh == _result) return E_INVALIDARG;
  _nbVertices = _mesh->GetNbVertices();
  _nbTriangles = _mesh->GetNbTriangles();
  // Detaches the builder on every way out, exceptions included, so that it doesn't hold on to the
  // mesh after the run.
  struct Release {
    ~Release() { builder.SetMesh(nullptr); }
    QORPolyBuildMeshOper& builder;
  } const release{_builder};
  try {
    if (!_result) Poly::ThrowIfFailed(CreateEmptyResult());
    QORPolyMeshCheckpoint checkpoint(*_result, false);
    _builder.SetMesh(_result.get());
    // The factor allows for results with more vertices than the input: 2 with 100 input vertices
    // asks for 200.
    _builder.SetHashTable(tableFactor * _nbVertices);
    const HRESULT code = computation();
    // S_FALSE is kept too. A failure code or an exception leaves the block without Keep.
    if (SUCCEEDED(code)) checkpoint.Keep();
    return code;
  } catch (const Poly::ExceptionHR& exception) {
    return exception.code;
  }
}

HRESULT QORPolyBodyVOCOper::CreateEmptyResult() {
  _result = zul::SharedPtr<QORIPolyMesh>::Attach(QORPolyMeshImpl::New());
  return _result ? S_OK : E_FAIL;
}

HRESULT QORPolyBodyVOCOper::AddTriangleToResult(const QORMathPoint& a, const QORMathPoint& b,
                                                const QORMathPoint& c) {
  int vertexA, vertexB, vertexC, triangle;
  return AddTriangleToResult(a, b, c, vertexA, vertexB, vertexC, triangle);
}

HRESULT QORPolyBodyVOCOper::AddTriangleToResult(const QORMathPoint& a, const QORMathPoint& b,
                                                const QORMathPoint& c, int& vertexA, int& vertexB,
                                                int& vertexC, int& triangle) {
  // Zeroed first, so that after a failure the numbers not reached read 0 instead of something left
  // over.
  vertexA = vertexB = vertexC = triangle = 0;
  HRESULT result = _builder.AddVertex(a, vertexA);
  if (SUCCEEDED(result)) result = _builder.AddVertex(b, vertexB);
  if (SUCCEEDED(result)) result = _builder.AddVertex(c, vertexC);
  return FAILED(result) ? result : _builder.AddTriangle(vertexA, vertexB, vertexC, triangle);
}

HRESULT QORPolyBodyVOCOper::AddTriangleToResult(int a, int b, int c, QORPolyBuildMeshOper& builder) {
  int triangle;
  return builder.AddTriangle(a, b, c, triangle);
}

// Stops at the first failure; unlike the triangle overload it doesn't zero the numbers beforehand,
// so they count only after success.
HRESULT QORPolyBodyVOCOper::AddVerticesToResult(const QORMathPoint& a, const QORMathPoint& b,
                                                const QORMathPoint& c, const QORMathPoint& d, int& vertexA,
                                                int& vertexB, int& vertexC, int& vertexD,
                                                QORPolyBuildMeshOper& builder) {
  HRESULT result = builder.AddVertex(a, vertexA);
  if (SUCCEEDED(result)) result = builder.AddVertex(b, vertexB);
  if (SUCCEEDED(result)) result = builder.AddVertex(c, vertexC);
  return FAILED(result) ? result : builder.AddVertex(d, vertexD);
}
