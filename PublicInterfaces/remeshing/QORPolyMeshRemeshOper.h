#pragma once

#include "PolyMap.h"
#include "QORExport.h"
#include "QORPolyVertexSharpnessSettings.h"
#include "QORRawColl.h"

class QORIPolyMesh;

/// Gives a mesh new, more regular triangles on the same surface, in place. It decimates the mesh to a coarse
/// base mesh (see QORPolyMeshDecimatorForRemeshingOper), splits that in four a number of times, and brings
/// the new vertices back onto the input, with flips and smoothing in between. Edges that are sharp by the
/// settings of QORPolyVertexSharpnessSettings stay.
///
///     const auto copy = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(&mesh));
///     QORPolyMeshRemeshOper oper(&mesh);
///     oper.referenceMesh = copy.get();
///     oper.SetLevelOfSubdivision(3);
///     oper.Run();
///
/// QORPolyBodyRemeshOper does the same for the faces of a body.
class QOR_EXPORT QORPolyMeshRemeshOper : public QORPolyVertexSharpnessSettings {
 public:
  /// The mesh is not owned.
  explicit QORPolyMeshRemeshOper(QORIPolyMesh* mesh) : _mesh(mesh) {}
  virtual ~QORPolyMeshRemeshOper() = default;

  const char* GetOperatorName() const { return "QORPolyMeshRemeshOper"; }

  /// A copy of the mesh with the same numbers, not owned. The run moves its vertices onto the base mesh.
  QORIPolyMesh* referenceMesh = nullptr;

  /// The reference mesh is decimated instead, and the vertices of the mesh are moved onto that.
  void ActivateGetTheReferenceMesh(bool activate) { _getsReference = activate; }
  /// On at first. Either value sets both thresholds of sharpness back to their defaults.
  void ActivateLaplacianSmoothing(bool activate) {
    _smooths = activate;
    ActivateVertexSharpnessDetection(_sharpness.isDetected);
  }
  void ActivateTheFlip(bool activate) { _flips = activate; }  ///< on at first
  /// Changes nothing: lock the border with `SetBoundaryConstraints`.
  void FreezeBoundaries(bool /*freeze*/) {}
  /// How often the base mesh is split in four; 1 at first.
  void SetLevelOfSubdivision(int level) { _level = level; }
  /// Ends with the base mesh. True also sets the level to 0.
  void SetOnlyDecimate(bool only) {
    _onlyDecimates = only;
    if (only) _level = 0;
  }
  /// As for the decimator. With constraints, the vertices on the border are not evened out at the end.
  void SetBoundaryConstraints(const QORRawCollint& vertices, QORRawCollint& statuses) {
    _constraintVertices = &vertices;
    _constraintStatuses = &statuses;
  }
  /// Values of the caller's for bars (from vertex, to vertex). The halves of a bar that is split inherit its
  /// value in both directions. Not owned; null for none.
  void SetBoundaryMapping(QORMapOfIntIntToInt* mapping) { _boundaryMapping = mapping; }

  /// S_FALSE, with nothing changed, without a reference mesh or where the decimator would answer so.
  /// E_INVALIDARG for a level above 12. E_OUTOFMEMORY, with the base mesh left, when the result would have
  /// more than 67 million triangles.
  HRESULT Run();

  /// Moves each vertex of `moved` that is not on its border to the nearest point of `target`.
  void ProjectMeshOnMesh(QORIPolyMesh* moved, const QORIPolyMesh* target) const;
  /// Moves vertices towards the middle of their neighbours, along the surface. Those on the border, sharp
  /// ones and the listed ones stay.
  void SmoothTheMesh(QORIPolyMesh* mesh, const QORRawCollint& fixed) const;

 private:
  class Pipeline;

  /// Smooths the mesh. With weights, large triangles draw their vertices more, which evens out their sizes.
  void MoveVertices(QORIPolyMesh* mesh, const QORRawCollint& fixed, bool isWeighted) const;

  QORIPolyMesh* _mesh;
  bool _smooths = true, _flips = true, _onlyDecimates = false, _getsReference = false;
  int _level = 1;
  const QORRawCollint* _constraintVertices = nullptr;
  QORRawCollint* _constraintStatuses = nullptr;
  QORMapOfIntIntToInt* _boundaryMapping = nullptr;
};
