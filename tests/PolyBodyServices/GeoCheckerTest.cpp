/*
 * Plants known faults in bodies and requires the checker to report exactly these, through three
 * channels that must agree: the observer's callbacks, the error log kept with the body, and the
 * flags and return codes. Findings are compared as multisets of numbers, so the order of reports
 * does not matter. Further tests cover normals that oppose their triangles and checks that are
 * stopped halfway.
 */
#include <gtest/gtest.h>

#include <set>

#include "Bodies.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyFlags.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyGeoServicesHelper.h"
#include "QORPolyBodyNormalComputerImpl.h"
#include "QORPolyBodySurfaceNormalsChecker.h"
#include "QORPolyPoint.h"

namespace {

using test::Random;
using Checker = QORPolyBodyGeoChecker;

/// What a check found: a diagnosis code, then faces and triangles or the tags of vertices.
using Findings = std::multiset<std::vector<int>>;

// Turns each callback into a row of integers that can be compared with the planted faults. Needles
// and caps share one code and differ by the 1 or 2 behind it.
class Collector final : public QORPolyBodyGeoCheckerObserver {
 public:
  Findings found;
  void AddDegenerateTriangle(QORPolyFace* f, QORIPolyMesh*, int t) override {
    found.insert({Checker::DegenerateTriangles, f->GetIndex(), t});
  }
  void AddNeedle(QORPolyFace* f, QORIPolyMesh*, int t) override {
    found.insert({Checker::NeedleOrCap, 1, f->GetIndex(), t});
  }
  void AddCap(QORPolyFace* f, QORIPolyMesh*, int t) override {
    found.insert({Checker::NeedleOrCap, 2, f->GetIndex(), t});
  }
  void AddIntersection(QORPolyFace* f, QORIPolyMesh*, int t, QORPolyFace* g, QORIPolyMesh*, int u,
                       const QORListValQORMathPoint&) override {
    AddPair(Checker::Intersection, f, t, g, u);
  }
  void AddClearance(QORPolyFace* f, QORIPolyMesh*, int t, const QORMathPoint& p, QORPolyFace* g,
                    QORIPolyMesh*, int u, const QORMathPoint& q, double distance) override {
    AddPair(Checker::Contact, f, t, g, u);
    EXPECT_NEAR(p.DistanceTo(q), distance, 1e-12);
  }
  void AddFaceWithNonMatchingVertexNormals(QORPolyFace* f, QORIPolyMesh*) override {
    found.insert({Checker::NonMatchingNormals, f->GetIndex()});
  }

 private:
  void AddPair(int code, const QORPolyFace* f, int t, const QORPolyFace* g, int u) {
    // A pair may be reported from either side, so the lower face and triangle go first. Given a
    // braced list, minmax returns copies, so nothing refers to the temporaries afterwards.
    const auto [low, high] = std::minmax({std::pair(f->GetIndex(), t), std::pair(g->GetIndex(), u)});
    found.insert({code, low.first, low.second, high.first, high.second});
  }
};

/// A body of loose triangles, far from each other unless a fault is planted.
TEST(GeoChecker, FindsExactlyThePlantedFaults) {
  Random random(1);
  const double t = 0.01;
  for (int i = 0; i < test::Cases(200); ++i) {
    SCOPED_TRACE(i);
    const bool hasTolerance = i % 2;
    const int nbFaces = 4;
    std::vector<zul::SharedPtr<QORPolyMeshImpl>> meshes;
    for (int f = 0; f < nbFaces; ++f)
      meshes.push_back(zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New()));
    Findings expected;
    // Holds numbers from 0 of faces with a fault of their own; a pair between two different faces
    // marks neither.
    std::set<int> defective;  // faces
    // Expected log entries: a positive code for an entry with cells, a negative one for an entry
    // without, which is due once for each kind of pair fault.
    std::multiset<int> codes;
    const auto body = QORPolyBody::NewNative();

    int place = 0;
    const auto add = [&](int face, const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
      // Places are 100 apart and their triangles span about 9, so faults at different places
      // cannot mix.
      const QORMathVector shift(100.0 * place, 0, 0);
      int v[3], triangle;
      for (int k = 0; k < 3; ++k) meshes[face]->AddVertex((k == 0 ? a : k == 1 ? b : c) + shift, v[k]);
      meshes[face]->AddTriangle(v[0], v[1], v[2], triangle);
      return triangle;
    };
    const auto addPair = [&](int code, int f, int g, double height) {
      const int first = add(f, {0, 0, 0}, {9, 0, 0}, {0, 9, 0});
      // With height -1 this corner dips below the first triangle while the other two stay at z =
      // 5, so the triangles cross. With 0.9 * t = 0.009 it hovers just within the tolerance of
      // 0.01.
      const int second = add(g, {1, 1, height}, {9, 1, 5}, {1, 9, 5});
      const auto [low, high] = std::minmax({std::pair(f + 1, first), std::pair(g + 1, second)});
      expected.insert({code, low.first, low.second, high.first, high.second});
      if (f == g) defective.insert(f);
      // Codes within a face differ from those between two.
      codes.insert(f != g                     ? code
                   : code == Checker::Contact ? Checker::ContactInFace
                                              : Checker::IntersectionInFace);
      if (!codes.count(-code)) codes.insert(-code);
    };
    std::set<int> degenerate;
    for (; place < 12; ++place) {
      const int f = test::UniformInt(random, 0, nbFaces - 1), g = test::UniformInt(random, 0, nbFaces - 1);
      // Kinds from 6 up plant no fault, so the wider range makes sound bodies likelier. Without a
      // tolerance, kinds 2 to 4 end up there too.
      const int kind = test::UniformInt(random, 0, i % 4 < 2 ? 7 : 12);
      if (kind == 0) {
        expected.insert({Checker::DegenerateTriangles, f + 1, add(f, {0, 0, 0}, {1, 2, 3}, {3, 6, 9})});
        defective.insert(f), degenerate.insert(f);
      } else if (kind == 1) {
        addPair(Checker::Intersection, f, g, -1);
      } else if (kind <= 3 && hasTolerance) {
        // A side exactly as long as the tolerance, or a height whose square is.
        const int triangle = kind == 2 ? add(f, {0, 0, 0}, {0, t, 0}, {9, 0, 0})
                                       : add(f, {0, 0, 0}, {9, 0, 0}, {4, 0.999 * std::sqrt(t), 0});
        // kind - 1 gives 1 for the needle and 2 for the cap. The cap's height is 0.0999, well
        // above t, but its square, 0.00998, is below it.
        expected.insert({Checker::NeedleOrCap, kind - 1, f + 1, triangle});
        defective.insert(f), codes.insert(Checker::NeedleOrCap);
      } else if (kind == 4 && hasTolerance) {
        addPair(Checker::Contact, f, g, 0.9 * t);
      } else if (kind == 5) {
        // At exactly t two points count as close, at 1.001 * t they do not.
        const double distance = i % 3 ? t : 1.001 * t;  // both points report the other
        for (const double y : {0.0, distance})
          body->MakeVertex(
              zul::SharedPtr<QORPolyPoint>::Attach(QORPolyPoint::New({0, y, 100. * place})).get());
        if (hasTolerance && i % 3) codes.insert({Checker::CloseVertices, Checker::CloseVertices});
      } else {
        add(f, {0, 0, 0}, {9, 0, 0}, {0, 9, 0});
        // A near miss: the closest corners are 0.01001 apart, just beyond the tolerance.
        add(g, {0, 0, 1.001 * t}, {9, 0, 5}, {0, 9, 5});
      }
    }
    // Degenerate triangles are logged once a face, however many it has, unlike needles and caps.
    for (std::size_t n = 0; n < degenerate.size(); ++n) codes.insert(Checker::DegenerateTriangles);
    // Meshes become faces in order, so mesh f is face f + 1, as the expected findings assume.
    for (const auto& mesh : meshes) {
      mesh->Freeze();
      body->MakeFace(mesh.get());
    }

    const auto collector = zul::MakeShared<Collector>();
    Checker checker;
    checker.RegisterObserver(collector.get());
    const HRESULT result = checker.FullCheck(*body, hasTolerance ? t : 0.0);
    EXPECT_EQ(collector->found, expected);
    std::multiset<int> logged;
    for (const auto& error : Poly::GetGeoDiagnosis(*body)->GetErrors())
      logged.insert(error.nbCells ? error.code : -error.code);
    EXPECT_EQ(logged, codes);
    // Crossings, contacts and close vertices spoil the verdict on the body; degenerate triangles,
    // needles and caps are logged but leave it at S_OK.
    const bool isBad = codes.count(-Checker::Intersection) || codes.count(-Checker::Contact) ||
                       codes.count(Checker::CloseVertices);
    EXPECT_EQ(result, isBad ? S_FALSE : S_OK);
    const QORPolyBodyFlags& flags = *Poly::GetFlags(*body);
    EXPECT_EQ(flags.GetGeoValidityFlag(), isBad ? 0 : 1);
    EXPECT_EQ(flags.GetSelfIntersectionsFlag(),
              codes.count(-Checker::Intersection) || codes.count(-Checker::Contact));
    // A mesh is judged by its own faults alone, so it can fail in a body that passes, or pass in a
    // body that fails for a pair between faces.
    for (int f = 0; f < nbFaces; ++f)
      EXPECT_EQ(QORPolyBodyGeoServicesHelper::IsGeoValid(*meshes[f]), defective.count(f) ? S_FALSE : S_OK);
    EXPECT_EQ(QORPolyIsGeoValid(std::as_const(*body), hasTolerance ? t : 0.0), result);
  }
}

TEST(GeoChecker, NormalsAfterAForgottenReflection) {
  const test::Soup soup = test::Sphere({0, 0, 0}, 5, 4);
  const auto body = QORPolyBody::New();
  for (int i = 0; i < 3; ++i) {
    const auto mesh =
        test::MakeMesh(test::Moved(soup, QORMathTransformation(QORMathVector(20. * i, 0, 0))), true);
    body->MakeFace(mesh.get());
  }
  QORPolyBodyNormalComputerImpl::ComputeVertexNormals(*body);
  // Turning the triangles only after the normals were computed leaves the stored normals of face 2
  // pointing against its winding.
  QORIPolyMesh& turned = *body->GetFace(2)->GetMesh();
  for (int triangle = 1; triangle <= turned.GetMaxTriangleIndex(); ++triangle)
    turned.InvertTriangle(triangle);
  const auto collector = zul::MakeShared<Collector>();
  const Checker checker;
  checker.RegisterObserver(collector.get());
  EXPECT_EQ(checker.FullCheck(*body, -1), S_FALSE);
  EXPECT_EQ(collector->found, (Findings{{Checker::NonMatchingNormals, 2}}));
  checker.UnregisterObserver(collector.get());
  // Emptied so that the separate normals check has to find the fault by itself.
  collector->found.clear();
  EXPECT_EQ(QORPolyBodySurfaceNormalsChecker::Check(std::as_const(*body), collector.get()), S_FALSE);
  EXPECT_EQ(collector->found, (Findings{{Checker::NonMatchingNormals, 2}}));
}

/// A check that was stopped vouches for nothing.
TEST(GeoChecker, StoppedChecksLeaveNoCertificate) {
  struct Refusal : QORProgressCallback {
    bool SetProgress(double, double) override { return false; }
  };
  const auto body = test::MakeBody(test::Sphere({0, 0, 0}, 5, 8));
  Checker checker;
  checker.SetProgressCallback(zul::MakeShared<Refusal>().get());
  EXPECT_EQ(checker.FullCheck(*body, -1), E_ABORT);
  // -1 is neither the 0 of a failed check nor the 1 of a passed one: the question stays open.
  EXPECT_EQ(Poly::GetFlags(*body)->GetGeoValidityFlag(), -1);
  EXPECT_EQ(Poly::GetFlags(*body)->GetCheckerVersion(), 2);
  bool needsCheck = false;
  QORPolyBodyGeoServicesHelper::IsGeoValid(*body, -1, needsCheck);
  EXPECT_TRUE(needsCheck);
  EXPECT_EQ(QORPolyBodyGeoServicesHelper::IsGeoValid(*body->GetFace(1)->GetSurface()), S_FALSE);
  // On a body that may be changed, this call carries the check through and records the outcome, so
  // the same question about the surface turns from S_FALSE to S_OK.
  EXPECT_EQ(QORPolyIsGeoValid(*body, -1), S_OK);
  EXPECT_EQ(QORPolyBodyGeoServicesHelper::IsGeoValid(*body->GetFace(1)->GetSurface()), S_OK);
}

}  // namespace
