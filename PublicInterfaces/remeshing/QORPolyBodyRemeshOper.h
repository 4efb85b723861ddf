#pragma once

#include <utility>

#include "QORIPolyMesh.h"
#include "QORPolyRemeshedBody.h"
#include "QORPolyVertexSharpnessSettings.h"

class QORPolyMeshRemeshOper;

using QORMapOfPtrPtrToPtr = Poly::Map<std::pair<const void*, const void*>, void*>;

/// Gives a body new, more regular triangles on the same surface, as QORPolyMeshRemeshOper does for a mesh. By
/// default the whole body becomes one mesh, for `GetResult`. With `ActivateEdgeSharpnessDetection` each face
/// is remeshed by itself and the edges stay, for `GetBodyResult`.
class QOR_EXPORT QORPolyBodyRemeshOper : public QORPolyVertexSharpnessSettings, public QORPolyRemeshedBody {
 public:
  /// The body is not owned and not changed.
  explicit QORPolyBodyRemeshOper(const QORPolyBody* body) : _body(body) {}
  virtual ~QORPolyBodyRemeshOper() = default;

  const char* GetOperatorName() const { return "QORPolyBodyRemeshOper"; }

  /// Keeps the faces, edges and vertices. Where the new faces of a body that did not cross itself would do
  /// so, they are made again with more of the vertices of the input.
  void ActivateEdgeSharpnessDetection(bool activate) { _keepsEdges = activate; }
  // These go to the operator of each mesh.
  void ActivateTheFlip(bool activate) { _flips = activate; }
  void ActivateLaplacianSmoothing(bool activate) { _smooths = activate; }
  void ActivateGetTheReferenceMesh(bool activate) { _getsReference = activate; }
  void SetOnlyDecimate(bool only) { _onlyDecimates = only; }
  void SetLevelOfSubdivision(int level) { _level = level; }
  /// No run reads or fills it.
  void SetBoundaryMapping(QORMapOfPtrPtrToPtr** /*mapping*/) {}

  /// E_FAIL without a body or when a face has no triangle mesh, and, where edges are to be kept, when one is
  /// a wire or lies inside a face; it may touch the inside of a face if it belongs to two others, from which
  /// that face then comes loose. E_INVALIDARG for a level above 12, E_OUTOFMEMORY when a mesh would have
  /// more than 67 million triangles.
  HRESULT Run();

  /// The one mesh; null when edges were kept.
  void GetResult(zul::SharedPtr<QORIPolyMesh>& mesh) const { mesh = _mesh; }
  using QORPolyRemeshedBody::GetBodyResult;
  /// Adds a face for each mesh of the result to a body of the caller's, without edges. Null is ignored.
  void GetBodyResult(QORPolyBody* body) const;

 private:
  HRESULT RunPolyMeshMode();
  HRESULT RunKeepEdgeMode();
  QORPolyMeshRemeshOper MakeOperator(QORIPolyMesh* mesh, QORIPolyMesh* reference) const;

  const QORPolyBody* _body;
  bool _keepsEdges = false, _flips = true, _smooths = true, _getsReference = false, _onlyDecimates = false;
  int _level = 1;
  zul::SharedPtr<QORIPolyMesh> _mesh;
};
