/*
 * Checks that the borders of open sheets get edges, and that these are cut where a vertex creator
 * asks for it. Counter listens to a run and compares the places announced for each vertex and edge
 * with the geometry of the finished cell, while IsBounded lets the body checker look for border
 * bars without an edge. One test counts the edges of a plain square; the other takes sheets with
 * random holes, deletes some edges and runs the creator again.
 */
#include <gtest/gtest.h>

#include <set>

#include "Bodies.h"
#include "QORMathConstants.h"
#include "QORPolyBodyBoundingEdgesCreator.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyUnaryObserver.h"
#include "QORPolyCellQueries.h"

namespace {

using test::UniformInt;
using Creator = QORPolyBodyBoundingEdgesCreator;

/// Counts what it hears of, and compares the places that it was told before with the new cell.
class Counter final : public QORPolyBodyUnaryObserver {
 public:
  using Base = QORPolyBodyUnaryObserver;
  using Base::AppendCurveVertex, Base::BeginVertex, Base::EndEdge, Base::EndVertex;
  void BeginVertex(const QORPolyCellPoint* place) override { places = {GetPosition(place)}; }
  // A vertex has the one place told at its beginning. The list is cleared so that BeginEdge can
  // check that nothing is left over.
  void EndVertex(QORPolyVertex* vertex, QORPolyCell* origin) override {
    QORMathPoint position;
    EXPECT_EQ(Poly::GetPosition(vertex, position), S_OK);
    EXPECT_EQ(places, std::vector{position});
    places.clear();
    ++nbVertices, origins.insert(origin);
  }
  void BeginEdge() override { EXPECT_TRUE(places.empty()); }
  void AppendCurveVertex(int vertex, const QORPolyCellPoint* place) override {
    places.push_back(GetPosition(place));
    // The vertices of a curve are numbered from 1 and have to come in order.
    EXPECT_EQ(vertex, std::ssize(places));
  }
  void EndEdge(QORPolyEdge* edge, QORPolyCell* origin) override {
    std::vector<QORMathPoint> expected;
    for (const int vertex : QORPolyCurveVertexIterator(*Poly::GetCurve(edge)))
      Poly::GetCurve(edge)->GetVertexPosition(vertex, expected.emplace_back());
    // The last vertex of the curve is not announced through AppendCurveVertex, so it does not take
    // part in the comparison.
    expected.pop_back();
    EXPECT_EQ(places, expected);
    places.clear();
    ++nbEdges, origins.insert(origin);
  }
  int nbVertices = 0, nbEdges = 0;
  std::set<QORPolyCell*> origins;

 private:
  // A place is a point on the mesh of its cell, which therefore has to be a face.
  static QORMathPoint GetPosition(const QORPolyCellPoint* place) {
    QORMathPoint position;
    EXPECT_EQ(place->point.GetPosition(*place->cell->CastToFace()->GetMesh(), position), S_OK);
    return position;
  }
  std::vector<QORMathPoint> places;
};

/// An open square sheet of 2 n n triangles, each side as long as it has bars.
zul::SharedPtr<QORPolyBody> MakeSheet(int n) {
  test::Random random(1);
  return test::MakeBody(test::Sheet(n, n, n, n, 0.0, random));
}

/// Every border bar lies on an edge.
bool IsBounded(QORPolyBody& body) {
  QORPolyBodyChecker::FullCheck(body);
  // Only this one error counts here; others that the check reports do not make the answer false.
  for (const auto& error : Poly::GetDiagnosis(body)->GetErrors())
    if (error.code == QORPolyBodyChecker::BorderWithoutEdge) return false;
  return true;
}

TEST(BoundingEdges, AreCutWhereTheCreatorWants) {
  auto& corners = Creator::SharpAnglesVertexCreator(QORPI / 4);
  auto &thirds = Creator::EdgeLengthVertexCreator(3.0), &halves = Creator::EdgeLengthVertexCreator(2.0);
  Creator::And both(corners, thirds);
  Creator::Or either(corners, thirds);
  // The border has 4 * 6 = 24 bars of length 1, so cuts at every third make 24 / 3 = 8 edges, and
  // at every second 12. The corners are 6 apart and thus lie on the thirds: And leaves the 4
  // corners, Or adds nothing to the 8.
  const struct {
    const char* name;
    Creator::VertexCreator* creator;
    int nbEdges;
  } cases[] = {{"corners", &corners, 4},        {"every third", &thirds, 8},
               {"every second", &halves, 12},   {"none: two halves", nullptr, 2},
               {"corners at thirds", &both, 4}, {"corners and thirds", &either, 8}};
  for (const auto& [name, creator, nbEdges] : cases) {
    SCOPED_TRACE(name);
    const auto body = MakeSheet(6);
    Counter counter;
    EXPECT_EQ(Creator().Run(*body, creator, &counter), S_OK);
    EXPECT_EQ(body->GetNbEdges(), nbEdges);
    // The border is one closed loop, which has as many vertices as edges.
    EXPECT_EQ(body->GetNbVertices(), nbEdges);
    EXPECT_EQ(counter.nbEdges, nbEdges);
    EXPECT_EQ(counter.nbVertices, nbEdges);
    EXPECT_EQ(counter.origins, std::set<QORPolyCell*>{body->GetFace(1)});
    EXPECT_TRUE(IsBounded(*body));

    // What has its edges keeps them.
    EXPECT_EQ(Creator().Run(*body, creator), S_OK);
    EXPECT_EQ(body->GetNbEdges(), nbEdges);
    EXPECT_EQ(body->GetNbVertices(), nbEdges);
  }
}

/// Random holes in a sheet, some of which touch at a corner.
TEST(BoundingEdges, CloseEveryBorder) {
  test::Random random(2);
  for (int i = test::Cases(200); i > 0; --i) {
    test::Soup sheet = test::Sheet(8, 8, 8, 8, 0.5, random);
    // About one triangle in five goes.
    std::erase_if(sheet.triangles, [&](const auto&) { return UniformInt(random, 0, 4) == 0; });
    const auto body = test::MakeBody(sheet);
    ASSERT_EQ(Creator().Run(*body, &Creator::EdgeLengthVertexCreator(test::Uniform(random, 0.5, 20))), S_OK);
    ASSERT_TRUE(IsBounded(*body));

    // Some edges go, but not their vertices: the same ones come back.
    const int nbVertices = body->GetNbVertices(), nbEdges = body->GetNbEdges();
    // At least one edge stays. The number of edges is read again each time, as it shrinks with
    // every removal.
    for (int removed = UniformInt(random, 0, nbEdges - 1); removed > 0; --removed) {
      QORPolyEdge* edge = body->GetEdge(UniformInt(random, 1, body->GetNbEdges()));
      ASSERT_EQ(body->DeleteEdge(edge), S_OK);
    }
    // No creator is given, so the vertices still in the body have to cut the new edges where the
    // old ones ended. A cut too many or too few would show in the counts.
    ASSERT_EQ(Creator().Run(*body), S_OK);
    EXPECT_TRUE(IsBounded(*body));
    EXPECT_EQ(body->GetNbVertices(), nbVertices);
    EXPECT_EQ(body->GetNbEdges(), nbEdges);
  }
}

}  // namespace
