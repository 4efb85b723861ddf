/*
 * Runs the self-intersection check and the removal of intersecting triangles on generated bodies.
 * The first two tests spread a plain list of triangles over the faces of a body, run the operator,
 * map the body's triangles back to that list and compare them with a brute-force search. Faces and
 * triangles count from 1 in the body but from 0 in the list, so the mapping shifts by one. The
 * last test uses four triangles whose areas can be worked out by hand.
 */
#include "Part.h"
#include "QORIPolyCurveIterator.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyRemoveBestSetIntersectingTriangles.h"
#include "QORPolyBodySelfIntersector.h"
#include "QORPolyClashInterf.h"
#include "QORPolyInterferenceList.h"
#include "QORPolyInterferenceSelfClearanceObserver.h"

namespace {

using namespace self_check;

/// Two pairs of boxes, far apart, that cross at a corner each: what becomes of that as records.
TEST(SelfClash, MakesOneRecordForTheBodyOrOneForEachRegion) {
  // With x = 0 the two boxes span 0 to 2 and 1.5 to 3.5 on each axis, so they overlap in a cube of
  // side 0.5. The other pair starts at x = 10, well clear of 3.5, which gives exactly two separate
  // regions.
  std::vector<test::Soup> boxes;
  for (const double x : {0.0, 10.0})
    for (const double shift : {0.0, 1.5})
      boxes.push_back(test::Box({x + shift, shift, shift}, {x + shift + 2, shift + 2, shift + 2}));
  Random random(3);
  const Part part(test::Together(boxes), 5, random);
  std::set<int> involved;
  for (const auto& [s, t] : FindByBruteForce(part, 0).intersecting) involved.insert({s, t});

  const auto observer = zul::MakeShared<QORPolyInterferenceSelfClearanceObserver>(part.body.get());
  zul::SharedPtr<QORPolyInterferenceList> list;
  // Asking before any check has run is no error: the call succeeds and leaves the list null, so a
  // caller has to test the pointer and not just the result.
  EXPECT_EQ(observer->CreateInterferences(list, QORIPolyInterference::OnePerObjects, nullptr, 7), S_OK);
  EXPECT_EQ(list, nullptr) << "nothing was found yet";

  QORPolyBodySelfIntersector check(*part.body);
  check.RegisterObserver(observer.get());
  unsigned char intersects = 0;
  ASSERT_EQ(check.Check(intersects), S_OK);
  ASSERT_TRUE(intersects);
  // Counts the segments in the first record, which has index 1. It asks the observer for new
  // records on each call, so it reflects what the observer holds at that moment.
  const auto countSegments = [&] {
    zul::SharedPtr<QORPolyInterferenceList> records;
    observer->CreateInterferences(records, QORIPolyInterference::OnePerObjects, nullptr, 7);
    int count = 0;
    for (auto segment = static_cast<const QORPolyClashInterf&>(*(*records)[1]).GetSegmentIterator();
         !segment.End(); ++segment)
      ++count;
    return count;
  };
  const int nbSegments = countSegments();
  // The observer stays registered between the two checks. If it kept the pairs of the first one,
  // the segment count would grow here.
  ASSERT_EQ(check.Check(intersects), S_OK);
  EXPECT_EQ(countSegments(), nbSegments) << "a second check reports the same pairs";
  const QORMathTransformation position(QORMathVector(1, 2, 3));
  for (const auto& [level, nbRecords] : {std::pair(QORIPolyInterference::OnePerObjects, 1),
                                         std::pair(QORIPolyInterference::OnePerRegion, 2)}) {
    list.Reset();
    ASSERT_EQ(observer->CreateInterferences(list, level, &position, 7), S_OK);
    ASSERT_EQ(list->Size(), nbRecords);
    std::set<int> triangles;
    int nbCurves = 0;
    for (int i = 1; i <= nbRecords; ++i) {
      ASSERT_EQ((*list)[i]->GetInterferenceType(), QORIPolyInterference::Clash);
      const auto& clash = static_cast<const QORPolyClashInterf&>(*(*list)[i]);
      EXPECT_EQ(clash.GetFirstInterferingObjectId(), 7);
      EXPECT_EQ(clash.GetSecondInterferingObjectId(), 7);
      EXPECT_EQ(*clash.GetFirstPosition(), position);
      // A failed insert means that a triangle was listed twice, be it within one record or in two
      // regions. The set must therefore be filled without repeats, and it is emptied for each
      // level.
      for (QORMapOfBodyFaceToMesh::Iterator face(*clash.GetFirstInterferingTriangles()); !face.End(); ++face)
        for (const int triangle : QORIPolyMeshTriangleIterator(*face.GetMesh()))
          EXPECT_TRUE(triangles.insert(part.triangles[face.GetFace()->GetIndex() - 1][triangle - 1]).second);
      const auto curves = clash.GetIntersectionCurve();
      // Each pair of boxes crosses in one closed loop. Two curves are thus expected at both
      // levels: both in the single record, or one in each of the two.
      for (curves->Begin(); !curves->End(); ++*curves, ++nbCurves) EXPECT_TRUE(curves->Get()->IsClosed());
    }
    EXPECT_EQ(triangles, involved);
    EXPECT_EQ(nbCurves, 2);
  }
}

/// Which triangles have a corner on an edge of the body.
std::vector<bool> AreOnBorder(const Part& part) {
  // The key holds the two corners in ascending order, so triangles that run along a bar in
  // opposite directions end up in the same entry.
  std::map<std::pair<int, int>, std::vector<int>> facesOfBar;
  for (std::size_t t = 0; t < part.faceOf.size(); ++t)
    for (int i = 0; i < 3; ++i)
      facesOfBar[std::minmax(part.soup.triangles[t][i], part.soup.triangles[t][(i + 1) % 3])].push_back(
          part.faceOf[t]);
  std::set<int> points;
  // A bar lies inside a face only if exactly two triangles share it and both belong to that face.
  // Faces {0, 0} are inside; {0}, {0, 1} and {0, 0, 0} make both ends border points.
  for (const auto& [bar, faces] : facesOfBar)
    if (faces.size() != 2 || faces[0] != faces[1]) points.insert({bar.first, bar.second});
  std::vector<bool> result;
  for (const auto& corners : part.soup.triangles)
    result.push_back(std::ranges::any_of(corners, [&](int corner) { return points.contains(corner); }));
  return result;
}

TEST(SelfClash, RemovesTrianglesUntilNoFaceMeetsItself) {
  Random random(4);
  int nbRemoved = 0;
  for (int i = 0; i < test::Cases(20); ++i) {
    SCOPED_TRACE(i);
    test::Soup soup = test::Sheet(3, 3, 6, 6, 0, random);
    // Each coordinate moves on its own by a multiple of 1/1024, which bends the sheet enough for
    // triangles to run into each other.
    for (QORMathPoint& p : soup.points)
      for (double* x : {&p.x, &p.y, &p.z}) *x += test::UniformInt(random, 0, 1024) / 1024.0;
    const Part part(soup, 2, random);
    const Conflicts all = FindByBruteForce(part, 0.001);
    Pairs conflicts = all.intersecting;
    for (const auto& [pair, distance] : all.close) conflicts.insert(pair);
    // Only conflicts within one face count here, so pairs from two different faces are dropped
    // before the comparison.
    std::erase_if(conflicts, [&](const auto& c) { return part.faceOf[c.first] != part.faceOf[c.second]; });

    ASSERT_EQ(QORPolyBodyRemoveBestSetIntersectingTriangles(*part.body).Run(), S_OK);
    std::vector<bool> isThere, hadConflict(soup.triangles.size());
    for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
      const std::vector<int>& ofFace = part.triangles[part.faceOf[t]];
      // The number of a triangle in its mesh is its position in the list of its face plus one. It
      // still serves after the run, when IsTriangle tells whether that number is in use.
      const auto number = std::ranges::find(ofFace, static_cast<int>(t)) - ofFace.begin() + 1;
      isThere.push_back(
          part.body->GetFace(part.faceOf[t] + 1)->GetMesh()->IsTriangle(static_cast<int>(number)));
    }
    // A triangle on the border can go once another one has gone that it was in conflict with.
    std::vector<bool> isProtected = AreOnBorder(part);
    for (const auto& [s, t] : conflicts) {
      hadConflict[s] = hadConflict[t] = true;
      if (!isThere[s]) isProtected[t] = false;
      if (!isThere[t]) isProtected[s] = false;
    }
    // A conflict may outlive the run only if both triangles touch the border and neither has lost
    // a partner it was in conflict with.
    for (const auto& [s, t] : conflicts)
      EXPECT_TRUE(!isThere[s] || !isThere[t] || (isProtected[s] && isProtected[t]));
    for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
      EXPECT_TRUE(isThere[t] || (hadConflict[t] && !isProtected[t]));
      nbRemoved += !isThere[t];
    }
  }
  EXPECT_GT(nbRemoved, 0);
}

/// One triangle crosses three others. It goes when it is less than three times as large as each of them.
TEST(SelfClash, RemovesFirstWhatIsSmallAndInManyConflicts) {
  // The large triangle has an area of 21 * width / 2, the others 10 * 8.9 / 2 = 44.5 each. Width 1
  // gives 10.5, below 3 * 44.5 = 133.5, so it goes and three remain. Width 100 gives 1050, so it
  // stays alone. The three others lie in the parallel planes x = 0, 1 and 2 and never meet.
  for (const double width : {1.0, 100.0}) {
    test::Soup soup{{{-1, 0, 0}, {20, 0, 0}, {-1, width, 0}}, {{0, 1, 2}}};
    for (int i = 0; i < 3; ++i) {
      const int first = static_cast<int>(soup.points.size());
      for (const QORMathPoint& p : {QORMathPoint(i, 0.1, -5), QORMathPoint(i, 0.1, 5), QORMathPoint(i, 9, 5)})
        soup.points.push_back(p);
      soup.triangles.push_back({first, first + 1, first + 2});
    }
    const auto mesh = test::MakeMesh(soup);
    const auto body = QORPolyBody::New();
    body->MakeFace(mesh.get());
    ASSERT_EQ(QORPolyBodyRemoveBestSetIntersectingTriangles(*body).Run(), S_OK);
    EXPECT_EQ(mesh->IsTriangle(1), width == 100.0);
    EXPECT_EQ(mesh->GetNbTriangles(), width == 100.0 ? 1 : 3);

    mesh->Freeze();
    EXPECT_EQ(QORPolyBodyRemoveBestSetIntersectingTriangles(*body).Run(), S_OK) << "nothing left to do";
    // The new face made from the soup brings the conflicts back, so this time there is work to do
    // in a body that also holds the frozen mesh.
    const auto frozen = test::MakeBody(soup);
    frozen->MakeFace(mesh.get());  // which goes well after that
    EXPECT_TRUE(FAILED(QORPolyBodyRemoveBestSetIntersectingTriangles(*frozen).Run()));
  }
}

}  // namespace
