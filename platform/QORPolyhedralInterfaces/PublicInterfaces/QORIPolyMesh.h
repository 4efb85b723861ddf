#pragma once

#include "QORIPolyMeshObserver.h"
#include "QORIPolySurface.h"
#include "QORPolyObserverList.h"

class QORIPolyMeshTriangleIterator;

/// A triangle mesh. Vertices and triangles are numbered from 1 and 0 means none; numbers count up and are not
/// used again before `Compact`. Any number of triangles may share a bar (the line between two corners of a
/// triangle).
///
/// A mesh of your own derives from this class and gives the pure operations (the first ones below, and
/// `GetVertexFacetNeighborhood`); all others work on top of them.
/// Any number of threads may read while nobody edits.
class QOR_EXPORT QORIPolyMesh : public QORIPolySurface {
 public:
  /// The surface as a triangle mesh, or null; also for null.
  static QORIPolyMesh* Cast(QORIPolySurface* surface) { return surface ? surface->CastToTriMesh() : nullptr; }
  QORIPolyMesh* CastToTriMesh() override { return this; }
  using QORIPolySurface::CastToTriMesh;

  // ---- what a mesh has to give ----

  /// The corners, counter-clockwise seen from the side of the normal. E_FAIL when there is no such triangle
  /// (any more).
  virtual HRESULT GetTriangle(int triangle, int& a, int& b, int& c) const = 0;
  virtual HRESULT GetVertexPosition(int vertex, QORMathPoint& position) const = 0;
  virtual int GetMaxVertexIndex() const = 0;    ///< highest vertex number given so far
  virtual int GetMaxTriangleIndex() const = 0;  ///< highest triangle number given so far

  // ---- edits: E_FAIL, unless the mesh is editable ----

  /// New vertex with the next free number; on failure the number is 0.
  virtual HRESULT AddVertex(const QORMathPoint& position, int& vertex);
  /// New triangle with the next free number; on failure the number is 0. Three different living vertices.
  virtual HRESULT AddTriangle(int a, int b, int c, int& triangle);
  /// The vertices stay, whatever the flag.
  virtual HRESULT RemoveTriangle(int triangle, bool flag = false);
  /// Together with its triangles.
  virtual HRESULT RemoveVertex(int vertex);
  virtual HRESULT SetVertexPosition(int vertex, const QORMathPoint& position);
  /// New corners under the same number.
  virtual HRESULT UpdateTriangle(int triangle, const int corners[3]);
  /// Turns the triangle over, under the same number.
  virtual HRESULT InvertTriangle(int triangle);
  /// New vertex in the middle of a bar; each triangle on the bar is cut in two.
  virtual HRESULT SplitBar(int a, int b, int& vertex);
  /// The triangles of `removed` go over to `kept`, those that hold both vanish. `removed` stays, without
  /// triangles.
  virtual HRESULT MergeVertices(int kept, int removed);
  /// Replaces a bar by the other diagonal of its two triangles. E_FAIL unless exactly two triangles lie on it
  /// and turn the same way, the other diagonal is no bar yet, and no edge of a body lies on the bar.
  virtual HRESULT FlipBar(int a, int b);
  /// Numbers vertices and triangles from 1 without gaps, in the same order; vertices without triangles go.
  virtual HRESULT Compact();

  // ---- reading ----

  bool IsVertex(int vertex) const;
  bool IsTriangle(int triangle) const;
  int GetNbVertices() const override;  ///< those that were not removed
  virtual int GetNbTriangles() const;  ///< those that were not removed
  int GetNbFacets() const override { return GetNbTriangles(); }

  HRESULT GetTriangle(int triangle, int corners[3]) const {
    return GetTriangle(triangle, corners[0], corners[1], corners[2]);
  }
  virtual HRESULT GetTrianglePoints(int triangle, QORMathPoint& a, QORMathPoint& b, QORMathPoint& c) const;

  /// Iterators go in ascending number; what is removed is skipped, what is added on the way is not met.
  zul::SharedPtr<QORIPolySurfaceVertexIterator> GetVertexIterator() const override;
  zul::SharedPtr<QORIPolyMeshTriangleIterator> GetTriangleIterator() const;

  zul::SharedPtr<QORIPolySurfaceVertexPositionConstLayer> GetVertexPositionConstLayer() const override;
  /// The same for reading and writing.
  zul::SharedPtr<QORIPolySurfaceVertexPositionLayer> GetVertexPositionLayer();
  /// Null when the mesh has none; new vertices have the zero vector.
  zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> GetVertexNormalLayer() const;
  zul::SharedPtr<QORIPolySurfaceVertexTextureCoordLayer> GetVertexTextureCoordLayer() const;
  zul::SharedPtr<QORIPolySurfaceVertexUVLayer> GetVertexUVLayer() const;

  /// These lists are emptied first and come in ascending number (neighbouring vertices: in the order of their
  /// triangles), each element once.
  virtual HRESULT GetTriangleNeighborsOfVertex(int vertex, QORRawCollint& triangles) const;
  HRESULT GetVertexNeighborsOfVertex(int vertex, QORRawCollint& vertices) const;
  /// Without such a bar: 0 and an empty list.
  virtual HRESULT GetTriangleNeighborsOfBar(int a, int b, QORRawCollint& triangles) const;
  /// On a boundary bar t2 is 0. E_FAIL when there is no such bar or more than two triangles lie on it.
  HRESULT GetTriangleNeighborsOfBar(int a, int b, int& t1, int& t2) const;
  /// The triangles across the bars ab, bc and ca, 0 where there is none or more than one.
  HRESULT GetTriangleNeighborsOfTriangle(int triangle, int neighbors[3]) const;

  // ---- observers: not counted, told in the order of their registration ----

  HRESULT RegisterObserver(QORIPolyMeshObserver* observer);
  HRESULT UnregisterObserver(QORIPolyMeshObserver* observer);  ///< allowed while being told

  /// Iterators walk these slots: slot i holds the i-th number, or 0 when that element is gone.
  virtual int GetNbTriangleSlots() const { return GetMaxTriangleIndex(); }
  virtual int GetTriangleInSlot(int slot) const;
  virtual int GetNbVertexSlots() const { return GetMaxVertexIndex(); }
  virtual int GetVertexInSlot(int slot) const;

 protected:
  bool HasObservers() const { return !_observers.IsEmpty(); }
  /// Calls every observer, also when one refuses, and gives the first negative answer.
  template <class Event>
  HRESULT Tell(Event event) {
    return _observers.Tell(event);
  }

 private:
  QORPolyObserverList<QORIPolyMeshObserver> _observers;
};

/// The name under which own meshes derive from it.
using QORPolyMeshBase = QORIPolyMesh;
