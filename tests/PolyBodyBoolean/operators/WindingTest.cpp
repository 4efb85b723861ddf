// Winding numbers and volumes of conformal overlays, against solid angles and against a flood of voxels.

#include <set>

#include "Overlays.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumePairBodies.h"
#include "PolyOverlayWindingState.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORPolyBodyOverlayIterativeBuilder.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayExactConformity.h"
#include "QORPolyOverlayWNPropagator.h"
#include "ShearedVoxels.h"

using namespace PolyOverlay;
using namespace test;
using testing::AssertionFailure;
using testing::AssertionResult;

namespace {

enum class Cutter { Passes, Exact };

/// With `manyFaces` the bodies have edges and volumes, and most of their faces stay untouched.
OverlayPtr MakeConformal(const std::vector<Soup>& soups, Cutter cutter, bool manyFaces) {
  std::vector<zul::SharedPtr<QORPolyBody>> bodies;
  for (const Soup& soup : soups)
    bodies.push_back(manyFaces ? MakeBody(soup, FacesByDirection(soup), true) : MakeBody(soup));
  OverlayPtr overlay = MakeOverlay(bodies);
  for (QORPolyOverlayOperand* operand : overlay->GetOperands())
    operand->dimensions = QORPolyOverlayOperand::Solids;
  // A failed cut gives null, which Propagate reports as a failure. The exact way counts as cut
  // only once the patches are frozen too.
  if (cutter == Cutter::Passes)
    return SUCCEEDED(QORPolyBodyOverlayIterativeBuilder(*overlay).Run(nullptr)) ? overlay : nullptr;
  const bool isCut = SUCCEEDED(QORPolyOverlayExactConformity(*overlay, nullptr).Run());
  return isCut && SUCCEEDED(overlay->FreezePatches()) ? overlay : nullptr;
}

/// A point just beside a triangle, and what the overlay says of that side.
struct Probe {
  QORMathPoint position;
  std::vector<int> windings;
  unsigned volume;
};

// Runs the propagation with volumes, then sets two probes beside each triangle that is in play and
// not tiny, one on either side. S_FALSE counts as a failure too, so the overlay must not have been
// propagated before.
AssertionResult Propagate(const OverlayPtr& overlay, std::vector<Probe>& probes) {
  if (!overlay) return AssertionFailure() << "not cut";
  QORPolyOverlayWNPropagator propagator(*overlay, nullptr);
  propagator.FlagVolumes = true;
  if (const HRESULT code = propagator.Run(); code != S_OK) return AssertionFailure() << "code " << code;

  constexpr double offset = 1e-7, smallestArea = 1e-3;
  for (const PolyOverlay::Triangle& key : OverlayFaceIterator(*overlay)) {
    QORMathPoint p[3];
    GetTrianglePositions(*overlay, key, p);
    const QORMathVector normal = (p[1] - p[0]) ^ (p[2] - p[0]);
    // The length of the normal is twice the area, so triangles below 5e-4 are left out. This also
    // keeps the division by that length away from zero.
    if (!IsInPlay(*overlay, key) || normal.Norm() < smallestArea) continue;
    // The weights are positive and add up to 1, so the point lies strictly inside the triangle.
    const QORMathPoint middle = p[0] * 0.31 + p[1] * 0.33 + p[2] * 0.36;
    const QORMathVector step = normal * (offset / normal.Norm());
    // The back is the side the normal points to, which is the outside of a solid. It goes with the
    // second windings, the front with the total ones.
    Probe back = {middle + step, {}, GetTriangleBackVolume(*overlay, key)};
    Probe front = {middle - step, {}, GetTriangleFrontVolume(*overlay, key)};
    GetTriangleSecondWNs(*overlay, key, back.windings);
    GetTriangleTotalWNs(*overlay, key, front.windings);
    probes.insert(probes.end(), {back, front});
  }
  return testing::AssertionSuccess();
}

AssertionResult AgreeWithSolidAngles(const std::vector<Probe>& probes, const std::vector<Soup>& soups) {
  // Volume 1 is entered beforehand with a winding of 0 for each operand, so it can only pass as
  // the outside. As emplace keeps an entry that is already there, later probes are compared with
  // the first of their volume.
  std::map<unsigned, std::vector<int>> windingsOfVolume = {{1, std::vector<int>(soups.size())}};
  for (const Probe& probe : probes)
    if (probe.volume == 0 ||
        windingsOfVolume.emplace(probe.volume, probe.windings).first->second != probe.windings)
      return AssertionFailure() << "volume " << probe.volume << " at " << probe.position;
  // Most probes only repeat their neighbours.
  const std::size_t stride = probes.size() / 100 | 1;
  // Probes lie in pairs of back and front, and the odd stride samples both: 1000 probes give 10 |
  // 1 = 11 and the indices 0, 11, 22. With fewer than 200 the stride is 1 and none is left out.
  for (std::size_t i = 0; i < probes.size(); i += stride)
    for (std::size_t k = 0; k < soups.size(); ++k)
      if (std::lround(WindingNumber(soups[k], probes[i].position)) != probes[i].windings[k])
        return AssertionFailure() << "operand " << k << " has " << probes[i].windings[k] << " at "
                                  << probes[i].position;
  return testing::AssertionSuccess();
}

/// `nbVolumes` counts the unbounded one too; 0 when it is not known.
void ExpectRight(const std::vector<Soup>& soups, int nbVolumes,
                 std::vector<Cutter> cutters = {Cutter::Passes, Cutter::Exact}) {
  for (const Cutter cutter : cutters) {
    for (const bool manyFaces : {false, true}) {
      SCOPED_TRACE(testing::Message()
                   << (cutter == Cutter::Exact ? "exact" : "passes") << ", many faces " << manyFaces);
      std::vector<Probe> probes;
      // A failed ASSERT leaves only this function and not the test, so a caller with a loop has to
      // ask HasFailure before its next round.
      ASSERT_TRUE(Propagate(MakeConformal(soups, cutter, manyFaces), probes));
      ASSERT_TRUE(AgreeWithSolidAngles(probes, soups));
      std::set<unsigned> volumes;
      for (const Probe& probe : probes) volumes.insert(probe.volume);
      ASSERT_TRUE(nbVolumes == 0 || static_cast<int>(volumes.size()) == nbVolumes) << volumes.size();
    }
  }
}

Soup Cube(double low, double high) { return Box({low, low, low}, {high, high, high}); }

}  // namespace

TEST(Winding, OfNestedTouchingAndEqualSolids) {
  // The outside, either solid alone and the overlap make 4.
  ExpectRight({Cube(0, 4), Box({1, 2, 3}, {5, 6, 7})}, 4);
  ExpectRight({Cube(0, 4), Cube(0, 4)}, 2);
  ExpectRight({Cube(1, 2), Cube(0, 4)}, 3);
  // These cubes meet only in the corner (2, 2, 2), and their order must not matter.
  ExpectRight({Cube(0, 2), Cube(2, 4)}, 3);
  ExpectRight({Cube(2, 4), Cube(0, 2)}, 3);
  ExpectRight({Cube(0, 4), Tetrahedron({0, 0, 0}, {3, 1, 1}, {1, 3, 1}, {1, 1, 3})}, 3);
  // One small cube lies inside the big one and two lie outside: the outside, the big cube around
  // its guest, and three small cubes.
  ExpectRight({Cube(0, 4), Together({Cube(1, 2), Cube(5, 6), Cube(-3, -2)})}, 5);
  // A reversed cube winds -1 and cancels the one around it, which makes a hollow. From the outside
  // in there are the outside, a shell, a gap, a shell, a gap and the core.
  ExpectRight({Together({Cube(0, 9), Reversed(Cube(1, 8)), Cube(4, 5)}),
               Together({Cube(2, 7), Reversed(Cube(3, 6))})},
              6);
  // The ray from the second one grazes the first in its lowest corner, along an upright triangle.
  ExpectRight({Tetrahedron({0, 0, 0}, {1, 0, 3}, {2, 0, 3}, {1, 1, 1}),
               Tetrahedron({1, 1, 2}, {0, 0, 2}, {1, 1, 3}, {1, 2, 1})},
              3);
  ExpectRight({Cube(0, 4), Cube(1, 5), Cube(2, 6)}, 0, {Cutter::Exact});
  // The cubes of the first operand overlap each other, with winding 2 there. The volumes are the
  // outside, either cube alone, the overlap, and the third cube within it.
  ExpectRight({Together({Cube(0, 4), Cube(1, 5)}), Cube(2, 3)}, 5, {Cutter::Exact});
}

TEST(Winding, OfRandomSolids) {
  Random random(1);
  for (int i = 0; i < Cases(20) && !HasFailure(); ++i) {
    SCOPED_TRACE(i);
    const Soup a = RandomPolyhedron(random, 2);
    const Soup b = RandomPolyhedron(random, 2);
    ExpectRight({a, Moved(b, RandomMotion(random))}, 0);
  }
}

// Small tetrahedra on a grid meet in corners and along edges, and rays run through their edges and corners.
TEST(Winding, OfTetrahedraOnAGrid) {
  Random random(2);
  // Draws again until the signed volume is positive, which drops flat tetrahedra and those turned
  // inside out. The corners are small integers, so the sign is exact.
  const auto tetrahedron = [&](double x) {
    for (;;) {
      QORMathPoint p[4];
      for (QORMathPoint& corner : p)
        corner = {x + UniformInt(random, 0, 2), 1.0 * UniformInt(random, 0, 2),
                  1.0 * UniformInt(random, 0, 4)};
      if (((p[1] - p[0]) ^ (p[2] - p[0])) * (p[3] - p[0]) > 0) return Tetrahedron(p[0], p[1], p[2], p[3]);
    }
  };
  for (int i = 0; i < Cases(100) && !HasFailure(); ++i) {
    SCOPED_TRACE(i);
    const std::vector<Soup> soups = {tetrahedron(0), tetrahedron(0), tetrahedron(1), tetrahedron(1)};
    ExpectRight(soups, 0, {Cutter::Exact});
    ExpectRight({soups[0], soups[1]}, 0, {Cutter::Passes});
  }
}

// Where faces lie in one plane only up to rounding, the passes may give up. But what they call conformal has
// to be so, also where a cut has folded two triangles of one operand onto each other.
TEST(Winding, NeverContradictsItselfAfterThePasses) {
  Random random(4);
  int nbCut = 0;
  for (int i = 0; i < Cases(100); ++i) {
    const QORMathTransformation tilt = RandomMotion(random);
    // The first box lies inside the second and shares the planes x = 2, y = 0 and z = 3 with it;
    // the tilt makes these differ by rounding.
    const Soup a = Moved(Box({2, 0, 2}, {3, 1, 3}), tilt), b = Moved(Box({2, 0, 1}, {4, 4, 3}), tilt);
    const OverlayPtr overlay = MakeConformal({a, b}, Cutter::Passes, true);
    // Giving up is allowed here, but the count at the end wants more than half of the cases cut.
    if (!overlay) continue;
    ++nbCut;
    std::vector<Probe> probes;
    ASSERT_TRUE(Propagate(overlay, probes)) << i;
    for (const Probe& probe : probes)
      for (const int winding : probe.windings) ASSERT_TRUE(winding == 0 || winding == 1) << i;
  }
  EXPECT_GT(2 * nbCut, Cases(100));
}

TEST(Winding, VolumesAreThoseOfAFloodOfVoxels) {
  Random random(3);
  for (int i = 0; i < Cases(40); ++i) {
    const ShearedVoxels a(random, 3), b(random, 3);
    const ShearedVoxels::Shear shear = ShearedVoxels::Shear::Draw(random);
    const bool apart = i % 2;
    // Both surfaces get the same shear, so one cell means the same piece of space for both, and
    // Locate finds it for a probe beside either.
    const std::vector<Soup> soups = {a.GetSurface(random, shear, apart), b.GetSurface(random, shear, apart)};
    const std::map<ShearedVoxels::Cell, int> regions = ShearedVoxels::FindRegions(a, b);
    for (const Cutter cutter : {Cutter::Passes, Cutter::Exact}) {
      SCOPED_TRACE(testing::Message() << i << (cutter == Cutter::Exact ? " exact" : " passes"));
      std::vector<Probe> probes;
      ASSERT_TRUE(Propagate(MakeConformal(soups, cutter, false), probes));
      // The two maps together ask for a one-to-one match: the first catches a volume that reaches
      // into two regions, the second a region split into two volumes.
      std::map<unsigned, int> regionOfVolume;
      std::map<int, unsigned> volumeOfRegion;
      for (const Probe& probe : probes) {
        const ShearedVoxels::Cell cell = shear.Locate(probe.position);
        ASSERT_EQ(probe.windings, (std::vector<int>{a.Has(cell), b.Has(cell)})) << probe.position;
        // The passes do not look where an operand touches itself, so they see gaps between its shells.
        if (apart && cutter == Cutter::Passes) continue;
        ASSERT_EQ(regionOfVolume.emplace(probe.volume, regions.at(cell)).first->second, regions.at(cell));
        ASSERT_EQ(volumeOfRegion.emplace(regions.at(cell), probe.volume).first->second, probe.volume);
      }
    }
  }
}

TEST(Winding, RunsOnceForEachOperandUntilItIsReset) {
  const OverlayPtr overlay = MakeConformal({Cube(0, 4), Cube(1, 2)}, Cutter::Exact, true);
  QORPolyOverlayFace* const inner = overlay->GetOperand(1)->faces[0];
  const auto run = [&](int operand) {
    QORPolyOverlayWNPropagator propagator(*overlay, nullptr);
    propagator.SetOperandFilter(operand);
    return propagator.Run();
  };
  EXPECT_EQ(run(1), S_OK);
  // Only the windings of operand 1 are known so far, while a face of the inner cube asks here for
  // that of operand 0.
  EXPECT_EQ(GetOtherOperandSecondWN(inner, 1), UnknownWindingNumber);
  EXPECT_EQ(run(0), S_OK);
  EXPECT_EQ(GetOtherOperandSecondWN(inner, 1), 1);
  // With both operands done already, a run over all of them has nothing left to do.
  EXPECT_EQ(run(-1), S_FALSE);
  ResetWindingNumbers(*overlay, 0);
  EXPECT_EQ(GetOtherOperandSecondWN(inner, 1), UnknownWindingNumber);

  // This numbers the volumes but leaves the winding unknown. The space between the cubes gets one
  // number, seen from the back of the inner cube or the front of the outer one.
  EXPECT_EQ(QORPolyOverlayWNPropagator(*overlay, nullptr).ComputeAllOperands(), S_OK);
  EXPECT_EQ(GetOtherOperandSecondWN(inner, 1), UnknownWindingNumber);
  EXPECT_EQ(GetTriangleBackVolume(inner, 1), GetTriangleFrontVolume(overlay->GetOperand(0)->faces[0], 1));
  const int sides[2] = {1, -1};
  EXPECT_EQ(QORPolyOverlayWNPropagator(*overlay, sides, nullptr).RunWithSides(), S_OK);
  EXPECT_EQ(GetOtherOperandSecondWN(inner, 1), 1);
}

TEST(Winding, TrianglesBetweenTheSameRegionsMakeOneBody) {
  struct Areas : VolumePairObserver {
    void AddVolumePairBody(QORPolyBody& body, const int[2], const int[2]) override {
      values.push_back(static_cast<int>(Area(ToSoup(body)) + 0.5));
    }
    std::vector<int> values;
  } areas;
  const OverlayPtr overlay = MakeConformal({Cube(0, 3), Cube(2, 4)}, Cutter::Exact, true);
  // Nothing may be handed over before the windings are known, or the list at the end would hold
  // more than four areas.
  EXPECT_EQ(BuildVolumePairBodies(*overlay, areas), S_FALSE);
  ASSERT_EQ(QORPolyOverlayWNPropagator(*overlay, nullptr).Run(), S_OK);
  EXPECT_EQ(BuildVolumePairBodies(*overlay, areas), S_OK);
  std::ranges::sort(areas.values);
  // The cubes have areas 54 and 24 and overlap in a unit cube, so each has 3 unit squares inside
  // the other and the rest outside.
  EXPECT_EQ(areas.values, (std::vector{3, 3, 24 - 3, 54 - 3}));
}

TEST(Winding, SeparateRegionsBetweenTheSameVolumesAreSeparateFaces) {
  struct Faces : VolumePairObserver {
    void AddVolumePairBody(QORPolyBody& body, const int[2], const int[2]) override {
      counts.push_back(body.GetNbFaces());
    }
    std::vector<int> counts;
  } faces;
  // A slab parts the cube: outside of it lie two whole faces, and two pieces of each of the other four.
  const OverlayPtr overlay = MakeConformal({Cube(0, 3), Box({1, -1, -1}, {2, 4, 4})}, Cutter::Exact, true);
  ASSERT_EQ(QORPolyOverlayWNPropagator(*overlay, nullptr).Run(), S_OK);
  EXPECT_EQ(BuildVolumePairBodies(*overlay, faces), S_OK);
  std::ranges::sort(faces.counts);
  // The slab has 2 faces inside the cube and 6 outside; the cube has 4 strips inside the slab and
  // 2 + 4 * 2 = 10 pieces outside. The 10 come in one body, though they lie at two ends that do
  // not touch.
  EXPECT_EQ(faces.counts, (std::vector{2, 4, 6, 10}));
}

TEST(Winding, AContradictionFailsAndIsShownToTheHook) {
  struct Hook : QORPolyBodyOverlayDebug::WNPropagateObserver {
    void ReceiveWindingNumbers(QORPolyBody& body, const int[2], const int[2]) override {
      nbFaces += body.GetNbFaces();
    }
    int nbFaces = 0;
  } hook;
  QORPolyBodyOverlayDebug callbacks;
  callbacks.Set<QORPolyBodyOverlayDebug::WNPropagateObserver>(&hook);
  QORPolyOverlayDebug debug(&callbacks);

  const OverlayPtr overlay = MakeConformal({Cube(0, 1), Cube(2, 3), Cube(4, 5)}, Cutter::Exact, true);
  overlay->GetOptions().SetDebugOverlay(&callbacks);
  // The sides of a closed cube must have matching jumps. With one turned round, a walk in through
  // this face and out through another ends on a different winding than it began with.
  overlay->GetOperand(2)->faces[3]->jump[2] = -1;
  EXPECT_EQ(QORPolyOverlayWNPropagator(*overlay, &debug).Run(), E_FAIL);
  EXPECT_GE(hook.nbFaces, 12);
  // The wrong jump belongs to operand 2, but after the failure operand 0 must not count as done
  // either.
  EXPECT_FALSE(overlay->IsOperandDone(0));
}
