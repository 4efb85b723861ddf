#pragma once

#include "QORExport.h"
#include "QORPolyVertexSharpnessSettings.h"
#include "QORRawColl.h"
#include "QORResult.h"

class QORIPolyMesh;

/// Makes a coarse *base mesh* of a mesh by removing its vertices one by one, and keeps track of where each
/// vertex of the input lies on it: the vertices of a second mesh, the *map mesh*, are moved to those places.
/// It goes on as long as the map mesh stays a fair image of the input, in which no triangle is turned by more
/// than 36 degrees, squashed or folded over, and as no triangle becomes much larger than the others. Holes
/// stay, and so does the genus.
///
/// Edges that are as sharp as the largest angle of the sharpness settings stay, with the corners where they
/// meet or bend as much. If the detection is active, so do such corners of the border.
class QOR_EXPORT QORPolyMeshDecimatorForRemeshingOper : public QORPolyVertexSharpnessSettings {
 public:
  /// What becomes of a vertex that is named in the constraints.
  enum ConstraintStatus { Removed = 0, Removable = 1, Locked = 2 };

  /// The map mesh is a copy of the other one with the same numbers, as `QORPolyMeshImpl::New(mesh)` makes it.
  /// Neither is owned, and neither may be the mesh of a face with edges.
  QORPolyMeshDecimatorForRemeshingOper(QORIPolyMesh* mesh, QORIPolyMesh* mapMesh)
      : _mesh(mesh), _mapMesh(mapMesh) {}
  virtual ~QORPolyMeshDecimatorForRemeshingOper() = default;

  const char* GetOperatorName() const { return "QORPolyMeshDecimatorForRemeshingOper"; }

  /// Lets the two meshes change roles.
  void ActivateGetTheReferenceMesh(bool activate) { _swapsMeshes = activate; }
  /// Changes nothing: lock the border with `SetBoundaryConstraints`.
  void FreezeBoundaries(bool /*freeze*/) {}
  /// How often the base mesh is going to be subdivided, 1 at first. A stretch of the border becomes one bar
  /// only if so many halvings can follow it without leaving their triangles. With 0 any stretch may.
  void SetLevelOfSubdivisibility(int level) { _level = level; }
  /// A ConstraintStatus for each of these vertices. The run keeps those that are `Locked`, and writes
  /// `Removed` for those that it removes. Both lists have to outlive it.
  void SetBoundaryConstraints(const QORRawCollint& vertices, QORRawCollint& statuses) {
    _constraintVertices = &vertices;
    _constraintStatuses = &statuses;
  }

  /// S_FALSE, with nothing changed, when a mesh is missing or cannot be edited, when the two differ in their
  /// triangles, or when the two lists differ in length.
  HRESULT Run();

 private:
  QORIPolyMesh *_mesh, *_mapMesh;
  bool _swapsMeshes = false;
  int _level = 1;
  const QORRawCollint* _constraintVertices = nullptr;
  QORRawCollint* _constraintStatuses = nullptr;
};
