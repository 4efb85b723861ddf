#pragma once

#include <array>
#include <span>
#include <vector>

#include "QORIPolyMesh.h"
#include "QORPolyInterfDecoratedTriangle.h"
#include "QORPolyInterfDecoratedVertex.h"
#include "QORPolyInterferenceDecoratedSurface.h"

class QORPolyTrimmedCanonic;

/// The triangles of one leaf in the world, each with its box. Triangles and vertices count from 0 here.
class QOR_EXPORT QORPolyInterferenceDecoratedMesh final : public QORPolyInterferenceDecoratedSurface {
 public:
  /// The mesh is that of the whole face; the leaf says which of its triangles are meant.
  QORPolyInterferenceDecoratedMesh(QORPolyInterfDecoratedPolyBody& body, const QORBVHNodeConst& leaf,
                                   const QORIPolyMesh& mesh, bool computeNormals, bool normalClusters,
                                   QORPolyFace* face);

  QORPolyInterferenceDecoratedMesh* CastAsDecoMesh() override { return this; }
  void Accept(QORPolyInterfDecoratedObjectsVisitor& visitor) override;

  /// The triangles of a node in their body's frame, or null; no reference is added.
  static QORIPolyMesh* ConstructFace(const QORBVHNodeConst& node) {
    return QORIPolyMesh::Cast(QORPolyInterferenceDecoratedSurface::ConstructFace(node));
  }
  QORIPolyMesh* GetMesh() const { return ConstructFace(GetNode()); }
  /// Always null: no mesh remembers the trimmed surface that it was made from.
  QORPolyTrimmedCanonic* GetCanonicSurface() const { return nullptr; }

  int GetNbTriangles() const { return static_cast<int>(_triangles.size()); }
  std::span<QORPolyInterfDecoratedTriangle> GetTriangles() {
    PositionSurface();
    return _triangles;
  }
  QORPolyInterfDecoratedTriangle& GetCorrespondingTriangle(int index) { return GetTriangles()[index]; }
  /// -1 for a triangle of another mesh.
  int GetCorrespondingIndex(const QORPolyInterfDecoratedTriangle& triangle) const {
    return triangle.mesh == this ? static_cast<int>(&triangle - _triangles.data()) : -1;
  }
  int GetTriangleOriginIndex(int index) const { return _triangles[index].originIndex; }
  std::array<QORMathPoint, 3> GetCorners(const QORPolyInterfDecoratedTriangle& triangle) {
    PositionSurface();
    const int* const corners = triangle.vertices;
    return {_vertices[corners[0]].position, _vertices[corners[1]].position, _vertices[corners[2]].position};
  }

  int GetNbVertices() const { return static_cast<int>(_vertices.size()); }
  /// As it was last placed.
  QORPolyInterfDecoratedVertex& GetVertexData(int index) { return _vertices[index]; }
  int GetVertexOriginIndex(int index) const { return _vertices[index].originIndex; }
  void GetVertexCoordinate(int index, QORMathPoint& position) {
    PositionSurface();
    position = _vertices[index].position;
  }
  /// In the body's own frame.
  QORMathPoint GetVertexOriginCoordinate(int index) const;

  void ComputeNormals();
  bool AreNormalsComputed() const { return _hasNormals; }
  /// Whether the face's mesh brings normals of its own.
  bool HasNormalLayer() const { return bool(_mesh.GetVertexNormalLayer()); }
  void GetVertexNormal(int index, QORMathVector& normal);
  /// The accurate normal where there is one, else the vertex's own.
  void GetVertexInterfNormal(int index, QORMathVector& normal);
  /// The accurate normal of vertices of one body at one position: it bisects their normals, and is as much
  /// longer than 1 as their mean cosine to it is smaller. It is zero where no direction leads out of all
  /// faces, as at the corner of a winding step. A vertex with a cluster stands for that, and one without a
  /// normal in its mesh for all triangles at its position. Nothing is written without vertices.
  static void ComputeInterferenceNormal(std::span<const QORPolyInterfDecoratedVertex* const> vertices,
                                        const QORPolyInterfDecoratedPolyBody& body, QORMathVector& normal);

  /// The way that takes a corner (0 to 2) of one triangle by one unit out of the planes of this triangle and
  /// of its neighbours at the two sides that meet there. Other triangles at the same point may need other
  /// ways.
  QORMathVector GetWayOut(const QORPolyInterfDecoratedTriangle& triangle, int corner) const;

  void FlushTriangleCoords() { _triangles = {}; }
  /// Triangles cannot stay without their vertices.
  void FlushVertexCoords() { Destroy(); }
  void Destroy() {
    FlushTriangleCoords();
    _vertices = {};
  }

 private:
  void RestorePosition() override;
  void ActualPositionSurface(const QORMathTransformation& position) override;
  void ActualPositionSurface(const QORMathVector& way) override;
  /// Computes the boxes and normals for the positions that the vertices have by now.
  void FinishPlacement(bool isMirrored);
  void ActualComputeNormals();

  const QORIPolyMesh& _mesh;
  std::vector<QORPolyInterfDecoratedVertex> _vertices;
  std::vector<QORPolyInterfDecoratedTriangle> _triangles;
  bool _hasNormals = false;
  bool _isMirrored = false;  ///< two corners of each triangle are exchanged
};
