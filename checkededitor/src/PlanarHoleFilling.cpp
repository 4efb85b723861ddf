// A vertex of a polygon has the handle of its point as its word.

#include "PlanarHoleFilling.h"

#include <map>

#include "CheckedEditorImpl.h"
#include "QORPolyBarIter2D.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyFaceLoopIter2D.h"
#include "QORPolyLoopBarIter2D.h"
#include "QORPolyPointInPolygonOper2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyPolygonWNBuilder2D.h"
#include "QORPolyRegularizeOper2D.h"
#include "QORPolySolidBuilder2D.h"
#include "QORPolyTriangulateOper2D.h"

namespace Poly::CheckedEditor {
namespace {

QORPolyExactArithmetic GetArithmetic() { return QORPolyExactArithmetic(QORPolyExactArithmetic::Floating); }

// The loop is closed by the modulo: points A, B, C give the bars A-B, B-C and C-A.
std::vector<Bar> GetLoopBars(const std::vector<Point>& loop) {
  std::vector<Bar> bars;
  for (std::size_t k = 0; k < loop.size(); ++k) bars.emplace_back(loop[k], loop[(k + 1) % loop.size()]);
  return bars;
}

/// Adds one vertex for each point of the bars to the polygon, and calls `addBar(start, end)` for each bar.
template <class AddBar>
HRESULT Project(const Editor& editor, const std::vector<Bar>& bars, const QORMathPlane& plane,
                QORPolyPolygon2D& polygon, const AddBar& addBar) {
  // Bars that meet in a point must share one vertex, or the polygon would fall apart into loose
  // bars.
  std::map<Point, QORPolyVertex2D*> vertices;
  for (const Bar& bar : bars) {
    for (const Point point : {bar.first, bar.second}) {
      // This is a reference into the map, so the vertex that AddVertex hands back is stored there
      // at once. A point seen for the first time has a null entry.
      QORPolyVertex2D*& vertex = vertices[point];
      if (vertex) continue;
      if (const HRESULT result = polygon.AddVertex(editor.ProjectPointOntoPlane(point, plane), vertex);
          FAILED(result))
        return result;
      // The handle travels with the vertex, so that loops and triangles found in the plane can be
      // turned back into points of the mesh.
      SetAttribute(vertex, point.GetValue());
    }
    if (const HRESULT result = addBar(vertices[bar.first], vertices[bar.second]); FAILED(result))
      return result;
  }
  return S_OK;
}

/// Cuts the polygon into well-shaped triangles and gives their points.
HRESULT Triangulate(QORPolyPolygon2D& polygon, std::vector<Triple>& triples) {
  // Compared with S_OK and not tested with FAILED, so a success code such as S_FALSE counts as
  // failure too.
  if (QORPolyTriangulateOper2D(GetArithmetic()).Run(polygon) != S_OK) return E_FAIL;
  std::vector<QORPolyBar2D*> bars;
  for (QORPolyBarIter2D bar(polygon); !bar.End(); ++bar) bars.push_back(*bar);
  QORPolyRegularizeOper2D(GetArithmetic()).Regularize(polygon, bars);

  for (QORPolyFaceIter2D face(polygon, true); !face.End(); ++face) {
    std::array<QORPolyVertex2D*, 3> corners;
    if (!QORPolyPolygonTools2D::GetTriangularFace(*face, corners)) return E_FAIL;
    triples.push_back({GetAttribute(corners[0]), GetAttribute(corners[1]), GetAttribute(corners[2])});
  }
  return S_OK;
}

}  // namespace

// Needs no plane and no search for folds, as three points leave one triangle only. Passing false
// lets the triangle in even where a bar already has two neighbours.
HRESULT PlanarHoleFilling::FillTriangle(const Triple& points) {
  return AddTriangles({points}, {points.begin(), points.end()}, false);
}

// Fails unless the builder leaves the projected bars as they were. For a bow tie of 4 points and 4
// bars, a fifth vertex at the crossing makes 5 differ from 4, and the result is E_FAIL.
HRESULT PlanarHoleFilling::BuildArrangement(const std::vector<Bar>& bars, QORPolyPolygon2D& polygon) const {
  QORPolySolidBuilder2D builder;
  builder.Set(polygon);
  HRESULT result = Project(_editor, bars, _plane, polygon, [&](QORPolyVertex2D* start, QORPolyVertex2D* end) {
    QORPolyBar2D* bar;
    return builder.AddBar(start, end, bar);
  });
  // Counted before the builder runs, as it may split bars or join vertices. The highest indices
  // are compared later as well, since equal counts could hide one element removed and another
  // added.
  const int nbVertices = polygon.GetNbVertices(), nbBars = polygon.GetNbBars();
  if (SUCCEEDED(result)) result = builder.Run();
  if (FAILED(result)) return result;

  // Where the projection crosses or touches itself, its loops are not those of the hole.
  const bool isUnchanged = polygon.GetNbVertices() == nbVertices &&
                           polygon.GetMaxVertexIndex() == nbVertices && polygon.GetNbBars() == nbBars &&
                           polygon.GetMaxBarIndex() == nbBars;
  return isUnchanged ? S_OK : E_FAIL;
}

// Keeps the plane for the later steps, which all project onto it. S_OK only says that the loops
// could be found: one that cannot be filled is passed over, so callers must look at the triangles
// made.
HRESULT PlanarHoleFilling::FillInPlane(const std::vector<Bar>& bars, const QORMathPlane& plane) {
  _plane = plane;
  QORPolyPolygon2D polygon;
  if (const HRESULT result = BuildArrangement(bars, polygon); FAILED(result)) return result;
  for (QORPolyFaceIter2D face(polygon, true); !face.End(); ++face)
    for (QORPolyFaceLoopIter2D loop(*face); !loop.End(); ++loop) {
      std::vector<Point> points;
      for (QORPolyLoopBarIter2D bar(*loop); !bar.End(); ++bar)
        points.push_back(GetAttribute(bar.GetVertex()));
      FillLoop(points);
    }
  return S_OK;
}

// The checks come before any edit, so a loop refused here leaves the mesh untouched.
void PlanarHoleFilling::FillLoop(const std::vector<Point>& loop) {
  std::vector<Witness> witnesses;
  QORPolyPolygon2D polygon;
  if (!FindWitnesses(loop, witnesses) || FAILED(BuildLoopPolygon(loop, polygon))) return;
  if (_options.checksFolds && IsFolded(loop, witnesses, polygon)) return;
  if (std::vector<Triple> triples; SUCCEEDED(Triangulate(polygon, triples)))
    AddTriangles(std::move(triples), loop, true);
}

// Collects the triangles next to the loop that can tell on which side of it the surface lies.
// Returns false on meeting a bar with two or more triangles, as a further one would make it
// non-manifold.
bool PlanarHoleFilling::FindWitnesses(const std::vector<Point>& loop, std::vector<Witness>& witnesses) const {
  constexpr double EdgeOnCosine = 0.3;  // a steeper triangle does not tell on which side of the loop it lies
  for (std::size_t k = 1; k < loop.size(); ++k) {
    const Bar bar(loop[k - 1], loop[k]);
    const std::vector<Triangle> triangles = _editor.GetTriangleNbrsOfBar(bar);
    if (triangles.size() > 1) return false;
    QORMathVector normal;
    // The absolute value makes the direction of the normal irrelevant. A triangle tilted by 80
    // degrees against the plane has a cosine of about 0.17 and is left out, one tilted by 60
    // degrees has 0.5 and is kept.
    if (!triangles.empty() && SUCCEEDED(_editor.GetTriangleNormal(triangles[0], normal)) &&
        std::abs(normal * _plane.GetNormal()) > EdgeOnCosine)
      witnesses.push_back({triangles[0], _editor.GetNonBarPoint(triangles[0], bar)});
  }
  return true;
}

HRESULT PlanarHoleFilling::BuildLoopPolygon(const std::vector<Point>& loop, QORPolyPolygon2D& polygon) const {
  QORPolyPolygonWNBuilder2D builder(GetArithmetic(), polygon);
  const HRESULT result =
      Project(_editor, GetLoopBars(loop), _plane, polygon, [&](QORPolyVertex2D* start, QORPolyVertex2D* end) {
        QORPolyBar2D* bar;
        return builder.AddBar(start, end, 1, bar);
      });
  return FAILED(result) ? result : builder.Run(QORPolyPolygonWNBuilder2D::WindingRule());
}

// Tells whether the surface around the loop already covers the hole in projection, so that filling
// it would lay a second sheet over the first.
bool PlanarHoleFilling::IsFolded(const std::vector<Point>& loop, const std::vector<Witness>& witnesses,
                                 const QORPolyPolygon2D& polygon) const {
  const QORPolyPointInPolygonOper2D region(GetArithmetic(), polygon);
  const auto isInside = [&](const QORMathPoint2D& point) {
    return region.IsInsidePolygon(point) == QORPolyPointInPolygonOper2D::Inside;
  };
  const auto project = [&](Point point) { return _editor.ProjectPointOntoPlane(point, _plane); };
  const std::size_t nbInside = std::count_if(witnesses.begin(), witnesses.end(), [&](const Witness& witness) {
    return isInside(project(witness.opposite));
  });
  // The division rounds down: of 5 witnesses, 2 inside are enough. The test for more than zero is
  // needed because with no witness, or with one, the half is 0 and would be reached without any
  // point inside.
  if (nbInside > 0 && nbInside >= witnesses.size() / 2) return true;

  // A triangle with all its points on the loop lies over the hole when one of its other bars does.
  const std::set<Point> onLoop(loop.begin(), loop.end());
  std::set<Bar> loopBars;
  for (const Bar& bar : GetLoopBars(loop)) loopBars.insert(Normalized(bar));
  for (const Witness& witness : witnesses) {
    Triple points;
    if (!onLoop.contains(witness.opposite) || FAILED(_editor.GetTrianglePoints(witness.triangle, points)))
      continue;
    for (const Point other : points) {
      // Bars of the loop are skipped because they run along the border of the region. For the
      // others the midpoint decides, as both ends lie on the loop and tell nothing.
      if (other == witness.opposite || loopBars.contains(MakeBar(witness.opposite, other))) continue;
      const QORMathPoint2D from = project(witness.opposite);
      if (isInside(from + (project(other) - from) * 0.5)) return true;
    }
  }
  return false;
}

// The first side that has exactly one triangle decides for the whole set, so the triples must
// agree in orientation among themselves. Neighbours run along a shared bar in opposite directions:
// if the present one has 1-2 and the new triple is (1, 2, 3), the swap gives (2, 1, 3) with the
// side 2-1. Without such a side the order stays.
bool PlanarHoleFilling::MustBeReversed(const std::vector<Triple>& triples) const {
  for (const Triple& points : triples)
    for (int k = 0; k < 3; ++k)
      if (const std::vector<Bar> cobars = _editor.GetCobars(GetSide(points, k)); cobars.size() == 1)
        return cobars[0] == GetSide(points, k);
  return false;
}

// Adds either the whole set or nothing. A set that is empty once existing triangles are dropped
// counts as failure.
HRESULT PlanarHoleFilling::AddTriangles(std::vector<Triple> triples, const std::vector<Point>& loop,
                                        bool keepsManifold) {
  // A triangle that exists would otherwise be taken for the neighbour that tells the orientation.
  std::erase_if(triples, [&](const Triple& points) { return _editor.TriangleExists(points); });
  if (MustBeReversed(triples))
    for (Triple& points : triples) std::swap(points[0], points[1]);

  // Marks where this set starts, so that undoing it spares the triangles of loops filled before.
  const std::size_t nbBefore = _triangles.size();
  HRESULT result = triples.empty() ? E_FAIL : S_OK;
  int nbClashes = 0;
  for (const Triple& points : triples) {
    // Asked anew before each triangle, so it also counts those just added: an inner bar takes its
    // first and second triangle, and a third makes the set fail.
    for (int k = 0; k < 3 && keepsManifold; ++k)
      if (_editor.GetTriangleNbrsOfBar(GetSide(points, k)).size() > 1) result = E_FAIL;
    Triangle triangle;
    // Without a counter the editor is asked to check for intersections; the counter is passed when
    // they are to be let in.
    if (SUCCEEDED(result))
      result = _editor.AddTriangle(points, triangle, _options.checksIntersections ? nullptr : &nbClashes,
                                   _options.face);
    if (FAILED(result)) break;
    _triangles.push_back(triangle);
  }

  if (SUCCEEDED(result)) _loops.push_back(loop);
  // Takes the triangles back newest first. This loop does nothing on success.
  for (; FAILED(result) && _triangles.size() > nbBefore; _triangles.pop_back())
    _editor.RemoveTriangle(_triangles.back(), &nbClashes);
  _editor.CommitCache();
  return FAILED(result) ? E_FAIL : S_OK;
}

}  // namespace Poly::CheckedEditor
