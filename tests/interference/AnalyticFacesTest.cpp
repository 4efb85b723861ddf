/*
 * Checks that faces lying on an analytic surface, without triangles, neither add interferences nor
 * hide those of the meshed faces beside them. MakeMixedBody puts a ball, a plane and a cylinder
 * next to a meshed unit cube, and MakeTree turns that body into a tree for the scenes on which the
 * operators run. Such faces enter a tree only if the builder's last argument asks for them.
 * Further tests look at their boxes, at clearance, and at operations run on bodies without that
 * argument.
 */
#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexFacetNeighborhood.h"
#include "QORPolyBodyCollisionDetection.h"
#include "QORPolyInterfACMOper.h"
#include "QORPolyInterfClashClearanceOper.h"
#include "QORPolyInterfClashContactClearanceOper.h"
#include "QORPolyInterfCollisionOper.h"
#include "QORPolyInterfDecoratedObjectsVisitor.h"
#include "QORPolyInterfDepenetrationOper.h"
#include "QORPolyInterferenceDecoratedCanonic.h"
#include "QORPolyMathSurfaceSupport.h"
#include "Scenes.h"

namespace {

using namespace test;

struct Positions final : QORIPolySurfaceVertexPositionConstLayer {
  std::vector<QORMathPoint> points;
  QORPolyClassId GetClassId() const override {
    return QORPolyClassId("00000000-0000-0000-0000-000000000116");
  }
  // Vertex numbers count from 1, so vertex 1 is points[0]. Numbers outside the range fail and
  // leave the output untouched, which for the ball without points means every number.
  HRESULT Get(int vertex, QORMathPoint& point) const override {
    if (vertex < 1 || vertex > static_cast<int>(points.size())) return E_FAIL;
    point = points[vertex - 1];
    return S_OK;
  }
};

/// What a client may put under a face: an analytic surface with the vertices of its border.
struct AnalyticSurface final : QORIPolySurface {
  zul::SharedPtr<Positions> border = zul::MakeShared<Positions>();

  AnalyticSurface(QORPolyMathSurface::Kind kind, const QORMathPoint& origin, double radius,
                  std::vector<QORMathPoint> points) {
    // Kind, origin and radius travel as a layer on the surface. The direction is the z axis for
    // each kind, so a plane's points must share the origin's z, and a cylinder's must lie at the
    // radius around that axis.
    const auto support = zul::MakeShared<QORPolyMathSurfaceSupport>();
    support->surface = zul::MakeShared<QORPolyMathSurface>();
    support->surface->kind = kind;
    support->surface->origin = origin;
    support->surface->direction = {0, 0, 1};
    support->surface->radius = radius;
    AddLayer(support.get());
    border->points = std::move(points);
  }
  int GetNbVertices() const override { return static_cast<int>(border->points.size()); }
  int GetNbFacets() const override { return 0; }
  zul::SharedPtr<QORIPolySurfaceVertexIterator> GetVertexIterator() const override { return nullptr; }
  zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood> GetVertexFacetNeighborhood() const override {
    return nullptr;
  }
  zul::SharedPtr<QORIPolySurfaceVertexPositionConstLayer> GetVertexPositionConstLayer() const override {
    return border;
  }
};

/// A unit cube at the origin; with faces on a ball, a plane and a cylinder far from it and from each other.
BodyPtr MakeMixedBody(bool withAnalyticFaces) {
  const BodyPtr body = MakeBoxBody({}, {1, 1, 1});
  if (!withAnalyticFaces) return body;
  const auto add = [&](QORPolyMathSurface::Kind kind, const QORMathPoint& origin, double radius,
                       std::vector<QORMathPoint> points) {
    body->MakeFace(zul::MakeShared<AnalyticSurface>(kind, origin, radius, std::move(points)).get());
  };
  add(QORPolyMathSurface::Sphere, {10, 0, 0}, 1, {});
  add(QORPolyMathSurface::Plane, {20, 0, 0}, 0, {{20, 0, 0}, {21, 0, 0}, {21, 1, 0}, {20, 1, 0}});
  add(QORPolyMathSurface::Cylinder, {30, 0, 0}, 1, {{31, 0, 0}, {31, 0, 2}});
  return body;
}

zul::SharedPtr<QORBVHTree> MakeTree(bool withAnalyticFaces) {
  return QORPolyBodyBVHTreeBuilder().Run(MakeMixedBody(withAnalyticFaces).get(), nullptr,
                                         QORPolyBodyBVHTreeBuilder::Faces, withAnalyticFaces);
}

void SetAllOptions(QORPolyInterfClashOper& oper) {
  oper.DetectInclusion(true);
  oper.ComputeCompleteInclusion(true);
  oper.ComputeIntersectionCurves(true);
  oper.ComputeIntersectionVolumes(true);
  oper.ComputePenetrationVectors(true);
  oper.SetFullResultMode(true);
  if (auto* const contact = dynamic_cast<QORPolyInterfClashContactOper*>(&oper)) {
    contact->ComputeRefinedContactAreas(true);
    contact->ComputeTopologicalContacts(true);
  }
}

std::vector<std::unique_ptr<QORPolyInterferenceOper>> MakeOperators(bool withOptions) {
  constexpr double Clearance = 0.1;
  auto nearClash = std::make_unique<QORPolyInterfClashClearanceOper>();
  nearClash->SetClearanceTolerance(Clearance);
  nearClash->ComputeMinDistance(withOptions);
  auto nearContact = std::make_unique<QORPolyInterfClashContactClearanceOper>();
  nearContact->SetClearanceTolerance(Clearance);
  nearContact->ComputeMinDistance(withOptions);
  std::vector<std::unique_ptr<QORPolyInterferenceOper>> opers;
  opers.push_back(std::move(nearClash));
  opers.push_back(std::move(nearContact));
  opers.push_back(std::make_unique<QORPolyInterfClashOper>());
  opers.push_back(std::make_unique<QORPolyInterfClashContactOper>());
  // The reference cast throws std::bad_cast for an operator that is no clash operator, so the
  // collision and ACM operators may join the list only after this loop.
  for (const auto& oper : opers)
    if (withOptions) SetAllOptions(dynamic_cast<QORPolyInterfClashOper&>(*oper));
  opers.push_back(std::make_unique<QORPolyInterfCollisionOper>());
  opers.push_back(std::make_unique<QORPolyInterfACMOper>());
  return opers;
}

TEST(AnalyticFaces, AddNoClashAndHideNone) {
  const auto other = QORPolyBodyBVHTreeBuilder().Run(MakeBoxBody({}, {1, 1, 1}).get());
  const auto mixed = MakeTree(true), plain = MakeTree(false);
  // Into the cube, the ball, the plane and the cylinder.
  for (const double x : {0.5, 9.5, 19.5, 29.5})
    for (const bool withOptions : {false, true})
      for (const int granularity : {0, 1}) {
        // The shift acts first and Turn after it, and the mixed body gets the same Turn, so in
        // that body's own frame the cube is just shifted. With x = 9.5 it spans 9.5 to 10.5 and
        // cuts the ball, which spans 9 to 11.
        const QORMathTransformation position = Turn * QORMathTransformation(QORMathVector(x, 0.4, -0.3));
        auto opers = MakeOperators(withOptions);
        for (std::size_t i = 0; i < opers.size(); ++i) {
          SCOPED_TRACE(testing::Message() << x << " " << withOptions << granularity << " " << i);
          opers[i]->SetGranularityLevel(static_cast<QORPolyInterferenceOper::GranularityLevel>(granularity));
          int counts[2];
          for (const bool isMixed : {false, true}) {
            QORBVHTreeSet scene;
            scene.AddTree(1, (isMixed ? mixed : plain).get(), &Turn);
            scene.AddTree(2, other.get(), &position);
            counts[isMixed] = RunOn(*opers[i], scene)->Size();
          }
          // Only x = 0.5 reaches the meshed cube, which ends at x = 1; at 9.5 the gap is 8.5, far
          // beyond the clearance of 0.1.
          EXPECT_EQ(counts[0], x < 1 ? 1 : 0);
          // The mixed tree has to give the same count as the plain one: a cut analytic face leaves
          // no record, and the true clash stays.
          EXPECT_EQ(counts[1], counts[0]);
        }
      }
}

struct CanonicVisitor final : QORPolyInterfDecoratedObjectsVisitor {
  std::map<int, QORMathBox> boxes;  ///< by the kind of surface
  using QORPolyInterfDecoratedObjectsVisitor::Visit;
  void Visit(QORPolyInterferenceDecoratedCanonic& canonic) override {
    boxes[canonic.GetMathSurface()->kind] = QORMathBox(canonic.GetBoundingBoxf());
  }
};

TEST(AnalyticFaces, AreMetInTheWorld) {
  const auto mixed = MakeTree(true);
  const auto cover = QORPolyBodyBVHTreeBuilder().Run(MakeBody(Box({-50, -50, -50}, {50, 50, 50})).get());
  for (const QORMathTransformation& position : {Turn, QORMathTransformation(QORMathVector(1, 2, 3))})
    for (const bool isFirst : {true, false}) {
      QORBVHTreeSet scene;
      scene.AddTree(isFirst ? 1 : 2, mixed.get(), &position);
      scene.AddTree(isFirst ? 2 : 1, cover.get());
      QORPolyInterfClashContactOper oper;
      CanonicVisitor visitor;
      oper.SetMemoryConsumptionHint(QORPolyInterferenceOper::HIGH);
      oper.SetCacheVisitor(&visitor);
      RunOn(oper, scene);
      ASSERT_EQ(visitor.boxes.size(), 3u);
      const QORMathPoint center = position * QORMathPoint(10, 0, 0);
      // A box of side 2 around the ball has the squared diagonal 4 + 4 + 4 = 12, hence 12e-6.
      // Floats near 10 are about 1e-6 apart, so the checks below allow 2e-6.
      constexpr double Margin = 12e-6;  // a millionth of the squared diagonal
      const QORMathBox& ball = visitor.boxes[QORPolyMathSurface::Sphere];
      for (int axis = 0; axis < 3; ++axis) {
        EXPECT_NEAR(ball.GetLow()[axis], center[axis] - 1 - Margin, 2e-6);
        EXPECT_NEAR(ball.GetHigh()[axis], center[axis] + 1 + Margin, 2e-6);
        // The plane counts as unbounded although its border is a unit square, so its box must
        // reach to 1e38 along each axis.
        EXPECT_FLOAT_EQ(visitor.boxes[QORPolyMathSurface::Plane].GetHigh()[axis], 1e38f);
      }
    }
}

TEST(AnalyticFaces, CountAsNearWhenAllOfThemIs) {
  const BodyPtr body = QORPolyBody::New();
  body->MakeFace(zul::MakeShared<AnalyticSurface>(QORPolyMathSurface::Sphere, QORMathPoint(0, 0, 0), 0.1,
                                                  std::vector<QORMathPoint>())
                     .get());
  // Without the flag the face is left out, and since the body has no other, the tree has no root.
  EXPECT_FALSE(QORPolyBodyBVHTreeBuilder().Run(body.get())->GetRoot());
  const auto ball =
      QORPolyBodyBVHTreeBuilder().Run(body.get(), nullptr, QORPolyBodyBVHTreeBuilder::Faces, true);
  const auto cube = QORPolyBodyBVHTreeBuilder().Run(MakeBoxBody({1, 0, 0}, {1.1, 0.1, 0.1}).get());
  // The cube starts at x = 1 and the ball ends at 0.1, so the gap is 0.9, yet a clearance of 0.95
  // must find nothing: the far side of the ball is 1.1 away. With 1.5 the whole ball is within
  // reach and counts.
  for (const auto& [clearance, count] : std::map<double, int>{{0.95, 0}, {1.5, 1}}) {
    QORBVHTreeSet scene;
    scene.AddTree(1, ball.get(), &Turn);
    scene.AddTree(2, cube.get(), &Turn);
    QORPolyInterfClashClearanceOper oper;
    oper.SetClearanceTolerance(clearance);
    EXPECT_EQ(RunOn(oper, scene)->Size(), count) << clearance;
  }
}

TEST(AnalyticFaces, AreHarmlessWhereNoTreeIsGiven) {
  // The second box overlaps the unit cube from x = 0.5 to 1, so a collision between the meshes is
  // there to be found beside the analytic faces.
  const BodyPtr mixed = MakeMixedBody(true), other = MakeBoxBody({0.5, 0.4, -0.3}, {1.5, 1.4, 0.7});
  QORPolyBodyCollisionDetection detection;
  EXPECT_EQ(detection.Run(mixed.get(), other.get()), S_OK);
  EXPECT_TRUE(detection.AreColliding());

  Scene scene({mixed, other});
  QORPolyInterfClashOper oper;
  oper.ComputeSelfIntersections(true);
  EXPECT_EQ(RunOn(oper, scene)->Size(), 1);

  QORPolyInterfDepenetrationOper depenetration;
  depenetration.SetOperands(*mixed, nullptr, 1, *other, nullptr, 2);
  EXPECT_EQ(depenetration.Run(), E_FAIL);  // the boolean behind it needs meshes
}

}  // namespace
