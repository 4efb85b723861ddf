// The heterogeneous mode copies faces alone, and joins them anew where the body is to hang together.

#include "PolyExceptionHR.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyOffsetThicknessImpl.h"
#include "QORPolySurfaceVertex.h"

using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;

namespace {

/// The body vertex at a vertex of a face's mesh, or null.
QORPolyVertex* FindVertex(const QORPolyFace& face, int vertex) {
  // The layer may name an edge or a face at this vertex as well; the cast turns these into null,
  // like a missing cell.
  QORPolyCell* cell = nullptr;
  int number;
  ThrowIfFailed(face.GetSurfaceVertexCellLayer()->GetCell(vertex, cell, number));
  return cell ? cell->CastToVertex() : nullptr;
}

int GetSurfaceVertex(const QORPolyVertex::PointUse& use) {
  const QORPolySurfaceVertex* const point = QORPolySurfaceVertex::Cast(use.point.get());
  if (!point) ThrowExceptionHR(E_FAIL);
  return point->GetSurfaceVertex();
}

/// The vertices of the surface along a line; a closed one ends where it begins.
std::vector<int> GetSurfaceVertices(const QORIPolySurfaceVertexLine& line) {
  std::vector<int> vertices;
  for (const int vertex : QORPolyCurveVertexIterator(line)) vertices.push_back(line.GetSurfaceVertex(vertex));
  // A single vertex number of 0 makes the whole line unusable, and so does an empty line, as
  // callers take the front and back of the chain.
  if (vertices.empty() || std::find(vertices.begin(), vertices.end(), 0) != vertices.end())
    ThrowExceptionHR(E_FAIL);
  if (line.IsClosed()) vertices.push_back(vertices.front());
  return vertices;
}

}  // namespace

// Edges come first because they bring their end vertices along; only vertices without edges are
// left for the second loop.
void QORPolyBodyOffsetThicknessImpl::RebuildEdgesAndVertices() {
  for (QORPolyEdge* const edge : _work->GetEdges())
    for (auto uses = edge->GetUses(); !uses.empty();) {
      // Uses of one orbit must be adjacent: orbits 1, 1, 2 give a group of two and a group of one.
      std::size_t size = 1;
      while (size < uses.size() && uses[size].orbit == uses.front().orbit) ++size;
      RebuildEdgeOrbit(*edge, uses.first(size));
      uses = uses.subspan(size);
    }
  for (const QORPolyVertex* const vertex : _work->GetVertices())
    if (vertex->GetEdges().empty()) RebuildIsolatedVertex(*vertex);
  // Only now, as vertices merge on the way.
  for (const QORPolyVertex* const vertex : _moving->GetVertices())
    _workCells[vertex] = FindWorkVertex(*vertex);
}

void QORPolyBodyOffsetThicknessImpl::RebuildEdgeOrbit(QORPolyEdge& edge,
                                                      std::span<const QORPolyEdge::Use> orbit) {
  std::vector<OrbitEntry> joined;
  for (const QORPolyEdge::Use& use : orbit) {
    if (!use.face) continue;
    const OrbitEntry entry{&GetWorkFace(use.face), &GetLine(use.curve.get())};
    // In an orbit of more than two uses, a face with other than one volume use gets an edge of its
    // own. Of four faces A, B, C, D where only B has two volume uses, B stands alone, A and C
    // share an edge, and D is left with its own.
    if (orbit.size() <= 2 || use.face->GetVolumeUses().size() == 1)
      joined.push_back(entry);
    else
      MakeSharedEdge(edge, {&entry, 1});
  }
  // Volumes that are joined by walls end in two such faces; an orbit with more gets an edge for each two.
  for (std::size_t i = 0; i < joined.size(); i += 2)
    MakeSharedEdge(edge, std::span(joined).subspan(i, std::min<std::size_t>(2, joined.size() - i)));
}

void QORPolyBodyOffsetThicknessImpl::RebuildIsolatedVertex(const QORPolyVertex& vertex) {
  for (const QORPolyVertex::PointUse& use : vertex.GetPointUses()) {
    if (!use.face) continue;
    const Place place{&GetWorkFace(use.face), GetSurfaceVertex(use)};
    // Each use is passed by itself, so the vertex is not joined across the faces that meet there.
    for (int sheet = 0; sheet < _nbSheets; ++sheet) GetOrCreateSharedSideVertex({&place, 1}, sheet);
  }
}

// Makes one edge per sheet that all the given faces share. The ends are settled first; the first
// face then creates the edge and the others attach to it, each with a line on its own surface.
void QORPolyBodyOffsetThicknessImpl::MakeSharedEdge(QORPolyEdge& workEdge,
                                                    std::span<const OrbitEntry> entries) {
  std::vector<std::vector<int>> chains;
  std::vector<Place> starts, ends;
  for (const OrbitEntry& entry : entries) {
    const std::vector<int>& chain = chains.emplace_back(GetSurfaceVertices(*entry.line));
    starts.push_back({entry.face, chain.front()});
    ends.push_back({entry.face, chain.back()});
  }
  Pair<QORPolyEdge>& edges = _edgePairs.emplace_back();
  for (int sheet = 0; sheet < _nbSheets; ++sheet) {
    // The end may swallow the start, so that is asked for once more.
    GetOrCreateSharedSideVertex(starts, sheet);
    QORPolyVertex* const end = GetOrCreateSharedSideVertex(ends, sheet);
    QORPolyVertex* const start = GetOrCreateSharedSideVertex(starts, sheet);
    for (std::size_t i = 0; i < entries.size(); ++i) {
      QORPolyFace* const face = entries[i].face->copies[sheet];
      const auto line =
          zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(face->GetSurface()));
      // The numbers come from the work face's line, so the copies must keep the vertex numbering
      // of that face.
      for (const int vertex : chains[i]) ThrowIfFailed(line->AppendSurfaceVertex(vertex));
      if (i > 0)
        ThrowIfFailed(_moving->FaceAddEdge(face, edges[sheet], line.get()));
      else if (!(edges[sheet] = _moving->MakeFaceEdge(face, start, end, line.get())))
        ThrowExceptionHR(E_FAIL);
    }
    // The filiation report later finds the way back to the operand through this entry; an edge
    // without one is not reported.
    _workCells[edges[sheet]] = &workEdge;
  }
}

// Works in two passes: the first looks for vertices already present at the places and merges them
// into one, the second ties every face to it. If none is found, the first place creates the vertex
// and the others receive it. An empty span gives null.
QORPolyVertex* QORPolyBodyOffsetThicknessImpl::GetOrCreateSharedSideVertex(std::span<const Place> places,
                                                                           int sheet) {
  QORPolyVertex* shared = nullptr;
  for (const Place& place : places) {
    QORPolyVertex* const found = FindVertex(*place.face->copies[sheet], place.vertex);
    if (!shared)
      shared = found;
    else if (found && found != shared)
      ThrowIfFailed(Poly::Merge(*_moving, shared, found));
  }
  for (const Place& place : places) {
    QORPolyFace* const face = place.face->copies[sheet];
    const auto point = zul::SharedPtr<QORPolySurfaceVertex>::Attach(
        QORPolySurfaceVertex::New(face->GetSurface(), place.vertex));
    if (shared)
      ThrowIfFailed(_moving->FaceAddVertex(face, shared, point.get()));
    else if (!(shared = _moving->MakeFaceVertex(face, point.get())))
      ThrowExceptionHR(E_FAIL);
  }
  return shared;
}

// Goes back from a copied vertex to the work face and looks there under the same surface vertex
// number; the first hit wins. Null means that the work body has no vertex there, and is stored as
// such, which ReportVertex allows for.
QORPolyVertex* QORPolyBodyOffsetThicknessImpl::FindWorkVertex(const QORPolyVertex& vertex) {
  for (const QORPolyVertex::PointUse& use : vertex.GetPointUses())
    if (QORPolyVertex* const found = FindVertex(*GetWorkFace(use.face).face, GetSurfaceVertex(use)))
      return found;
  return nullptr;
}
