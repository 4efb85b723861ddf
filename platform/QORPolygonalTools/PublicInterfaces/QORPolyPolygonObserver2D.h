#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORPolyVertex2D;
class QORPolyBar2D;

/// Hears every edit of the vertices and bars of a polygon on which it is registered, whoever makes it.
///
/// A negative code does not stop the operator that edits: the graph is finished and the first such code
/// returned. An exception passes at once; the polygon can then only be cleared or destroyed.
class QOR_EXPORT QORPolyPolygonObserver2D {
 public:
  virtual ~QORPolyPolygonObserver2D() = default;

  virtual HRESULT ReactToAddVertex(QORPolyVertex2D*) { return S_OK; }
  virtual HRESULT PrepareToRemoveVertex(QORPolyVertex2D*) { return S_OK; }
  virtual HRESULT ReactToAddBar(QORPolyBar2D*) { return S_OK; }
  virtual HRESULT PrepareToRemoveBar(QORPolyBar2D*) { return S_OK; }
  /// `gone` disappears into `kept`; no removal is told for it.
  virtual HRESULT PrepareToMergeVertices(QORPolyVertex2D* /*kept*/, QORPolyVertex2D* /*gone*/) {
    return S_OK;
  }
  /// The same for two bars between the same vertices, which may run opposite.
  virtual HRESULT PrepareToMergeBars(QORPolyBar2D* /*kept*/, QORPolyBar2D* /*gone*/) { return S_OK; }
  virtual HRESULT PrepareToSplitBar(QORPolyBar2D*) { return S_OK; }
  /// The bar now ends at the vertex, the new bar goes on from there; no addition is told for it.
  virtual HRESULT ReactToSplitBar(QORPolyBar2D*, QORPolyVertex2D*, QORPolyBar2D* /*newBar*/) { return S_OK; }
};
