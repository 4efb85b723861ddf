#pragma once

#include <array>
#include <vector>

#include "PolyBodyInternals.h"
#include "QORIPolyMesh.h"
#include "QORLazy.h"
#include "QORPolyApartTriangles.h"
#include "QORPolyPrecision.h"
#include "QORPolyTriangleRows.h"

/// The triangle mesh: corners and positions in flat arrays.
///
/// A frozen mesh refuses every edit, is read from any thread, and bodies share it instead of copying it.
/// Positions of different vertices may be written by several threads at once while no observer is registered.
///
/// Under a face the mesh keeps the body whole. A vertex on which an edge or a body vertex lies has a *place*.
/// It is neither removed nor given another number (E_FAIL). Edits that reach other faces need their meshes
/// editable; else they answer E_FAIL and change nothing.
///
/// `SplitBar` on an edge splits the edge and the meshes of all its faces. The order of events: the curves'
/// `PrepareToSplitBar`; `ReactToAddVertex` in every mesh; the curves' `ReactToSplitBar`; mesh by mesh
/// `ReactToSplitBar` and `ReactToSplitTriangle`. At last the other faces get the position that the vertex has
/// here, so that an observer may move it.
///
/// `MergeVertices(kept, removed)`:
/// - `removed` has no place: this mesh alone changes.
/// - Only `removed` has a place: `kept` takes it over.
/// - Their bar lies on an edge of several bars: they merge in all faces of the edge, whose curves lose a
///   vertex. If that was an end, the body vertex lies at `kept` from now on.
/// - E_FAIL when both have places but no bar of an edge joins them, when the bar is a whole edge (see
///   `Poly::MergeCurveVertices`), or when a triangle on it has both other sides on edges.
///
/// The order of events: `PrepareToMergeVertices` of the curves, then of the meshes; the lines and places
/// change; mesh by mesh `PrepareToRemoveTriangle`, `ReactToUpdateTriangle` and `ReactToMergeVertices`; the
/// curves' `ReactToMergeVertices`. At last the point gets the position of `kept` in all its faces. In each
/// mesh the removed vertex stays, without triangles and place.
class QOR_EXPORT QORPolyMeshImpl final : public QORIPolyMesh {
 public:
  /// Empty mesh with one reference for the caller.
  static QORPolyMeshImpl* New(int precision = Poly::DoublePrecision, bool normals = false, bool uv = false);
  /// Editable copy with the same numbers and layers, gaps included.
  static QORPolyMeshImpl* New(const QORIPolyMesh* source, bool reversed = false);
  /// Normals, zero at first; S_FALSE when the mesh has them already.
  HRESULT AddVertexNormalLayer();
  /// Editable copy with its layers, whose vertices and triangles are numbered from 1 without gaps, in their
  /// order. The lists get the number in the source of each of them. It costs what the source holds, also when
  /// that is a small part of a large mesh.
  static QORPolyMeshImpl* NewCompact(const QORIPolyMesh& source, std::vector<int>& vertices,
                                     std::vector<int>& triangles);

  /// Texture coordinates (u, v), zero at first; 1 when the mesh has them already.
  HRESULT AddVertexTextureCoordLayer();
  /// Room for that many elements; only a hint.
  void Reserve(int nbVertices, int nbTriangles);

  /// Takes over all vertices and triangles at once, which is much faster than to add them one by one. The
  /// mesh has to be new and without observers, else E_FAIL. E_INVALIDARG, and no change, for corners that
  /// `AddTriangle` would refuse.
  HRESULT Fill(std::vector<QORMathPoint> positions, std::vector<std::array<int, 3>> triangles);
  HRESULT AddVertex(const QORMathPoint& position, int& vertex) override;
  HRESULT AddTriangle(int a, int b, int c, int& triangle) override;
  HRESULT RemoveTriangle(int triangle, bool flag = false) override;
  HRESULT RemoveVertex(int vertex) override;
  HRESULT SetVertexPosition(int vertex, const QORMathPoint& position) override;
  HRESULT UpdateTriangle(int triangle, const int corners[3]) override;
  HRESULT InvertTriangle(int triangle) override;
  HRESULT SplitBar(int a, int b, int& vertex) override;
  HRESULT MergeVertices(int kept, int removed) override;
  HRESULT FlipBar(int a, int b) override;
  HRESULT Compact() override;

  /// The highest triangle number that the mesh had when it was made as a copy; added triangles lie above it.
  int GetNbInitialTriangles() const { return _nbInitialTriangles; }
  /// The triangle of the copied mesh that this one is, or was cut from; the triangle itself when nothing is
  /// recorded. `SplitBar` hands it on to both halves; it can still be read after the triangle is gone.
  int GetParentTriangle(int triangle) const;
  HRESULT SetParentTriangle(int triangle, int parent);

  /// What exact operators have proven about the triangles, until somebody edits them.
  const QORPolyApartTriangles& GetApartTriangles() const { return _apart; }

  /// From now on the mesh cannot be edited.
  HRESULT Freeze();
  bool IsFrozen() const { return _frozen; }

  using QORIPolyMesh::GetTriangle;
  HRESULT GetTriangle(int triangle, int& a, int& b, int& c) const override {
    if (static_cast<unsigned>(triangle) - 1u >= _triangles.size()) return E_FAIL;
    const std::array<int, 3>& corners = _triangles[triangle - 1];
    if (corners[0] == 0) return E_FAIL;
    a = corners[0], b = corners[1], c = corners[2];
    return S_OK;
  }
  HRESULT GetVertexPosition(int vertex, QORMathPoint& position) const override {
    if (!IsLiving(vertex)) return E_FAIL;
    position = _positions[vertex - 1];
    return S_OK;
  }
  HRESULT GetTrianglePoints(int triangle, QORMathPoint& a, QORMathPoint& b, QORMathPoint& c) const override {
    int i, j, k;
    if (FAILED(GetTriangle(triangle, i, j, k))) return E_FAIL;
    a = _positions[i - 1], b = _positions[j - 1], c = _positions[k - 1];
    return S_OK;
  }
  int GetTriangleInSlot(int slot) const override {  // a walk may outlive a `Compact`
    return static_cast<unsigned>(slot) - 1u < _triangles.size() && _triangles[slot - 1][0] ? slot : 0;
  }
  int GetVertexInSlot(int slot) const override { return IsLiving(slot) ? slot : 0; }
  int GetMaxVertexIndex() const override { return static_cast<int>(_positions.size()); }
  int GetMaxTriangleIndex() const override { return static_cast<int>(_triangles.size()); }
  int GetNbVertices() const override { return _nbVertices; }
  int GetNbTriangles() const override { return _nbTriangles; }
  zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood> GetVertexFacetNeighborhood() const override;

  HRESULT GetTriangleNeighborsOfVertex(int vertex, QORRawCollint& triangles) const override;
  using QORIPolyMesh::GetTriangleNeighborsOfBar;
  HRESULT GetTriangleNeighborsOfBar(int a, int b, QORRawCollint& triangles) const override;

 private:
  friend class Poly::Bodies::BodySurgery;
  friend class QORPolyMeshCheckpoint;
  friend class Poly::Bodies::SharedBar;
  friend class Poly::Bodies::SharedMerge;

  /// A triangle that was cut in two.
  struct Halves {
    int triangle, first, second;
  };

  QORPolyMeshImpl() = default;
  ~QORPolyMeshImpl() override = default;

  bool IsLiving(int vertex) const {
    return static_cast<unsigned>(vertex) - 1u < _positions.size() &&
           (_removedVertices.empty() || !_removedVertices[vertex - 1]);
  }
  const QORPolyTriangleRows& Rows() const;
  HRESULT CheckCorners(int a, int b, int c) const;
  /// Tells, then takes the triangle away.
  HRESULT Erase(int triangle);

  /// Gives the triangles of one vertex to another, and tells of each.
  HRESULT MoveTriangles(int kept, int removed);

  // Steps of edits: they keep the rows right and tell nobody.
  int NewVertex(const QORMathPoint& position);
  int NewTriangle(const std::array<int, 3>& corners);
  std::array<int, 3> TakeTriangle(int triangle);
  void ReplaceCorner(int triangle, int corner, int vertex);
  void Move(int vertex, const QORMathPoint& position);
  std::vector<Halves> CutTriangles(int a, int b, int middle);

  std::vector<std::array<int, 3>> _triangles;  ///< triangle t at t-1; {0, 0, 0} when removed
  std::vector<QORMathPoint> _positions;        ///< vertex v at v-1
  std::vector<bool> _removedVertices;          ///< empty while none is removed
  int _nbTriangles = 0, _nbVertices = 0;       ///< living ones
  QORLazy<QORPolyTriangleRows> _rows;          ///< kept up to date by the edits once it is built
  QORPolyApartTriangles _apart;
  std::vector<int> _parentTriangles;  ///< of triangle t at t-1; 0, or beyond the end: not recorded
  int _nbInitialTriangles = 0;
  bool _frozen = false;
};

using QORPolyEditableMesh = QORPolyMeshImpl;
