#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORIPolyMesh;

/// Splits every triangle of a mesh in four, in place, so many times. New vertices lie in the middle of their
/// bars and no vertex moves, so the shape stays. They get no normals and no texture coordinates.
class QOR_EXPORT QORPolyMeshLoopSubdivisionOper {
 public:
  /// The mesh is not owned. It must not be the mesh of a face with edges: QORPolyBodyMeshLoopSubdivision
  /// refines those.
  QORPolyMeshLoopSubdivisionOper(QORIPolyMesh* mesh, int level) : _mesh(mesh), _level(level) {}
  void Set(QORIPolyMesh* mesh, int level) { *this = {mesh, level}; }

  /// A null mesh and a level below 1 leave nothing to do. E_INVALIDARG for a level above 12, E_OUTOFMEMORY
  /// when the result would have more than 67 million triangles, E_FAIL when the mesh cannot be edited.
  HRESULT Run();

 private:
  QORIPolyMesh* _mesh;
  int _level;
};
