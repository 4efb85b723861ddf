/*
 * Drives triangle meshes through edits, copies, concurrent reads and refusals, and compares them
 * with plain models held in standard maps and sets. An observer rebuilds the triangles from events
 * alone, so the mesh, the model and the observer's record can be held against each other. Further
 * tests cover the neighbourhoods of vertices and bars, border loops, mirrored copies and parts
 * that refer to a parent mesh. Vertices, triangles and the places in the lists are numbered from
 * 1, and 0 stands for none.
 */
#include <gtest/gtest.h>

#include <climits>
#include <map>
#include <set>
#include <thread>

#include "ApartWatch.h"
#include "Bodies.h"
#include "Measures.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexFacetNeighborhood.h"
#include "QORPolyMeshCheckpoint.h"
#include "QORPolyMeshCopier.h"
#include "QORPolySubMesh.h"
#include "QORPolySurfaceBorderLoopsExtractor.h"
#include "QORPolySurfaceVertexVertexFacetIterator.h"

namespace {

using Corners = std::array<int, 3>;

// The corners start as zeros, so they are defined even if the mesh writes nothing.
Corners GetCorners(const QORIPolyMesh& mesh, int triangle) {
  Corners corners{};
  mesh.GetTriangle(triangle, corners.data());
  return corners;
}

std::vector<int> ToVector(const QORRawCollint& list) { return {list.begin(), list.end()}; }

/// Follows a mesh by its events alone.
struct Follower : QORIPolyMeshObserver {
  // Both are references: the mesh and the map belong to the test and have to outlive the follower,
  // which must be unregistered before it goes.
  const QORIPolyMesh& mesh;
  std::map<int, Corners>& triangles;
  Follower(const QORIPolyMesh& mesh_, std::map<int, Corners>& triangles_)
      : mesh(mesh_), triangles(triangles_) {}

  HRESULT ReactToAddTriangle(int a, int b, int c, int t) override {
    triangles[t] = {a, b, c};
    return S_OK;
  }
  // This event comes before the removal, so the mesh can still be asked for the corners and the
  // record checked against them.
  HRESULT PrepareToRemoveTriangle(int t) override {
    EXPECT_EQ(triangles.at(t), GetCorners(mesh, t));
    triangles.erase(t);
    return S_OK;
  }
  // Here the halves are already in the mesh under their new numbers and can be read from it.
  HRESULT ReactToSplitTriangle(int t, int t1, int t2) override {
    triangles.erase(t);
    triangles[t1] = GetCorners(mesh, t1);
    triangles[t2] = GetCorners(mesh, t2);
    return S_OK;
  }
  // The event has two forms. With a vertex given, that one takes the place of the replaced corner;
  // with 0, the corners have changed as a whole and are read anew.
  HRESULT ReactToUpdateTriangle(int t, int now, int vertex, int replaced) override {
    Corners corners = triangles.at(t);
    if (vertex)
      std::replace(corners.begin(), corners.end(), replaced, vertex);
    else
      corners = GetCorners(mesh, now);
    triangles[now] = corners;
    return S_OK;
  }
  // Both lists are indexed by old numbers and give the new ones. The result is gathered in a
  // second map, since writing in place could overwrite an entry that is still to be moved.
  HRESULT ReactToCompact(const QORRawCollint& vertices, const QORRawCollint& numbers) override {
    std::map<int, Corners> moved;
    for (const auto& [t, corners] : triangles)
      moved[numbers[t]] = {vertices[corners[0]], vertices[corners[1]], vertices[corners[2]]};
    triangles = moved;
    return S_OK;
  }
};

/// What is known of triangles goes with copies, and an edit of one of them does not reach the other. When a
/// mesh goes back to a checkpoint, the numbers that it has lost mean nothing any more.
TEST(Mesh, RemembersApartTrianglesUntilTheyChange) {
  const auto mesh = test::MakeMesh(test::Box({0, 0, 0}, {1, 1, 1}));
  // Taken before the copy is made, so that what is known has to travel with it.
  const ApartWatch watch(*mesh);
  const auto copy = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(mesh.get()));
  int number;
  copy->SplitBar(1, 2, number);
  EXPECT_EQ(watch.CountIn(*mesh), 12);
  // The box has 12 triangles, and two of them meet at the bar from 1 to 2. The split replaces
  // these two in the copy, which leaves 10.
  EXPECT_EQ(watch.CountIn(*copy), 10);
  {
    // At the end of the block the watch is destroyed first and the checkpoint after it, which
    // takes the added triangle back out of the mesh.
    const QORPolyMeshCheckpoint goesBack(*mesh, false);
    mesh->AddTriangle(1, 2, 7, number);
    const ApartWatch ofTheNewOne(*mesh);
  }
  // This triangle may get the number that was just lost, but must not inherit what was known of
  // its former holder.
  mesh->AddTriangle(1, 4, 7, number);
  EXPECT_FALSE(mesh->GetApartTriangles().Holds(number));
}

TEST(Mesh, IsFilledAtOnceOnlyWhenNewAndWithSoundTriangles) {
  const auto mesh = test::MakeMesh({});
  const std::vector<QORMathPoint> points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
  // In turn: a vertex beyond the highest, the number 0, and a corner used twice. The sound
  // triangle comes first, so a fill that stopped halfway would leave traces.
  for (const Corners& bad : {Corners{1, 2, 4}, {0, 1, 2}, {1, 2, 2}})
    EXPECT_EQ(mesh->Fill(points, {{1, 2, 3}, bad}), E_INVALIDARG);
  EXPECT_EQ(mesh->Fill({{0, 0, NAN}}, {}), E_INVALIDARG);
  std::map<int, Corners> followed;
  Follower follower(*mesh, followed);
  mesh->RegisterObserver(&follower);  // it has to hear of each triangle
  EXPECT_EQ(mesh->Fill(points, {{1, 2, 3}}), E_FAIL);
  mesh->UnregisterObserver(&follower);
  // None of the refused calls may have left a vertex behind, or the mesh would no longer count as
  // new for the next one.
  EXPECT_EQ(mesh->GetMaxVertexIndex(), 0);
  ASSERT_EQ(mesh->Fill(points, {{1, 2, 3}}), S_OK);
  EXPECT_EQ(mesh->GetNbVertices(), 3);
  EXPECT_EQ(mesh->GetNbTriangles(), 1);
  EXPECT_EQ(GetCorners(*mesh, 1), (Corners{1, 2, 3}));
  EXPECT_EQ(mesh->Fill(points, {{1, 2, 3}}), E_FAIL);
}

/// Random edits of all kinds; after them the mesh, its counts and its neighbourhoods are compared with plain
/// sets.
TEST(Mesh, KeepsNumbersAndNeighborhoodsThroughAnyEdit) {
  test::Random random(1);
  for (int round = 0; round < test::Cases(40); ++round) {
    const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(1, true));
    // The model is kept by the test's own rules, the other map by the follower. They are compared
    // only after the last edit of the round.
    std::map<int, Corners> expected, followed;
    std::set<int> vertices;
    Follower follower(*mesh, followed);
    mesh->RegisterObserver(&follower);
    // Draws reach one past the highest number, and triangles start at 0, so that edits are also
    // asked of elements that do not exist.
    const auto anyVertex = [&] { return test::UniformInt(random, 1, mesh->GetMaxVertexIndex() + 1); };
    const auto anyTriangle = [&] { return test::UniformInt(random, 0, mesh->GetMaxTriangleIndex() + 1); };
    const bool early = round % 2;  // neighbourhoods are built before the edits or after them
    QORRawCollint list;

    for (int step = 0; step < 800; ++step) {
      const int a = anyVertex(), b = anyVertex(), c = anyVertex(), t = anyTriangle();
      const bool distinct = a != b && b != c && c != a;
      const bool living = vertices.count(a) && vertices.count(b) && vertices.count(c);
      // Neither a valid number nor 0, so a refused AddTriangle has to write the 0 that is expected
      // below.
      int number = -1;
      const ApartWatch watch(*mesh);
      // The first 100 steps draw only 0 or 1 and so build the mesh up. Later the draw goes to 12,
      // where 1 to 6 fall to the default: triangles are tried in 6 of 13 draws, which makes up for
      // the edits that take them away.
      switch (test::UniformInt(random, 0, step < 100 ? 1 : 12)) {
        case 0:
          ASSERT_EQ(mesh->AddVertex({double(step), 0, 0}, number), S_OK);
          ASSERT_TRUE(vertices.insert(number).second);
          break;
        default:
          ASSERT_EQ(SUCCEEDED(mesh->AddTriangle(a, b, c, number)), distinct && living);
          ASSERT_EQ(number != 0, distinct && living);
          if (number) expected[number] = {a, b, c};
          break;
        case 7:
          ASSERT_EQ(SUCCEEDED(mesh->RemoveTriangle(t)), expected.erase(t) == 1);
          break;
        case 8:
          // Three of four such draws are dropped, because one vertex can take many triangles with
          // it.
          if (step % 4) break;
          ASSERT_EQ(SUCCEEDED(mesh->RemoveVertex(a)), vertices.erase(a) == 1);
          // A vertex does not go alone: the triangles that have it as a corner vanish too.
          std::erase_if(expected, [&](auto& e) { return std::count(e.second.begin(), e.second.end(), a); });
          break;
        case 9: {
          const int corners[3] = {a, b, c};
          const bool known = expected.count(t);
          ASSERT_EQ(SUCCEEDED(mesh->UpdateTriangle(t, corners)), known && distinct && living);
          if (known && distinct && living) expected[t] = {a, b, c};
          break;
        }
        case 10: {
          if (step % 4) break;
          const bool possible = a != b && vertices.count(a) && vertices.count(b);
          ASSERT_EQ(SUCCEEDED(mesh->MergeVertices(a, b)), possible);
          if (!possible) break;
          // Triangles with both vertices would lose their area and go; the others have b replaced
          // by a. The set of vertices stays as it is, since b lives on without triangles.
          for (auto entry = expected.begin(); entry != expected.end();) {
            Corners& corners = entry->second;
            const bool hasA = std::count(corners.begin(), corners.end(), a);
            const bool hasB = std::count(corners.begin(), corners.end(), b);
            std::replace(corners.begin(), corners.end(), b, a);
            entry = hasA && hasB ? expected.erase(entry) : std::next(entry);
          }
          break;
        }
        case 11: {
          std::vector<int> onBar;
          for (const auto& [triangle, corners] : expected)
            if (a != b && std::count(corners.begin(), corners.end(), a) &&
                std::count(corners.begin(), corners.end(), b))
              onBar.push_back(triangle);
          // Read before the split, because the numbers of the halves follow on from it.
          const int highest = mesh->GetMaxTriangleIndex();
          ASSERT_EQ(SUCCEEDED(mesh->SplitBar(a, b, number)), !onBar.empty());
          if (onBar.empty()) break;
          vertices.insert(number);
          int next = highest;
          // The map gives the triangles in rising order, and so must the mesh number their halves.
          // With 20 as the highest and triangles 3 and 8 on the bar, 3 becomes 21 and 22, and 8
          // becomes 23 and 24. The first half keeps a, the second keeps b.
          for (const int triangle : onBar) {
            Corners first = expected[triangle], second = first;
            std::replace(first.begin(), first.end(), b, number);
            std::replace(second.begin(), second.end(), a, number);
            expected.erase(triangle);
            expected[++next] = first;
            expected[++next] = second;
          }
          break;
        }
        case 12:
          ASSERT_EQ(SUCCEEDED(mesh->SetVertexPosition(a, {double(step), 1, 0})), vertices.count(a) == 1);
          break;
      }
      ASSERT_GE(watch.CountIn(*mesh), 0);
      // Has the neighbourhoods built now, so that the 700 edits that follow must keep them right.
      if (early && step == 100) mesh->GetTriangleNeighborsOfVertex(1, list);
    }
    // Rounds 3, 7, 11 and so on. They are odd, so their neighbourhoods were built early and have
    // to survive the renumbering as well.
    if (round % 4 == 3) {
      const ApartWatch watch(*mesh);
      ASSERT_EQ(mesh->Compact(), S_OK);
      ASSERT_GE(watch.CountIn(*mesh), 0);
      // Compacting drops vertices without triangles and closes the gaps in the old order: corners
      // 2, 5 and 9 become 1, 2 and 3. Triangles are renumbered in the same way below.
      std::map<int, int> newVertex;
      for (const auto& [t, corners] : expected)
        for (const int corner : corners) newVertex[corner] = 0;
      int count = 0;
      vertices.clear();
      for (auto& [old, now] : newVertex) vertices.insert(now = ++count);
      std::map<int, Corners> moved;
      for (const auto& [t, corners] : expected)
        moved.emplace(static_cast<int>(moved.size()) + 1,
                      Corners{newVertex[corners[0]], newVertex[corners[1]], newVertex[corners[2]]});
      expected = moved;
    }
    mesh->UnregisterObserver(&follower);

    std::map<int, Corners> met;
    for (const int t : QORIPolyMeshTriangleIterator(*mesh)) met[t] = GetCorners(*mesh, t);
    ASSERT_EQ(met, expected);
    ASSERT_EQ(followed, expected);
    ASSERT_EQ(mesh->GetNbTriangles(), static_cast<int>(expected.size()));
    ASSERT_EQ(mesh->GetNbVertices(), static_cast<int>(vertices.size()));

    std::map<int, std::set<int>> around;
    std::map<std::pair<int, int>, std::set<int>> onBar;
    for (const auto& [t, corners] : expected)
      for (int i = 0; i < 3; ++i) {
        around[corners[i]].insert(t);
        // The smaller end comes first in the key, so both directions of a bar lead to one entry.
        onBar[std::minmax(corners[i], corners[(i + 1) % 3])].insert(t);
      }
    const auto neighborhood = mesh->GetVertexFacetNeighborhood();
    // The range includes 0 and one past the highest number. Asking for these has to fail and leave
    // the list empty.
    for (int a = 0; a <= mesh->GetMaxVertexIndex() + 1; ++a) {
      ASSERT_EQ(SUCCEEDED(mesh->GetTriangleNeighborsOfVertex(a, list)), vertices.count(a) == 1);
      ASSERT_EQ(ToVector(list), std::vector<int>(around[a].begin(), around[a].end()));
      bool boundary = false;
      std::set<int> neighbors;
      for (int b = 1; b <= mesh->GetMaxVertexIndex(); ++b) {
        const std::set<int>& expectedOnBar = onBar[std::minmax(a, b)];
        if (!expectedOnBar.empty()) neighbors.insert(b);
        // A bar with a single triangle lies on the boundary, and a vertex does so as soon as one
        // of its bars does.
        boundary = boundary || expectedOnBar.size() == 1;
        mesh->GetTriangleNeighborsOfBar(a, b, list);
        ASSERT_EQ(ToVector(list), std::vector<int>(expectedOnBar.begin(), expectedOnBar.end()));
        ASSERT_EQ(neighborhood->IsBar(a, b), !expectedOnBar.empty());
        ASSERT_EQ(neighborhood->IsBoundaryBar(a, b), expectedOnBar.size() == 1);
        int count = 0;
        // The iterator has to meet the triangles in the order of the list, whose first item is at
        // 1 while the count starts at 0.
        for (QORPolySurfaceVertexVertexFacetIterator it(*mesh, *neighborhood, a, b); !it.End(); ++it, ++count)
          ASSERT_EQ(it.Get(), list[count + 1]);
        ASSERT_EQ(count, list.Size());
      }
      mesh->GetVertexNeighborsOfVertex(a, list);
      ASSERT_EQ(list.Size(), static_cast<int>(neighbors.size()));
      ASSERT_EQ(std::set<int>(list.begin(), list.end()), neighbors);
      ASSERT_EQ(neighborhood->IsBoundaryVertex(a), boundary);
    }
  }
}

TEST(Mesh, TellsManifoldVertices) {
  // Fans of triangles around vertex 1: (number of triangles, closed) each.
  const struct {
    std::vector<std::pair<int, bool>> fans;
    bool manifold;
  } cases[] = {{{}, false},
               {{{1, false}}, true},
               {{{4, false}}, true},
               {{{3, true}}, true},
               {{{2, true}}, true},
               {{{3, true}, {3, true}}, false},
               {{{3, true}, {2, false}}, false},
               {{{2, false}, {2, false}}, false}};
  // A vertex is manifold when its triangles form exactly one fan, open or closed. Without
  // triangles it is not, nor with two fans that meet only in the vertex.
  for (const auto& situation : cases) {
    const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
    int center, number;
    mesh->AddVertex({}, center);
    for (const auto& [count, closed] : situation.fans) {
      const int first = mesh->GetMaxVertexIndex() + 1;
      // An open fan needs one more outer vertex than it has triangles: 4 triangles take 5. A
      // closed fan of 3 takes 3, and its last triangle wraps round to the first of them.
      for (int i = 0; i < count + !closed; ++i) mesh->AddVertex({double(i), 1, 0}, number);
      for (int i = 0; i < count; ++i)
        mesh->AddTriangle(center, first + i, closed ? first + (i + 1) % count : first + i + 1, number);
    }
    EXPECT_EQ(mesh->GetVertexFacetNeighborhood()->IsVertexManifold(center), situation.manifold);
  }
}

TEST(Mesh, KnowsTheNeighborhoodsOfALargeMesh) {
  const auto mesh = test::MakeMesh(test::Sphere({}, 1, 100));
  // One entry more than there are vertices, since numbers start at 1 and entry 0 stays empty.
  std::vector<std::vector<int>> expected(mesh->GetMaxVertexIndex() + 1);
  for (const int triangle : QORIPolyMeshTriangleIterator(*mesh))
    for (const int corner : GetCorners(*mesh, triangle)) expected[corner].push_back(triangle);
  ASSERT_GT(mesh->GetNbTriangles(), 1 << 16);  // threads share the work then
  QORRawCollint around;
  for (const int vertex : QORIPolySurfaceVertexIterator(*mesh)) {
    mesh->GetTriangleNeighborsOfVertex(vertex, around);
    ASSERT_EQ(ToVector(around), expected[vertex]);
  }
}

/// Threads ask a fresh mesh at once, and share one iterator.
TEST(Mesh, IsReadByManyThreads) {
  const test::Soup soup = test::Sphere({}, 1, 20);
  for (int round = 0; round < test::Cases(50); ++round) {
    const auto mesh = test::MakeMesh(soup);
    // Leaves gaps at 1, 4, 7 and so on, which the shared iterator has to skip whichever thread
    // comes upon them.
    for (int t = 1; t <= mesh->GetMaxTriangleIndex(); t += 3) mesh->RemoveTriangle(t);
    mesh->Freeze();
    QORIPolyMeshTriangleIterator shared(*mesh);
    std::vector<std::vector<int>> taken(8);
    std::vector<std::thread> threads;
    // Each thread writes to a vector of its own, so only the mesh and the iterator are shared. The
    // vectors exist before the first thread starts and are not moved.
    for (auto& own : taken)
      threads.emplace_back([&] {
        QORRawCollint around;
        while (const int triangle = shared.NextTS()) {
          mesh->GetTriangleNeighborsOfVertex(GetCorners(*mesh, triangle)[0], around);
          // Locate gives 0 for an item that is not in the list. A triangle missing from the
          // neighbours of its own corner is left out here and noticed in the comparison at the
          // end.
          if (around.Locate(triangle)) own.push_back(triangle);
        }
      });
    for (auto& thread : threads) thread.join();
    std::vector<int> all;
    for (const auto& own : taken) all.insert(all.end(), own.begin(), own.end());
    // Which thread gets which triangle is open, so only the sorted whole can be compared. A
    // triangle handed out twice stays in it twice and is noticed.
    std::sort(all.begin(), all.end());
    std::vector<int> expected;
    for (const int triangle : QORIPolyMeshTriangleIterator(*mesh)) expected.push_back(triangle);
    ASSERT_EQ(all, expected);
    ASSERT_EQ(shared.NextTS(), 0);
  }
}

TEST(Mesh, RefusesBadElementsAndEditsWhenFrozen) {
  EXPECT_EQ(test::MakeMesh({}, true)->GetVertexNormalLayer()->Set(INT_MAX, {}), E_INVALIDARG);
  const auto mesh = test::MakeMesh(test::Box({0, 0, 0}, {1, 1, 1}));
  // Starts at something other than 0, to see that the refused call resets it.
  int number = 7;
  EXPECT_TRUE(FAILED(mesh->AddVertex({std::nan(""), 0, 0}, number)));
  EXPECT_EQ(number, 0);
  EXPECT_TRUE(FAILED(mesh->SetVertexPosition(1, {0, INFINITY, 0})));
  EXPECT_TRUE(FAILED(mesh->AddTriangle(1, 2, 2, number)));
  EXPECT_TRUE(FAILED(mesh->AddTriangle(1, 2, 9, number)));
  // A layer taken before growth knows the new vertex.
  const auto positions = mesh->GetVertexPositionConstLayer();
  ASSERT_EQ(mesh->AddVertex({5, 6, 7}, number), S_OK);
  QORMathPoint position;
  EXPECT_EQ(positions->Get(number, position), S_OK);
  EXPECT_EQ(position, QORMathPoint(5, 6, 7));

  // A walk ends where a mesh has become smaller meanwhile.
  const auto small = test::MakeMesh(test::Box({0, 0, 0}, {1, 1, 1}));
  for (const int triangle : QORIPolyMeshTriangleIterator(*small))
    EXPECT_TRUE(SUCCEEDED(small->RemoveTriangle(triangle)) && SUCCEEDED(small->Compact()));
  // Each pass removes one triangle and closes the gap, while the walk goes on to the next number.
  // After 6 passes 6 triangles are left, and number 7 no longer exists.
  EXPECT_EQ(small->GetNbTriangles(), 6);

  mesh->Freeze();
  const int corners[3] = {1, 2, 3};
  EXPECT_TRUE(FAILED(mesh->AddVertex({}, number)) && FAILED(mesh->AddTriangle(1, 2, 3, number)) &&
              FAILED(mesh->RemoveTriangle(1)) && FAILED(mesh->RemoveVertex(1)) &&
              FAILED(mesh->SetVertexPosition(1, {})) && FAILED(mesh->UpdateTriangle(1, corners)) &&
              FAILED(mesh->InvertTriangle(1)) && FAILED(mesh->SplitBar(1, 2, number)) &&
              FAILED(mesh->MergeVertices(1, 2)) && FAILED(mesh->Compact()));
  // The refused edits must not have done half their work either, so the unit box still has its
  // volume.
  EXPECT_DOUBLE_EQ(test::Volume(test::ToSoup(*mesh)), 1.0);
}

TEST(Mesh, CopierAppendsMovedAndMirroredSolids) {
  test::Random random(2);
  // The determinant is -2 * 3 * 1 = -6, so volumes grow sixfold and the solid is mirrored. The
  // copier has to turn the triangles round, or the copy would count as negative volume.
  const QORMathTransformation stretch(QORMath3x3Matrix({-2, 0, 0}, {0, 3, 0}, {0, 0, 1}), {5, 5, 5});
  ASSERT_TRUE(stretch.IsReflection());
  const test::Soup sphere = test::Sphere({}, 1, 4);
  const auto source = test::MakeMesh(sphere, true);
  for (const int v : QORIPolySurfaceVertexIterator(*source)) {  // normals of a sphere
    QORMathPoint p;
    source->GetVertexPosition(v, p);
    source->GetVertexNormalLayer()->Set(v, p.ToVector());
  }
  const auto target = test::MakeMesh(test::Box({10, 10, 10}, {11, 11, 11}), true);
  QORRawCollint vertices, triangles;
  ASSERT_EQ(QORPolyMeshCopier::Copy(*source, &stretch, *target, &vertices, &triangles), S_OK);
  EXPECT_NEAR(test::Volume(test::ToSoup(*target)), 1 + 6 * test::Volume(sphere), 1e-9);
  // The target's box has the triangles 1 to 12, so the copies follow from 13 on in the order of
  // the source.
  for (int t = 1; t <= triangles.Size(); ++t) EXPECT_EQ(triangles[t], 12 + t);
  for (int v = 1; v <= vertices.Size(); ++v) {
    // The gradient of the ellipsoid's equation.
    QORMathPoint p;
    QORMathVector normal;
    target->GetVertexPosition(vertices[v], p);
    target->GetVertexNormalLayer()->Get(vertices[v], normal);
    // Taken back to the centre, the copy satisfies x²/4 + y²/9 + z² = 1. Half the gradient is
    // (x/4, y/9, z), which has the direction of the normal.
    const QORMathVector q = p - QORMathPoint(5, 5, 5);
    EXPECT_LT((normal - QORMathVector(q.x / 4, q.y / 9, q.z).Normalized()).Norm(), 1e-12);
  }
}

/// A sheet of squares with some taken out: the loops have to use each border bar once, and none touches
/// itself.
TEST(Mesh, BorderLoopsComeOutApart) {
  test::Random random(3);
  const int n = 8;
  for (int round = 0; round < test::Cases(400); ++round) {
    const auto mesh = test::MakeMesh(test::Sheet(1, 1, n, n, 0, random));
    // The triangles t and t + 1 make up one square and go together; about one square in four is
    // taken.
    for (int t = 1; t <= 2 * n * n; t += 2)
      if (test::UniformInt(random, 0, 3) == 0) mesh->RemoveTriangle(t), mesh->RemoveTriangle(t + 1);
    std::set<std::pair<int, int>> border;
    // Neighbours pass their common bar in opposite directions, so the second one strikes out what
    // the first one entered. What stays are the border bars, in the direction of their triangle.
    for (const int t : QORIPolyMeshTriangleIterator(*mesh)) {
      const Corners corners = GetCorners(*mesh, t);
      for (int i = 0; i < 3; ++i)
        if (!border.erase({corners[(i + 1) % 3], corners[i]}))
          border.insert({corners[i], corners[(i + 1) % 3]});
    }
    QORPolySurfaceBorderLoopsExtractor extractor(*mesh);
    ASSERT_EQ(extractor.Run(), S_OK);
    std::map<int, int> passes;
    for (const QORRawCollint& loop : extractor.GetLoops()) {
      // A loop that touched itself would have a vertex twice, and the set would be smaller than
      // the loop.
      EXPECT_EQ(std::set<int>(loop.begin(), loop.end()).size(), static_cast<std::size_t>(loop.Size()));
      for (int i = 1; i <= loop.Size(); ++i) {
        // Wraps round in a list that starts at 1: in a loop of 4, the item after 4 is 4 % 4 + 1 =
        // 1. Erasing gives 0 for a bar that is used twice or is no border.
        EXPECT_EQ(border.erase({loop[i], loop[i % loop.Size() + 1]}), 1u);
        ++passes[loop[i]];
      }
    }
    EXPECT_TRUE(border.empty());
    // Where two holes meet at a corner, the vertex lies on several loops, and the extractor has to
    // count each pass.
    for (const auto& [vertex, count] : passes) EXPECT_EQ(extractor.GetNbPasses(vertex), count);
  }
}

TEST(Mesh, PartKeepsTheParentsNumbers) {
  const auto parent = test::MakeMesh(test::Box({0, 0, 0}, {1, 1, 1}));
  const auto part = zul::SharedPtr<QORPolySubMesh>::Attach(QORPolySubMesh::New(parent.get()));
  // Triangle 5 is added twice and may count only once. Triangle 9 is removed from the parent
  // afterwards and has to vanish from the part as well.
  for (const int t : {5, 2, 9, 5}) part->AddParentTriangle(t);
  parent->RemoveTriangle(9);
  std::vector<int> met;
  std::set<int> corners, vertices;
  for (const int t : QORIPolyMeshTriangleIterator(*part)) {
    met.push_back(t);
    for (const int corner : GetCorners(*parent, t)) corners.insert(corner);
  }
  EXPECT_EQ(met, (std::vector<int>{2, 5}));
  EXPECT_EQ(part->GetNbTriangles(), 2);
  for (const int v : corners) {
    QORRawCollint all, own;
    parent->GetTriangleNeighborsOfVertex(v, all);
    part->GetTriangleNeighborsOfVertex(v, own);
    // Of the parent's triangles around the vertex, the part may give only 2 and 5, and each of
    // them only where it touches the vertex.
    EXPECT_EQ(own.Size(), (all.Locate(2) != 0) + (all.Locate(5) != 0));
  }
  EXPECT_TRUE(FAILED(part->InvertTriangle(1)));
}

}  // namespace
