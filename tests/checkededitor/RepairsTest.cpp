/*
 * Checks two repair tools that work on a checked editor, one filling holes and one removing
 * slivers that cross their neighbours. The tests build a triangle soup, wrap it in an editor, run
 * the tool and read the body back to judge it by area, volume, closedness or crossings. Results
 * are compared with exact HRESULT values, because S_FALSE also passes as success in the usual
 * macros. Random inputs come from fixed seeds.
 */
#include "EditorTools.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyFillHoles.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyRemoveIntersectingSlivers.h"
#include "QORPolySubMesh.h"
#include "QORProgressCallback.h"

namespace test {
namespace {

using Filler = QORPolyBodyFillHoles;
using Remover = QORPolyBodyRemoveIntersectingSlivers;

std::vector<Filler::Points> GetHoles(const Filler& filler, Filler::HoleTopology topology) {
  Filler::Holes holes;
  EXPECT_EQ(filler.GetHolesIterator(holes, topology), S_OK);
  return ToVector(holes);
}

/// A cube of side 6 without the squares of its bottom that the rows mark.
Soup CubeWithout(const std::vector<std::string>& rows) {
  return WithHole(GridCube(6), [&](const QORMathPoint& p) {
    // Row 0 and column 0 are the squares from 1 to 2. The cast truncates towards zero, so x = 0.5
    // would give -0.5 and column 0 as well; the tests for more than 1 keep such points out.
    const auto row = static_cast<std::size_t>(p.y - 1), column = static_cast<std::size_t>(p.x - 1);
    return p.z == 0 && p.x > 1 && p.y > 1 && row < rows.size() && column < rows[row].size() &&
           rows[row][column] == '#';
  });
}

TEST(FillHoles, FlatHolesCloseFlatHoweverTheyTouch) {
  struct Case {
    std::vector<std::string> rows;
    std::size_t nbSimple, nbOthers;
  };
  // Squares that meet only at corners count as separate simple holes, so the fourth pattern has
  // five. In the last two the marked squares surround the middle one, which hangs on by its
  // corners, and the ring counts as one hole that is not simple.
  const Case cases[] = {{{"#"}, 1, 0},
                        {{"####", "#..#", "#..#"}, 1, 0},
                        {{"#.", ".#"}, 2, 0},
                        {{"#.#.", ".#..", "..#.", "...#"}, 5, 0},
                        {{".#.", "#.#", ".#."}, 0, 1},
                        {{"##.", "#.#", ".##"}, 0, 1}};
  Random random(1);
  for (const Case& c : cases)
    for (const bool isMoved : {false, true}) {
      SCOPED_TRACE(testing::PrintToString(c.rows));
      const Soup open = CubeWithout(c.rows);
      const EditorPtr editor =
          MakeEditor(isMoved ? Shuffled(Moved(open, RandomMotion(random)), random) : open);
      const Filler filler(*editor);
      EXPECT_EQ(GetHoles(filler, Filler::SimpleHoles).size(), c.nbSimple);
      EXPECT_EQ(GetHoles(filler, Filler::NonSimpleHoles).size(), c.nbOthers);
      Filler::Triangles made;
      ASSERT_EQ(filler.FillAllHoles(&made), S_OK);
      const Soup closed = GetSoup(*editor);
      EXPECT_EQ(ToVector(made).size(), closed.triangles.size() - open.triangles.size());
      EXPECT_TRUE(IsManifold(closed));
      // Side 6 gives 6 * 36 = 216 for the area and 6 * 6 * 6 = 216 for the volume, so a lid that
      // is not flat shows up here.
      EXPECT_NEAR(Area(closed), 216, 1e-9);
      EXPECT_NEAR(Volume(closed), 216, 1e-9);
      EXPECT_TRUE(GetHoles(filler, Filler::AllHoles).empty());
    }
}

TEST(FillHoles, HolesBetweenFacesAreJoinedToThem) {
  Random random(2);
  int nbClosed = 0;
  const int nbCases = Cases(60);
  for (int i = 0; i < nbCases; ++i) {
    // Many small holes, which touch each other and the edges in every way.
    const Soup ball = Moved(Sphere({0, 0, 0}, 10, 6), RandomMotion(random));
    const QORMathPoint center = ball.points[random() % ball.points.size()];
    // Opens one large hole around a random point of the ball and, on average, one in twenty of the
    // remaining triangles.
    const Soup open =
        WithHole(ball, [&](const QORMathPoint& p) { return p.DistanceTo(center) < 5 || random() % 20 == 0; });
    const auto body = MakeBody(open, SixFaces(open, {}), true);
    if (i % 2) body->MakeVolume();  // the copy then keeps the edges of the borders
    const EditorPtr editor = MakeEditor(*body);
    const HRESULT result = Filler(*editor).FillAllHoles(nullptr);
    const Soup filled = GetSoup(*editor);
    ASSERT_EQ(editor->CheckValidity(), S_OK);
    // A fill may fail here, but the result has to tell: S_OK goes with a manifold body without
    // open bars, and another value with a body that still has some.
    ASSERT_EQ(IsManifold(filled), result == S_OK) << i;
    ASSERT_EQ(GetOpenBars(*editor).empty(), result == S_OK) << i;
    ASSERT_EQ(List(*editor, &QORPolyBodyCheckedEditor::GetPointIterator).size(), filled.points.size()) << i;
    if (i < 4) {
      ASSERT_EQ(NbCrossings(filled), 0);
    }
    if (result != S_OK) continue;
    ++nbClosed;
    ASSERT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*editor->GetBody()), S_OK) << i;
    ASSERT_EQ(QORPolyBodyChecker::FullCheck(const_cast<QORPolyBody&>(*editor->GetBody())), S_OK) << i;
  }
  // Without this bound the test would pass even if no hole were ever filled; of 60 cases at least
  // 45 have to close.
  EXPECT_GE(nbClosed, nbCases * 3 / 4);
}

TEST(FillHoles, ATubeOfManySidesGetsBothLids) {
  for (const int nbSides : {3, 4, 2000}) {
    Soup tube;
    for (const QORMathPoint2D& p : RegularPolygon(nbSides, 10)) {
      // Each side adds a lower point and, right after it, the upper one at low + 1. The modulo
      // ties the last side to the first: with 3 sides, low = 4 gives next = 6 % 6 = 0.
      const int low = static_cast<int>(tube.points.size()), next = (low + 2) % (2 * nbSides);
      tube.points.insert(tube.points.end(), {{p.x, p.y, 0}, {p.x, p.y, 3}});
      tube.triangles.insert(tube.triangles.end(), {{low, next, next + 1}, {low, next + 1, low + 1}});
    }
    const EditorPtr editor = MakeEditor(tube);
    Filler filler(*editor);
    Filler::Bars bars;
    filler.GetOpenBarIterator(bars);
    const Bar bar = ToVector(bars).front();
    Filler::Points points;
    ASSERT_EQ(filler.GetHoleIterator(bar, points), S_OK);
    EXPECT_EQ(std::ssize(ToVector(points)), nbSides);
    // A bar names its hole in either direction. Once the hole is filled, the same bar gives
    // S_FALSE, while a default bar is an error.
    EXPECT_EQ(filler.FillHole({bar.second, bar.first}, nullptr), S_OK);
    EXPECT_EQ(filler.FillHole(bar, nullptr), S_FALSE);
    EXPECT_EQ(filler.FillHole({}, nullptr), E_FAIL);
    EXPECT_EQ(filler.FillAllHoles(nullptr), S_FALSE) << "the first hole cannot be filled again";
    EXPECT_TRUE(IsManifold(GetSoup(*editor)));
    // The base consists of n triangles of area 10 * 10 * sin(2 pi / n) / 2, and the height is 3:
    // four sides give 150 * 4 * 1 = 600.
    EXPECT_NEAR(Volume(GetSoup(*editor)), 150 * nbSides * std::sin(QOR2PI / nbSides), 1e-9);
  }
}

TEST(FillHoles, ARefusedCallbackLeavesTheOtherHolesOpen) {
  struct Refusal : QORProgressCallback {
    bool SetProgress(double, double) override { return false; }
  };
  // Two squares that touch at a corner are two simple holes. Although the callback refuses at
  // once, one of them gets filled and stays so.
  const EditorPtr editor = MakeEditor(CubeWithout({"#.", ".#"}));
  Filler filler(*editor);
  filler.SetProgressCallback(zul::MakeShared<Refusal>().get());
  EXPECT_EQ(filler.FillAllHoles(nullptr), E_ABORT);
  EXPECT_EQ(GetHoles(filler, Filler::AllHoles).size(), 1u);
}

TEST(FillHoles, ALidThatCrossesSomethingLeavesNothingBehind) {
  for (const int nbSides : {3, 8}) {
    // This takes away the top at height 3. The box reaches through the opening from 2 to 4, so a
    // flat lid has to cross it.
    Soup soup =
        WithHole(Prism(RegularPolygon(nbSides, 10), 0, 3), [](const QORMathPoint& p) { return p.z > 2.9; });
    soup = Together({soup, Box({1, 1, 2}, {2, 2, 4})});
    std::vector<int> faces;
    for (std::size_t t = 0; t < soup.triangles.size(); ++t) faces.push_back(GetCenter(soup, t).y > 0);
    const auto body = MakeBody(soup, faces);
    const EditorPtr editor = MakeEditor(*body);
    const std::size_t nbPoints = ToSoup(*body).points.size();
    Filler filler(*editor);
    EXPECT_EQ(filler.FillAllHoles(nullptr), E_FAIL);
    EXPECT_EQ(GetSoup(*editor).triangles.size(), soup.triangles.size());
    const auto copies = editor->GetBody()->GetFaces();
    // Vertices are counted per face and without welding, which also reveals points that a refused
    // lid added but no triangle uses.
    EXPECT_EQ(copies[0]->GetMesh()->GetNbVertices() + copies[1]->GetMesh()->GetNbVertices(),
              static_cast<int>(nbPoints));
    filler.SetIntersectionCheckMode(false);
    EXPECT_EQ(filler.FillAllHoles(nullptr), S_OK);
    EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*editor->GetBody()), S_OK);
  }
}

TEST(FillHoles, ATriangleClosesAHoleAtABarThatTwoSolidsShare) {
  const QORMathPoint low(0, 0, 0), high(0, 0, 1);
  const Soup both = Welded(Together(
      {Tetrahedron(low, {1, 0, 0}, {0, 1, 0}, high), Tetrahedron(low, {-1, 0, 0}, {0, -1, 0}, high)}));
  // The removed triangle contains the bar from low to high. Once it is back, four triangles meet
  // there, so the result is tested for being closed and not for being manifold.
  const EditorPtr editor =
      MakeEditor(WithHole(both, [](const QORMathPoint& p) { return p.y == 0 && p.x > 0; }));
  EXPECT_EQ(Filler(*editor).FillAllHoles(nullptr), S_OK);
  EXPECT_TRUE(IsClosed(GetSoup(*editor)));
}

TEST(FillHoles, OnlyASingleHoleIsCheckedForFolds) {
  const Soup dome = WithHole(UVSphere({}, 10, 12, 12), [](const QORMathPoint& p) { return p.z < 7.07; });
  const EditorPtr editor = MakeEditor(dome);
  Filler filler(*editor);
  // The order matters: the refused call must leave the hole open, so that FillAllHoles can then
  // close the very same one.
  EXPECT_EQ(filler.FillHole(GetOpenBars(*editor).front(), nullptr), E_FAIL);
  EXPECT_EQ(filler.FillAllHoles(nullptr), S_OK);
  EXPECT_GT(Volume(GetSoup(*editor)), 0);

  Random random(3);
  EXPECT_EQ(Filler(*MakeEditor(Sheet(3, 3, 3, 3, 0, random))).FillAllHoles(nullptr), E_FAIL);
}

/// A cube in whose sides some points have slid just over a bar, so that slivers fold onto their neighbours.
Soup CubeWithFolds(Random& random) {
  Soup soup = GridCube(8);
  for (QORMathPoint& p : soup.points) {
    // A point slides along axis u, and v is the other axis of its side: x and y on the bottom and
    // top, z and x or y elsewhere. Where both come out equal, the point lies on an edge and stays.
    const int u = p.z == 0 || p.z == 8 ? 0 : 2, v = p.y == 0 || p.y == 8 ? 0 : 1;
    // Picks u = 2 or 6 with v = 2, 4 or 6, and moves about half of these points. One at 2 lands
    // near 3.005, just past its neighbour at 3, which does not move; one at 6 stops near 7.005,
    // still within the side.
    if (u != v && std::fmod(p[u], 4) == 2 && std::fmod(p[v], 4) <= 2 && std::fmod(p[v], 2) == 0 && p[v] > 0 &&
        p[v] < 8 && random() % 2)
      p[u] += Uniform(random, 1.001, 1.01);
  }
  return soup;
}

TEST(RemoveIntersectingSlivers, FoldsGoAndTheSolidStays) {
  Random random(4);
  for (int i = 0; i < 1 + Cases(3); ++i) {
    const Soup soup = CubeWithFolds(random);
    const auto body = MakeBody(soup, SixFaces(soup, {4, 4, 4}), true);
    const EditorPtr editor = i % 2 ? MakeEditor(soup) : MakeEditor(*body);
    Remover remover(*editor);
    ASSERT_EQ(remover.Run(), S_OK);
    const auto result = remover.GetResult(true);
    ASSERT_TRUE(result);
    const Soup mended = Welded(ToSoup(*result));
    EXPECT_TRUE(IsManifold(mended));
    EXPECT_EQ(EulerNumber(mended), 2);
    // Points slide only within their sides, so folds add area to the 6 * 64 = 384 of a flat cube.
    // Coming back to 384 means that no fold is left.
    EXPECT_GT(Area(soup), 384.001);
    EXPECT_NEAR(Area(mended), 384, 1e-9);
    EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*result), S_OK);
    EXPECT_EQ(QORPolyBodyChecker::FullCheck(*result), S_OK);
    EXPECT_EQ(result->GetNbVolumes(), i % 2 ? 0 : 1);
  }
}

TEST(RemoveIntersectingSlivers, CrumpledBallsNeverGetWorse) {
  Random random(5);
  for (int i = 0; i < Cases(8); ++i) {
    Soup soup = Sphere({}, 10, 4);
    const std::vector<int> faces = SixFaces(soup, {});
    for (QORMathPoint& p : soup.points)
      for (int axis = 0; axis < 3; ++axis) p[axis] += Uniform(random, -3, 3);
    const auto body = MakeBody(soup, faces, true);
    const EditorPtr editor = MakeEditor(*body);
    Remover remover(*editor);
    remover.SetTolerance(i % 2 ? 2 : 20);
    const HRESULT result = remover.Run();
    const int nbLeft = NbCrossings(GetSoup(*editor));
    EXPECT_LE(nbLeft, NbCrossings(soup));
    EXPECT_EQ(result, nbLeft == 0 ? S_OK : S_FALSE);
    EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*editor->GetBody()), S_OK);
    EXPECT_EQ(editor->CheckValidity(), S_OK);
    // With false, GetResult has to return null exactly when the topology has changed.
    EXPECT_EQ(remover.GetResult(false) == nullptr, remover.TopologyChanged());
  }
}

TEST(RemoveIntersectingSlivers, ACrossingWithADistantPartThatAnEditMakesIsReported) {
  const auto mend = [](const Soup& soup, Soup& mended) {
    const EditorPtr editor = MakeEditor(soup);
    Remover remover(*editor);
    remover.SetTolerance(20);
    const HRESULT result = remover.Run();
    mended = GetSoup(*editor);
    return result;
  };
  Random random(8);
  for (int i = 0; i < Cases(20); ++i) {
    Soup soup = Sphere({}, 10, 3), mended;
    soup.points[random() % soup.points.size()] = {Uniform(random, -12, 12), Uniform(random, -12, 12), 9};
    if (mend(soup, mended) != S_OK) continue;
    // A splinter stands where the last triangle is going to be.
    const QORMathPoint at = GetCenter(mended, mended.triangles.size() - 1);
    // The run without the splinter showed where the last triangle ends up. The three offsets add
    // up to zero, so the splinter is centred on that spot, and edits that make the triangle again
    // run into it.
    const Soup splinter{{at + QORMathVector(0.01, 0, 0.01), at + QORMathVector(0, 0.01, -0.01),
                         at + QORMathVector(-0.01, -0.01, 0)},
                        {{0, 1, 2}}};
    const Soup both = Together({soup, splinter});
    const bool crossesAtFirst = NbCrossings(both, soup.triangles.size()) > 0;
    const HRESULT result = mend(both, mended);
    // The conditional binds more loosely than the or, so S_FALSE is expected for either reason:
    // the splinter crossed the input already, or crossings remain afterwards.
    EXPECT_EQ(result, crossesAtFirst || NbCrossings(mended) > 0 ? S_FALSE : S_OK) << i;
  }
}

TEST(RemoveIntersectingSlivers, CleanBodiesAndDistantCrossingsAreLeftAlone) {
  const Soup ball = Sphere({}, 10, 4);
  for (const auto& [soup, expected] :
       {std::pair(ball, S_OK), {Together({ball, Sphere({7, 1, 0}, 10, 4)}), S_FALSE}}) {
    const EditorPtr editor = MakeEditor(soup);
    EXPECT_EQ(Remover(*editor).Run(), expected);
    // The comparison is with a fresh mesh of the same soup, so that any renumbering by the
    // conversion affects both sides alike.
    EXPECT_EQ(ToSoup(*editor->GetBody()).triangles, ToSoup(*MakeMesh(soup)).triangles);
  }
}

TEST(RemoveIntersectingSlivers, TakesAnomaliesOfTheInputBody) {
  Random random(6);
  const Soup soup = CubeWithFolds(random);
  const auto body = MakeBody(soup);
  QORPolyBodyIntersectionAnomalyList all, bad;
  // Triangles count from 1. Pairing each with itself names all of them without telling what they
  // cross.
  for (int t = 1; t <= std::ssize(soup.triangles); ++t) all.AddPair(t, body->GetFace(1), t, body->GetFace(1));
  // The cube has 6 * 64 * 2 = 768 triangles, so 9999 does not exist. That run must fail and leave
  // the editor fit for the next one.
  bad.AddPair(1, body->GetFace(1), 9999, body->GetFace(1));
  const EditorPtr editor = MakeEditor(*body);
  EXPECT_EQ(Remover(*editor, bad).Run(), E_FAIL);
  EXPECT_EQ(Remover(*editor, all).Run(), S_OK);
  EXPECT_NEAR(Area(GetSoup(*editor)), 384, 1e-9);
}

TEST(RemoveIntersectingSlivers, FindsAnomaliesInFacesThatArePartsOfOneMesh) {
  Random random(6);
  const Soup clean = GridCube(2),
             folded = Moved(CubeWithFolds(random), QORMathTransformation(QORMath3x3Matrix(), {20, 0, 0}));
  const auto whole = MakeMesh(Together({clean, folded}));
  const auto body = QORPolyBody::New();
  QORPolyBodyIntersectionAnomalyList anomalies;
  int triangle = 0;
  for (const Soup* const shell : {&clean, &folded}) {
    const auto part = zul::SharedPtr<QORPolySubMesh>::Attach(QORPolySubMesh::New(whole.get()));
    QORPolyFace* const face = body->MakeFace(part.get());
    for (std::size_t i = 0; i < shell->triangles.size(); ++i) {
      // The numbers are those of the whole mesh and run on across the faces, so the second face
      // starts at 49.
      part->AddParentTriangle(++triangle);
      anomalies.AddPair(triangle, face, triangle, face);
    }
  }
  const EditorPtr editor = MakeEditor(*body);
  // The clean cube has 6 * 4 * 2 = 48 triangles. The editor's face has a mesh of just these, while
  // the anomalies count through all 816.
  EXPECT_EQ(editor->GetBody()->GetFace(1)->GetMesh()->GetMaxTriangleIndex(), 48);
  EXPECT_EQ(Remover(*editor, anomalies).Run(), S_OK);
  EXPECT_NEAR(Area(GetSoup(*editor)), 24 + 384, 1e-9);
  // The edits must not reach the input mesh, which keeps its 816 triangles.
  EXPECT_EQ(whole->GetMaxTriangleIndex(), triangle);
}

TEST(RemoveIntersectingSlivers, StopsWheneverItIsAsked) {
  Random random(7);
  const Soup soup = CubeWithFolds(random);
  // The limit grows as 1, 2, 3, 4, 6, 8, 11, which stops the run at early and late points. The
  // loop ends at the first limit that a full run does not use up.
  for (int n = 1;; n += 1 + n / 4) {
    const EditorPtr editor = MakeEditor(soup);
    RefusingProgress progress(n);
    Remover remover(*editor);
    remover.SetProgressCallback(&progress);
    const HRESULT result = remover.Run();
    ASSERT_EQ(result, progress.left > 0 ? S_OK : E_ABORT);
    if (progress.left > 0) break;
    // A stopped run must leave the editor in a state from which a new remover can finish.
    ASSERT_EQ(Remover(*editor).Run(), S_OK);
  }
}

}  // namespace
}  // namespace test
