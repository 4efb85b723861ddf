// What callers of QORPolyBodyBoolean rely on besides the shape: frames, filiation, failures, threads, routes.
#include <map>
#include <set>

#include "BooleanJudge.h"
#include "Holes.h"
#include "PolyThreadLimit.h"
#include "Progress.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyCellQueries.h"
#include "QORPolyLine.h"
#include "QORPolyMeshQueries.h"
#include "QORPolyPoint.h"
#include "QORProgressCallback.h"
#include "QORSoftwareConfiguration.h"

namespace {

using namespace test;

// The cubes overlap in [1,4] x [2,4] x [3,4], so each has exactly one corner inside the other. No
// face of one is coplanar with a face of the other, which keeps the expected counts simple.
const Soup FirstCube = Box({0, 0, 0}, {4, 4, 4}), SecondCube = Box({1, 2, 3}, {5, 6, 7});

// Runs one operation and hands back both the code and an owned body. `made` starts as null, so a
// run that sets nothing leaves `result` empty, and a body from an earlier call cannot be mistaken
// for the new one.
HRESULT Combine(QORPolyBodyBoolean&& boolean, const QORPolyBody& a, const QORPolyBody& b, Operation operation,
                BodyPtr& result, QORPolyBodyNaryObserver* observer = nullptr) {
  QORPolyBody* made = nullptr;
  const HRESULT code = boolean.Run(a, nullptr, b, nullptr, operation, made, observer);
  result = BodyPtr::Attach(made);
  return code;
}

/// Keeps all that it hears since the last `Begins`.
struct Recorder : QORPolyBodyNaryObserver {
  struct Parent {
    int triangle;
    QORPolyFace* face;
    int faceTriangle;
  };

  // Geometry events are requested because `parents` and `unedited` are filled from the callbacks
  // about triangles and unedited cells.
  bool RequestGeometryEvents() const override { return true; }
  // `calls` is not cleared here, unlike the maps. Several attempts therefore show up as several
  // groups of letters, while the origins are those of the last attempt alone.
  void Begins(Operands) override {
    calls += 'B';
    origins.clear();
    parents.clear();
    unedited.clear();
  }
  // Only the address is kept, so the transformation must still exist when a test reads `frame`
  // after the call.
  void Result(QORPolyBody*, const QORMathTransformation* transformation) override {
    calls += 'R';
    frame = transformation;
  }
  // A failure adds 'f' and a success 'E'. One smooth run thus reads "BRE", and an attempt that
  // fails before it has a result reads "Bf".
  void Ends(HRESULT code) override { calls += FAILED(code) ? 'f' : 'E'; }
  // The result face is not known yet at this point: `face` is the one the triangle comes from. The
  // entries wait in `pending` until `EndFace` names the result face they belong to.
  void AddTriangle(int triangle, QORPolyFace* face, int faceTriangle) override {
    pending.push_back({triangle, face, faceTriangle});
  }
  void EndVertex(QORPolyVertex* cell, Origins from) override { Note(cell, from); }
  void EndEdge(QORPolyEdge* cell, Origins from) override { Note(cell, from); }
  // Takes all triangles gathered since the previous face and empties `pending` in the same step,
  // so that the next face starts with none.
  void EndFace(QORPolyFace* cell, Origins from) override {
    Note(cell, from);
    parents[cell] = std::exchange(pending, {});
  }
  void EndVolume(QORPolyVolume* cell, Origins from) override { Note(cell, from); }
  // The origin is stored, not the cell of the result. The set therefore holds cells of the
  // operands, and an origin that is reported twice counts once.
  void UneditedSurface(QORPolyFace*, QORPolyFace* origin, QORPolyBody*, int, int,
                       const QORMapOfIntToInt&) override {
    unedited.insert(origin);
  }
  void UneditedCurves(QORPolyEdge*, QORPolyEdge* origin, QORPolyBody*, int, int) override {
    unedited.insert(origin);
  }
  void UneditedPoints(QORPolyVertex*, QORPolyVertex* origin, QORPolyBody*, int) override {
    unedited.insert(origin);
  }
  // The insertion fails if the cell has been noted since the last `Begins`, so this also checks
  // that no cell is reported twice. The origins are copied into a vector to be read after the
  // callback has returned.
  void Note(const QORPolyCell* cell, Origins from) {
    EXPECT_TRUE(origins.emplace(cell, std::vector(from.begin(), from.end())).second);
  }

  std::string calls;
  const QORMathTransformation* frame = nullptr;
  std::map<const QORPolyCell*, std::vector<QORPolyBodyOperandCell>> origins;
  std::map<const QORPolyFace*, std::vector<Parent>> parents;
  std::set<const QORPolyCell*> unedited;
  std::vector<Parent> pending;
};

// Compares the areas of the three triangles that p forms with the sides to the area of the whole.
// They add up to it only if p lies in the triangle; outside it or off its plane the sum is larger.
// For corners (0,0), (1,0), (0,1) the doubled area is 1: the middle gives 1/3 + 1/3 + 1/3, but the
// point (1,1) gives 1 + 1 + 1. The relative slack of 1e-10 absorbs rounding.
bool LiesIn(const QORMathPoint& p, const QORIPolyMesh& mesh, int triangle) {
  QORMathPoint a, b, c;
  if (FAILED(mesh.GetTrianglePoints(triangle, a, b, c))) return false;
  const auto area = [](const QORMathPoint& u, const QORMathPoint& v, const QORMathPoint& w) {
    return ((v - u) ^ (w - u)).Norm();
  };
  return area(p, a, b) + area(p, b, c) + area(p, c, a) <= area(a, b, c) * (1 + 1e-10);
}

TEST(BodyBoolean, EveryCellAndTriangleNamesItsOrigin) {
  // The first four rounds use boxes that share the plane z = 0, with the second 2, 3, 4 and 5
  // high. In the third round the tops coincide as well, at z = 4. Later rounds use random
  // polyhedra.
  for (int i = 0; i < 4 + Cases(4); ++i) {
    Random random(i);
    const BodyPtr operands[] = {
        MakeSolid(i < 4 ? FirstCube : RandomPolyhedron(random, 3)),
        MakeSolid(i < 4 ? Box({1, 2, 0}, {5, 6, 2.0 + i}) : RandomPolyhedron(random, 3))};
    // After an edit, their triangles do not count from 1 without a gap.
    for (const BodyPtr& operand : operands)
      for (const QORPolyFace* face : operand->GetFaces()) {
        // Replaces triangle 1 by a copy with the same corners, so the shape stays while the
        // numbers change. The copy is added before the removal, while number 1 is still taken, so
        // it has to get another number.
        auto& mesh = *QORPolyMeshImpl::Cast(face->GetSurface());
        int corners[3], triangle;
        ASSERT_EQ(mesh.GetTriangle(1, corners), S_OK);
        ASSERT_EQ(mesh.AddTriangle(corners[0], corners[1], corners[2], triangle), S_OK);
        ASSERT_EQ(mesh.RemoveTriangle(1), S_OK);
      }
    constexpr Road Roads[] = {Road::Passes, Road::Exact, Road::WithoutOverlay};
    const Road road = Roads[i % 3];
    BooleanRun run(road, *operands[0], *operands[1]);
    for (const Operation operation : AllOperations) {
      Recorder recorder;
      const BodyPtr result = run(operation, &recorder);
      // One attempt must be enough on each of these roads. A failed try followed by a second one
      // would add a further 'B'.
      EXPECT_EQ(recorder.calls, "BRE");
      EXPECT_EQ(result->GetAttributes()->dimensions[2], false);
      // Since `Note` refuses duplicates, equal counts mean that no cell of the result was left
      // out.
      EXPECT_EQ(std::ssize(recorder.origins), result->GetNbVertices() + result->GetNbEdges() +
                                                  result->GetNbFaces() + result->GetNbVolumes());
      for (const auto& [cell, origins] : recorder.origins) {
        EXPECT_FALSE(origins.empty());
        for (const QORPolyBodyOperandCell& origin : origins) {
          // The tags here are 0 and 1 in the order of the operands, which is why they can serve as
          // an index.
          EXPECT_EQ(origin.body, operands[origin.tag].get());
          EXPECT_EQ(origin.cell->GetBody(), origin.body);
          // A cell can come from one of higher dimension, such as a vertex where an edge pierces a
          // face, but not from one of lower dimension.
          EXPECT_GE(origin.cell->GetDimension(), cell->GetDimension());
        }
      }
      for (const QORPolyFace* face : result->GetFaces()) {
        const QORPolyBodyOperandCell origin = recorder.origins[face].at(0);
        // Subtraction uses the surface of the second operand as the wall of what was cut away, so
        // its faces appear turned round. In all other cases they keep their orientation.
        EXPECT_EQ(origin.orientation, operation == Subtraction && origin.tag == 1 ? -1 : 1);
        ASSERT_EQ(std::ssize(recorder.parents[face]), face->GetMesh()->GetNbTriangles());
        // A triangle is convex, so if its three corners lie in the parent triangle, all of it
        // does. The parent must also belong to the first origin that was reported for the face.
        for (const Recorder::Parent& parent : recorder.parents[face]) {
          QORMathPoint corners[3];
          ASSERT_EQ(face->GetMesh()->GetTrianglePoints(parent.triangle, corners[0], corners[1], corners[2]),
                    S_OK);
          ASSERT_EQ(parent.face, origin.cell);
          // Without an overlay a triangle can stand for several in one plane. It names the one in its middle.
          if (road == Road::WithoutOverlay)
            std::ranges::fill(
                corners, corners[0] + ((corners[1] - corners[0]) + (corners[2] - corners[0])) * (1.0 / 3));
          for (const QORMathPoint& p : corners)
            ASSERT_TRUE(LiesIn(p, *parent.face->GetMesh(), parent.faceTriangle)) << i;
        }
      }
    }
  }
}

TEST(BodyBoolean, TellsWhichCellsAreUnedited) {
  const QORMathTransformation place(0.5, QORMathLine({1, 2, 3}, QORMathVector(1, 1, 0))),
      away(QORMathVector(1, 2, 3));
  const BodyPtr cube = MakeSolid(FirstCube);
  // Each row gives the second operand, the two placements and the number of distinct operand cells
  // that should stay unedited. A whole cube has 8 vertices, 12 edges and 6 faces; without the
  // cells at one corner 7, 9 and 3 remain. An empty `places` means two null pointers. In the row
  // with `away`, the shift by (1, 2, 3) puts the first cube exactly where `SecondCube` is. The
  // ball has radius 2.5: the faces of the cube are 2 from its center, the edges about 2.83.
  const struct {
    BodyPtr second;
    const QORMathTransformation* places[2];
    Operation operation;
    int vertices, edges, faces;
  } runs[] = {
      // Each cube loses a corner, and with it parts of three edges and three faces.
      {MakeSolid(SecondCube), {}, Union, 2 * 7, 2 * 9, 2 * 3},
      {MakeSolid(SecondCube), {&place, &place}, Union, 2 * 7, 2 * 9, 2 * 3},
      // What has moved is edited, even if it is the same body.
      {MakeSolid(SecondCube), {&place, nullptr}, Union, 7, 9, 3},
      {cube, {nullptr, &away}, Union, 7, 9, 3},
      // The ball comes out of all faces, but does not reach the edges.
      {MakeBody(Sphere({2, 2, 2}, 2.5, 4)), {}, Union, 8, 12, 0},
  };
  for (const auto& run : runs) {
    SCOPED_TRACE(&run - runs);
    Recorder recorder;
    QORPolyBody* result = nullptr;
    ASSERT_EQ(QORPolyBodyBoolean().Run(*cube, run.places[0], *run.second, run.places[1], run.operation,
                                       result, &recorder),
              S_OK);
    // The result can go before the counting, because `recorder.unedited` holds cells of the
    // operands, which are still alive.
    result->Release();
    int counts[3] = {};
    for (const QORPolyCell* cell : recorder.unedited) ++counts[cell->GetDimension()];
    EXPECT_EQ(counts[0], run.vertices);
    EXPECT_EQ(counts[1], run.edges);
    EXPECT_EQ(counts[2], run.faces);
  }
}

TEST(BodyBoolean, AnEdgeComesFromThatOfAFaceThatHasGone) {
  // The other faces of the tool lie on those of the cube, or outside.
  const BodyPtr cube = MakeSolid(FirstCube), tool = MakeSolid(Box({2, 0, 0}, {6, 4, 4}));
  Recorder recorder;
  // What remains is x from 0 to 2. Only the tool's face at x = 2 gives a new wall, and its four
  // sides lie in the faces of the cube.
  const BodyPtr half = BooleanRun(Road::Operator, *cube, *tool)(Subtraction, &recorder);
  std::set<const QORPolyCell*> ofTool;
  for (const QORPolyEdge* edge : half->GetEdges())
    for (const QORPolyBodyOperandCell& origin : recorder.origins[edge])
      if (origin.tag == 1) ofTool.insert(origin.cell);
  const std::span<QORPolyEdge* const> around = tool->GetEdges();
  // Four distinct origins in the tool, all four of them among its edges: had an edge of the result
  // named a face of the tool instead, one of the two checks would fail.
  EXPECT_EQ(ofTool.size(), 4u);
  EXPECT_EQ(std::ranges::count_if(around, [&](QORPolyEdge* edge) { return ofTool.contains(edge); }), 4);
}

TEST(BodyBoolean, AVolumeComesFromAllThatContainAPartOfIt) {
  const BodyPtr a = MakeSolid(FirstCube);
  // The second solid overlaps a corner, lies wholly inside, or lies inside and touches the bottom
  // at z = 0. In the last two cases the union looks just like the first operand, yet its volume
  // must still name both.
  for (const Soup& second : {SecondCube, Box({1, 1, 1}, {2, 2, 2}), Box({1, 1, 0}, {2, 2, 2})}) {
    const BodyPtr b = MakeSolid(second);
    BooleanRun run(Road::Operator, *a, *b);
    for (const Operation operation : AllOperations) {
      Recorder recorder;
      const BodyPtr result = run(operation, &recorder);
      std::vector<const QORPolyCell*> origins, expected = {a->GetVolume(1)};
      for (const QORPolyBodyOperandCell& origin : recorder.origins[result->GetVolume(1)])
        origins.push_back(origin.cell);
      if (operation != Subtraction) expected.push_back(b->GetVolume(1));
      // Vectors are compared, so the order counts too: the first operand comes first and no volume
      // is named twice. After a subtraction nothing of the second solid is left, so it must not
      // appear.
      EXPECT_EQ(origins, expected) << operation;
    }
  }
}

TEST(BodyBoolean, AFaceComesFromAllThatLieInIt) {
  // The pin stands on the ground inside the block, so that nothing of its foot shows in the result.
  const BodyPtr block = MakeSolid(Box({-4, -4, 0}, {4, 4, 2})),
                pin = MakeSolid(Prism(RegularPolygon(8, 1), 0, 3));
  QORPolyBodyBooleanOptions options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  Recorder recorder;
  const BodyPtr result = BooleanRun(Road::Operator, *block, *pin, options)(Union, &recorder);
  std::set<const QORPolyCell*> origins;
  for (const QORPolyFace* face : result->GetFaces())
    for (const QORPolyBodyOperandCell& origin : recorder.origins[face]) origins.insert(origin.cell);
  // The set drops repeated origins. The sum is reached only if each face of both bodies is named,
  // including the foot of the pin, which lies within the bottom of the block at z = 0.
  EXPECT_EQ(std::ssize(origins), block->GetNbFaces() + pin->GetNbFaces());
}

TEST(BodyBoolean, NormalsAreThoseOfTheOperandsAndLookOutOfTheResult) {
  // Makes a ball of radius 1 whose normals point straight away from its center. Mesh vertices
  // count from 1 and the points of the soup from 0, hence `i + 1`.
  const auto ball = [](const QORMathPoint& center) {
    const Soup soup = Sphere(center, 1, 6);
    const auto mesh = MakeMesh(soup, true);
    for (int i = 0; i < std::ssize(soup.points); ++i)
      mesh->GetVertexNormalLayer()->Set(i + 1, soup.points[i] - center);
    const BodyPtr body = QORPolyBody::New();
    body->MakeFace(mesh.get());
    return body;
  };
  const QORMathPoint centers[] = {{0, 0, 0}, {0.7, 0.2, 0.1}};
  const BodyPtr a = ball(centers[0]), b = ball(centers[1]);
  for (const Road road : {Road::Passes, Road::Exact, Road::WithoutOverlay}) {
    const BodyPtr result = BooleanRun(road, *a, *b)(Subtraction);
    const double slack = road == Road::Passes ? 0.05 : 1e-9;  // passes also take normals from points nearby
    ASSERT_EQ(result->GetNbFaces(), 2);
    // The check relies on face 1 of the result coming from the first ball and face 2 from the
    // second. The first keeps its outward normals, so the product with the direction from its
    // center is 1. The second bounds the hollow, where outward from the result means towards its
    // center, which gives -1.
    for (const int operand : {0, 1}) {
      const QORIPolyMesh& mesh = *result->GetFace(operand + 1)->GetMesh();
      for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
        QORMathPoint position;
        QORMathVector normal;
        mesh.GetVertexPosition(vertex, position);
        ASSERT_EQ(mesh.GetVertexNormalLayer()->Get(vertex, normal), S_OK);
        ASSERT_NEAR(normal * (position - centers[operand]).Normalized(), operand == 0 ? 1 : -1, slack)
            << GetName(road);
      }
    }
  }
}

TEST(BodyBoolean, ANormalThatLooksIntoItsTrianglesIsComputedAnew) {
  const Soup soup = Sphere({}, 1, 6);
  const auto mesh = MakeMesh(soup, true);
  // All normals point up, whatever the place. That is right at the top of the ball, but at the
  // bottom they look straight into it, where the product with the outward direction would be -1.
  for (int i = 0; i < std::ssize(soup.points); ++i)
    mesh->GetVertexNormalLayer()->Set(i + 1, QORMathVector(0, 0, 1));
  const BodyPtr ball = QORPolyBody::New();
  ball->MakeFace(mesh.get());
  const BodyPtr result =
      BooleanRun(Road::Exact, *ball, *MakeSolid(Box({0.5, -2, -2}, {2, 2, 2})))(Subtraction);
  for (const QORPolyFace* face : result->GetFaces()) {
    const auto normals = face->GetMesh()->GetVertexNormalLayer();
    if (!normals) continue;
    for (const int vertex : QORIPolySurfaceVertexIterator(*face->GetMesh())) {
      QORMathPoint position;
      QORMathVector normal;
      face->GetMesh()->GetVertexPosition(vertex, position);
      // The product is the cosine of the angle to the outward direction. The bound of -0.7 is
      // about 134 degrees, which leaves some room beyond the 120 degrees because the triangles
      // only approximate the ball.
      ASSERT_EQ(normals->Get(vertex, normal), S_OK);
      // Those that look no more than some 120 degrees away from all triangles stay.
      EXPECT_GT(normal * (position - QORMathPoint()).Normalized(), -0.7);
    }
  }
}

TEST(BodyBoolean, PlacedAndMirroredOperands) {
  for (int i = 0; i < 4 + Cases(8); ++i) {
    Random random(i);
    const Soup a = RandomPolyhedron(random, 3), b = RandomPolyhedron(random, 3);
    // Scaling by -1 about a point is a reflection, which swaps inside and outside of a triangle's
    // orientation. Bits 0 and 1 of `i` decide which operands get it, so four rounds in a row cover
    // none, first, second and both.
    const QORMathTransformation mirror = QORMathTransformation::Scaling(-1, {0.1, 0, 0});
    const QORMathTransformation first = i & 1 ? mirror * RandomMotion(random) : RandomMotion(random);
    const QORMathTransformation second = i & 2 ? mirror * RandomMotion(random) : RandomMotion(random);
    const BodyPtr firstBody = MakeSolid(a), secondBody = MakeSolid(b);
    Recorder recorder;
    QORPolyBodyBoolean boolean;
    ASSERT_EQ(boolean.Run(*firstBody, &first, 7, *secondBody, &second, 3), S_OK);
    const BodyPtr result = boolean.GetResult(&recorder, Union);
    ASSERT_TRUE(result);
    ASSERT_TRUE(recorder.frame);
    // The result is given in the frame of the first operand, and the observer is told the
    // placement that belongs to it. The expected shape therefore has `a` unmoved and `b` moved by
    // `inverse * second`. If the first were shifted by 1 along x and the second by 3, `b` would
    // appear shifted by 2.
    EXPECT_EQ(*recorder.frame, first);
    QORMathTransformation inverse;
    first.ComputeInverse(inverse);
    EXPECT_TRUE(IsResultOf(*result, Union, a, Moved(b, inverse * second))) << i;
    for (const auto& [cell, origins] : recorder.origins)
      for (const QORPolyBodyOperandCell& origin : origins)
        EXPECT_EQ(origin.tag, origin.body == firstBody.get() ? 7 : 3);
  }
}

TEST(BodyBoolean, HoldsItsOperands) {
  QORPolyBodyBoolean boolean;
  for (const double x : {0.0, 1.0}) {
    const QORMathTransformation placement(QORMathVector(x, 0, 0));
    // Both the solid and `placement` are gone before `Run` is called: the solid at the end of this
    // statement, the placement at the end of the round. The boolean has to keep the body alive and
    // the values of the placement. The two boxes then cover x from 0 to 3, which gives 3 * 2 * 2 =
    // 12.
    boolean.AddOperand(*MakeSolid(Box({0, 0, 0}, {2, 2, 2})), &placement);
  }
  ASSERT_EQ(boolean.Run(), S_OK);
  const BodyPtr result = boolean.GetResult(nullptr, Union);
  ASSERT_TRUE(result);
  EXPECT_NEAR(Volume(ToSoup(*result)), 12, 1e-12);
}

TEST(BodyBoolean, TurnsSolidsThatAreInsideOut) {
  // The second fills a corner of the first.
  const Soup a = Box({0, 0, 0}, {10, 10, 10}), b = Box({5, 5, 0}, {10, 10, 10});
  for (const bool isTolerant : {false, true})
    for (const bool haveVolumes : {false, true})
      for (const int turned : {1, 2, 3}) {
        // `turned` is a bit mask: 1 turns the first operand, 2 the second, 3 both. The results are
        // compared with the unturned soups, so orientation of the input must make no difference.
        const auto make = [&](const Soup& soup, bool isTurned) {
          const Soup given = isTurned ? Reversed(soup) : soup;
          return haveVolumes ? MakeSolid(given) : MakeBody(given);
        };
        const BodyPtr first = make(a, turned & 1), second = make(b, turned & 2);
        QORPolyBodyBooleanOptions options;
        options.SetDoTolerant(isTolerant);
        options.SetOverlayingTolerance(0.01);
        QORPolyBodyBoolean boolean(&options);
        ASSERT_EQ(boolean.Run(*first, nullptr, *second, nullptr), S_OK);
        for (const Operation operation : AllOperations) {
          const BodyPtr result = boolean.GetResult(nullptr, operation);
          ASSERT_TRUE(result) << isTolerant << haveVolumes << turned;
          EXPECT_TRUE(IsResultOf(*result, operation, a, b)) << isTolerant << haveVolumes << turned;
        }
      }
}

TEST(BodyBoolean, TurnsEachShellThatIsInsideOut) {
  // The second box is a cavity, so it is reversed on purpose and must stay so. The other three are
  // solid parts: one floating in the cavity, one apart from the block, and one that meets it only
  // along the edge x = 10, y = 10.
  const auto join = [](const Soup& inCavity, const Soup& beside, const Soup& touching) {
    return Together(
        {Box({0, 0, 0}, {10, 10, 10}), Reversed(Box({2, 2, 1}, {8, 8, 8})), inCavity, beside, touching});
  };
  const Soup inCavity = Box({4, 4, 2}, {6, 6, 7}), beside = Box({12, 0, 0}, {15, 3, 5}),
             touching = Box({10, 10, 0}, {12, 12, 7}), tool = Box({-1, -1, -1}, {20, 20, 3.5});
  const Soup sound = join(inCavity, beside, touching);
  const Soup turned = join(Reversed(inCavity), Reversed(beside), Reversed(touching));
  // `turned` has the three small parts inside out; its reverse has the block and its cavity wrong
  // and the small parts right. All must lead to the same result as `sound`. The tool ends at z =
  // 3.5 and so cuts through every shell.
  for (const BodyPtr& solid : {MakeBody(turned), MakeSolid(turned), MakeBody(Reversed(turned))})
    for (const Operation operation : AllOperations) {
      QORPolyBody* result = nullptr;
      ASSERT_EQ(QORPolyBodyBoolean().Run(*solid, nullptr, *MakeBody(tool), nullptr, operation, result), S_OK);
      EXPECT_TRUE(IsResultOf(*BodyPtr::Attach(result), operation, sound, tool));
    }
}

/// What lies around a shell is counted along a line. That may leave the block through a face and enter it
/// just where two others meet.
TEST(BodyBoolean, TurnsAShellBelowAnEdge) {
  const Soup block = Tetrahedron({0, 0, 5}, {10, 0, 15}, {-10, 10, 15}, {-10, -10, 15});
  // The edge from the lower tip (0, 0, 5) to (10, 0, 15) lies in the plane y = 0. The steps slide
  // the box beneath it, so that a line upwards from the box meets the tetrahedron in different
  // places.
  for (double y = -5; y <= 0; y += 0.5) {
    const Soup below = Reversed(Box({0, y, -5}, {5, y + 5, 0}));
    QORPolyBody* result = nullptr;
    ASSERT_EQ(QORPolyBodyBoolean().Run(*MakeSolid(Together({block, below})), nullptr,
                                       *MakeSolid(Box({-20, -20, -20}, {20, 20, 20})), nullptr,
                                       QORPolyBoolean::eBooleanIntersection, result),
              S_OK);
    // The big box contains everything, so the whole volume must come back: the tetrahedron has a
    // base of 200 and a height of 10, hence 2000 / 3, and the small box has 5 * 5 * 5 = 125.
    EXPECT_NEAR(Volume(ToSoup(*BodyPtr::Attach(result))), 2000.0 / 3 + 125, 1e-9) << y;
  }
}

TEST(BodyBoolean, TrimsASurface) {
  Random random(1);
  const BodyPtr sheet = MakeBody(Sheet(10, 10, 3, 3, 0, random), std::vector<int>(18, 0));
  const BodyPtr cube = MakeSolid(Box({1, 1, -1}, {3, 5, 1}));
  QORPolyBodyBoolean boolean;
  ASSERT_EQ(boolean.Run(*sheet, nullptr, *cube, nullptr), S_OK);
  // The cube covers 2 * 4 = 8 of the 10 * 10 sheet and leaves 92. One run serves both operations,
  // and the trimmed sheet must remain a single face without a volume.
  for (const auto& [operation, area] : {std::pair{Intersection, 8}, {Subtraction, 92}}) {
    const BodyPtr result = boolean.GetResult(nullptr, operation);
    ASSERT_TRUE(result);
    EXPECT_NEAR(Area(ToSoup(*result)), area, 1e-12);
    EXPECT_EQ(result->GetNbFaces(), 1);
    EXPECT_EQ(result->GetNbVolumes(), 0);
  }
}

TEST(BodyBoolean, KeepsWallsAndFreeCellsOnRequest) {
  const BodyPtr a = MakeSolid(Box({0, 0, 0}, {2, 2, 2})), b = MakeSolid(Box({2, 0, 0}, {4, 2, 2}));
  // Puts a free vertex and a wire with two end vertices at each x: inside the first box, inside
  // the second, and outside both.
  for (const double x : {1.0, 3.0, 9.0}) {
    a->MakeVertex(zul::SharedPtr<QORPolyPoint>::Attach(QORPolyPoint::New({x, 0.5, 1.2})).get());
    const auto wire = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
    for (const double y : {0.3, 0.9, 1.5}) wire->AppendVertex({x, y, 0.4});
    a->MakeEdge(wire.get(), a->MakeVertex(), a->MakeVertex());
  }
  for (const Road road : {Road::Passes, Road::Exact}) {
    // Counts volumes, faces, edges, vertices and, last, the vertices that are listed by the
    // volumes themselves.
    const auto count = [&](const QORPolyBodyBooleanOptions& options) {
      const BodyPtr result = BooleanRun(road, *a, *b, options)(Union);
      int nbInVolumes = 0;
      for (const QORPolyVolume* volume : result->GetVolumes())
        nbInVolumes += static_cast<int>(volume->GetVertices().size());
      return std::array{result->GetNbVolumes(), result->GetNbFaces(), result->GetNbEdges(),
                        result->GetNbVertices(), nbInVolumes};
    };
    QORPolyBodyBooleanOptions options;
    // The boxes share the square at x = 2. Without it there are 5 + 5 faces, 12 + 12 - 4 edges and
    // 8 + 8 - 4 vertices, and no free cells. The options below add up: keeping the wall gives a
    // second volume and an eleventh face.
    EXPECT_EQ(count(options), (std::array{1, 10, 20, 12, 0}));
    options.SetKeepDividingInnerSurfaces(true);
    EXPECT_EQ(count(options), (std::array{2, 11, 20, 12, 0}));
    // Dimension 0 alone is kept inside the material, so the free vertices at x = 1 and x = 3
    // appear, but neither of the wires there.
    options.SetKeepFull(0, 3, true);
    EXPECT_EQ(count(options), (std::array{2, 11, 20, 14, 2}));
    // Now dimension 1 is kept outside, which adds the wire at x = 9 with its two ends. The free
    // vertex at x = 9 stays out, since it has dimension 0.
    options.SetKeepExternal(1, true);
    EXPECT_EQ(count(options), (std::array{2, 11, 21, 16, 2}));
  }
}

TEST(BodyBoolean, WiresStayWhereTheSurfaceHasLostAPoint) {
  // Once the slabs have cut all triangles at it, the point in the middle of the cube's top is not needed.
  const BodyPtr cube = MakeSolid(GridCube(2));
  const BodyPtr slabs = MakeSolid(Together({Box({0.7, -1, 1}, {0.9, 3, 3}), Box({1.1, -1, 1}, {1.3, 3, 3})}));
  const QORMathPoint ends[] = {{1, 1, 2}, {1, 1.2, 0.5}};
  const auto wire = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  for (const QORMathPoint& end : ends) wire->AppendVertex(end);
  cube->MakeEdge(wire.get(), cube->MakeVertex(), cube->MakeVertex());
  QORPolyBodyBooleanOptions options;
  options.SetKeepFull(1, 3, true);
  BodyPtr result;
  ASSERT_EQ(Combine(QORPolyBodyBoolean(&options), *cube, *slabs, Union, result), S_OK);
  int nbWires = 0;
  for (const QORPolyEdge* edge : result->GetEdges()) {
    // An edge with a face at it belongs to the surface. What is left is the wire, which runs at x
    // = 1 in the gap between the slabs and must come through in one piece.
    if (Poly::GetAdjacentFace(edge)) continue;
    ++nbWires;
    for (const int k : {0, 1}) {
      QORMathPoint position;
      ASSERT_EQ(edge->GetUses()[0].curve->GetVertexPosition(k + 1, position), S_OK);
      // Exact equality is meant: the upper end must stay at (1, 1, 2) even if the surface no
      // longer has a vertex there.
      EXPECT_EQ(position, ends[k]);
    }
  }
  EXPECT_EQ(nbWires, 1);
}

TEST(BodyBoolean, RefusesBadInput) {
  const BodyPtr cube = MakeSolid(FirstCube), other = MakeSolid(SecondCube);
  Soup holed = SecondCube;
  holed.triangles.pop_back();
  const BodyPtr open = MakeBody(holed), claimsToBeSolid = MakeSolid(holed);
  // This one lacks a triangle and is too far away to touch the cube, yet is marked as solid. The
  // hole must be noticed without any intersection near it.
  const BodyPtr farAway = MakeBody(Moved(holed, QORMathTransformation(QORMathVector(50, 0, 0))));
  Poly::SetSolidType(*farAway);
  const std::string before = Describe(*cube);

  BodyPtr result;
  for (const auto& [a, b, operation] : {std::tuple{cube, open, Union},
                                        {open, cube, Union},
                                        {cube, open, Subtraction},
                                        {cube, claimsToBeSolid, Union},
                                        {cube, farAway, Union},
                                        {cube, other, QORPolyBoolean::eBooleanNone},
                                        {cube, other, QORPolyBoolean::eBooleanSymmetricDifference}}) {
    Recorder recorder;
    EXPECT_EQ(Combine(QORPolyBodyBoolean(), *a, *b, operation, result, &recorder), E_FAIL) << operation;
    EXPECT_FALSE(result);
    // Any number of attempts may have been made, none included, but each must begin and then fail
    // without having announced a result.
    for (std::size_t i = 0; i < recorder.calls.size(); i += 2) EXPECT_EQ(recorder.calls.substr(i, 2), "Bf");
  }

  QORPolyBodyBoolean counted;
  int tag = -1;
  // Operands are added one at a time to the same object: one is too few, two work, three are too
  // many. The same body may be added repeatedly, and the tags count up from 0.
  for (const HRESULT expected : {E_FAIL, S_OK, E_FAIL}) {
    const int previous = tag;
    counted.AddOperand(*cube, nullptr, &tag);
    EXPECT_EQ(tag, previous + 1);
    EXPECT_EQ(counted.Run(), expected);
  }
  // Two operands with the same tag could not be told apart in the origins, so this is refused.
  EXPECT_EQ(QORPolyBodyBoolean().Run(*cube, nullptr, 5, *other, nullptr, 5), E_FAIL);
  for (const double bad : {std::nan(""), HUGE_VAL}) {
    const QORMathTransformation nowhere(QORMathVector(bad, 0, 0));
    EXPECT_EQ(QORPolyBodyBoolean().Run(*cube, nullptr, *other, &nowhere), E_FAIL);
    EXPECT_EQ(QORPolyBodyBoolean().Run(*cube, &nowhere, *other, nullptr), E_FAIL);
    QORPolyBodyBooleanOptions options;
    options.SetDoTolerant(true);
    options.SetOverlayingTolerance(bad);
    EXPECT_EQ(QORPolyBodyBoolean(&options).Run(*cube, nullptr, *other, nullptr), E_FAIL);
  }
  // None of the refused calls, nor the one that worked, may have changed the operand.
  EXPECT_EQ(Describe(*cube), before);
}

TEST(BodyBoolean, AStopIsFinal) {
  struct Stopper : QORProgressCallback {
    bool SetProgress(double, double) override {
      ++nbCalls;
      return false;
    }
    int nbCalls = 0;
  };
  const BodyPtr a = MakeSolid(FirstCube), b = MakeSolid(SecondCube);
  const std::string before = Describe(*a) + Describe(*b);
  const auto stopper = zul::MakeShared<Stopper>();
  QORPolyBodyBoolean boolean;
  boolean.SetProgressCallback(stopper.get());
  BodyPtr result;
  // The stop must come out as `E_ABORT` rather than as an ordinary failure, and must not be
  // followed by an attempt on another road.
  EXPECT_EQ(Combine(std::move(boolean), *a, *b, Union, result), E_ABORT);
  EXPECT_FALSE(result);
  EXPECT_LE(stopper->nbCalls, 3);  // one attempt asks that often before it looks at the answer
  EXPECT_EQ(Describe(*a) + Describe(*b), before);
}

TEST(BodyBoolean, ProgressEndsAtTheTotal) {
  for (const double tolerance : {0.0, 1e-3}) {
    const auto listener = zul::MakeShared<RisingProgress>();
    QORPolyBodyBoolean boolean(tolerance);
    boolean.SetProgressCallback(listener.get());
    BodyPtr result;
    EXPECT_EQ(Combine(std::move(boolean), *MakeSolid(FirstCube), *MakeSolid(SecondCube), Union, result),
              S_OK);
    EXPECT_EQ(listener->share, 1) << tolerance;
  }
}

TEST(BodyBoolean, SameBodyOnAnyThreadsAndWhileWatched) {
  // Counts the stages and asks for the additional debug geometry. The counters are plain integers,
  // which is enough because multithreading is switched off in the run that is watched.
  struct Watcher : QORPolyBodyOverlayDebug::StageCallBack, QORPolyBodyOverlayDebug::Callbacks {
    void ReactBeginStage(Poly::Overlay::Debug::GeneralStage) override { ++nbBegun; }
    void ReactToEndStage(Poly::Overlay::Debug::GeneralStage) override { ++nbEnded; }
    bool DoBuildOperandBodies(OperationType, unsigned) override { return true; }
    bool DoBuildPoints(OperationType, unsigned) override { return true; }
    bool DoBuildSegments(OperationType, unsigned) override { return true; }
    int nbBegun = 0, nbEnded = 0;
  };
  Random random(1);
  const BodyPtr a = MakeSolid(RandomPolyhedron(random, 12)), b = MakeBody(RandomPolyhedron(random, 14));
  const std::string before = Describe(*a) + Describe(*b);
  for (const Road road : {Road::Passes, Road::Exact}) {
    const std::string onMany = Describe(*BooleanRun(road, *a, *b)(Subtraction));

    QORPolyBodyBooleanOptions options;
    options.SetDisableMultithreading(true);
    // Compared inside `EXPECT_TRUE` so that a mismatch does not print two long descriptions.
    EXPECT_TRUE(Describe(*BooleanRun(road, *a, *b, options)(Subtraction)) == onMany) << GetName(road);

    Watcher watcher;
    QORPolyBodyOverlayDebug debug;
    // The watcher implements both interfaces, so the one that is meant has to be named in each
    // call.
    debug.Set<QORPolyBodyOverlayDebug::StageCallBack>(&watcher);
    debug.Set<QORPolyBodyOverlayDebug::Callbacks>(&watcher);
    options.SetDebugOverlay(&debug);
    EXPECT_TRUE(Describe(*BooleanRun(road, *a, *b, options)(Subtraction)) == onMany) << GetName(road);
    // Without this check the comparison above would also pass if the callbacks were not used at
    // all.
    EXPECT_GT(watcher.nbBegun, 0);
    EXPECT_EQ(watcher.nbEnded, watcher.nbBegun);
  }
  EXPECT_TRUE(Describe(*a) + Describe(*b) == before);
}

TEST(BodyBoolean, OptionsAndRoutesKeepTheShape) {
  Random random(2);
  const Soup a = RandomPolyhedron(random, 3), b = RandomPolyhedron(random, 4);
  const BodyPtr first = MakeSolid(a), second = MakeSolid(b);
  for (const Operation operation : AllOperations) {
    // The grid road moves points a little, so the result is compared with a looser precision than
    // on the others.
    EXPECT_TRUE(IsResultOf(*BooleanRun(Road::Grid, *first, *second)(operation), operation, a, b,
                           {.precision = 1e-6}));

    BodyPtr result;
    QORPolyBodyBooleanOptions onMeshes;
    onMeshes.SetDoMeshBoolean(true);
    ASSERT_EQ(Combine(QORPolyBodyBoolean(&onMeshes), *first, *second, operation, result), S_OK);
    // On this route the faces of the operands are not kept apart: everything ends up in a single
    // face, though the shape is the same.
    EXPECT_EQ(result->GetNbFaces(), 1);
    EXPECT_TRUE(IsResultOf(*result, operation, a, b));

    for (const bool isEditable : {false, true}) {
      QORPolyBodyBooleanOptions options;
      options.BuildEditableResult(isEditable);
      ASSERT_EQ(Combine(QORPolyBodyBoolean(&options), *first, *second, operation, result), S_OK);
      EXPECT_TRUE(IsResultOf(*result, operation, a, b));
      for (const QORPolyFace* face : result->GetFaces())
        EXPECT_EQ(Poly::IsEditable(face->GetSurface()), isEditable);
    }
  }
}

}  // namespace
