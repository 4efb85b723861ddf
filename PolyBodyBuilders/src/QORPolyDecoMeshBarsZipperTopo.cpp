/*
 * Keeps the records that the zipper works on: nodes that gather vertices and links that gather
 * bars. Both are lists numbered from 1, with 0 for none, and two maps lead back from a vertex to
 * its node and from a bar to its link. Nodes and links refer to each other by number, so a record
 * must be created before anything is added to it; a number outside the list gives E_FAIL.
 */
#include "QORPolyDecoMeshBarsZipperTopo.h"

#include "PolyMeshArrays.h"

namespace {

/// `act(record)`, if the list has one at that position.
template <class List, class Act>
HRESULT With(List& list, int position, Act act) {
  if (position < 1 || position > list.Size()) return E_FAIL;
  act(list[position]);
  return S_OK;
}

}  // namespace

// ---- nodes ----

HRESULT QORPolyDecoMeshBarsZipperTopo::CreateVertexNode(int& node) {
  _nodes.Append(VertexNode());
  // The new record is the last, so the size is its number. Records are not removed singly, which
  // keeps the numbers valid until the whole list is cleared.
  node = _nodes.Size();
  return S_OK;
}

// The map holds the latest node only. A vertex that moves stays in the list of its former node
// until EmptyVertexNode clears that.
HRESULT QORPolyDecoMeshBarsZipperTopo::AddVertexToNode(int vertex, int node) {
  return With(_nodes, node, [&](VertexNode& record) {
    record.vertices.Append(vertex);
    _nodeOfVertex.Update(vertex, node);
  });
}

HRESULT QORPolyDecoMeshBarsZipperTopo::GetVertexNode(int vertex, int& node) const {
  if (!_nodeOfVertex.Locate(vertex, node)) node = 0;
  return S_OK;
}

HRESULT QORPolyDecoMeshBarsZipperTopo::GetNodeVertices(int node, QORRawCollint& vertices) const {
  return With(_nodes, node, [&](const VertexNode& record) { vertices = record.vertices; });
}

HRESULT QORPolyDecoMeshBarsZipperTopo::GetNodeLinks(int node, QORRawCollint& links) const {
  return With(_nodes, node, [&](const VertexNode& record) { links = record.links; });
}

// The link is entered in the record of the node; the link itself learns its nodes through
// SetLinkNodes.
HRESULT QORPolyDecoMeshBarsZipperTopo::AddNodeToLink(int node, int link) {
  if (link < 1 || link > GetNbLinks()) return E_FAIL;
  return With(_nodes, node, [&](VertexNode& record) { record.links.Append(link); });
}

// The record stays, with its links, so later nodes keep their numbers.
HRESULT QORPolyDecoMeshBarsZipperTopo::EmptyVertexNode(int node) {
  return With(_nodes, node, [](VertexNode& record) { record.vertices.RemoveAll(); });
}

HRESULT QORPolyDecoMeshBarsZipperTopo::ClearVertexNodes() {
  _nodes.RemoveAll();
  return S_OK;
}

// ---- links ----

HRESULT QORPolyDecoMeshBarsZipperTopo::CreateBarLink(int& link) {
  _links.Append(BarLink());
  link = _links.Size();
  return S_OK;
}

HRESULT QORPolyDecoMeshBarsZipperTopo::SetLinkBars(int link, const QORRawCollint& bars) {
  return With(_links, link, [&](BarLink& record) { record.bars = bars; });
}

HRESULT QORPolyDecoMeshBarsZipperTopo::GetLinkBars(int link, QORRawCollint& bars) const {
  return With(_links, link, [&](const BarLink& record) { bars = record.bars; });
}

HRESULT QORPolyDecoMeshBarsZipperTopo::SetLinkNodes(int link, int first, int second) {
  return With(_links, link, [&](BarLink& record) { record.firstNode = first, record.secondNode = second; });
}

HRESULT QORPolyDecoMeshBarsZipperTopo::GetLinkNodes(int link, int& first, int& second) const {
  return With(_links, link,
              [&](const BarLink& record) { first = record.firstNode, second = record.secondNode; });
}

HRESULT QORPolyDecoMeshBarsZipperTopo::SetLinkStartEndVertex(int link, int start, int end) {
  return With(_links, link, [&](BarLink& record) { record.startVertex = start, record.endVertex = end; });
}

HRESULT QORPolyDecoMeshBarsZipperTopo::GetLinkStartEndVertex(int link, int& start, int& end) const {
  return With(_links, link,
              [&](const BarLink& record) { start = record.startVertex, end = record.endVertex; });
}

HRESULT QORPolyDecoMeshBarsZipperTopo::SetLinkTwin(int link, int twin) {
  return With(_links, link, [&](BarLink& record) { record.twin = twin; });
}

HRESULT QORPolyDecoMeshBarsZipperTopo::GetLinkTwin(int link, int& twin) const {
  return With(_links, link, [&](const BarLink& record) { twin = record.twin; });
}

// A link that joins a node to itself gives that same node back.
HRESULT QORPolyDecoMeshBarsZipperTopo::GetSecondLinkNode(int link, int node, int& other) const {
  int first = 0, second = 0;
  if (FAILED(GetLinkNodes(link, first, second)) || (node != first && node != second)) return E_FAIL;
  other = node == first ? second : first;
  return S_OK;
}

HRESULT QORPolyDecoMeshBarsZipperTopo::ClearBarLinks() {
  _links.RemoveAll();
  return S_OK;
}

HRESULT QORPolyDecoMeshBarsZipperTopo::SetBarLink(int bar, int link) {
  // Link 0 is refused, so a bar leaves its link through RemoveBarLink.
  return link >= 1 && link <= GetNbLinks() ? _linkOfBar.Update(bar, link) : E_FAIL;
}

HRESULT QORPolyDecoMeshBarsZipperTopo::GetBarLink(int bar, int& link) const {
  if (!_linkOfBar.Locate(bar, link)) link = 0;
  return S_OK;
}

HRESULT QORPolyDecoMeshBarsZipperTopo::RemoveBarLink(int bar) {
  _linkOfBar.Remove(bar);
  return S_OK;
}

HRESULT QORPolyDecoMeshBarsZipperTopo::GetVertexLink(int vertex, int& link) const {
  link = 0;
  if (!Poly::IsInitialised(_decorated)) return E_FAIL;
  const QORRawCollint& bars = _decorated->GetPolyBars()->GetBarsOfVertex(vertex);
  // A vertex lies within a link only if exactly two bars meet there and both have that link. Links
  // 4 and 4 give 4, while 4 and 5, as where two links meet, give 0.
  if (bars.Size() != 2) return S_OK;
  int one, other;
  GetBarLink(bars[1], one), GetBarLink(bars[2], other);
  if (one == other) link = one;
  return S_OK;
}
