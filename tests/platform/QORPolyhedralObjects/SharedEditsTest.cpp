/*
 * Edits bodies whose neighbouring faces and edges hold their common points each in a mesh or curve
 * of their own, and checks that an edit made in one of them reaches the others. Observers mirror
 * meshes, curves and cell counts from events alone and are compared with the real state after each
 * edit that succeeds. The body written out as text serves as a snapshot, which shows whether a
 * refused edit has left everything as it was. Smaller tests then take up frozen neighbours, lines
 * changed by hand, cracks and wires.
 */
#include <gtest/gtest.h>

#include <list>
#include <map>
#include <set>
#include <sstream>

#include "ApartWatch.h"
#include "BodyRules.h"
#include "Measures.h"
#include "QORIPolyCurveObserver.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyIsGeometricallyClosed.h"
#include "QORPolyBodyObserver.h"
#include "QORPolyCellQueries.h"
#include "QORPolyLine.h"
#include "QORPolyPoint.h"
#include "QORPolyStreamPolyBody.h"
#include "QORPolySurfaceVertexLine.h"

namespace {

using Position = std::array<double, 3>;

std::string AsText(const QORPolyBody& body) {
  std::ostringstream out;
  EXPECT_EQ(QORPolyStreamPolyBody(out, body), S_OK);
  return out.str();
}

template <class Geometry>
QORMathPoint At(const Geometry& geometry, int vertex) {
  QORMathPoint position;
  geometry.GetVertexPosition(vertex, position);
  return position;
}

QORMathVector Jitter(test::Random& random) {
  return {test::Uniform(random, -0.01, 0.01), test::Uniform(random, -0.01, 0.01),
          test::Uniform(random, -0.01, 0.01)};
}

/// Knows a mesh by its events alone. Like an operator, it moves new and surviving vertices in its own mesh
/// only.
class MeshMirror final : public QORIPolyMeshObserver {
 public:
  // Reads the mesh before it registers, so the first events meet a filled record. The mesh then
  // knows this object by its address, so the mirror must not be moved or copied.
  MeshMirror(QORIPolyMesh& mesh, test::Random& random) : _mesh(&mesh), _random(random) {
    for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) _positions[vertex] = At(mesh, vertex);
    for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) Read(triangle);
    mesh.RegisterObserver(this);
  }
  ~MeshMirror() override { _mesh->UnregisterObserver(this); }

  // Reads the mesh anew into a second mirror, which is registered only for the length of the
  // comparison.
  bool IsUpToDate() const {
    const MeshMirror fresh(*_mesh, _random);
    return fresh._positions == _positions && fresh._triangles == _triangles;
  }

  // Changes the mesh from within its own event. The move is told in turn through
  // ReactToSetVertexPosition, which is what records the vertex here. The neighbouring faces do not
  // get the jitter from this observer, so the shared edit has to bring them to the same place.
  HRESULT ReactToAddVertex(int vertex) override {
    return _mesh->SetVertexPosition(vertex, At(*_mesh, vertex) + Jitter(_random));
  }
  HRESULT PrepareToMergeVertices(int kept, int) override { return ReactToAddVertex(kept); }
  HRESULT ReactToSetVertexPosition(int vertex, const QORMathPoint& position) override {
    _positions[vertex] = position;
    return S_OK;
  }
  // Erasing gives 0 for a vertex that was never told of, and this is reported as a failure.
  HRESULT PrepareToRemoveVertex(int vertex) override {
    return _positions.erase(vertex) ? S_OK : E_UNEXPECTED;
  }
  HRESULT ReactToAddTriangle(int, int, int, int triangle) override { return Read(triangle); }
  HRESULT ReactToUpdateTriangle(int triangle, int, int, int) override { return Read(triangle); }
  HRESULT PrepareToRemoveTriangle(int triangle) override {
    return _triangles.erase(triangle) ? S_OK : E_UNEXPECTED;
  }
  // The calls may run in any order, as the old number and the two new ones are different entries
  // of the map.
  HRESULT ReactToSplitTriangle(int triangle, int first, int second) override {
    return FirstFailure(PrepareToRemoveTriangle(triangle), FirstFailure(Read(first), Read(second)));
  }

 private:
  HRESULT Read(int triangle) { return _mesh->GetTriangle(triangle, _triangles[triangle].data()); }

  zul::SharedPtr<QORIPolyMesh> _mesh;
  test::Random& _random;
  std::map<int, QORMathPoint> _positions;
  std::map<int, std::array<int, 3>> _triangles;
};

/// Knows the order of a curve's vertices by its events alone.
class CurveMirror final : public QORIPolyCurveObserver {
 public:
  explicit CurveMirror(QORIPolyCurve& curve) : _curve(&curve) {
    for (const int vertex : QORPolyCurveVertexIterator(curve)) _vertices.push_back(vertex);
    curve.RegisterObserver(this);
  }
  ~CurveMirror() override { _curve->UnregisterObserver(this); }

  // Besides the order of the vertices, each announced edit must have been followed by its report,
  // or the count would not be back at 0.
  bool IsUpToDate() const { return _nbOpen == 0 && CurveMirror(*_curve)._vertices == _vertices; }

  HRESULT PrepareToSplitBar(QORIPolyCurve&, int, int) override { return Open(1); }
  HRESULT PrepareToMergeVertices(QORIPolyCurve&, int, int) override { return Open(1); }
  // The new vertex goes right before b, so b has to be the later end of the bar: splitting 2-3 in
  // 1, 2, 3 by vertex 4 gives 1, 2, 4, 3.
  HRESULT ReactToSplitBar(QORIPolyCurve&, int, int b, int vertex) override {
    _vertices.insert(std::find(_vertices.begin(), _vertices.end(), b), vertex);
    return Open(-1);
  }
  HRESULT ReactToMergeVertices(QORIPolyCurve&, int, int removed) override {
    std::erase(_vertices, removed);
    return Open(-1);
  }

 private:
  HRESULT Open(int change) {
    _nbOpen += change;
    return E_FAIL;  // which nobody may heed
  }

  zul::SharedPtr<QORIPolyCurve> _curve;
  std::vector<int> _vertices;
  int _nbOpen = 0;  ///< edits that were announced and not yet reported
};

struct CellCounter final : QORPolyBodyObserver {
  void ReactToMakeVertex(QORPolyBody&, QORPolyVertex&) override { ++count; }
  // An edge told of while it has no uses adds nothing. New faces have no handler here, so an edit
  // that made one would put the count out of step.
  void ReactToMakeEdge(QORPolyBody&, QORPolyEdge& edge) override { count += !edge.GetUses().empty(); }
  void PrepareToDeleteVertex(QORPolyBody&, QORPolyVertex&) override { --count; }
  void PrepareToDeleteEdge(QORPolyBody&, QORPolyEdge&) override { --count; }
  void PrepareToDeleteFace(QORPolyBody&, QORPolyFace&) override { --count; }
  int count = 0;
};

int CountCells(const QORPolyBody& body) {
  return body.GetNbFaces() + body.GetNbEdges() + body.GetNbVertices();
}

// Takes only the corner that follows the point in each triangle. On a closed surface with
// triangles turned alike this meets each neighbour, because a bar is passed once in each
// direction. Points are compared by exact position, so the search goes on across the borders of
// faces.
std::set<Position> NeighborsOf(const test::Soup& soup, const QORMathPoint& point) {
  std::set<Position> neighbors;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t)
    for (int i = 0; i < 3; ++i)
      if (const QORMathPoint& next = soup.Corner(t, (i + 1) % 3); soup.Corner(t, i) == point)
        neighbors.insert({next.x, next.y, next.z});
  return neighbors;
}

/// The link condition, by positions: the collapse keeps the surface what it is.
bool MayCollapse(const QORPolyBody& body, const QORMathPoint& a, const QORMathPoint& b) {
  const test::Soup soup = test::ToSoup(body);
  const std::set<Position> ofB = NeighborsOf(soup, b);
  // The two ends may have only the two points in common that lie opposite their bar. The collapse
  // takes two triangles away, and the limit on the size keeps a small solid from falling flat.
  return soup.triangles.size() > 8 &&
         std::ranges::count_if(NeighborsOf(soup, a), [&](const Position& p) { return ofB.contains(p); }) == 2;
}

// The order matters: from Merge on, an edit may end with an error code, while the ones before it
// may only succeed or give S_FALSE. The last entry is the number of edits.
enum Edit { Split, Insert, Move, Merge, MergeAlongEdge, CutEdge, NbEdits };

// The items must not be empty, or the draw would be made from 0 to -1.
template <class Item>
Item Pick(std::span<Item const> items, test::Random& random) {
  return items[test::UniformInt(random, 0, static_cast<int>(items.size()) - 1)];
}

template <class Walk>
int PickNumber(Walk walk, test::Random& random) {
  std::vector<int> numbers;
  for (const int number : walk) numbers.push_back(number);
  return Pick<int>(numbers, random);
}

/// A vertex without triangles in an edge, and then the triangles, as a cutter would make them.
HRESULT InsertByHand(QORPolyBody& body, QORPolyEdge& edge, int previous) {
  const QORIPolyCurve& curve = *Poly::GetCurve(&edge);
  const int before = curve.GetNextVertex(previous);
  int row, added;
  // The last vertex of the curve has no next one, so there is no bar to put a vertex on.
  if (!before) return S_FALSE;
  const HRESULT result =
      body.InsertEdgeVertex(&edge, before, At(curve, previous) * 0.75 + At(curve, before) * 0.25, row);
  // The edge runs through a mesh for each of its uses, and the same row is a different vertex
  // number in each. The line of the use translates between them.
  for (const QORPolyEdge::Use& use : edge.GetUses()) {
    const auto& line = *QORPolySurfaceVertexLine::Cast(use.curve.get());
    QORIPolyMesh& mesh = *use.face->GetMesh();
    QORRawCollint triangles;
    mesh.GetTriangleNeighborsOfBar(line.GetSurfaceVertex(previous), line.GetSurfaceVertex(before), triangles);
    for (const int triangle : triangles) {
      // Makes two triangles out of one: the new vertex takes the place of one end and then of the
      // other. The corners are read afresh each time, so the old triangle may only go after both
      // are made.
      for (const int end : {previous, before}) {
        int v[3];
        mesh.GetTriangle(triangle, v);
        std::replace(v, v + 3, line.GetSurfaceVertex(end), line.GetSurfaceVertex(row));
        mesh.AddTriangle(v[0], v[1], v[2], added);
      }
      mesh.RemoveTriangle(triangle);
    }
  }
  return result;
}

/// S_FALSE when the draw does not fit the edit.
HRESULT EditAtRandom(QORPolyBody& body, Edit edit, test::Random& random) {
  if (edit == Split || edit == Move || edit == Merge) {
    QORPolyFace* const face = Pick(body.GetFaces(), random);
    QORIPolyMesh& mesh = *face->GetMesh();
    int v[3], added;
    mesh.GetTriangle(PickNumber(QORIPolyMeshTriangleIterator(mesh), random), v);
    // With the corners shuffled, the first two are a random bar of the triangle in a random
    // direction.
    std::shuffle(v, v + 3, random);
    if (edit == Split) return mesh.SplitBar(v[0], v[1], added);
    if (edit == Move) return Poly::MovePoint(face, v[0], At(mesh, v[0]) + Jitter(random));
    return MayCollapse(body, At(mesh, v[0]), At(mesh, v[1])) ? mesh.MergeVertices(v[0], v[1]) : S_FALSE;
  }
  if (body.GetEdges().empty()) return S_FALSE;
  QORPolyEdge *const edge = Pick(body.GetEdges(), random), *first, *second;
  const QORIPolyCurve& curve = *Poly::GetCurve(edge);
  const int row = PickNumber(QORPolyCurveVertexIterator(curve), random);
  if (edit == Insert) return InsertByHand(body, *edge, row);
  if (edit == CutEdge) return Poly::SplitEdge(body, edge, row, first, second);
  // The last vertex has no next one, so its partner is then the one before it.
  const int other = curve.GetNextVertex(row) ? curve.GetNextVertex(row) : curve.GetPreviousVertex(row);
  return MayCollapse(body, At(curve, row), At(curve, other)) ? Poly::MergeCurveVertices(body, edge, row)
                                                             : S_FALSE;
}

TEST(SharedEdits, RandomEditsKeepTheBodyWholeAndAreAllTold) {
  test::Random random(11);
  int nbDone[NbEdits] = {}, nbFacesGone = 0;
  for (int round = 0; round < std::max(test::Cases(60), 20); ++round) {
    // Every fourth round takes a torus. The rule check below is given 0 for it and 2 for the other
    // solids, which are the Euler characteristics of a torus and a sphere.
    const bool isRing = round % 4 == 0;
    const test::Soup soup = isRing ? test::Torus({}, 2, 0.7, 6, 4) : test::RandomPolyhedron(random, 2);
    const auto body = round % 4 >= 2
                          ? test::MakeBallWithSeam(5, 5, round % 4 == 2)
                          : test::MakeBody(soup, test::RandomFaces(soup, 2 + round % 11, random), true);
    // A list leaves its items where they are, which the mirrors need, as they are registered by
    // address.
    std::list<MeshMirror> meshes;
    for (const QORPolyFace* const face : body->GetFaces()) meshes.emplace_back(*face->GetMesh(), random);
    CellCounter cells;
    cells.count = CountCells(*body);
    body->RegisterObserver(&cells);
    nbFacesGone += body->GetNbFaces();

    for (int step = 0; step < 80; ++step) {
      // Both kinds of merge stand here twice, because many of their draws are turned down by the
      // link condition.
      constexpr Edit Draws[] = {Split, Insert, Move, Merge, Merge, MergeAlongEdge, MergeAlongEdge, CutEdge};
      const Edit chosen = Pick<Edit>(Draws, random);
      SCOPED_TRACE(testing::Message() << "round " << round << ", step " << step << ", edit " << chosen);
      std::list<CurveMirror> curves;
      for (const QORPolyEdge* const edge : body->GetEdges())
        for (const QORPolyEdge::Use& use : edge->GetUses()) curves.emplace_back(*use.curve);
      const std::string before = AsText(*body);
      // Holds on to the meshes, since a merge can remove a face from the body before its watch is
      // asked.
      std::vector<std::pair<zul::SharedPtr<QORPolyMeshImpl>, ApartWatch>> watches;
      for (const QORPolyFace* const face : body->GetFaces()) {
        auto& mesh = dynamic_cast<QORPolyMeshImpl&>(*face->GetMesh());
        watches.emplace_back(&mesh, mesh);
      }

      const HRESULT result = EditAtRandom(*body, chosen, random);
      // An edit that was refused or did not fit must leave no trace in the body.
      if (result != S_OK) {
        ASSERT_EQ(AsText(*body), before);
        ASSERT_TRUE(result == S_FALSE || chosen >= Merge);
        continue;
      }
      ++nbDone[chosen];
      ASSERT_EQ(test::FindBrokenRuleOfSolid(*body, isRing ? 0 : 2), "");
      ASSERT_TRUE(std::ranges::all_of(meshes, &MeshMirror::IsUpToDate));
      // Cutting an edge shares its vertices out to two curves, so the mirrors taken before the cut
      // are not compared then.
      ASSERT_TRUE(chosen == CutEdge || std::ranges::all_of(curves, &CurveMirror::IsUpToDate));
      ASSERT_EQ(cells.count, CountCells(*body));
      for (const auto& [mesh, watch] : watches) ASSERT_GE(watch.CountIn(*mesh), 0);
    }
    nbFacesGone -= body->GetNbFaces();
    body->UnregisterObserver(&cells);
  }
  // Makes sure that the rounds did not pass by refusing: each kind of edit has to succeed often
  // enough, and some faces have to vanish.
  for (const int count : nbDone) EXPECT_GT(count, test::Cases(60));
  EXPECT_GT(nbFacesGone, 0);
}

zul::SharedPtr<QORPolyBody> MakeCube() {
  const test::Soup box = test::Box({0, 0, 0}, {1, 1, 1});
  return test::MakeBody(box, test::SidesOfBox(box));
}

TEST(SharedEdits, AFrozenNeighborStopsThem) {
  const auto body = MakeCube();
  QORPolyEdge* const edge = body->GetEdge(1);
  QORIPolyCurve& curve = *Poly::GetCurve(edge);
  int middle, unused;
  ASSERT_EQ(curve.SplitBar(1, 2, middle), S_OK);
  // Only one of the faces at the edge is frozen, and this has to stop the edit in the other one as
  // well.
  static_cast<QORPolyMeshImpl*>(edge->GetUses().back().face->GetMesh())->Freeze();
  const std::string before = AsText(*body);
  EXPECT_EQ(curve.SplitBar(1, middle, unused), E_FAIL);
  EXPECT_EQ(curve.MergeVertices(1, middle), E_FAIL);
  EXPECT_EQ(body->InsertEdgeVertex(edge, middle, {}, unused), E_FAIL);
  EXPECT_EQ(Poly::MovePoint(edge, middle, {5, 5, 5}), E_FAIL);
  EXPECT_EQ(Poly::MovePoint(edge->GetStartVertex(), 0, {5, 5, 5}), E_FAIL);
  EXPECT_EQ(AsText(*body), before);

  // The line that is held stays the edge's, with its layers.
  curve.AddVertexWLayer()->Set(middle, 4);
  ASSERT_EQ(Poly::SubstituteWithEditableGeometry(*body, *edge), S_OK);
  int quarter;
  ASSERT_EQ(curve.SplitBar(1, middle, quarter), S_OK);
  double w = 0;
  curve.GetVertexWLayer()->Get(quarter, w);
  // The new vertex lies midway between vertex 1, where no w was set, and the middle with 4, so it
  // gets (0 + 4) / 2 = 2.
  EXPECT_EQ(w, 2);
  EXPECT_EQ(test::FindBrokenRuleOfSolid(*body, 2), "");
}

TEST(SharedEdits, VerticesPutIntoLinesByHandHaveTheirPlace) {
  const auto body = MakeCube();
  for (const QORPolyEdge::Use& use : body->GetEdge(1)->GetUses()) {
    int vertex;
    use.face->GetMesh()->AddVertex({0.5, 0, 0}, vertex);
    // Place and number differ: the vertex goes to the second place and gets the number 3, so the
    // line runs 1, 3, 2. It has to be done for each use, because it changes one line alone.
    EXPECT_EQ(QORPolySurfaceVertexLine::Cast(use.curve.get())->InsertSurfaceVertex(vertex, 2), 3);
  }
  EXPECT_EQ(test::FindBrokenRule(*body), "");
  for (const QORPolyEdge::Use& use : body->GetEdge(1)->GetUses())
    QORPolySurfaceVertexLine::Cast(use.curve.get())->RemoveVertex(3);
  EXPECT_EQ(test::FindBrokenRule(*body), "");
  int next;
  ASSERT_EQ(Poly::GetCurve(body->GetEdge(1))->SplitBar(1, 2, next), S_OK);
  EXPECT_EQ(next, 4);  // a number is never given twice
}

TEST(SharedEdits, ACornerMovedInOneFaceIsSeenAsACrack) {
  const auto body = MakeCube();
  EXPECT_EQ(QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*body), S_OK);
  // Goes straight to the mesh and so moves the corner in this face alone. MovePoint below has to
  // take the others along, even though this face has the position already.
  body->GetFace(6)->GetMesh()->SetVertexPosition(1, {3, 3, 3});
  EXPECT_EQ(QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*body), S_FALSE);
  EXPECT_EQ(Poly::MovePoint(body->GetFace(6), 1, {3, 3, 3}), S_OK);
  EXPECT_EQ(QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*body), S_OK);
  // All of them are there by now, so nothing is left to move.
  EXPECT_EQ(Poly::MovePoint(body->GetFace(6), 1, {3, 3, 3}), S_FALSE);
}

TEST(SharedEdits, WiresAreCutMovedAndShortened) {
  const auto body = QORPolyBody::New();
  const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  for (const double x : {0, 1, 2}) line->AppendVertex({x, 0, 0});
  const auto vertexAt = [&](double x) {
    return body->MakeVertex(zul::SharedPtr<QORPolyPoint>::Attach(QORPolyPoint::New({x, 0, 0})).get());
  };
  QORPolyVertex *const start = vertexAt(0), *const end = vertexAt(2);
  QORPolyEdge *edge = body->MakeEdge(line.get(), start, end), *second;
  int inserted;
  // Vertex 4 goes in before vertex 3, and the line runs 1, 2, 4, 3.
  ASSERT_EQ(body->InsertEdgeVertex(edge, 3, {1.5, 1, 0}, inserted), S_OK);
  // The cut at vertex 2 leaves 1, 2 to the first edge and 2, 4, 3 to the second.
  ASSERT_EQ(Poly::SplitEdge(*body, edge, 2, edge, second), S_OK);
  ASSERT_EQ(Poly::MovePoint(second, 3, {7, 0, 0}), S_OK);
  // The first edge has a single bar and vanishes with it. Its start stays where it is, so vertex 2
  // of the remaining edge is drawn to the origin.
  ASSERT_EQ(Poly::MergeCurveVertices(*body, edge, 1), S_OK);
  EXPECT_EQ(AsText(*body),
            "poly 1\nvertex 1\n  at 0 0 0\nvertex 2\n  at 7 0 0\nedge 5 1 2\n  curve 0 open 2:0,0,0 "
            "4:1.5,1,0 3:7,0,0\n");
}

}  // namespace
