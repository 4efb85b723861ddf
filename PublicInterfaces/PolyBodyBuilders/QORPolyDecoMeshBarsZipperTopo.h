#pragma once

#include "QORPolyDecoMeshBars.h"

/// The books that the zipper keeps. A *node* is a group of vertices that are to become one, a *link* a chain
/// of bars from one node to another; two links along the two sides of a seam are *twins*.
///
/// Nodes and links count from 1; an operation on one that does not exist answers E_FAIL.
class QOR_EXPORT QORPolyDecoMeshBarsZipperTopo {
 public:
  struct VertexNode {
    QORRawCollint vertices;  ///< in the order in which they joined; the others will go into the first
    QORRawCollint links;     ///< that end here
  };
  struct BarLink {
    QORRawCollint bars;  ///< from the start vertex on
    int firstNode = 0, secondNode = 0;
    int startVertex = 0, endVertex = 0;
    int twin = 0;
  };

  explicit QORPolyDecoMeshBarsZipperTopo(const QORPolyDecoMeshBars* decorated) : _decorated(decorated) {}
  virtual ~QORPolyDecoMeshBarsZipperTopo() = default;
  QORPolyDecoMeshBarsZipperTopo(const QORPolyDecoMeshBarsZipperTopo&) = default;
  QORPolyDecoMeshBarsZipperTopo(QORPolyDecoMeshBarsZipperTopo&&) = default;
  QORPolyDecoMeshBarsZipperTopo& operator=(const QORPolyDecoMeshBarsZipperTopo&) = default;
  QORPolyDecoMeshBarsZipperTopo& operator=(QORPolyDecoMeshBarsZipperTopo&&) = default;

  // ---- nodes ----

  const QORRawColl<VertexNode>& GetVertexNodes() const { return _nodes; }
  int GetNbNodes() const { return _nodes.Size(); }
  HRESULT CreateVertexNode(int& node);
  HRESULT AddVertexToNode(int vertex, int node);
  /// The node that the vertex joined last, or 0. Emptying and clearing nodes does not change the answer.
  HRESULT GetVertexNode(int vertex, int& node) const;
  HRESULT GetNodeVertices(int node, QORRawCollint& vertices) const;
  HRESULT GetNodeLinks(int node, QORRawCollint& links) const;
  /// Enters the link among those of the node.
  HRESULT AddNodeToLink(int node, int link);
  HRESULT EmptyVertexNode(int node);
  HRESULT ClearVertexNodes();

  // ---- links ----

  const QORRawColl<BarLink>& GetBarLinks() const { return _links; }
  int GetNbLinks() const { return _links.Size(); }
  HRESULT CreateBarLink(int& link);
  HRESULT SetLinkBars(int link, const QORRawCollint& bars);
  HRESULT GetLinkBars(int link, QORRawCollint& bars) const;
  /// Not provided: always E_FAIL.
  HRESULT GetLinkVertices(int /*link*/, QORRawCollint& /*vertices*/) const { return E_FAIL; }
  HRESULT SetLinkNodes(int link, int first, int second);
  HRESULT GetLinkNodes(int link, int& first, int& second) const;
  HRESULT SetLinkStartEndVertex(int link, int start, int end);
  HRESULT GetLinkStartEndVertex(int link, int& start, int& end) const;
  HRESULT SetLinkTwin(int link, int twin);
  HRESULT GetLinkTwin(int link, int& twin) const;
  /// E_FAIL when the link does not end at `node`.
  HRESULT GetSecondLinkNode(int link, int node, int& other) const;
  /// What the bars know of their links stays.
  HRESULT ClearBarLinks();

  HRESULT SetBarLink(int bar, int link);
  HRESULT GetBarLink(int bar, int& link) const;  ///< 0: none
  HRESULT RemoveBarLink(int bar);
  /// The link of both bars of a vertex that has exactly two; else 0.
  HRESULT GetVertexLink(int vertex, int& link) const;

 private:
  const QORPolyDecoMeshBars* _decorated;
  QORRawColl<VertexNode> _nodes;
  QORRawColl<BarLink> _links;
  QORMapOfIntToInt _nodeOfVertex, _linkOfBar;
};
