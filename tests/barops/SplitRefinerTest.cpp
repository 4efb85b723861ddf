/*
 * Splits bars that are too long and checks that the shape, the data at the vertices and the locks
 * outlast it. A Refiner takes either a length or a manager with a filter, and its run calls the
 * objects it was given: filter and manager choose the bar, the computer supplies the position and
 * layer data of the new vertex, and observers hear of a split before and after it. The tests put
 * their own versions of these in place. Runs change the body itself, so the state to compare with
 * is measured first.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <numbers>

#include "BarOpsSupport.h"
#include "QORPolyBodyBarVertexDataComputer.h"
#include "QORPolyBodyOptimizeTools.h"
#include "QORPolyBodySplitRefiner.h"
#include "QORPolyCellQueries.h"
#include "QORPolySurfaceVertexLine.h"

namespace {

using Refiner = QORPolyBodySplitRefiner;
using Bar_Data = Refiner::Bar_Data;
using test::Own;

/// Checks that bars come longest first, and that the new bars are those at the new vertex.
struct Listener final : Refiner::Observer {
  HRESULT PrepareToSplitBar(const Bar_Data& bar) override {
    // Equal lengths may follow each other. The infinite start lets the first bar pass, so a
    // listener is good for one run: the first bar of another would be compared with the last of
    // this one.
    EXPECT_LE(BarSquareLength(bar), lastSquare);
    lastSquare = BarSquareLength(bar);
    return S_OK;
  }
  HRESULT ReactToSplitBar(const Bar_Data& bar, const std::vector<Bar_Data*>& newBars) override {
    ++nbSplits;
    // The two parts of the bar, then one bar across each of the two triangles beside it. The
    // surface is closed, so there are always two.
    EXPECT_EQ(newBars.size(), 4u);
    EXPECT_TRUE(newBars[0]->cell == bar.cell && newBars[1]->cell == bar.cell);
    // Relies on PrepareToSplitBar having just stored the length of this same bar. The new vertex
    // lies on the old bar, so its two parts add up to that length.
    EXPECT_NEAR(std::sqrt(BarSquareLength(*newBars[0])) + std::sqrt(BarSquareLength(*newBars[1])),
                std::sqrt(lastSquare), 1e-12);
    return S_OK;
  }
  double lastSquare = INFINITY;
  int nbSplits = 0;
};

TEST(SplitRefiner, KeepsTheSurfaceAndLeavesNoLongerBar) {
  test::Random random(5);
  for (int round = 0; round < test::Cases(24); ++round) {
    // Rounds 0, 4, 8 take a ring, rounds 3, 7, 11 a ball with a seam and the others random
    // polyhedra. The flag of the refiner changes with a period of three, so it meets all these
    // kinds.
    const bool isRing = round % 4 == 0;
    const test::Soup soup = isRing ? test::Torus({}, 1, 0.3, 6, 4) : test::RandomPolyhedron(random, 2);
    const auto body = round % 4 == 3 ? test::MakeBallWithSeam(5, 4, round % 8 == 3)
                                     : test::MakeBody(soup, test::RandomFaces(soup, 1 + round % 7, random));
    const test::Soup before = test::ToSoup(*body);
    const double length = test::Uniform(random, 0.15, 0.5);
    Refiner refiner(length, round % 3 == 0, nullptr);
    const auto listener = zul::MakeShared<Listener>();
    const auto progress = zul::MakeShared<test::ProgressLog>();
    refiner.RegisterObserver(listener.get());
    refiner.SetProgressCallback(progress.get());
    ASSERT_EQ(refiner.Run(*body, nullptr), S_OK);

    const test::Soup after = test::ToSoup(*body);
    // The number is vertices minus edges plus triangles, which is 0 for a ring and 2 for a body
    // without holes.
    ASSERT_EQ(test::FindBrokenRuleOfSolid(*body, isRing ? 0 : 2), "");
    EXPECT_LE(test::LongestBar(after), length);
    EXPECT_NEAR(test::Area(after), test::Area(before), 1e-11);
    EXPECT_NEAR(test::Volume(after), test::Volume(before), 1e-11);
    // A split turns the two triangles at the bar into four.
    EXPECT_EQ(after.triangles.size(), before.triangles.size() + 2 * listener->nbSplits);
    EXPECT_TRUE(std::ranges::is_sorted(progress->percents) && progress->percents.back() == 100);
  }
}

TEST(SplitRefiner, DataFollowTheNewVertices) {
  // Data that are linear in the position have to stay so.
  const auto body = test::MakeBlock({5, 1, 1});
  // Interpolation between two ends reproduces a linear function, so the right value at a new
  // vertex follows from its position alone.
  const auto uvOf = [](const QORMathPoint& p) { return QORMathPoint2D(p.x + 2 * p.y, p.z - p.x); };
  QORMathPoint p;
  for (const QORPolyFace* const face : body->GetFaces()) {
    auto& mesh = static_cast<QORPolyMeshImpl&>(*face->GetMesh());
    mesh.AddVertexTextureCoordLayer();
    mesh.AddVertexNormalLayer();
    for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
      mesh.GetVertexPosition(vertex, p);
      mesh.GetVertexTextureCoordLayer()->Set(vertex, uvOf(p));
      // The centre (2, -1, -1) lies outside the block, so no vector has length zero. The normals
      // differ from corner to corner, and a plain mean of two would be shorter than 1, which the
      // check of the norm would notice.
      mesh.GetVertexNormalLayer()->Set(vertex, (p - QORMathPoint(2, -1, -1)).Normalized());
    }
  }
  for (const QORPolyEdge* const edge : body->GetEdges())
    for (const int vertex : {1, 2}) {
      QORIPolyCurve& curve = *edge->GetUses().back().curve;
      curve.GetVertexPosition(vertex, p);
      // Called for both ends, so the second call has to hand back the layer that the first one
      // made, or the value at vertex 1 would be lost.
      curve.AddVertexWLayer()->Set(vertex, p.x);
    }
  // Five equal pieces cannot begin with a cut in the middle, so the data have to be weighted by
  // the true ratio, and swapped ends would show.
  ASSERT_EQ(Refiner(1.0, false, nullptr).Run(*body), S_OK);

  for (const QORPolyFace* const face : body->GetFaces())
    for (const int vertex : QORIPolySurfaceVertexIterator(face->GetMesh())) {
      QORMathPoint2D uv;
      QORMathVector normal;
      face->GetMesh()->GetVertexPosition(vertex, p);
      face->GetMesh()->GetVertexTextureCoordLayer()->Get(vertex, uv);
      face->GetMesh()->GetVertexNormalLayer()->Get(vertex, normal);
      EXPECT_LT(uv.DistanceTo(uvOf(p)), 1e-12);
      EXPECT_NEAR(normal.Norm(), 1, 1e-12);
    }
  for (const QORPolyEdge* const edge : body->GetEdges()) {
    const QORIPolyCurve& curve = *edge->GetUses().back().curve;
    for (const int vertex : QORPolyCurveVertexIterator(curve)) {
      double w;
      curve.GetVertexPosition(vertex, p);
      curve.GetVertexWLayer()->Get(vertex, w);
      EXPECT_NEAR(w, p.x, 1e-12);
      EXPECT_NEAR(p.x, std::round(p.x), 1e-12);  // five equal pieces, where halving would make eight
    }
  }
}

TEST(SplitRefiner, AComputerPlacesTheVerticesAndSeamsKeepTheirSides) {
  struct OnSphere final : QORPolyBodyBarVertexDataComputer {
    HRESULT CalculatePoint(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                           const QORIPolySurfaceVertexPositionConstLayer& layer,
                           QORMathPoint& point) override {
      // The base class first puts the point on the straight bar. Dividing its distance from the
      // origin out then moves it to the unit sphere. The result of the base is dropped in favour
      // of `code`, through which the test makes the computer fail later.
      QORPolyBodyBarVertexDataComputer::CalculatePoint(bar, ratio, face, layer, point);
      point = QORMathPoint() + (point - QORMathPoint()).Normalized();
      return code;
    }
    HRESULT code = S_OK;
  };
  const auto body = test::MakeBallWithSeam(6, 5, true);
  const auto computer = zul::MakeShared<OnSphere>();
  ASSERT_EQ(Refiner(0.1, false, computer.get()).Run(*body), S_OK);
  ASSERT_EQ(test::FindBrokenRuleOfSolid(*body, 2), "");
  // Without the move to the sphere the volume would stay that of the coarse polyhedron.
  EXPECT_NEAR(test::Volume(test::ToSoup(*body)), 4 * std::numbers::pi / 3, 0.02);
  for (const int side : {0, 1}) {
    // The seam is used twice by the same face, with surface vertices of its own on each side.
    // Their u is 0 on one side and 1 on the other. Interpolating between equal values keeps them
    // exact, while a mix of the sides would give something in between.
    const auto& line = *QORPolySurfaceVertexLine::Cast(body->GetEdge(1)->GetUses()[side].curve.get());
    for (const int vertex : QORPolyCurveVertexIterator(line)) {
      QORMathPoint2D uv;
      body->GetFace(1)->GetMesh()->GetVertexUVLayer()->Get(line.GetSurfaceVertex(vertex), uv);
      EXPECT_EQ(uv.x, side);
    }
  }

  const int nbTriangles = Poly::GetNbFacets(*body);
  computer->code = E_UNEXPECTED;
  // The finer length leaves bars to split. The error has to come back unchanged, and before the
  // first split has touched the mesh.
  EXPECT_EQ(Refiner(0.05, true, computer.get()).Run(*body), E_UNEXPECTED);
  EXPECT_EQ(Poly::GetNbFacets(*body), nbTriangles);
}

/// A layer that only the client knows.
struct Heat final : QORIPolyLayer {
  QORPolyClassId GetClassId() const override { return QORPolyClassId("4865-6174"); }
  // Keyed by vertex number, and read with `at`, which throws if a new vertex was passed over.
  std::map<int, double> byVertex;
};

TEST(SplitRefiner, AComputerCarriesOnLayersOfItsOwn) {
  struct WithHeat final : QORPolyBodyBarVertexDataComputer {
    HRESULT CalculateData(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                          QORIPolyLayerIterator& layers, QORPolyBuckets<void*>& store) override {
      int a, b;
      EXPECT_EQ(bar.GetFaceVertexIdentifier(face, a, b), S_OK);
      // The store may still hold the value of an earlier vertex, and SetData reads index 0, so it
      // is emptied before the new value is appended.
      Clean(store);
      for (QORIPolyLayer& layer : layers)
        if (const auto* const heat = dynamic_cast<Heat*>(&layer))
          store.Append(new double(std::lerp(heat->byVertex.at(a), heat->byVertex.at(b), ratio)));
      return S_OK;
    }
    HRESULT SetData(QORIPolyLayerIterator& layers, int vertex, QORPolyBuckets<void*>& store) override {
      for (; !layers.End(); ++layers)
        if (auto* const heat = dynamic_cast<Heat*>(&*layers))
          heat->byVertex[vertex] = *static_cast<double*>(store[0]);
      return S_OK;
    }
    HRESULT Clean(QORPolyBuckets<void*>& store) override {
      // The store knows its entries as void*, so they must be cast back to the type they were made
      // with before they are deleted. Emptying it afterwards lets Clean be called again without
      // deleting twice.
      for (int i = 0; i < store.Size(); ++i) delete static_cast<double*>(store[i]);
      store.RemoveAll();
      return S_OK;
    }
  };
  const auto body = test::MakeBlock({5, 1, 1});
  QORMathPoint p;
  for (const QORPolyFace* const face : body->GetFaces()) {
    const auto heat = zul::MakeShared<Heat>();
    for (const int vertex : QORIPolySurfaceVertexIterator(face->GetMesh())) {
      face->GetMesh()->GetVertexPosition(vertex, p);
      heat->byVertex[vertex] = p.x - 3 * p.y;
    }
    face->GetMesh()->AddLayer(heat.get());
  }
  ASSERT_EQ(Refiner(1.0, false, zul::MakeShared<WithHeat>().get()).Run(*body), S_OK);
  for (const QORPolyFace* const face : body->GetFaces()) {
    const auto heat = face->GetMesh()->GetLayer(Heat().GetClassId());
    for (const int vertex : QORIPolySurfaceVertexIterator(face->GetMesh())) {
      face->GetMesh()->GetVertexPosition(vertex, p);
      // The cast relies on the class identifier belonging to Heat alone.
      EXPECT_NEAR(static_cast<const Heat&>(*heat).byVertex.at(vertex), p.x - 3 * p.y, 1e-12);
    }
  }
}

/// Each of these leaves long bars beside short ones, which has to end as well.
TEST(SplitRefiner, LocksHold) {
  const auto run = [](QORPolyBody& body, Refiner::Filter* filter, QORIPolyBodyBarCache* only = nullptr) {
    Refiner refiner(0.5, true, nullptr);
    refiner.AddFilter(Own(filter).get());
    EXPECT_EQ(refiner.Run(body, only), S_OK);
    EXPECT_EQ(test::FindBrokenRuleOfSolid(body, 2), "");
    return test::ToSoup(body);
  };
  const auto nbTrianglesOf = [](const QORPolyBody& body, int face) {
    return body.GetFace(face)->GetMesh()->GetNbTriangles();
  };
  // With true the given face is locked, with false all the others are. In the second case the
  // edges of face 1 belong to locked neighbours as well, so it can grow by splits inside it only.
  for (const bool lockGiven : {true, false}) {
    const auto body = test::MakeBlock({4, 4, 4});
    QORSetOfPtr faces;
    faces.Insert(body->GetFace(1));
    run(*body, Refiner::Filter::CreateFacesLockFilter(faces, lockGiven));
    for (int face = 1; face <= 6; ++face)
      EXPECT_EQ(nbTrianglesOf(*body, face) == 2, (face == 1) == lockGiven);
  }

  auto body = test::MakeBlock({4, 4, 4});
  // A frozen mesh acts as a lock without any filter, and its edges stay whole for the neighbours
  // too. Face 2 reaches the length all over, so it cannot share an edge with face 1.
  static_cast<QORPolyMeshImpl*>(body->GetFace(1)->GetMesh())->Freeze();
  run(*body, nullptr);
  EXPECT_EQ(nbTrianglesOf(*body, 1), 2);
  EXPECT_LE(test::LongestBar(test::ToSoup(*body->GetFace(2)->GetMesh())), 0.5);

  const test::Soup near =
      run(*test::MakeBlock({4, 4, 4}), Refiner::Filter::CreateSphereFilter(1, {0, 0, 0}, true));
  for (std::size_t t = 0; t < near.triangles.size(); ++t)
    if (near.Corner(t, 0).DistanceTo({}) < 1) {
      EXPECT_LE(near.Corner(t, 0).DistanceTo(near.Corner(t, 1)), 0.5);
    }
  // Far from the sphere a side of the block keeps its diagonal untouched, the root of 4 * 4 + 4 *
  // 4, so the comparison can be exact.
  EXPECT_EQ(test::LongestBar(near), std::sqrt(32));

  // The diagonals have right angles opposite, and corners of three neighbours at most.
  EXPECT_EQ(run(*test::MakeBlock({4, 4, 4}), Refiner::Filter::CreateAngleLockFilter(0.8)).triangles.size(),
            12u);
  // Halving a right angle gives pi / 4, about 0.785, which lies between the two limits tried.
  EXPECT_GT(run(*test::MakeBlock({4, 4, 4}), Refiner::Filter::CreateAngleLockFilter(0.78)).triangles.size(),
            12u);
  EXPECT_EQ(run(*test::MakeBlock({4, 4, 4}), Refiner::Filter::CreateValenceFilter(2)).triangles.size(), 12u);
  EXPECT_GT(run(*test::MakeBlock({4, 4, 4}), Refiner::Filter::CreateValenceFilter(3)).triangles.size(), 12u);

  for (const bool isLocked : {true, false}) {
    body = test::MakeBlock({4, 4, 4});
    const auto cache = Own(CreateBarBucketsQueueCache());
    // The lock is made while the cache is still empty, so it has to look into the cache during the
    // run to know the bar added below.
    Refiner::Filter* const lock = isLocked ? Refiner::Filter::CreateBarLockFilter(cache.get()) : nullptr;
    Bar_Data* const bar = cache->New();
    // Assigns the part that names the bar and leaves the rest of what New returned as it is.
    static_cast<QORPolyBodyBarLight&>(*bar) = {1, 2, body->GetEdge(1)};
    cache->Add(bar);
    run(*body, lock, cache.get());
    EXPECT_EQ(Poly::GetCurve(body->GetEdge(1))->GetNbVertices() == 2, isLocked);
    // Edge 2 is just as long but not in the cache, so it is left alone. The run must also leave
    // the cache of the caller with its one bar.
    EXPECT_EQ(Poly::GetCurve(body->GetEdge(2))->GetNbVertices(), 2);
    EXPECT_EQ(cache->Size(), 1);
  }
}

TEST(SplitRefiner, AManagerChoosesAndHearsOfTheNewVertex) {
  struct Thirds final : Refiner::BarDataManager {
    HRESULT ComputeData(Bar_Data& bar) override {
      // Edges get 9, the square of 3, and bars inside faces get 0. The lists expected below hold
      // edges alone, so a bar of value 0 is not split even where it is longer than the filter
      // allows.
      bar.data.value = bar.cell->CastToEdge() ? BarSquareLength(bar) : 0;
      return S_OK;
    }
    // Calls all bars equal, which leaves the choice to FindPriorityBar.
    int Compare(const Bar_Data*, const Bar_Data*) const override { return 0; }
    double ComputeBestSplitRatio(const Bar_Data&) override { return 1.0 / 3; }
    bool IsUpdateRequired() override { return true; }
    HRESULT UpdateActiveBar(const Bar_Data& bar, int vertex, QORIPolyBodyBarCache&) override {
      edges.push_back(bar.cell->GetIndex());
      // A third of 3 is 1, measured from the first end. The pieces of 1 and 2 are below 2.5, so no
      // edge comes up twice.
      EXPECT_NEAR(BarSquareLength({bar.first, vertex, bar.cell}), 1, 1e-12);
      return S_OK;
    }
    /// Of the bars that are equally great the last one in the queue, or else the first.
    Bar_Data* FindPriorityBar(QORPolyBodyBarQueue::Iterator greatest, Refiner::Filter& each) override {
      Bar_Data* const last = BarDataManager::FindPriorityBar(greatest, each);
      Bar_Data* chosen = last;
      // Walks back from the greatest bar while the values are equal. Get returns null before the
      // first bar, and that is tested before the value is read. The iterator is a copy, so the
      // caller's does not move.
      while (takesFirst && (--greatest).Get() && greatest.Get()->data.value == last->data.value)
        chosen = greatest.Get();
      return chosen;
    }
    bool takesFirst = false;
    std::vector<int> edges;
  };
  const auto manager = zul::MakeShared<Thirds>();
  const auto filter = Own(Refiner::Filter::CreateLengthFilter(2.5));
  ASSERT_EQ(Refiner(manager.get(), filter.get(), nullptr).Run(*test::MakeBlock({3, 3, 3})), S_OK);
  EXPECT_EQ(manager->edges, (std::vector{12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1}));
  manager->edges.clear();
  manager->takesFirst = true;
  ASSERT_EQ(Refiner(manager.get(), filter.get(), nullptr).Run(*test::MakeBlock({3, 3, 3})), S_OK);
  EXPECT_EQ(manager->edges, (std::vector{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}));

  const auto body = test::MakeBlock({3, 3, 3});
  ASSERT_EQ(Refiner(Own(Refiner::BarDataManager::CreateSplitMiddleDataManager()).get(), filter.get(), nullptr)
                .Run(*body),
            S_OK);
  // The 12 edges and 6 diagonals are split once each, and a split adds two triangles: 12 + 2 * 18
  // = 48.
  EXPECT_EQ(Poly::GetNbFacets(*body), 48);
}

TEST(SplitRefiner, BarsWithoutANumberBetweenTheirEndsStay) {
  // Doubles near 1e16 are 2 apart, so no number lies between the ends of the first bar. A middle
  // would fall on one of the ends and leave a bar as long as before, again and again. The bar
  // along y can still be split.
  const test::Soup farAway{{{1e16, 0, 0}, {1e16 + 2, 0, 0}, {1e16, 2, 0}}, {{0, 1, 2}}};
  const auto body = test::MakeBody(farAway, {0});
  EXPECT_EQ(Refiner(0.8, true, nullptr).Run(*body), S_OK);
  EXPECT_LT(Poly::GetNbFacets(*body), 10);
}

TEST(SplitRefiner, SaysThatNoFaceIsEditable) {
  const auto body = test::MakeBlock({4, 4, 4});
  for (const QORPolyFace* const face : body->GetFaces())
    static_cast<QORPolyMeshImpl*>(face->GetMesh())->Freeze();
  EXPECT_EQ(Refiner(1.0, true).Run(*body), S_FALSE);
  EXPECT_EQ(QORPolyBodyOptimizeTools::Optimizer(1.0, true).Run(*body), S_FALSE);
}

TEST(SplitRefiner, SenselessLengthsAreRefused) {
  const auto body = test::MakeBlock({1, 1, 1});
  // NaN fails every comparison, so a plain test for values up to zero would let it through.
  for (const double length : {0.0, -1.0, std::nan("")})
    EXPECT_EQ(Refiner(length, true, nullptr).Run(*body), E_INVALIDARG);
  // A length of 1e-5 would take more than 1e11 triangles. The square of 1e-300 underflows to 0, so
  // it needs care before it is used as a divisor or limit.
  for (const double length : {1e-5, 1e-300})
    EXPECT_EQ(Refiner(length, true, nullptr).Run(*body), E_OUTOFMEMORY);
  EXPECT_EQ(Refiner(nullptr, nullptr, nullptr).Run(*body), E_FAIL);
  // Holds for all the calls above: a refused run leaves the body untouched.
  EXPECT_EQ(Poly::GetNbFacets(*body), 12);
}

}  // namespace
