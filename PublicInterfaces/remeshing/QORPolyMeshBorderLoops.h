#pragma once

#include <vector>

#include "QORExport.h"
#include "QORRawColl.h"
#include "QORResult.h"

class QORIPolyMesh;

/// The border loops of one mesh, each a list of vertices that has the mesh on its left.
class QOR_EXPORT QORPolyMeshBorderLoops {
 public:
  /// The mesh is not owned and may be null.
  explicit QORPolyMeshBorderLoops(const QORIPolyMesh* mesh) : _mesh(mesh) {}

  /// Finds the loops of the mesh as it is now. Always S_OK: where they cannot be told there are none.
  HRESULT Run();
  const std::vector<QORRawCollint>& GetLoops() const { return _loops; }
  /// The same as an array, which stays this object's; null when there is no loop.
  void GetLoops(int& count, const QORRawCollint*& loops) const {
    count = static_cast<int>(_loops.size());
    loops = _loops.empty() ? nullptr : _loops.data();
  }

 private:
  const QORIPolyMesh* _mesh;
  std::vector<QORRawCollint> _loops;
};
