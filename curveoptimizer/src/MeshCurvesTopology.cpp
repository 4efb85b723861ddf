// Takes short edges out of a body of mesh curves, and keeps the curves around them joined.

#include <algorithm>
#include <deque>
#include <ostream>
#include <utility>

#include "MeshCurvesCurves.h"
#include "MeshCurvesWalker.h"
#include "QORZULOutput.h"

namespace Poly::MeshCurves {

namespace {

Points Reversed(Points points) {
  std::reverse(points.begin(), points.end());
  return points;
}

/// The second list starts where the first one ends.
Points Joined(Points first, const Points& second) {
  first.insert(first.end(), second.begin() + 1, second.end());
  return first;
}

class ShortEdgeRemover {
 public:
  ShortEdgeRemover(QORPolyBody& body, const Walker& walker, double maxLength)
      : _body(body), _walker(walker), _maxLength(maxLength) {}

  int Run() {
    for (const QORPolyEdge* const edge : _body.GetEdges()) Offer(edge);
    int count = 0;
    for (; !_shortEdges.empty(); _shortEdges.pop_front())
      if (QORPolyCell* const cell = _body.FindCell(1, _shortEdges.front())) {
        ConcatenateMeshCurve(cell->CastToEdge());
        ++count;
      }
    return count;
  }

 private:
  void Offer(const QORPolyEdge* edge) {
    if (ComputeCurveLength(*GetMeshCurve(edge)) < _maxLength) _shortEdges.push_back(edge->GetTag());
  }

  /// Puts an edge through these points in the place of another one, which stays if that fails.
  bool Remake(QORPolyEdge* edge, const Points& points, QORPolyVertex* start, QORPolyVertex* end,
              bool isClosed = false) {
    const QORPolyEdge* const made =
        _body.MakeEdge(MakeCurve(*GetMeshCurve(edge), points, isClosed).get(), start, end);
    if (!made) {
      QORZULOutput::GetOut() << "NULL EDGE CREATED!\n";
      return false;
    }
    _body.DeleteEdge(edge);
    Offer(made);
    return true;
  }

  bool IsOnBoundary(const QORPolyMeshPointDef& point) const {
    return _walker.IsOnBoundary(_walker.Locate(point));
  }

  /// Each once.
  static std::vector<QORPolyEdge*> GetEdges(const QORPolyVertex& vertex) {
    std::vector<QORPolyEdge*> edges(vertex.GetEdges().begin(), vertex.GetEdges().end());
    edges.erase(std::unique(edges.begin(), edges.end()), edges.end());
    return edges;
  }

  void ConcatenateMeshCurve(QORPolyEdge* edge) {
    QORPolyVertex *start = edge->GetStartVertex(), *end = edge->GetEndVertex();
    Points points = GetPoints(*GetMeshCurve(edge));
    _body.DeleteEdge(edge);
    if (!start || !end) return;
    if (start == end) return Dissolve(start);
    // An end on the border of the mesh is the one to keep, or the faces on both sides would run together.
    if (IsOnBoundary(points.front()) && !IsOnBoundary(points.back())) {
      std::swap(start, end);
      points = Reversed(points);
    }
    // The edges at its start go on along it, to its end.
    for (QORPolyEdge* const other : GetEdges(*start)) {
      const bool leaves = other->GetStartVertex() == start, arrives = other->GetEndVertex() == start;
      Points longer = GetPoints(*GetMeshCurve(other));
      if (arrives && GetMeshCurve(other)->IsClosed()) longer.push_back(QORPolyMeshPointDef(longer.front()));
      if (leaves) longer = Joined(Reversed(points), longer);
      if (arrives) longer = Joined(longer, points);
      Remake(other, longer, leaves ? end : other->GetStartVertex(), arrives ? end : other->GetEndVertex());
    }
  }

  /// After a loop has gone from a vertex, what simply passes through there needs the vertex no more.
  void Dissolve(QORPolyVertex* vertex) {
    std::vector<QORPolyEdge*> loops, open;
    for (QORPolyEdge* const edge : GetEdges(*vertex))
      (edge->GetStartVertex() == edge->GetEndVertex() ? loops : open).push_back(edge);
    if (open.size() == 1) QORZULOutput::GetOut() << "SOMETHING WENT WRONG  ;-;\n";
    if (open.size() == 2 && loops.empty()) return Join(open[0], open[1], vertex);
    if (!open.empty() || loops.size() > 1) return;
    if (!loops.empty()) {
      Points points = GetPoints(*GetMeshCurve(loops[0]));
      if (!GetMeshCurve(loops[0])->IsClosed()) points.pop_back();
      if (!Remake(loops[0], points, nullptr, nullptr, true)) return;
    }
    _body.DeleteVertex(vertex);
  }

  /// The edge that is kept gives the direction and the canonics.
  void Join(QORPolyEdge* first, QORPolyEdge* second, const QORPolyVertex* vertex) {
    const bool keepsFirst = first->GetEndVertex() == vertex;
    QORPolyEdge *const kept = keepsFirst ? first : second, *other = keepsFirst ? second : first;
    const bool otherLeaves = other->GetStartVertex() == vertex;
    QORPolyVertex* const far = otherLeaves ? other->GetEndVertex() : other->GetStartVertex();
    const Points own = GetPoints(*GetMeshCurve(kept));
    const Points away =
        otherLeaves ? GetPoints(*GetMeshCurve(other)) : Reversed(GetPoints(*GetMeshCurve(other)));
    if (kept->GetEndVertex() == vertex ? Remake(kept, Joined(own, away), kept->GetStartVertex(), far)
                                       : Remake(kept, Joined(Reversed(away), own), far, kept->GetEndVertex()))
      _body.DeleteEdge(other);
  }

  QORPolyBody& _body;
  const Walker& _walker;
  const double _maxLength;
  std::deque<unsigned> _shortEdges;  ///< their tags, which rise; some may be gone
};

}  // namespace

int OptimizeTopology(QORPolyBody& body, const Walker& walker, double maxEdgeLength) {
  return ShortEdgeRemover(body, walker, maxEdgeLength).Run();
}

}  // namespace Poly::MeshCurves
