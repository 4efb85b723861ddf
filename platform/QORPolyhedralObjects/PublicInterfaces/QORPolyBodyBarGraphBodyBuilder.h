#pragma once

#include <span>

#include "PolySet.h"
#include "QORExport.h"
#include "QORPolyMeshTypeVisitor.h"
#include "QORResult.h"
#include "QORSharedPtr.h"

class InOutPolyBodyBarGraphMapping;
class QORPolyBody;
class QORPolyBodyBarGraph;
class QORPolyBodyPreAllocatedFrameLayers;
class QORPolyCell;

/// Makes bodies of a body bar graph: a face of each face cell that has triangles, an edge of each chain of
/// edge bars, a vertex of each node at which chains end or faces touch. A cut becomes a seam, which is an
/// edge with one face on both sides. The bodies have no volumes, and lie where frame 0 does.
class QOR_EXPORT QORPolyBodyBarGraphBodyBuilder {
 public:
  class Observer {
   public:
    virtual ~Observer() = default;
    /// For all vertices, then edges, then faces of a finished body, with the cell of the graph; 0 for none.
    virtual void ReactToCell(unsigned tag, QORPolyCell* cell) = 0;
  };

  /// `createBoundaryEdges`: boundary bars become edges, too. Without `createEdges` the faces get neither
  /// edges nor vertices. `oneFacePerInputFace`: the pieces into which a face has fallen are one face again.
  QORPolyBodyBarGraphBodyBuilder(bool createBoundaryEdges, bool createEdges, bool oneFacePerInputFace)
      : _boundaryEdges(createBoundaryEdges), _edges(createEdges), _joinPieces(oneFacePerInputFace) {}

  void SetMeshType(QORPolyMeshTypeVisitor::MeshType type) { _meshType = type; }
  /// Tells into which of several bodies a cell goes. Not owned.
  void SetMapping(const InOutPolyBodyBarGraphMapping* mapping) { _mapping = mapping; }
  /// The normals are then computed anew, and are smooth across all bars but these. Not owned.
  void SetSharpEdges(const QORSetOfInt* bars) { _sharpBars = bars; }

  /// `layers`, unless it is null, receives positions, normals and texture coordinates of all frames.
  HRESULT Run(const QORPolyBodyBarGraph& graph, zul::SharedPtr<QORPolyBody>& body,
              Observer* observer = nullptr,
              zul::SharedPtr<QORPolyBodyPreAllocatedFrameLayers>* layers = nullptr) const;
  /// Entry k - 1 gets the cells whose output body is k; cells that come from nothing go into the first.
  HRESULT Run(const QORPolyBodyBarGraph& graph, std::span<zul::SharedPtr<QORPolyBody>> bodies,
              Observer* observer = nullptr) const;

 private:
  class Assembly;

  bool _boundaryEdges, _edges, _joinPieces;
  QORPolyMeshTypeVisitor::MeshType _meshType = QORPolyMeshTypeVisitor::Compact;
  const InOutPolyBodyBarGraphMapping* _mapping = nullptr;
  const QORSetOfInt* _sharpBars = nullptr;
};
