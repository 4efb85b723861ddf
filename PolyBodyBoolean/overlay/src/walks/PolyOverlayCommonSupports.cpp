/*
 * Finds the bars and triangles that contain two given tips or bars of one operand. If one element
 * contains the other, the larger is the answer; otherwise SupportSearch tries the cells around
 * them. In each cell PlaceIn translates both elements into that cell's vertex numbers, and
 * GetElementOfVertices looks for a bar or triangle with exactly those vertices. Results are added
 * to the caller's set, which is not cleared.
 */
#include "PolyOverlayCommonSupports.h"

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayMeshRings.h"
#include "PolyOverlayRecords.h"
#include "PolySmallVector.h"

namespace PolyOverlay {

namespace {

/// The vertices of a tip or a bar as some cell numbers them; a tip has the same number twice.
struct Ends {
  int first, second;
  bool operator==(const Ends&) const = default;
};
/// A cell can have an element of its border more than once: along a seam, or at both ends of a loop.
using Placements = Poly::SmallVector<Ends, 2>;

Placements PlaceIn(const QORPolyOverlayCell* cell, const QORPolyOverlayElement* element) {
  const QORPolyOverlayBar* const bar = element->AsBar();
  const Ends own = bar ? Ends{bar->vertex[0], bar->vertex[1]} : Ends{element->index, element->index};
  const QORPolyOverlayVertex* const corner = element->cell->AsVertex();

  Placements placements;
  const auto add = [&](int first, int second) {
    // 0 means no vertex in this cell, so a bar with one such end has no place here.
    if (first != 0 && second != 0) placements.AppendIfNew({first, second});
  };
  if (element->cell == cell) {
    add(own.first, own.second);
  } else if (const QORPolyOverlayEdge* const edge = cell->AsEdge()) {
    if (!corner || !edge->curve) return placements;
    const int first = edge->curve->GetFirstVertex();
    // On a closed curve both ends are one vertex number, so a loop gives one placement; an open
    // curve whose ends share a vertex cell gives two.
    const int last = edge->curve->IsClosed() ? first : edge->curve->GetLastVertex();
    if (edge->IsStartVertex(corner)) add(first, first);
    if (edge->IsEndVertex(corner)) add(last, last);
  } else if (corner) {
    ForEachFaceVertex(*corner, 0, [&](const QORPolyOverlayFace* face, int vertex) {
      if (face == cell) add(vertex, vertex);
    });
  } else if (const QORPolyOverlayEdge* const border = element->cell->AsEdge()) {
    // A seam has two lines on the same face, and the element then gets a placement from each.
    ForEachEdgeLine(*border, [&](const QORPolyOverlayFace* face, const QORPolySurfaceVertexLine& line) {
      if (face == cell) add(line.GetSurfaceVertex(own.first), line.GetSurfaceVertex(own.second));
    });
  }
  return placements;
}

/// Returns the bar or triangle of the cell that has exactly these vertices, or null.
QORPolyOverlayElement* GetElementOfVertices(QORPolyOverlayCell* cell, const Ends& a, const Ends& b) {
  Poly::SmallVector<int, 4> vertices;
  // The distinct numbers decide the shape: tips 5 and 7 leave two and ask for a bar, tip 5 with
  // bar 7-9 leaves three and asks for a triangle. One or four distinct numbers give null.
  for (const int vertex : {a.first, a.second, b.first, b.second}) vertices.AppendIfNew(vertex);
  if (vertices.size() == 2)
    return AreAdjacentVertices(cell, vertices[0], vertices[1])
               ? GetOrCreateBarOfVertexPair(cell, vertices[0], vertices[1])
               : nullptr;

  QORPolyOverlayFace* const face = cell->AsFace();
  if (vertices.size() != 3 || !face) return nullptr;
  for (const int triangle : GetTrianglesAtBar(face, vertices[0], vertices[1])) {
    int corners[3] = {};
    face->mesh->GetTriangle(triangle, corners);
    if (std::count(corners, corners + 3, vertices[2])) return face->GetOrAddTriangle(triangle);
  }
  return nullptr;
}

/// The search for the supports of two tips or bars, neither of which is a part of the other.
class SupportSearch {
 public:
  SupportSearch(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b,
                const QORPolyOverlayCell* filter, KeySet<QORPolyOverlayElement*>& supports, bool firstOnly)
      : _a(a), _b(b), _filter(filter), _supports(supports), _firstOnly(firstOnly) {}

  void Run() {
    QORPolyOverlayCell *const cellA = _a->cell, *const cellB = _b->cell;
    // PlaceIn puts an element of a face in that face alone, so no other cell needs a search. The
    // filter is not consulted in this case.
    if (cellA->AsFace() || cellB->AsFace()) return SearchIn(cellA->AsFace() ? cellA : cellB);

    const auto searchFiltered = [this](QORPolyOverlayCell* cell) {
      if (!IsDone() && (!_filter || IsSubCellOf(cell, _filter))) SearchIn(cell);
      return S_OK;
    };
    if (cellA == cellB) {
      SearchIn(cellA);
      // A search for all supports ends with the shared cell; a search for the first goes on to the
      // faces if the cell gave none.
      if (!_firstOnly) return;
    } else {
      IterateOnIncidentEdgeCells(cellB->AsEdge() ? cellB : cellA, searchFiltered);
    }
    if (!IsDone()) IterateOnIncidentFaceCells(cellA, searchFiltered);
  }

 private:
  bool IsDone() const { return _firstOnly && _hasFound; }

  void SearchIn(QORPolyOverlayCell* cell) {
    const Placements ofB = PlaceIn(cell, _b);
    if (ofB.empty()) return;
    for (const Ends& endsA : PlaceIn(cell, _a))
      for (const Ends& endsB : ofB) {
        // The pairs of placements are tried in turn because just one may match: at a seam, two
        // vertices can be neighbours through one line but not through the other.
        QORPolyOverlayElement* const support = IsDone() ? nullptr : GetElementOfVertices(cell, endsA, endsB);
        if (!support) continue;
        _supports.Insert(support);
        _hasFound = true;
      }
  }

  const QORPolyOverlayElement *_a, *_b;
  const QORPolyOverlayCell* _filter;
  KeySet<QORPolyOverlayElement*>& _supports;
  bool _firstOnly;
  // Kept apart from the set, which may hold supports from before the search.
  bool _hasFound = false;
};

}  // namespace

void FindCommonSupports(QORPolyOverlayElement* a, QORPolyOverlayElement* b, const QORPolyOverlayCell* filter,
                        KeySet<QORPolyOverlayElement*>& supports, bool firstOnly) {
  if (!a || !b || a->IsImplicit() || b->IsImplicit() || !a->cell || !b->cell) return;
  if (a->cell->operand != b->cell->operand) return;

  // A triangle can be a support only of its own parts, so these two tests settle it and the search
  // below leaves triangles out.
  if (IsSameOrSubElement(a, b))
    supports.Insert(b);
  else if (IsSubElementOf(b, a))
    supports.Insert(a);
  else if (!a->IsTriangle() && !b->IsTriangle())
    SupportSearch(a, b, filter, supports, firstOnly).Run();
}

QORPolyOverlayElement* GetFirstCommonSupport(QORPolyOverlayElement* a, QORPolyOverlayElement* b,
                                             const QORPolyOverlayCell* filter) {
  KeySet<QORPolyOverlayElement*> supports;
  FindCommonSupports(a, b, filter, supports, true);
  return supports.IsEmpty() ? nullptr : supports[0];
}

}  // namespace PolyOverlay
