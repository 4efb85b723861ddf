/*
 * Cuts one triangle into smaller ones along everything that touches it. The outline and the
 * contacts become bars of a planar graph, an overlay finds their crossings and the winding of each
 * face, and the faces that belong to this triangle are triangulated. The graph holds no usable
 * coordinates: it asks Polygon, which answers from exact points in the shared VertexTable. Points
 * are identified by name, so triangles cut separately still agree on the vertices they share.
 */
#include "PolyMeshArrangementTriangulator.h"

#include <algorithm>

#include "PolyExactPredicates.h"
#include "PolyExceptionHR.h"
#include "PolyMap.h"
#include "PolyMeshArrangementContact.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "QORPolyBooleanOper2D.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyExactCoordinateInterface2D.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyFaceLoopIter2D.h"
#include "QORPolyLoopBarIter2D.h"
#include "QORPolyPolygonObserver2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyTriangulateOper2D.h"
#include "QORPolyVertexIter2D.h"

namespace Poly::MeshArrangement {

namespace {

void Check(HRESULT code) {
  if (FAILED(code)) ThrowExceptionHR(code);
}

// The planar graph counts two windings for each face. The first holds the multiplicities of both operands,
// the second one upper half of the first; the other tells how many triangles with a smaller number cover the
// face.
constexpr int SecondOperand = 1 << 16;
// Packed pairs can be added and negated as plain integers while each half stays within 16 signed
// bits. The pair (1, -1) packs to 1 - 65536 = -65535; Unpack reads 1 from the low 16 bits and
// (-65535 - 1) / 65536 = -1 as the second.
int Pack(WindingPair w) { return w.first + w.second * SecondOperand; }
WindingPair Unpack(int packed) {
  const int first = static_cast<std::int16_t>(packed);
  return {first, (packed - first) / SecondOperand};
}

// Adding 1 to both numbers lets a -1 survive the round trip and keeps any line whose a is at least
// 0 from becoming the word 0, which marks a free slot in PlacedVertex.
std::uint64_t ToWord(Line line) {
  return static_cast<std::uint64_t>(line.a + 1) << 32 | static_cast<std::uint32_t>(line.b + 1);
}
Line ToLine(std::uint64_t word) {
  return {static_cast<int>(word >> 32) - 1, static_cast<int>(word & 0xffffffffu) - 1};
}

struct ByName {
  static bool Equal(const VertexName& a, const VertexName& b) { return a == b; }
  static std::size_t Hash(const VertexName& name) { return name.GetHash(); }
};

/// A vertex of the graph, with some of the lines on which it is known to lie. Three points on one line need
/// no exact number to prove it.
struct PlacedVertex {
  VertexTable::Vertex* entry = nullptr;
  std::array<std::uint64_t, 4> lines{};

  bool LiesOn(std::uint64_t line) const { return std::find(lines.begin(), lines.end(), line) != lines.end(); }
  // A fifth line is dropped. Orientation then has to calculate, but its answer stays the same.
  void PutOn(std::uint64_t line) {
    const auto free = std::find(lines.begin(), lines.end(), 0u);
    if (free != lines.end() && !LiesOn(line)) *free = line;
  }
};

}  // namespace

/// The triangle at work as a planar graph. It has no coordinates: its vertices are exact points, and words on
/// its bars tell on which lines they lie.
class Triangulator::Polygon final : public QORPolyExactCoordinateInterface2D,
                                    public QORPolyPolygonObserver2D {
 public:
  Polygon(const MeshAccess& triangles, VertexTable& table)
      : QORPolyExactCoordinateInterface2D(_graph),
        _triangles(triangles),
        _table(table),
        _arithmetic(QORPolyExactArithmetic::Floating),
        _options(_arithmetic) {
    // The overlay asks this object for comparisons and crossings, while the graph reports merges
    // and splits to it as an observer. Both links are needed to keep the records in step with the
    // graph.
    _options.SetBentleyOttmann(this);
    _graph.RegisterObserver(this);
  }

  std::vector<Face> Cut(int triangle, std::span<const Contact* const> contacts, std::vector<Place>* places) {
    _graph.Clear();
    _vertices.clear();
    _byName.RemoveAll();
    // ChooseProjection reads _triangle and sets the axes for all later comparisons, so both come
    // before any bar is added.
    _triangle = triangle;
    const int turn = ChooseProjection();

    const auto& corners = _triangles.corners[triangle];
    QORPolyVertex2D* vertices[3];
    // Adding the corners first gives them the graph numbers 1 to 3, on which ElementOf relies.
    for (int k = 0; k < 3; ++k) vertices[k] = Find(VertexName::OfInput(corners[k]));
    for (int k = 0; k < 3; ++k) {
      const int next = (k + 1) % 3;
      // A triangle seen from behind runs the other way round in the plane. Multiplying by turn
      // cancels that, so the winding inside is the multiplicity itself.
      AddBar(vertices[k], vertices[next], Line::OfEdge(corners[k], corners[next]),
             Pack(_triangles.multiplicities[triangle]) * turn, 0);
    }
    for (const Contact* contact : contacts) AddContact(*contact, turn);

    QORPolyBooleanOper2D overlay(_options);
    Check(overlay.Set(_graph));
    Check(overlay.Run(QORPolyBooleanOper2D::Overlay));
    // Places are read after the overlay, once crossings have been added and coinciding vertices
    // merged.
    if (places)
      for (QORPolyVertexIter2D vertex(_graph); !vertex.End(); ++vertex)
        places->push_back({Placed(*vertex).entry, ElementOf(*vertex)});
    // Faces marked as holes are not triangulated. A nonzero second winding means that a triangle
    // with a smaller number covers the face and makes the piece instead, so overlapping coplanar
    // triangles do not produce it twice.
    for (QORPolyFaceIter2D face(_graph); !face.End(); ++face)
      (*face)->isHole = (*face)->isUnbounded || (*face)->winding[1] != 0 ||
                        ((*face)->winding[0] == 0 && !_triangles.keepsCancelled);
    std::vector<QORPolyFace2D*> made;
    const HRESULT code = QORPolyTriangulateOper2D(_options).Run(_graph, nullptr, nullptr, &made);
    // A success code other than S_OK, such as S_FALSE, also counts as failure and becomes E_FAIL.
    if (code != S_OK) ThrowExceptionHR(FAILED(code) ? code : E_FAIL);
    return Collect(made, turn);
  }

  // ---- exact answers to the planar graph ----

  int CompareX(QORPolyVertex2D* a, QORPolyVertex2D* b) override {
    return Exact::CompareAlongAxis(_axes[0], PointOf(a), PointOf(b));
  }
  int CompareY(QORPolyVertex2D* a, QORPolyVertex2D* b) override {
    return Exact::CompareAlongAxis(_axes[1], PointOf(a), PointOf(b));
  }
  int Orientation(QORPolyVertex2D* a, QORPolyVertex2D* b, QORPolyVertex2D* c) override {
    // The word 0 must be skipped: it marks free slots, and LiesOn(0) holds for any vertex that
    // still has one.
    for (const std::uint64_t line : Placed(a).lines)
      if (line && Placed(b).LiesOn(line) && Placed(c).LiesOn(line)) return 0;
    const auto orient = _axes[1] == 1   ? Exact::Orient2DXY
                        : _axes[0] == 0 ? Exact::Orient2DXZ
                                        : Exact::Orient2DYZ;
    return orient(PointOf(a), PointOf(b), PointOf(c));
  }
  QORPolyVertex2D* IsIntersecting(const Bar& lower, const Bar& upper) override {
    QORPolyVertex2D* crossing = QORPolyExactCoordinateInterface2D::IsIntersecting(lower, upper);
    if (!crossing) return nullptr;
    const std::uint64_t first = lower.bar->word, second = upper.bar->word;
    // Define resets the record with no lines on it, so it must come before the two PutOn calls.
    Define(crossing, VertexName::OfCrossing(_triangle, ToLine(first), ToLine(second)));
    Placed(crossing).PutOn(first);
    Placed(crossing).PutOn(second);
    return crossing;
  }
  bool Estimate(QORPolyVertex2D* vertex, QORMathPoint2D& position) override {
    const Exact::IntervalCoordinates at = PointOf(vertex).GetIntervalCoordinates();
    for (int i = 0; i < 2; ++i) position[i] = 0.5 * (at[_axes[i]].lower + at[_axes[i]].upper);
    return true;
  }

  // ---- its edits ----

  HRESULT PrepareToMergeVertices(QORPolyVertex2D* kept, QORPolyVertex2D* gone) override {
    PlacedVertex &a = Placed(kept), &b = Placed(gone);
    // The graph decides which vertex stays, the names decide which point it stands for. Swapping
    // the records gives the surviving vertex the smaller name, and the loop below then joins the
    // lines of both.
    if (b.entry->name < a.entry->name) std::swap(a, b);  // input points come first
    for (const std::uint64_t line : b.lines)
      if (line) a.PutOn(line);
    return S_OK;
  }
  HRESULT ReactToSplitBar(QORPolyBar2D* bar, QORPolyVertex2D* vertex, QORPolyBar2D* newBar) override {
    // Both halves of a split bar run along the same line, and so does the vertex between them.
    newBar->word = bar->word;
    Placed(vertex).PutOn(bar->word);
    return S_OK;
  }

 private:
  PlacedVertex& Placed(const QORPolyVertex2D* vertex) { return _vertices[vertex->index - 1]; }
  const Exact::Point& PointOf(const QORPolyVertex2D* vertex) { return *Placed(vertex).entry->point; }

  /// A plane of two axes on which the triangle keeps an area, and how it turns there.
  int ChooseProjection() {
    constexpr int planes[3][2] = {{0, 1}, {0, 2}, {1, 2}};
    for (const auto& axes : planes) {
      _axes[0] = axes[0], _axes[1] = axes[1];
      // A turn of 0 means the triangle is seen edge on, so the next plane is tried. A triangle
      // without area fails in all three and throws.
      if (const int turn = TurnOf(_triangle)) return turn;
    }
    ThrowExceptionHR(E_FAIL);
  }
  int TurnOf(int triangle) const {
    const QORMathPoint &a = _triangles.Corner(triangle, 0), &b = _triangles.Corner(triangle, 1),
                       &c = _triangles.Corner(triangle, 2);
    return _arithmetic.Orientation2D(a[_axes[0]], a[_axes[1]], b[_axes[0]], b[_axes[1]], c[_axes[0]],
                                     c[_axes[1]]);
  }

  void Define(QORPolyVertex2D* vertex, const VertexName& name) {
    // Graph numbers start at 1 and records at 0. Growing the vector may move the records, so a
    // reference from Placed must not be held across this call.
    if (static_cast<int>(_vertices.size()) < vertex->index) _vertices.resize(vertex->index);
    _vertices[vertex->index - 1] = {&_table.Find(name), {}};
  }
  // Contacts that mention the same name get the same vertex. The point handed to the graph is a
  // mere placeholder, as comparisons use the exact one.
  QORPolyVertex2D* Find(const VertexName& name) {
    QORPolyVertex2D* vertex = nullptr;
    if (_byName.Locate(name, vertex)) return vertex;
    Check(_graph.AddVertex(QORMathPoint2D(), vertex));
    Define(vertex, name);
    Check(_byName.Insert(name, vertex));
    return vertex;
  }

  void AddBar(QORPolyVertex2D* from, QORPolyVertex2D* to, Line line, int packed, int covered) {
    QORPolyBar2D* bar = QORPolyPolygonTools2D::GetBar(from, to);
    // A bar that exists already keeps its first line, but its ends are put on the new line too and
    // the multiplicities add up.
    if (!bar) {
      Check(_graph.AddBar(from, to, bar));
      bar->word = ToWord(line);
    }
    Placed(from).PutOn(ToWord(line));
    Placed(to).PutOn(ToWord(line));
    // Multiplicities count along the bar's own direction: adding 1 from B to A on a bar that
    // starts at A adds -1.
    const int direction = StartVertex(bar) == from ? 1 : -1;
    bar->multiplicity[0] += direction * packed;
    bar->multiplicity[1] += direction * covered;
  }

  // One point adds only a vertex, two add a segment, and three or more add the outline of a
  // coplanar overlap. Side 0 of each point refers to contact.first, side 1 to contact.second.
  void AddContact(const Contact& contact, int turn) {
    const int mySide = contact.first == _triangle ? 0 : 1, otherSide = 1 - mySide;
    const int other = mySide == 0 ? contact.second : contact.first;
    const auto edgeOf = [&](int triangle, int k) {
      const auto& corners = _triangles.corners[triangle];
      return Line::OfEdge(corners[k], corners[(k + 1) % 3]);
    };
    const auto lineOf = [&](int triangle, int side, const QORPolyIntersectionPoint& point) {
      return point.GetKind(side) == QORPolyIntersectionPoint::Edge ? edgeOf(triangle, point.GetNumber(side))
                                                                   : Line::OfTriangle(triangle);
    };

    // Two triangles in one plane overlap in a polygon of at most six corners.
    QORPolyVertex2D* vertices[6];
    for (int i = 0; i < contact.count; ++i) {
      const QORPolyIntersectionPoint& point = contact.points[i];
      // A corner of either triangle takes its input name before a crossing is considered, so a
      // mesh point is not named a second time as a crossing.
      if (point.GetKind(mySide) == QORPolyIntersectionPoint::Corner)
        vertices[i] = Find(VertexName::OfInput(_triangles.corners[_triangle][point.GetNumber(mySide)]));
      else if (point.GetKind(otherSide) == QORPolyIntersectionPoint::Corner)
        vertices[i] = Find(VertexName::OfInput(_triangles.corners[other][point.GetNumber(otherSide)]));
      else
        vertices[i] = Find(
            VertexName::OfCrossing(-1, lineOf(_triangle, mySide, point), lineOf(other, otherSide, point)));
      if (point.GetKind(mySide) == QORPolyIntersectionPoint::Edge)
        Placed(vertices[i]).PutOn(ToWord(edgeOf(_triangle, point.GetNumber(mySide))));
    }
    const auto commonEdge = [&](int side, int i, int j) {
      // Two different points can share only one edge, so at most one bit is left: masks 5 and 4
      // leave 4, which is edge 2.
      const int edges = contact.points[i].GetEdges(side) & contact.points[j].GetEdges(side);
      return edges ? edges >> 1 : -1;  // 1, 2, 4: edge 0, 1, 2
    };
    if (contact.count == 1) return;
    if (contact.count == 2) {
      if (commonEdge(mySide, 0, 1) >= 0) return;  // along the outline, which is there already
      const int k = commonEdge(otherSide, 0, 1);
      // With zero multiplicities the segment divides faces but leaves their windings alone.
      AddBar(vertices[0], vertices[1], k >= 0 ? edgeOf(other, k) : Line::OfTriangle(other), 0, 0);
      return;
    }

    const int way = Orientation(vertices[0], vertices[1], vertices[2]);
    // The product of the two turns is 1 if both triangles face the same way and -1 if they face
    // opposite ways, so an opposed (0, 1) counts as (0, -1). The factor way below cancels the
    // direction in which the contact points happen to run.
    const int packed = Pack(_triangles.multiplicities[other]) * TurnOf(other) * turn;
    for (int i = 0; i < contact.count; ++i) {
      const int j = (i + 1) % contact.count;
      const int mine = commonEdge(mySide, i, j), theirs = commonEdge(otherSide, i, j);
      AddBar(vertices[i], vertices[j], mine >= 0 ? edgeOf(_triangle, mine) : edgeOf(other, theirs),
             packed * way, other < _triangle ? way : 0);
    }
  }

  /// The corners were the first vertices of the graph and outlive all merges.
  Element ElementOf(QORPolyVertex2D* vertex) {
    const auto& corners = _triangles.corners[_triangle];
    if (vertex->index <= 3) return {Element::Corner, corners[vertex->index - 1]};
    for (int k = 0; k < 3; ++k) {
      if (Orientation(_graph.GetVertex(k + 1), _graph.GetVertex((k + 1) % 3 + 1), vertex) != 0) continue;
      // Sorting the two corners gives the edge the same element from either triangle beside it.
      const auto [low, high] = std::minmax(corners[k], corners[(k + 1) % 3]);
      return {Element::Edge, low, high};
    }
    return {Element::Inside, _triangle};
  }

  std::vector<Face> Collect(const std::vector<QORPolyFace2D*>& made, int turn) const {
    std::vector<Face> faces;
    faces.reserve(made.size());
    for (const QORPolyFace2D* face : made) {
      Face triangle{{}, Unpack(face->winding[0])};
      int count = 0;
      for (QORPolyLoopBarIter2D bar(*QORPolyFaceLoopIter2D(face)); !bar.End() && count < 3; ++bar)
        triangle.corners[count++] = _vertices[bar.GetVertex()->index - 1].entry;
      // Faces are made in the orientation of the plane; swapping two corners turns them back to
      // that of the triangle.
      if (turn < 0) std::swap(triangle.corners[1], triangle.corners[2]);
      faces.push_back(triangle);
    }
    return faces;
  }

  const MeshAccess& _triangles;
  VertexTable& _table;
  QORPolyExactArithmetic _arithmetic;
  QORPolyPolygonOverlayOptions2D _options;
  QORPolyPolygon2D _graph;
  std::vector<PlacedVertex> _vertices;  ///< by number in the graph, from 0
  Map<VertexName, QORPolyVertex2D*, ByName> _byName;
  int _triangle = -1;
  int _axes[2] = {0, 1};
};

Triangulator::Triangulator(const MeshAccess& triangles, VertexTable& vertices)
    : _polygon(std::make_unique<Polygon>(triangles, vertices)) {}
Triangulator::~Triangulator() = default;

std::vector<Triangulator::Face> Triangulator::Cut(int triangle, std::span<const Contact* const> contacts,
                                                  std::vector<Place>* places) {
  return _polygon->Cut(triangle, contacts, places);
}

}  // namespace Poly::MeshArrangement
