#pragma once

#include "QORIPolyMesh.h"

/// Adds vertices and triangles to a mesh. With a hash table, equal points that go through one builder become
/// one vertex, so that triangles which come one by one hang together.
class QOR_EXPORT QORPolyBuildMeshOper {
 public:
  explicit QORPolyBuildMeshOper(QORIPolyMesh* mesh = nullptr) : _mesh(mesh) {}

  /// Turns to another mesh, which is not counted, and drops the table.
  void SetMesh(QORIPolyMesh* mesh) { *this = QORPolyBuildMeshOper(mesh); }
  /// Starts an empty table with room for so many points; it grows when there are more. 0: no table.
  void SetHashTable(int size);

  /// Gives the number of a new vertex, or of the one that lies there already.
  HRESULT AddVertex(const QORMathPoint& position, int& vertex);
  /// S_FALSE and the number 0 when two corners are the same vertex: there is no such triangle.
  HRESULT AddTriangle(int a, int b, int c, int& triangle);

 private:
  struct Slot {
    QORMathPoint position;
    int vertex = 0;  ///< 0: free
  };

  /// The slot that holds the position, or the free one that would.
  Slot& FindSlot(const QORMathPoint& position);
  void Grow();

  QORIPolyMesh* _mesh;
  std::vector<Slot> _slots;  ///< a power of two, at most half of them in use
  std::size_t _nbPoints = 0;
};
