#pragma once

#include <vector>

#include "QORPolyMeshImpl.h"

/// Puts a mesh back as it was, unless the edits that follow are kept. That cannot fail, so an operator that
/// edits in place can let any exception pass. It costs a copy of the mesh's arrays.
///
/// Layers that were added or removed come and go again, but values that were written into one stay. The
/// observers of the mesh hear nothing of the way back.
class QOR_EXPORT QORPolyMeshCheckpoint {
 public:
  /// Does nothing for a mesh of another class. Where the mesh is going to be renumbered, which rewrites its
  /// layers, those come back as copies.
  QORPolyMeshCheckpoint(QORIPolyMesh& mesh, bool mayBeRenumbered);
  ~QORPolyMeshCheckpoint();
  QORPolyMeshCheckpoint(const QORPolyMeshCheckpoint&) = delete;
  QORPolyMeshCheckpoint& operator=(const QORPolyMeshCheckpoint&) = delete;

  void Keep() { _mesh = nullptr; }

 private:
  QORPolyMeshImpl* _mesh;
  zul::SharedPtr<QORPolyMeshImpl> _arrays;
  std::vector<zul::SharedPtr<QORIPolyLayer>> _layers;
};
