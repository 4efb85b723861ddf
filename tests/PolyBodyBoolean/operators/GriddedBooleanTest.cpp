/*
 * Runs the gridded boolean on boxes, sheets and random solids and holds the results against
 * volumes known beforehand, counts of faces and edges, winding numbers or a reference soup. Most
 * cases build operands as bodies, run one operation and measure the body that comes back. Where
 * the origin of a cell or the splitting of a face matters, an observer or listener collects what
 * the boolean reports during its run, and the test reads it afterwards. Such records hold plain
 * pointers to cells, so the bodies that own the cells have to stay alive until the checks are
 * done.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <numeric>

#include "BooleanJudge.h"
#include "Origins.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyGriddedBoolean.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyExactBoolean3D.h"
#include "RandomCases.h"

namespace {

using Body = zul::SharedPtr<QORPolyBody>;

Body BoxBody(const QORMathPoint& low, const QORMathPoint& high) {
  const test::Soup box = test::Box(low, high);
  return test::MakeBody(box, test::SidesOfBox(box));
}

// Takes ownership of the raw result. A run that succeeds without giving a body yields an empty one
// instead of null, so callers can measure or count at once; two boxes that lie apart have an
// intersection of volume 0 this way.
Body Combine(const Body& a, const Body& b, QORPolyBoolean::BooleanOperation operation,
             const QORMathTransformation* placement = nullptr, QORPolyBodyNaryObserver* observer = nullptr) {
  QORPolyBody* result = nullptr;
  EXPECT_EQ(QORPolyBodyGriddedBoolean(*a, nullptr, *b, placement).Run(operation, result, observer), S_OK);
  return result ? Body::Attach(result) : QORPolyBody::New();
}

double VolumeOf(const Body& body) { return test::Volume(test::ToSoup(*body)); }

TEST(GriddedBoolean, BoxesOnAGridGiveTheirVolumesAndCloseByTheirEdges) {
  test::Random random(3);
  for (int run = 0; run < test::Cases(200); ++run) {
    QORMathPoint low[2], high[2];
    double volumes[2] = {1, 1}, common = 1;
    for (int axis = 0; axis < 3; ++axis) {
      for (int k = 0; k < 2; ++k) {
        // Whole numbers from a small range make sides of the two boxes coincide often, and they
        // keep the expected volumes free of rounding.
        low[k][axis] = test::UniformInt(random, 0, 2);
        high[k][axis] = low[k][axis] + test::UniformInt(random, 1, 3);
        volumes[k] *= high[k][axis] - low[k][axis];
      }
      // The overlap on one axis: [0, 2] and [1, 4] share 2 - 1 = 1. Boxes that lie apart, such as
      // [0, 1] and [2, 3], would give -1, and two such axes would multiply to a positive volume,
      // hence the clamp to 0.
      common *= std::max(0.0, std::min(high[0][axis], high[1][axis]) - std::max(low[0][axis], low[1][axis]));
    }
    const auto make = [&](int k) {  // in three of four runs one of them, or both, are inside out
      const test::Soup box = test::Box(low[k], high[k]);
      // Bit k of run decides: run 1 turns the first box, run 2 the second, run 3 both. The
      // expected volumes take no notice of it, so the boolean has to treat a reversed box as the
      // same solid.
      return test::MakeBody((run >> k) % 2 ? test::Reversed(box) : box, test::SidesOfBox(box));
    };
    const Body a = make(0), b = make(1);
    // In the order of the operation codes 1 to 3: union, intersection, subtraction. Boxes [0, 2]
    // and [1, 4] on every axis have volumes 8 and 27 and share 1, which gives 34, 1 and 7.
    const double expected[] = {volumes[0] + volumes[1] - common, common, volumes[0] - common};
    for (int operation = 1; operation <= 3; ++operation) {
      const Body result = Combine(a, b, static_cast<QORPolyBoolean::BooleanOperation>(operation));
      ASSERT_NEAR(VolumeOf(result), expected[operation - 1], 1e-12) << run;
      // Boxes without common volume, or a first box inside the second, leave nothing that could be
      // closed.
      if (result->GetNbFaces() > 0) {
        ASSERT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*result), S_OK) << run << ' ' << operation;
      }
    }
  }
}

TEST(GriddedBoolean, UntouchedFacesAreCopiedAndACutFaceFallsIntoPieces) {
  struct Counter : QORPolyBodyNaryObserver {
    void UneditedSurface(QORPolyFace*, QORPolyFace*, QORPolyBody*, int, int orientation,
                         const QORMapOfIntToInt&) override {
      // The conditional yields the counter itself, so exactly one of the two goes up for each
      // surface that is taken over uncut.
      ++(orientation > 0 ? nbAsTheyWere : nbTurned);
    }
    int nbAsTheyWere = 0, nbTurned = 0;
  } counter;
  const Body block = BoxBody({0, 0, 0}, {4, 4, 4});
  const Body pocket =
      Combine(block, BoxBody({1, 1, 2}, {2, 3, 5}), QORPolyBoolean::eBooleanSubtraction, nullptr, &counter);
  // Six sides of the block, four walls and the bottom of the pocket. The 24 edges are the 12 of
  // the block, four around the opening, four upright ones and four around the bottom.
  EXPECT_EQ(pocket->GetNbFaces(), 11);
  EXPECT_EQ(pocket->GetNbEdges(), 24);
  // The top of the block is the only one of its sides that gets cut. Of the tool, only the side at
  // z = 2 lies wholly within the block; it becomes the bottom of the pocket and has to look the
  // other way.
  EXPECT_EQ(counter.nbAsTheyWere, 5);
  EXPECT_EQ(counter.nbTurned, 1);

  // Nine coefficients of the matrix, then three of the shift. The mirror takes the tool from x in
  // [-2, -1] to [1, 2] and turns its triangles inside out, which the boolean has to make up for.
  const double flipX[12] = {-1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0};
  const auto mirror = QORMathTransformation::FromCoefficients(flipX);
  const Body slot =
      Combine(block, BoxBody({-2, -1, 2}, {-1, 5, 5}), QORPolyBoolean::eBooleanSubtraction, &mirror);
  // The slot runs through the block along y and parts the top in two. That makes 7 pieces of the
  // block's sides, two walls and a floor. It removes 1 * 4 * 2 = 8 of 64, which leaves 56.
  EXPECT_EQ(slot->GetNbFaces(), 10);
  EXPECT_NEAR(VolumeOf(slot), 56, 1e-12);
}

TEST(GriddedBoolean, ASheetPartsASolidOnlyWhereItCutsRightThrough) {
  const Body block = BoxBody({0, 0, 0}, {4, 4, 4});
  // A sheet of size 9 at height 1 parts the block into 4 * 4 * 1 = 16 and 48. One of size 2 cannot
  // span a block that is 4 wide, and one at height 5 passes above it, so neither bounds a side.
  const struct {
    double size, height;     // of the sheet
    double behind, inFront;  // -1 for a failure
  } cases[] = {{9, 1, 16, 48}, {2, 1, -1, -1}, {9, 5, -1, -1}};
  for (const auto& [size, height, behind, inFront] : cases) {
    const Body sheet = test::MakeSheet(test::Square(size, height));
    // One object serves both operations, so the first run must leave nothing behind that changes
    // the second.
    QORPolyBodyGriddedBoolean boolean(*block, nullptr, *sheet, nullptr);
    boolean.SetSecondIsSheet(true);
    for (const auto& [operation, volume] :
         {std::pair(test::Intersection, behind), {test::Subtraction, inFront}}) {
      QORPolyBody* side = nullptr;
      EXPECT_EQ(boolean.Run(operation, side, nullptr), volume < 0 ? E_FAIL : S_OK) << size << ' ' << height;
      // A body handed out in spite of a failure would be compared with the volume -1 and so be
      // reported, and it would still be released.
      if (const Body result = Body::Attach(side)) {
        EXPECT_NEAR(VolumeOf(result), volume, 1e-12);
      }
    }
  }
}

/// Each operand has two volumes, and some are inside out.
TEST(GriddedBoolean, VolumesOfAUnionNameAllThatTheyHold) {
  struct : QORPolyBodyNaryObserver {
    void EndVolume(QORPolyVolume* volume, Origins origins) override {
      for (const QORPolyBodyOperandCell& origin : origins) told.emplace(volume, origin.cell);
    }
    // Pairs of a volume of the result and a volume of an operand that it holds. The set makes
    // repeated origins harmless.
    std::set<std::pair<const QORPolyCell*, const QORPolyCell*>> told;
  } observer;
  test::Random random(5);
  int nbUnited = 0;
  const int nbCases = test::Cases(100);
  for (int run = 0; run < nbCases; ++run) {
    std::vector<Body> bodies;
    std::vector<QORPolyBodyOperandInfo> operands;
    std::map<const QORPolyCell*, QORMathPoint> middles;  // of the operands' volumes
    for (int i = 0; i < 4; ++i) {
      Body boxes[2];
      for (const int k : {0, 1}) {
        QORMathPoint low, high;
        for (const int axis : {0, 1, 2}) {
          // The second box is shifted by 5 along x. The first ends at 3 + 2 = 5 at the latest, so
          // the two don't overlap and each operand keeps two volumes.
          low[axis] = test::Uniform(random, 0, 3) + 5 * k * (axis == 0);
          high[axis] = low[axis] + test::Uniform(random, 0.5, 2);
        }
        const test::Soup box = test::Box(low, high);
        boxes[k] = test::MakeBody(i == 2 ? test::Reversed(box) : box, test::SidesOfBox(box), true);
      }
      // The operands below hold plain pointers, so the vector of bodies has to own these until the
      // run and the checks are over.
      const Body both = bodies.emplace_back(Combine(boxes[0], boxes[1], test::Union));
      operands.push_back({both.get(), nullptr, i});
      for (const QORPolyVolume* volume : both->GetVolumes()) {
        const std::vector<QORMathPoint> points = test::ToSoup(*volume).points;
        // A box has eight corners, so an eighth of each adds up to its centre. With four corners
        // at x = 1 and four at x = 3, the sum is (4 + 12) / 8 = 2.
        for (const QORMathPoint& point : points) middles[volume] += point.ToVector() / 8;
      }
    }
    QORPolyBodyGriddedBoolean boolean(operands);
    boolean.ReplaceOverlay(/*withVolumes=*/true, /*refusesDoubt=*/true);
    // Volumes of an earlier run are gone and their addresses may come back, so old pairs could
    // pass for new ones.
    observer.told.clear();
    QORPolyBody* united = nullptr;
    const HRESULT code = boolean.Run(test::Union, united, &observer);
    // Attached before the code is looked at, so that the result is released on each way out of
    // this round.
    const Body result = Body::Attach(united);
    if (code == E_NOTIMPL) continue;  // nobody can tell where a volume without a face lies
    ASSERT_EQ(code, S_OK);
    ++nbUnited;
    // A union holds a connected operand volume either entirely or not at all, so the centre stands
    // for the whole box. The origins have to name the box exactly where the winding number says
    // that its centre is inside.
    for (const QORPolyVolume* volume : result->GetVolumes())
      for (const auto& [held, middle] : middles)
        ASSERT_EQ(observer.told.contains({volume, held}),
                  test::WindingNumber(test::ToSoup(*volume), middle) > 0.5)
            << run;
  }
  // Runs that are refused get skipped above, so without this bound the test would pass even if the
  // boolean refused everything.
  EXPECT_GT(nbUnited, nbCases / 2);
}

TEST(GriddedBoolean, TellsWhichFaceFallsIntoPieces) {
  struct Listener : QORPolyBodyGriddedBoolean::FaceSplitListener {
    void ReactToSplitFace(const QORIPolyMesh& mesh, int piece, std::span<const int> pieces) override {
      double area = 0;
      for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
        QORMathPoint a, b, c;
        mesh.GetTrianglePoints(triangle, a, b, c);
        // The array of pieces is indexed by the triangle number of the mesh. Half the length of
        // the cross product is the area of a triangle, and only those of the reported piece count.
        if (pieces[triangle] == piece) area += ((b - a) ^ (c - a)).Norm() / 2;
      }
      areas.push_back(area);
    }
    std::vector<double> areas;
  } listener;
  // The top of the block is cut into strips of width 1 and 2, and only one of them is told.
  const Body block = BoxBody({0, 0, 0}, {4, 4, 4}), tool = BoxBody({1, -1, 2}, {2, 5, 5});
  QORPolyBodyGriddedBoolean boolean(*block, nullptr, *tool, nullptr);
  boolean.SetFaceSplitListener(&listener);
  QORPolyBody* result = nullptr;
  ASSERT_EQ(boolean.Run(QORPolyBoolean::eBooleanSubtraction, result, nullptr), S_OK);
  result->Release();
  // The sides at y = 0 and y = 4 are cut as well, but each stays in one U-shaped piece. The top
  // alone falls apart, into strips of area 1 * 4 = 4 and 2 * 4 = 8, and one of these is reported.
  ASSERT_EQ(listener.areas.size(), 1u);
  EXPECT_TRUE(listener.areas[0] == 4 || listener.areas[0] == 8) << listener.areas[0];
}

/// Follows the faces of a chain back to those of the first body, and knows what became of the volumes.
struct Genealogy : QORPolyBodyNaryObserver {
  void EndFace(QORPolyFace* face, Origins origins) override {
    // Faces that come from a tool are not in the map and drop out here. Only descendants of the
    // first body are passed on, each with its root and not with its direct parent.
    if (const auto known = rootOfFace.find(origins[0].cell->CastToFace()); known != rootOfFace.end())
      next[face] = known->second;
  }
  void EndVolume(QORPolyVolume*, Origins origins) override { nbVolumeOrigins += origins.size(); }

  // The first map is read during a run while the second is filled. The caller has to move next
  // into rootOfFace between two runs, or the following step finds no parents.
  std::map<const QORPolyFace*, const QORPolyFace*> rootOfFace, next;
  std::size_t nbVolumeOrigins = 0;
};

TEST(GriddedBoolean, FacesInOnePlaneKeepTheirBorders) {
  // Each triangle of a box is a face, so that two of them lie in one plane on every side.
  for (int chain = 0; chain < test::Cases(20); ++chain) {
    test::Random random(chain);
    const test::Soup box = test::Box({-1, -1, -1}, {1, 1, 1});
    std::vector<int> faces(box.triangles.size());
    std::iota(faces.begin(), faces.end(), 0);
    const Body first = test::MakeBody(box, faces, true);
    Genealogy genealogy;
    for (QORPolyFace* face : first->GetFaces()) genealogy.rootOfFace[face] = face;
    // Keeps every body of the chain, since the maps use the addresses of their faces and the roots
    // are read up to the last step.
    std::vector<Body> bodies{first};
    for (int step = 0; step < 6; ++step) {
      const QORMathTransformation place = test::RandomMotion(random);
      const test::Soup tool =
          step % 2 ? test::Box({0.2, 0.1, -2}, {0.7, 0.9, 2}) : test::Sphere({0.8, 0.9, 1}, 0.6, 3);
      bodies.push_back(Combine(bodies.back(), test::MakeSolid(tool), QORPolyBoolean::eBooleanSubtraction,
                               &place, &genealogy));
      // Makes the faces of this step the parents for the next one and leaves next empty.
      genealogy.rootOfFace = std::exchange(genealogy.next, {});
      for (const auto& [face, root] : genealogy.rootOfFace) {
        QORMathPoint a, b, c;
        // Each root has a single triangle, numbered 1, because every triangle of the box was made
        // a face of its own.
        ASSERT_EQ(root->GetMesh()->GetTrianglePoints(1, a, b, c), S_OK);
        const double area = ((b - a) ^ (c - a)).Norm();
        // The triangles from p to the three sides add up to the whole one only if p lies in it.
        // For corners (0, 0), (2, 0) and (0, 2), doubled area 4, the point (0.5, 0.5) gives 1 + 2
        // + 1 = 4, but (2, 2) gives 12.
        for (const QORMathPoint& p : test::ToSoup(*face->GetMesh()).points)
          ASSERT_NEAR(((a - p) ^ (b - p)).Norm() + ((b - p) ^ (c - p)).Norm() + ((c - p) ^ (a - p)).Norm(),
                      area, 1e-12)
              << chain << ' ' << step;
      }
    }
    // Summed over the chain, so there is at least one origin per cut on average.
    EXPECT_GE(genealogy.nbVolumeOrigins, 6u);
  }
}

/// Such a cut leaves two pieces of a triangle: one that rounds to all of it, and a sliver.
TEST(GriddedBoolean, TakesCutsThatMissACornerByRoundingOnly) {
  test::Random random(1590);  // of some thousand, the one in which that happens
  // Draws a spot within the block of 4 by 3 by 2, around which the box that cuts the pocket is
  // placed.
  const QORMathTransformation place(
      QORMathVector(test::Uniform(random, 0, 4), test::Uniform(random, 0, 3), test::Uniform(random, 0, 2)));
  const auto pocketed = test::MakeMesh({});
  ASSERT_EQ(QORPolyExactBoolean3D().Run(test::Subtraction, *test::MakeMesh(test::Box({0, 0, 0}, {4, 3, 2})),
                                        nullptr,
                                        *test::MakeMesh(test::Moved(test::Box({-1, -1, -1}, {1, 1, 1}),
                                                                    place * test::RandomMotion(random))),
                                        nullptr, *pocketed, nullptr),
            S_OK);
  const test::Soup part = test::ToSoup(*pocketed);
  // So far from the origin the coordinates have fewer bits left for their fractions, which makes
  // the rounding coarser.
  const QORMathTransformation motion =
      QORMathTransformation(QORMathVector(100, 0, 0)) * test::RandomMotion(random);
  // Both operands are the same part, one of them shifted by 0.2, so that many of their triangles
  // run close to each other.
  const test::Soup a = test::Moved(part, motion),
                   b = test::Moved(part, motion * QORMathTransformation(QORMathVector(0, 0, 0.2)));
  std::vector<int> faces(part.triangles.size());  // a face for each triangle
  std::iota(faces.begin(), faces.end(), 0);
  EXPECT_TRUE(test::IsResultOf(*Combine(test::MakeBody(a, faces), test::MakeBody(b, faces), test::Union),
                               test::Union, a, b));
}

/// Where files of few digits hold flush boxes, they cross in needles. As these went, some opened over a
/// neighbour.
TEST(GriddedBoolean, TrianglesLieOnTheFacesFromWhichTheyCome) {
  for (const int seed : {404, 673}) {  // of some thousand, two in which that happens
    test::Random random(seed);
    const QORMathTransformation motion = test::RandomMotion(random);
    Body boxes[2];
    for (Body& body : boxes) {
      QORMathPoint low, high;
      for (int axis = 0; axis < 3; ++axis) {
        // Multiples of ten let the boxes share planes exactly, until the motion and the rounding
        // below disturb that.
        low[axis] = 10 * test::UniformInt(random, 0, 3);
        high[axis] = low[axis] + 10 * test::UniformInt(random, 1, 3);
      }
      test::Soup box = test::Moved(test::Box(low, high), motion);
      // Keeps four decimals, as such a file would: 12.345678 becomes 12.3457. Each coordinate
      // moves by up to 0.00005, so sides that were flush now cross at tiny angles.
      for (QORMathPoint& point : box.points)
        for (const int axis : {0, 1, 2}) point[axis] = std::round(1e4 * point[axis]) / 1e4;
      body = test::MakeBody(box, test::SidesOfBox(box), true);
    }
    for (const auto operation : test::AllOperations) {
      QORPolyBodyGriddedBoolean boolean(*boxes[0], nullptr, *boxes[1], nullptr);
      boolean.ReplaceOverlay(/*withVolumes=*/true, /*refusesDoubt=*/false);
      test::OriginRecorder origins(/*withGeometry=*/true);
      QORPolyBody* result = nullptr;
      ASSERT_EQ(boolean.Run(operation, result, &origins), S_OK);
      // The bound of 1e-3 is twenty times what the rounding can move a coordinate, so it forgives
      // the noise of the input but not a triangle that lies over a neighbouring face.
      EXPECT_TRUE(origins.AreTrueOf(*Body::Attach(result), 1e-3)) << seed << ' ' << operation;
    }
  }
}

TEST(GriddedBoolean, ReadsAnEditedResultAnew) {
  constexpr auto Subtraction = QORPolyBoolean::eBooleanSubtraction;
  const Body block = Combine(BoxBody({0, 0, 0}, {4, 4, 4}), BoxBody({1, 1, 2}, {2, 3, 5}), Subtraction);
  // A corner of the block goes through the pocket.
  Poly::SubstitutedFaces faces;
  // Collects the faces that were replaced; the same list is needed below to make the body
  // non-editable again.
  ASSERT_GE(Poly::SubstituteWithEditableGeometry(*block, &faces), S_OK);
  for (QORPolyVertex* const vertex : block->GetVertices()) {
    QORMathPoint position;
    ASSERT_EQ(Poly::GetPosition(vertex, position), S_OK);
    // The exact comparison works because the subtraction leaves this corner of the block
    // untouched.
    if (position == QORMathPoint(4, 4, 4)) {
      ASSERT_EQ(Poly::MovePoint(vertex, 1, {0.5, 2, 3}), S_OK);
    }
  }
  ASSERT_EQ(Poly::SubstituteWithNonEditableGeometry(*block, faces), S_OK);
  // Taken after the edit, so it serves as the reference for what the boolean has to read. Had it
  // kept anything of the block's earlier shape, the result would not match.
  const test::Soup edited = test::Welded(test::ToSoup(*block)), drill = test::Box({3, 1, -1}, {3.5, 2, 5});
  EXPECT_TRUE(
      test::IsResultOf(*Combine(block, test::MakeSolid(drill), Subtraction), Subtraction, edited, drill));
}

}  // namespace
