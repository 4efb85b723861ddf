/*
 * Edits triangle meshes through the checked editor and compares its answers with plain counts over
 * all triangles or with results worked out by hand. Model is registered as an observer: it copies
 * the starting mesh, follows the edits through the callbacks and so gives a second account of the
 * state. EditAtRandom predicts outcomes from the model, and ExpectSameAnswers then puts the same
 * geometric questions to both. The later tests fix single rules on small meshes. Editor points are
 * numbered from 1, soup points from 0.
 */
#include <map>
#include <set>

#include "BodyRules.h"
#include "EditorTools.h"
#include "MeshImpl.h"
#include "PlainDistances.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyFillHoles.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyUnaryObserver.h"
#include "QORPolyCellQueries.h"
#include "QORPolyLine.h"
#include "QORPolySurfaceVertexLine.h"

namespace test {
namespace {

using Public = QORPolyBodyCheckedEditor;
using Poly::CheckedEditor::MakeBar;

/// The triangles and positions as an observer has heard of them; all questions are answered by brute force.
struct Model : Public::Observer {
  explicit Model(const Public& editor) {
    for (const Point point : List(editor, &Public::GetPointIterator))
      editor.GetPointPosition(point, positions[point]);
    for (const TriangleHandle t : List(editor, &Public::GetTriangleIterator))
      editor.GetTrianglePoints(t, triangles[t].data());
  }
  void ReactToSetPointPosition(Point point, const QORMathPoint& from, const QORMathPoint& to) override {
    EXPECT_EQ(std::exchange(positions[point], to), from);
  }
  void ReactToRemoveTriangle(TriangleHandle t, const Point*) override { EXPECT_EQ(triangles.erase(t), 1u); }
  void ReactToAddTriangle(const Point* p, const TriangleHandle& t) override {
    triangles[t] = {p[0], p[1], p[2]};
  }
  // The former handle must be known, as an empty node has nothing to hand over. The right side
  // runs first, so the old entry is gone before the new one is written.
  void ReactToRenameTriangle(TriangleHandle former, TriangleHandle t) override {
    triangles[t] = triangles.extract(former).mapped();
  }
  void ReactToFlipBar(Bar) override { ++nbFlips; }
  void ReactToMergePoints(Point, Point) override { ++nbMerges; }

  Triangle At(const Triple& p) const { return {positions.at(p[0]), positions.at(p[1]), positions.at(p[2])}; }
  /// The crossing pairs with a triangle that has been chosen.
  int CountCrossings(const std::function<bool(const Triple&)>& isChosen) const {
    // A pair of chosen triangles is met from both sides and counted at the larger handle: of 3 and
    // 5, at t = 5. A pair with one chosen triangle is met once, from that one.
    int count = 0;
    for (const auto& [t, p] : triangles)
      if (isChosen(p))
        for (const auto& [other, q] : triangles)
          count += DoCross(At(p), At(q)) && (other < t || !isChosen(q));
    return count;
  }
  // Turns the smallest point to the front but keeps the sense: (5, 2, 9) becomes (2, 9, 5), which
  // differs from (2, 5, 9). Handles are left out, so a triangle that was removed and put back
  // under another handle compares equal.
  std::multiset<Triple> GetShapes() const {
    std::multiset<Triple> shapes;
    for (auto [t, p] : triangles) {
      std::rotate(p.begin(), std::min_element(p.begin(), p.end()), p.end());
      shapes.insert(p);
    }
    return shapes;
  }
  // Both triangles at a bar must count under one key, whichever way they run along it, which is
  // the task of MakeBar here. Bars with three or more triangles are not open.
  std::vector<Bar> GetOpenBars() const {
    std::map<Bar, int> counts;
    for (const auto& [t, p] : triangles)
      for (int k = 0; k < 3; ++k) ++counts[MakeBar(p[k], p[(k + 1) % 3])];
    std::vector<Bar> open;
    for (const auto& [bar, count] : counts)
      if (count == 1) open.push_back(bar);
    return open;
  }

  std::map<Point, QORMathPoint> positions;
  std::map<TriangleHandle, Triple> triangles;
  int nbFlips = 0, nbMerges = 0;
};

/// Returns how many more crossing pairs there are after an edit than before.
int CountChange(const Model& before, const Model& after) {
  // Triangles with the same points before and after drop out, leaving the crossing pairs that have
  // a changed triangle. Shapes hold no positions, so this suits merges and flips but not the
  // moving of a point.
  const auto countOwn = [](const Model& model, const std::multiset<Triple>& others) {
    return model.CountCrossings([&](Triple p) {
      std::rotate(p.begin(), std::min_element(p.begin(), p.end()), p.end());
      return !others.contains(p);
    });
  };
  return countOwn(after, before.GetShapes()) - countOwn(before, after.GetShapes());
}

QORMathVector DrawVector(Random& random, double size) {
  return {Uniform(random, -size, size), Uniform(random, -size, size), Uniform(random, -size, size)};
}

// Puts questions with random inputs to the editor and the model. The ball of the random test has
// radius 10, so points up to 12 off on an axis can lie inside or outside it.
void ExpectSameAnswers(Public& editor, const Model& model, Random& random) {
  ASSERT_EQ(editor.CheckValidity(), S_OK);
  ASSERT_EQ(GetOpenBars(editor), model.GetOpenBars());
  ASSERT_EQ(List(editor, &Public::GetTriangleIterator).size(), model.triangles.size());
  const QORMathPoint from = QORMathPoint() + DrawVector(random, 12);
  const QORMathVector direction = (DrawVector(random, 5) - from.ToVector()).Normalized();
  const double radius = Uniform(random, 0, 8);

  double least = HUGE_VAL;
  std::vector<TriangleHandle> inSphere;
  std::set<long> hitDistances;
  for (const auto& [t, points] : model.triangles) {
    Triangle p;
    ASSERT_EQ(editor.GetTrianglePositions(t, p.data()), S_OK);
    ASSERT_TRUE(std::is_permutation(p.begin(), p.end(), model.At(points).begin()));
    least = std::min(least, Distance(from, p));
    if (Distance(from, p) <= radius) inSphere.push_back(t);
    const QORMathVector normal = (p[1] - p[0]) ^ (p[2] - p[0]);
    // The way along the ray to the plane of the triangle. A zero normal gives 0 / 0, which fails
    // the test way > 1e-3, so such a flat triangle counts as no hit.
    const double way = (p[0] - from) * normal / (direction * normal);
    if (way > 1e-3 && Distance(from + direction * way, p) < 1e-9) hitDistances.insert(std::lround(way * 1e5));
  }

  Public::PositionOnTriangle closest;
  double distance;
  ASSERT_EQ(editor.GetAClosestPoint(from, closest, distance), S_OK);
  ASSERT_NEAR(distance, least, 1e-9);
  Triangle p;
  editor.GetTrianglePositions(closest.triangle, p.data());
  const QORMathPoint weighted =
      p[0] * closest.weights[0] + p[1] * closest.weights[1] + p[2] * closest.weights[2];
  ASSERT_NEAR(weighted.DistanceTo(from), least, 1e-9);

  IteratorPtr<TriangleHandle> triangles;
  editor.GetTrianglesInSphere(from, radius, triangles);
  ASSERT_EQ(ToVector(triangles), inSphere);
  IteratorPtr<Public::PositionOnTriangle> hits;
  ASSERT_EQ(editor.Pick(from, direction, hits), S_OK);
  std::set<long> picked;
  for (const auto& hit : ToVector(hits)) picked.insert(std::lround(hit.position.DistanceTo(from) * 1e5));
  ASSERT_EQ(picked, hitDistances);
}

// The map must not be empty, or the range from 0 to -1 has no number to draw.
template <class Key, class Value>
const std::pair<const Key, Value>& DrawEntry(const std::map<Key, Value>& map, Random& random) {
  return *std::next(map.begin(), UniformInt(random, 0, static_cast<int>(map.size()) - 1));
}

/// Whether one face has all the points.
bool ShareFace(const Public& editor, const Triple& points) {
  for (QORPolyFace* const face : editor.GetBody()->GetFaces()) {
    std::size_t count = 0;
    for (int vertex = 1; vertex <= face->GetMesh()->GetMaxVertexIndex(); ++vertex)
      count += Poly::CheckedEditor::Holds(points, const_cast<Public&>(editor).GetPoint(*face, vertex));
    if (count == 3) return true;
  }
  return false;
}

/// Makes one random edit and compares its outcome with what rational numbers say.
void EditAtRandom(Public& editor, Model& model, Random& random, bool keepsClosed) {
  const TriangleHandle triangle = DrawEntry(model.triangles, random).first;
  const Triple points = model.triangles[triangle];
  const Model before = model;
  HRESULT result = S_OK;
  // Of the 20 kinds, 4 add, 1 removes, 2 merge, 7 flip and 6 move. With keepsClosed the draw
  // starts at 6, which leaves out adding and removing, as these could open the surface.
  switch (const int kind = UniformInt(random, keepsClosed ? 6 : 0, 19); kind) {
    case 0:
    case 1:
    case 2:
    case 3: {
      // Runs along a side of the drawn triangle in the opposite direction, so that the two fit
      // together, and takes its tip from a second draw.
      const Triple added{points[1], points[0], DrawEntry(model.triangles, random).second[0]};
      if (added[2] == added[0] || added[2] == added[1]) return;
      const bool crosses = std::any_of(model.triangles.begin(), model.triangles.end(), [&](const auto& t) {
        return DoCross(model.At(added), model.At(t.second));
      });
      const bool isForced = kind == 0 && UniformInt(random, 0, 4) == 0;
      TriangleHandle made;
      result =
          isForced ? editor.ForceAddTriangle(added.data(), made) : editor.AddTriangle(added.data(), made);
      ASSERT_EQ(result, (isForced || !crosses) && ShareFace(editor, added) ? S_OK : E_FAIL);
      break;
    }
    case 4:
      result = editor.RemoveTriangle(triangle);
      break;
    case 5:
    case 6:
      result = editor.MergePoints(points[0], points[1]);
      // Forced triangles may cross others already, so the change is limited and not the number.
      ASSERT_LE(CountChange(before, model), 0);
      break;
    default:
      if (kind % 2) {
        // Counted before the flip, which changes what lies on the bar. Two triangles permit a flip
        // but do not promise it; any other number must fail.
        IteratorPtr<TriangleHandle> onBar;
        editor.GetTriangleNeighbors(Bar(points[0], points[1]), onBar);
        const std::size_t nbOnBar = ToVector(onBar).size();
        result = editor.FlipBar({points[0], points[1]});
        ASSERT_TRUE(nbOnBar == 2 || result == E_FAIL);
        ASSERT_LE(CountChange(before, model), 0);
        break;
      }
      const QORMathPoint former = model.positions[points[0]], moved = former + DrawVector(random, 4);
      // The move is tried in the model first. A crossing at the point after the move must lead to
      // refusal, even if it was there before.
      model.positions[points[0]] = moved;
      const bool crosses =
          model.CountCrossings([&](const Triple& p) { return Poly::CheckedEditor::Holds(p, points[0]); }) > 0;
      // Put back before the editor runs, because ReactToSetPointPosition checks the former
      // position against the model.
      model.positions[points[0]] = former;
      result = editor.SetPointPosition(points[0], moved);
      ASSERT_EQ(result, crosses ? E_FAIL : S_OK);
  }
  // Shapes are compared instead of handles, so an edit that was tried and undone may leave new
  // handles behind.
  if (FAILED(result)) {
    ASSERT_EQ(model.GetShapes(), before.GetShapes());
  }
}

TEST(CheckedEditor, RandomEditsAgreeWithBruteForce) {
  Random random(1);
  int nbFlips = 0, nbMerges = 0;
  // Round 0 edits a bare mesh, round 1 a body by merges, flips and moves alone, round 2 a body by
  // all kinds of edits, and so on in turn.
  for (int round = 0; round < 2 + Cases(10); ++round) {
    const Soup ball = Moved(Sphere({0, 0, 0}, 10, 4), RandomMotion(random));
    const auto body = MakeBody(ball, SixFaces(ball, {}), true);
    const bool isBody = round % 3 != 0, keepsClosed = round % 3 == 1;
    const EditorPtr editor = isBody ? MakeEditor(*body) : MakeEditor(ball);
    const auto model = zul::MakeShared<Model>(*editor);
    editor->RegisterObserver(*model);
    for (int step = 0; step < 170; ++step) {
      SCOPED_TRACE(std::to_string(round) + "/" + std::to_string(step));
      // An ASSERT leaves the helper alone; this wrapper ends the test as well, before one failure
      // causes many more.
      ASSERT_NO_FATAL_FAILURE(EditAtRandom(*editor, *model, random, keepsClosed));
      ASSERT_NO_FATAL_FAILURE(ExpectSameAnswers(*editor, *model, random));
    }
    nbFlips += model->nbFlips;
    nbMerges += model->nbMerges;
    EXPECT_NEAR(Volume(ToSoup(*body)), Volume(ball), 1e-9) << "the input has changed";
    if (!keepsClosed) continue;
    EXPECT_TRUE(IsManifold(GetSoup(*editor)));
    EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*editor->GetBody()), S_OK);
    EXPECT_EQ(editor->GetBody()->GetNbVolumes(), 1);
  }
  EXPECT_GT(nbFlips, 10);
  EXPECT_GT(nbMerges, 2);
}

TEST(CheckedEditor, MergesLeaveASoundSolid) {
  Random random(4);
  for (int round = 0; round < 1 + Cases(20); ++round) {
    const Soup ball = Sphere({}, 10, 4);
    const EditorPtr editor = MakeEditor(*MakeBody(ball, RandomFaces(ball, 1 + round % 8, random), true));
    QORPolyBody& body = const_cast<QORPolyBody&>(*editor->GetBody());
    for (int step = 0; step < 80; ++step) {
      const std::vector<Bar> bars = List(*editor, &Public::GetBarIterator);
      // On a closed surface 45 bars belong to 45 * 2 / 3 = 30 triangles; below that the round
      // ends.
      if (bars.size() < 45) break;
      const auto [gone, kept] = bars[random() % bars.size()];
      if (FAILED(editor->MergePoints(gone, kept))) continue;
      ASSERT_EQ(editor->SetPointPosition(gone, {}), E_FAIL);
      ASSERT_EQ(FindBrokenRule(body), "");
      ASSERT_TRUE(IsManifold(GetSoup(*editor)));
      ASSERT_EQ(QORPolyBodyChecker::FullCheck(body), S_OK) << round << "/" << step;
    }
  }
}

TEST(CheckedEditor, ABallWithASeamStaysJoinedHoweverFarItShrinks) {
  Random random(5);
  for (int round = 0; round < Cases(100); ++round) {
    const EditorPtr editor = MakeEditor(*MakeBallWithSeam(4, 4, round % 2 == 1));
    for (int step = 0; step < 60; ++step) {
      const std::vector<Bar> bars = List(*editor, &Public::GetBarIterator);
      // Goes on down to 12 bars, that is 8 triangles, far below the limit of the test before.
      if (bars.size() < 12) break;
      const Bar bar = bars[random() % bars.size()];
      if (FAILED(step % 2 ? editor->FlipBar(bar) : editor->MergePoints(bar.first, bar.second))) continue;
      ASSERT_EQ(QORPolyBodyChecker::FullCheck(const_cast<QORPolyBody&>(*editor->GetBody())), S_OK) << round;
    }
  }
}

TEST(CheckedEditor, TrianglesOfTwoFacesDoNotCancelEachOther) {
  // The base is a face of its own. Merging the tip would take all triangles and leave the edge around it
  // bare.
  const Soup soup = Tetrahedron({0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1});
  const EditorPtr editor = MakeEditor(*MakeBody(soup, {0, 0, 0, 1}, true));
  for (const Bar& bar : List(*editor, &Public::GetBarIterator)) {
    EXPECT_EQ(editor->MergePoints(bar.first, bar.second), E_FAIL);
    EXPECT_EQ(editor->MergePoints(bar.second, bar.first), E_FAIL);
  }
  EXPECT_EQ(GetSoup(*editor).triangles.size(), 4u);
}

TEST(CheckedEditor, TouchingAndFlatTrianglesOnAGrid) {
  Random random(2);
  Poly::CheckedEditor::TriangleClashTest exact{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
  for (int i = 0; i < Cases(8000); ++i) {
    // Coordinates from 0 to 2 make corners, sides and planes coincide often. Even rounds stay in
    // the plane z = 0, odd ones use all three axes.
    Triangle a, b;
    for (Triangle* const triangle : {&a, &b})
      for (QORMathPoint& p : *triangle)
        for (int axis = 0; axis < 2 + i % 2; ++axis) p[axis] = UniformInt(random, 0, 2);
    const rational::Triangle first(a.data()), second(b.data());
    // The middle corner of a flat triangle is no corner of what it has in common with another.
    if (first.IsFlat() || second.IsFlat()) {
      // With one flat triangle the demand is weaker: a clash must be a real crossing, but a
      // crossing need not be a clash. Both orders must agree.
      if (first.IsFlat() && second.IsFlat()) continue;
      ASSERT_TRUE(!exact.DoClash(a, b) || DoCross(a, b)) << i;
      ASSERT_EQ(exact.DoClash(a, b), exact.DoClash(b, a)) << i;
      continue;
    }
    ASSERT_EQ(exact.DoClash(a, b), DoCross(a, b)) << i;
  }
  // A flat triangle along the z axis with the middle corner (0, 0, 1). The first two others meet
  // it at the origin, which is a corner of neither. The third shares the stretch from z = 1 to 2,
  // whose ends are corners of both, and that is no clash.
  const Triangle needle{{{0, 0, -1}, {0, 0, 1}, {0, 0, 2}}};
  EXPECT_TRUE(exact.DoClash(needle, {{{-1, -1, 0}, {1, -1, 0}, {0, 1, 0}}}));
  EXPECT_TRUE(exact.DoClash(needle, {{{-1, 0, 0}, {1, 0, 0}, {2, 0, 0}}}));
  EXPECT_FALSE(exact.DoClash(needle, {{{0, 0, 2}, {1, 0, 0}, {0, 0, 1}}}));
}

TEST(CheckedEditor, CachedClashesStayRightThroughRefusedEdits) {
  using Impl = Public::Impl;
  Random random(3);
  Soup soup = Sphere({0, 0, 0}, 10, 4);
  for (QORMathPoint& p : soup.points) p += DrawVector(random, 3);
  Poly::CheckedEditor::MeshImpl editor(*MakeMesh(soup), QORGetDefaultTolerance(),
                                       QORPolyExactArithmetic::Floating);
  auto& index = editor.GetSpatialIndex();
  index.SetCachValidity(true);
  for (int step = 0; step < Cases(600); ++step) {
    const std::vector<TriangleHandle> triangles = editor.GetTriangles();
    Triple p;
    editor.GetTrianglePoints(triangles[random() % triangles.size()], p);
    Impl::OperationOptions options(true, step % 2 == 0, false);
    // This judge turns down merges and flips; steps that move a point do not use the options. Of
    // the merges, those at steps ending in 5 have the judge and those ending in 1 do not.
    if (step % 5 == 0) options.judge = [](auto, auto) { return false; };
    QORMathPoint position;
    editor.GetPointPosition(p[0], position);
    int count;
    if (step % 3 == 0)
      editor.SetPointPositionNotifyObservers(p[0], position + DrawVector(random, 3),
                                             step % 2 ? &count : nullptr);
    else if (step % 10 == 1 || step % 10 == 5)
      editor.MergePoints(p[0], p[1], options);
    else
      editor.FlipBar({p[0], p[1]}, options);
    // An edit can leave stale entries at triangles that it did not touch, so the whole mesh is
    // compared with a fresh search.
    for (const TriangleHandle triangle : editor.GetTriangles()) {
      Triangle positions;
      editor.GetTrianglePositions(triangle, positions);
      ASSERT_EQ(index.GetClashingTriangles(triangle), index.FindClashList(positions, triangle, false))
          << step;
    }
  }
}

/// The unit square as (1, 2, 3) and (1, 3, 4).
Soup Square() { return {{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{0, 1, 2}, {0, 2, 3}}}; }

TEST(CheckedEditor, FlipsFollowTheirRules) {
  const EditorPtr editor = MakeEditor(Square());
  EXPECT_EQ(List(*editor, &Public::GetBarIterator).size(), 5u);
  EXPECT_EQ(editor->FlipBar({1, 2}), E_FAIL);
  // The diagonal turns from 1-3 to 2-4; the next line names the new one with its ends swapped and
  // turns it back.
  EXPECT_EQ(editor->FlipBar({1, 3}), S_OK);
  EXPECT_EQ(editor->FlipBar({4, 2}), S_OK);
  // Seen from above, point 3 now lies on the same side of the line from 2 to 4 as point 1, since
  // 0.3 + 0.3 < 1.
  EXPECT_EQ(editor->SetPointPosition(3, {0.3, 0.3, 0.01}), S_OK);
  EXPECT_EQ(editor->FlipBar({1, 3}), E_FAIL) << "the new triangles would fold";

  Soup turned = Square();
  std::swap(turned.triangles[1][0], turned.triangles[1][1]);
  EXPECT_EQ(MakeEditor(turned)->FlipBar({1, 3}), E_FAIL);
  // In a tetrahedron all points are joined already, so the bar that a flip would make exists.
  EXPECT_EQ(MakeEditor(Tetrahedron({0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}))->FlipBar({1, 2}), E_FAIL);
}

TEST(CheckedEditor, AFlipMayUndoAFoldButNotMakeOne) {
  Soup dented = Square();
  dented.points[2] = {0.3, 0.3, 1e-4};
  // The same four points with the other diagonal: dented has 1-3 and lies open, folded has 2-4 and
  // one triangle turned over.
  Soup folded = dented;
  folded.triangles = {{0, 1, 3}, {1, 2, 3}};
  Public::Impl::OperationOptions options(true, true, /*folding=*/false);
  const auto flip = [&](const Soup& soup, const Bar& bar) {
    return Poly::CheckedEditor::MeshImpl(*MakeMesh(soup), QORGetDefaultTolerance(),
                                         QORPolyExactArithmetic::Floating)
        .FlipBar(bar, options);
  };
  EXPECT_EQ(flip(dented, {1, 3}), E_FAIL);
  EXPECT_EQ(flip(folded, {2, 4}), S_OK);
}

TEST(CheckedEditor, HandlesThatNameNothingFail) {
  const Soup cube = GridCube(2);
  const auto body = MakeBody(cube, SixFaces(cube, {1, 1, 1}));
  // The bad values include 0, since numbering starts at 1, and some with a small number in the low
  // 32 bits beneath a large one, which a look at the low half alone could let pass.
  for (const EditorPtr& editor : {MakeEditor(cube), MakeEditor(*body), MakeEditor(Soup())})
    for (const std::uint64_t bad : {0ull, 9999ull, 9999ull << 32 | 1, 9ull << 32 | 7, ~0ull}) {
      QORMathPoint positions[3];
      Point points[3] = {bad, 1, 2};
      TriangleHandle triangle;
      IteratorPtr<TriangleHandle> around;
      QORPolyCell* cell;
      QORPolyFace* face;
      int index;
      // The braces run all eleven calls before the first result is looked at. Point(bad) picks the
      // form of GetTriangleNeighbors that takes a point.
      for (const HRESULT result :
           {editor->AddTriangle(points, triangle), editor->RemoveTriangle(bad), editor->FlipBar({bad, 1}),
            editor->MergePoints(bad, 1), editor->MergePoints(1, bad), editor->SetPointPosition(bad, {}),
            editor->GetPointPosition(bad, positions[0]), editor->GetTrianglePoints(bad, points),
            editor->GetTrianglePositions(bad, positions), editor->GetTriangleNeighbors(Point(bad), around),
            editor->GetCellAndIndex(bad, cell, index)})
        EXPECT_EQ(result, E_FAIL) << bad;
      // Unlike the calls above, this one succeeds for a bad handle and answers with a null face.
      EXPECT_EQ(editor->GetFaceAndIndex(bad, face, index), S_OK);
      EXPECT_EQ(face, nullptr);
    }
}

TEST(CheckedEditor, AMeshThatGrowsFromNothingIsChecked) {
  const int length = 2 * Cases(2000);
  Soup strip;
  // The points zigzag between y = 0 and y = 1, so three in a row make a triangle of a flat strip.
  // The two added last lie below and above it and get the numbers length + 3 and length + 4.
  for (int i = 0; i < length + 2; ++i) strip.points.emplace_back(i, i % 2, 0);
  strip.points.insert(strip.points.end(), {{50.2, 0.5, -1}, {50.2, 0.5, 1}});
  const EditorPtr editor = MakeEditor(strip);
  Public::PositionOnTriangle closest;
  double distance;
  EXPECT_EQ(editor->GetAClosestPoint(QORMathPoint(), closest, distance), S_OK);
  EXPECT_EQ(distance, QORdoubleMax);

  TriangleHandle triangle;
  for (int i = 1; i <= length; ++i)
    ASSERT_EQ(editor->AddTriangle(Triple{i, i + 1, i + 2}.data(), triangle), S_OK);
  EXPECT_EQ(editor->AddTriangle(Triple{1, length + 3, length + 4}.data(), triangle), E_FAIL);
  EXPECT_EQ(editor->CheckValidity(), S_OK);
  // The lowest corner of this triangle is 2 above the strip, at (25, 0.5), which gives both the
  // distance and the position below.
  const QORMathPoint above[3] = {{20, 0.5, 3}, {25, 0.5, 2}, {20, 0.7, 4}};
  EXPECT_EQ(editor->GetAClosestPoint(above, closest, distance), S_OK);
  EXPECT_NEAR(distance, 2.0, 1e-12);
  EXPECT_LT(closest.position.DistanceTo({25, 0.5, 0}), 1e-12);
}

TEST(CheckedEditor, DuplicatePointsAndTrianglesGo) {
  Soup box = Box({0, 0, 0}, {1, 2, 3});
  const EditorPtr exploded = MakeEditor(Exploded(box));
  exploded->SetCachingStatus(false);
  // Without shared points, the 12 triangles of the box have 12 * 3 = 36 open bars.
  EXPECT_EQ(GetOpenBars(*exploded).size(), 36u);
  box.triangles.push_back({box.triangles[3][1], box.triangles[3][0], box.triangles[3][2]});
  const EditorPtr doubled = MakeEditor(box);
  for (Public* const editor : {exploded.get(), doubled.get()}) {
    ASSERT_EQ(editor->RemoveDuplicateMicroTopology(), S_OK);
    EXPECT_TRUE(IsManifold(ToSoup(*editor->GetBody())));
    EXPECT_TRUE(GetOpenBars(*editor).empty());
  }

  // The first two cancel each other as their points merge; the others still find together.
  Soup square = Square();
  square.triangles.insert(square.triangles.begin(), 2, {0, 1, 3});
  const EditorPtr editor = MakeEditor(Exploded(square));
  ASSERT_EQ(editor->RemoveDuplicateMicroTopology(), S_OK);
  EXPECT_EQ(GetOpenBars(*editor).size(), 4u);
}

TEST(CheckedEditor, TheCopyKeepsWhatJoinsFacesAndTellsItsOrigins) {
  struct Origins : QORPolyBodyUnaryObserver {
    void EndVertex(QORPolyVertex*, QORPolyCell* origin) override { cells.insert(origin); }
    void EndEdge(QORPolyEdge*, QORPolyCell* origin) override { cells.insert(origin); }
    void EndFace(QORPolyFace*, QORPolyCell* origin) override { cells.insert(origin); }
    std::set<QORPolyCell*> cells;
  };
  const auto body = MakeBody(Square(), {0, 1}, true);
  // The second pass sees the body after the MakeVolume that ends the first. Three edges are then
  // expected instead of one, and with 2 vertices and 2 faces 7 origins instead of 5.
  for (const std::size_t nbEdges : {1, 3}) {
    Origins origins;
    const EditorPtr editor = MakeEditor(*body, &origins);
    EXPECT_EQ(editor->GetBody()->GetEdges().size(), nbEdges);
    EXPECT_EQ(origins.cells.size(), 2 + nbEdges + 2);
    EXPECT_TRUE(origins.cells.contains(body->GetFace(2)));
    EXPECT_EQ(List(*editor, &Public::GetPointIterator).size(), 4u);
    EXPECT_EQ(editor->RemoveTriangle(editor->GetTriangle(*editor->GetBody()->GetFace(1), 1)), E_FAIL);
    body->MakeVolume();
  }
}

TEST(CheckedEditor, ASeamHoldsAndAWireFollowsItsVertex) {
  // A tube of one face: six columns of three points, and a seventh that lies on the first.
  Soup tube;
  for (int column = 0; column <= 6; ++column)
    for (int row = 0; row < 3; ++row) {
      const int p = static_cast<int>(tube.points.size());
      tube.points.emplace_back(std::cos(column % 6 * QORPI / 3), std::sin(column % 6 * QORPI / 3), row);
      if (column < 6 && row < 2)
        tube.triangles.insert(tube.triangles.end(), {{p, p + 3, p + 4}, {p, p + 4, p + 1}});
    }
  const auto body = MakeBody(tube);
  QORPolyFace* const face = body->GetFace(1);
  const auto makeLine = [&](int first) {
    const auto line =
        zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(face->GetSurface()));
    for (int row = 0; row < 3; ++row) line->AppendSurfaceVertex(first + row);
    return line;
  };
  QORPolyVertex *const bottom = body->MakeVertex(), *const top = body->MakeVertex();
  // The same edge enters the face twice, once along points 1 to 3 and once along 19 to 21; this is
  // what makes it a seam.
  ASSERT_EQ(
      body->FaceAddEdge(face, body->MakeFaceEdge(face, bottom, top, makeLine(1).get()), makeLine(19).get()),
      S_OK);
  const auto wire = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  for (const double x : {1, 2, 3}) wire->AppendVertex({x, 0, 2});
  body->MakeEdge(wire.get(), top, body->MakeVertex());

  const EditorPtr editor = MakeEditor(*body);
  const QORPolyBody& copy = *editor->GetBody();
  // The 21 points less 3 doubled on the seam are 18, and the wire adds 2 beyond its shared start.
  // Open are the 6 bars at either end of the tube.
  EXPECT_EQ(List(*editor, &Public::GetPointIterator).size(), 18u + 2);
  EXPECT_EQ(GetOpenBars(*editor).size(), 12u);
  // Vertex 20 is the second copy of 2, the middle of the seam, and 3 is its upper end, where the
  // wire starts.
  const Point middle = editor->GetPoint(*copy.GetFace(1), 20), end = editor->GetPoint(*copy.GetFace(1), 3);
  EXPECT_EQ(editor->FlipBar({middle, end}), E_FAIL);
  EXPECT_EQ(editor->MergePoints(end, middle), E_FAIL);
  EXPECT_EQ(editor->SetPointPosition(end, {1.1, 0, 2}), S_OK);
  // The middle may go into the end but not the reverse, as the end carries a vertex of the body.
  // The curve of the seam then has 2 points left.
  EXPECT_EQ(editor->MergePoints(middle, end), S_OK);
  EXPECT_EQ(Poly::GetCurve(copy.GetEdge(1))->GetNbVertices(), 2);
  QORMathPoint moved, kept;
  Poly::GetCurve(copy.GetEdge(2))->GetVertexPosition(1, moved);
  wire->GetVertexPosition(1, kept);
  EXPECT_EQ(moved.x, 1.1);
  EXPECT_EQ(kept.x, 1.0);

  EXPECT_EQ(QORPolyBodyFillHoles(*editor).FillAllHoles(nullptr), S_OK);
  EXPECT_TRUE(IsManifold(GetSoup(*editor)));
  EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(copy), S_OK);
}

TEST(CheckedEditor, QuestionsAboutNeighboursAndShapes) {
  const auto make = [](const Soup& soup) {
    return std::make_unique<Poly::CheckedEditor::MeshImpl>(*MakeMesh(soup), QORGetDefaultTolerance(),
                                                           QORPolyExactArithmetic::Floating);
  };
  const auto square = make(Square());
  std::size_t ends[2];
  EXPECT_EQ(square->GetCobarsSorted(7, ends),
            std::vector<Bar>({{1, 2}, {4, 1}, {2, 3}, {3, 4}, {3, 1}, {1, 3}}));
  // Entries 0 to 3 are the open sides, 4 and 5 the diagonal in both directions; ends holds where
  // the two groups stop.
  EXPECT_EQ(std::pair(ends[0], ends[1]), std::pair(std::size_t{4}, std::size_t{6}));
  EXPECT_EQ(square->GetCommonPointOfBars({1, 2}, {3, 2}), Point(2));
  EXPECT_EQ(square->EvaluateBarycentricCoordinate(1, {0.5, 0.25, 0.25}), QORMathPoint(0.5, 0.25, 0));
  EXPECT_EQ(square->GetFlipBarDeformation({1, 3}), 0.0);
  EXPECT_EQ(square->GetFlipBarDeformation({1, 2}), QORdoubleMax);
  EXPECT_EQ(square->GetMergePointsDeformation(1, 2), 1.0);

  const Soup grid = GridCube(4);
  const auto cube = make(grid);
  const auto at = [&](const QORMathPoint& p) {
    return Point(std::find(grid.points.begin(), grid.points.end(), p) - grid.points.begin() + 1);
  };
  // A point inside a flat side can slide to the edge of the cube without changing the shape;
  // taking the edge point inwards cuts the edge.
  EXPECT_EQ(cube->GetMergePointsDeformation(at({1, 1, 0}), at({0, 1, 0})), 0.0);
  EXPECT_GT(cube->GetMergePointsDeformation(at({0, 1, 0}), at({1, 1, 0})), 1.0);
  EXPECT_FALSE(cube->MergeChangesTopology({at({1, 1, 0}), at({0, 1, 0})}));
  std::set<TriangleHandle> region;
  // Spreads from triangle 1 over neighbours with the same normal, so it stops at the edges of the
  // cube: 4 * 4 squares of two triangles make 32.
  cube->RegionGrowTriangles(
      1, [&](auto from, auto to, int) { return cube->GetScaledNormal(from) == cube->GetScaledNormal(to); },
      region);
  EXPECT_EQ(region.size(), 32u);

  const Soup tube = Torus({}, 10, 1, 6, 3);
  int nbPinching = 0;
  // Around the tube lie six rings of three bars. Closing one bar of such a ring flattens it, so
  // these 18 would pinch the tube.
  for (const auto torus = make(tube); const Bar& bar : torus->GetBars())
    nbPinching += torus->MergeChangesTopology(bar);
  EXPECT_EQ(nbPinching, 6 * 3) << "the bars around the tube";
}

}  // namespace
}  // namespace test
