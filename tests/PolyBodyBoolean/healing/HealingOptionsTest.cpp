// What the options of healing say about holes, faces and the log.

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <iostream>
#include <numbers>
#include <sstream>

#include "Bodies.h"
#include "Measures.h"
#include "Overlays.h"
#include "PolyHWOPassTracking.h"
#include "PolyOverlayHoleCycles.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyOverlayDiagnosis.h"
#include "QORPolyBodyRepair.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"
#include "Soup.h"

namespace test {
namespace {

using BodyPtr = zul::SharedPtr<QORPolyBody>;
using Options = QORPolyBodyHealingWithOverlayOptions;

// The type of the options is kept, so that plain overlay options reach the constructor as such and
// not as options of healing. A code other than S_OK fails the test but does not end it, so callers
// still have to check the body before they use it.
template <class AnyOptions>
BodyPtr Heal(const QORPolyBody& body, const AnyOptions& options) {
  QORPolyBodyHealingWithOverlay healing(&options);
  EXPECT_EQ(healing.Run(body, nullptr, 0), S_OK);
  return healing.GetResult(nullptr);
}

/// The unit cube without its top.
BodyPtr MakeOpenBox() {
  Soup cube = Box({0, 0, 0}, {1, 1, 1});
  // Only the two triangles with all corners at z = 1 go. Ten of the twelve stay, with an area of
  // 5, and the rim is a border of four bars.
  std::erase_if(cube.triangles, [&](const auto& corners) {
    return std::ranges::all_of(corners, [&](int corner) { return cube.points[corner].z == 1; });
  });
  return MakeBody(cube);
}

// No body counts as area 0, so a healing that fails shows up as a wrong number and not as a crash.
double AreaOf(const BodyPtr& body) { return body ? Area(ToSoup(*body)) : 0; }

TEST(HealingOptions, PlainOverlayOptionsStandForASolid) {
  QORPolyBodyOverlayOptions plain;
  plain.SetOverlayingTolerance(0.25);
  const BodyPtr box = MakeOpenBox(), solid = Heal(*box, plain);
  ASSERT_TRUE(solid);
  EXPECT_NEAR(Volume(ToSoup(*solid)), 1, 1e-12);

  // These are made from the same plain options and keep their tolerance, but they leave the box
  // open: its area stays 5, where the solid above has been closed to a volume of 1.
  const QORPolyBodyHealingWithOverlaySurfacicOptions surfacic(plain);
  EXPECT_EQ(surfacic.GetOverlayingTolerance(), 0.25);
  EXPECT_NEAR(AreaOf(Heal(*box, surfacic)), 5, 1e-12);
}

TEST(HealingOptions, TheVolumicPresetMakesClosedSolids) {
  const Soup hollow = Together({Box({0, 0, 0}, {10, 10, 10}), Reversed(Box({3, 3, 3}, {7, 7, 7}))});
  // The lid floats 0.01 above the rim of the open box. The volume expected below is 1 and not
  // 1.01, so the hole is closed at the rim and not by this lid, and the code is S_FALSE. The
  // hollow cube keeps its cavity: 1000 - 64 = 936.
  const Soup lid{{{0, 0, 1.01}, {1, 0, 1.01}, {1, 1, 1.01}, {0, 1, 1.01}}, {{0, 1, 2}, {0, 2, 3}}};
  const struct {
    Soup soup;
    HRESULT code;
    double volume;
  } cases[] = {{hollow, S_OK, 936}, {Together({ToSoup(*MakeOpenBox()), lid}), S_FALSE, 1}};
  for (const auto& [soup, code, volume] : cases) {
    const QORPolyBodyHealingWithOverlayVolumicOptions options;
    QORPolyBodyHealingWithOverlay healing(&options);
    EXPECT_EQ(healing.Run(*MakeBody(soup), nullptr, 0), code);
    const auto body = healing.GetResult(nullptr);
    ASSERT_TRUE(body);
    EXPECT_TRUE(IsClosed(Welded(ToSoup(*body))));
    EXPECT_NEAR(Volume(ToSoup(*body)), volume, 1e-9);
  }
}

/// Its border has four bars.
TEST(HealingOptions, TheRobustFillRefusesLongBorders) {
  QORPolyBodyHealingWithOverlaySurfacicOptions options;
  options.SetFillTheHoles(true);
  options.GetFillHoleOptions().SetActifMethod(QORPolyOverlayFillHoleOptions::Robust);
  // A border is filled only if it has fewer bars than the limit. With 4 the box stays open at area
  // 5, with 5 it gets its lid and has area 6, and -1 sets no limit.
  for (const auto& [limit, area] : {std::pair(4, 5), {5, 6}, {-1, 6}}) {
    options.GetFillHoleOptions().SetRobustMethodLimit(limit);
    EXPECT_NEAR(AreaOf(Heal(*MakeOpenBox(), options)), area, 1e-12) << limit;
  }
}

/// Two boxes without a top, of which one lies inside a closed one.
TEST(HealingOptions, HolesInsideASolidStayOpenOnRequest) {
  const Soup open = ToSoup(*MakeOpenBox()), around = Box({-1, -1, -1}, {2, 2, 2});
  const BodyPtr body =
      MakeBody(Together({around, open, Moved(open, QORMathTransformation(QORMathVector(5, 0, 0)))}));
  QORPolyBodyHealingWithOverlaySurfacicOptions options;
  options.SetFillTheHoles(true);
  // The closed box has an area of 6 * 9 = 54, each open one 5, and each lid adds 1. With
  // outsideOnly, just the box that was moved to x = 5 gets a lid, since the other one lies within
  // the closed box.
  for (const auto& [outsideOnly, nbLids] : {std::pair(false, 2), {true, 1}}) {
    options.GetFillHoleOptions().SetFillOutsideBorderOnly(outsideOnly);
    EXPECT_NEAR(AreaOf(Heal(*body, options)), 54 + 2 * 5 + nbLids, 1e-12);
  }
}

/// A fin of two triangles stands on two sides of a tetrahedron's base. The third side closes its border, too,
/// and is shorter than these two.
TEST(HealingOptions, AFreeBorderMayBeClosedByAShortPath) {
  const QORMathPoint a(0, 0, 0), b(1, 1, 0), corner(1, 0, 0), top(1.5, -0.5, 1);
  const Soup fin{{a, corner, b, top}, {{0, 1, 3}, {1, 2, 3}}};
  const OverlayPtr overlay =
      MakeOverlay({MakeBody(Welded(Together({Tetrahedron(a, b, corner, {0.5, 0.5, -1}), fin})))});
  // The bars from b to top and from top to a are free. The way back from a to b is either the
  // third side, of length sqrt(2), which makes a cycle of 3 bars, or leads over the corner, of
  // length 2, which makes 4.
  for (const bool allows : {true, false}) {
    QORPolyOverlayFillHoleOptions options;
    options.AllowLocalClosure(allows);
    std::vector<PolyOverlay::HoleCycle> cycles;
    ASSERT_EQ(PolyOverlay::FindHoleCycles(*overlay, options, cycles, nullptr, nullptr), S_OK);
    ASSERT_FALSE(cycles.empty());
    EXPECT_EQ(cycles[0].size(), allows ? 3u : 4u);
  }
}

/// The surface of a prism over a hexagon bends by 60 degrees around it and by 90 at both ends.
TEST(HealingOptions, FacesEndWhereTheSurfaceBendsTooMuch) {
  const Soup prism = Prism(RegularPolygon(6, 1), 0, 2);
  const BodyPtr body = MakeBody(prism, std::vector<int>(prism.triangles.size()), /*volume=*/true);
  // All triangles start in one face, so the faces counted here come from the limit alone. At 50
  // degrees each of the 6 sides and 2 ends is a face. At 70 the sides join, which leaves 3, and
  // from 100 on the ends join them, too.
  for (const auto& [degrees, nbFaces] : {std::pair(50, 8), {70, 3}, {100, 1}, {180, 1}}) {
    Options options;
    options.SetSegmentationSharpBar(degrees * std::numbers::pi / 180);
    const BodyPtr result = Heal(*body, options);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->GetNbFaces(), nbFaces) << degrees;
  }
}

/// A cube with a smaller one and a thin plate beside it, neither of which touches it.
TEST(HealingOptions, FiltersDropSmallAndThinSolidsUnlessNoneMayGo) {
  const BodyPtr body = MakeBody(
      Together({Box({0, 0, 0}, {4, 4, 4}), Box({9, 0, 0}, {9.5, 0.5, 0.5}), Box({6, 0, 0}, {6.25, 4, 4})}));
  const struct {
    double leastVolume, leastThickness;
    int nbVolumes;
  } cases[] = {{0, 0, 3}, {0.2, 0, 2}, {5, 0, 1}, {0, 0.3, 2}};
  for (const auto& [leastVolume, leastThickness, nbVolumes] : cases) {
    for (const bool mayGo : {true, false}) {
      Options options;
      // With this ratio all three solids stay in the first case, so what is missing in the others
      // was dropped by their own limit.
      options.SetVolumesRatio(0, /*connexityGroup=*/true);
      options.SetMinSpacePartitionValue(leastVolume);
      options.SetMinSpacePartitionThickness(leastThickness);
      options.SetSpacePartitionNoSolidRemoval(!mayGo);
      const BodyPtr result = Heal(*body, options);
      ASSERT_TRUE(result);
      EXPECT_EQ(result->GetNbVolumes(), mayGo ? nbVolumes : 3) << leastVolume << ' ' << leastThickness;
    }
  }
}

TEST(HealingOptions, ThinPiecesInsideASolidJoinTheirNeighbours) {
  const BodyPtr body = MakeBody(
      Together({Box({0, 0, 0}, {2, 4, 4}), Box({2, 0, 0}, {2.25, 4, 4}), Box({2.25, 0, 0}, {4, 4, 4})}));
  // The slab in the middle is 0.25 thick. Below a limit of 0.3 it is not removed, which would
  // leave a gap, but joins a neighbour, so that two volumes remain.
  for (const auto& [leastThickness, nbVolumes] : {std::pair(0.0, 3), {0.3, 2}}) {
    Options options;
    options.SetVolumesRatio(0, /*connexityGroup=*/true);
    // The three boxes fill one block without gaps. Their common walls have to stay, or there would
    // be no separate volumes to count.
    options.SetKeepDividingInnerSurfaces(true);
    options.SetSolidInternalMinSpacePartitionThickness(leastThickness);
    const BodyPtr result = Heal(*body, options);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->GetNbVolumes(), nbVolumes);
  }
}

/// So bodies that cross themselves are refused when they are said not to.
TEST(HealingOptions, WorkThatTheStatusMakesNeedlessIsLeftOut) {
  const Soup cube = Box({0, 0, 0}, {2, 2, 2});
  const BodyPtr sound = MakeBody(cube), crossing = MakeBody(Together({cube, Box({1, 1, 1}, {3, 3, 3})}));
  for (const int status : {0, 1, 2, 4, 7}) {
    const Options options;
    QORPolyBodyHealingWithOverlay healing(&options);
    // The status is set on the operator and not in the options, and it holds for both runs below.
    // The sound cube heals to the same volume under each status.
    healing.SetPolyBodyStatus(status);
    EXPECT_EQ(healing.Run(*sound, nullptr, 0), S_OK);
    const BodyPtr solid = healing.GetResult(nullptr);
    ASSERT_TRUE(solid);
    EXPECT_EQ(Volume(ToSoup(*solid)), 8) << status;
    EXPECT_EQ(healing.Run(*crossing, nullptr, 0), status & Options::IntersectionFree ? E_FAIL : S_OK);
  }
}

TEST(HealingOptions, ACallerHearsThatTheBodyStaysOpen) {
  // Keeps the last code that is reported. It is declared before the options, which point to it,
  // and so outlives them.
  struct Diagnosis : QORPolyBodyOverlayDiagnosis {
    void ReportError(unsigned code) override { last = code; }
    unsigned last = 0;
  } diagnosis;
  Options options;
  // A closed hull is asked for, but no filling of holes, so the open box cannot become a solid.
  // The run fails, and the diagnosis has to name the reason.
  options.SetBuildExternalHullVolumes(true);
  options.SetDiagnosis(&diagnosis);
  EXPECT_EQ(QORPolyBodyHealingWithOverlay(&options).Run(*MakeOpenBox(), nullptr, 0), E_FAIL);
  EXPECT_EQ(diagnosis.last, Diagnosis::eOperandNotWatertight);
}

/// Returns what the call prints for somebody who watches it.
template <class Call>
std::string GetLog(const Call& call) {
  // The output of std::cout goes to a buffer of this function during the call. The call has to
  // return normally, since the console is put back only after it, and the buffer ends with this
  // function.
  std::ostringstream log;
  std::streambuf* const console = std::cout.rdbuf(log.rdbuf());
  setenv("DebugQORPolyBodyOverlay", "1", 1);
  call();
  unsetenv("DebugQORPolyBodyOverlay");
  std::cout.rdbuf(console);
  return log.str();
}

/// Neither way closes the box.
TEST(HealingOptions, ARepairTellsWhyItRefusesEachWay) {
  const BodyPtr box = MakeOpenBox();
  std::istringstream log(GetLog([&] {
    QORPolyBodyRepair repair{QORPolyBodyRepair::Options<2>(QORGetDefaultTolerance())};
    EXPECT_EQ(repair.Run(*box, nullptr, nullptr), E_FAIL);
  }));
  // A line counts if it has both the prefix and the phrase, so other output of the run does no
  // harm. One refusal is expected for each way that was tried.
  int nbRefusals = 0;
  for (std::string line; std::getline(log, line);)
    nbRefusals += line.starts_with("Repair: ") && line.find(": refused, as ") != std::string::npos;
  EXPECT_EQ(nbRefusals, 2);
}

TEST(HealingOptions, TheLogBeginsWithThem) {
  QORPolyBodyHealingWithOverlayVolumicOptions options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>(std::int16_t{500}).get());
  options.SetContactMode(Options::ContactIterativeOffsetFilter);
  options.SetStatus(Options::Closed | Options::Oriented);
  options.SetVolumesRatio(0.5, false);
  options.SetMinScalesArea(0.25);
  options.SetInflateRemainingNMBars(true);
  options.SetSegmentationSharpBar(1.5);
  options.SetStrictFiliationCut(true);

  const BodyPtr body = MakeOpenBox();
  // StartRun is enough here, since the options are written before the work that ContinueAndEndRun
  // would do.
  const std::string log =
      GetLog([&] { EXPECT_EQ(QORPolyBodyHealingWithOverlay(&options).StartRun(*body, nullptr, 0), S_OK); });
  // The pieces form one string, so the order of the lines and each blank in them matter. The lines
  // about the hull and the holes come from the volumic preset, as nothing above asks for these.
  // The least values of 0 were not set here, either.
  EXPECT_NE(log.find("GMLevel : 500\n"
                     "Contact Mode : Iterative Convergence with offset filter.\n"
                     "Input Poly Body Status: Is Closed. Is Oriented.\n"
                     "Build external hull volumes requested\n"
                     "Fill hole requested\n"
                     "Keep volume ratio = 0.5\n"
                     "Keep space partition min value = 0\n"
                     "Keep space partition min thickness = 0\n"
                     "Keep internal space partition min thickness = 0\n"
                     "Min scale value = 0.25\n"
                     " Inflate non manifold bar requested \n"
                     "Segmentation sharp bar limits = 1.5\n"
                     "has strict filiation cut \n"),
            std::string::npos)
      << log;
}

TEST(PassTracking, MarksFollowATriangleThatIsRenamed) {
  using Poly::HWO::PassTracker;
  const OverlayPtr overlay = MakeOverlay({MakeOpenBox()});
  QORPolyOverlayFace* const face = overlay->GetOperand(0)->faces.front();
  const PolyOverlay::Triangle former(face, 1), triangle(face, 2);
  Poly::Overlay::ElementsList elements(*overlay);
  PassTracker tracker(*overlay, elements);
  // It is not used by name again, but has to live until the checks are done. It refers to the
  // overlay and the tracker, so it comes after both.
  const Poly::HWO::NormalTurnWatch watch(*overlay, tracker, 0);
  tracker.Add(former, PassTracker::InContact);
  // The new index comes first, then the former one. Only the observers are told, and the mesh
  // itself stays as it is.
  overlay->NotifyCellObservers(&PolyOverlay::CellEditObserver::ReactToRenameTriangle, face, 2, 1);
  EXPECT_FALSE(tracker.Has(former, PassTracker::InContact));
  EXPECT_TRUE(tracker.Has(triangle, PassTracker::InContact));
  // The test adds only the other mark, so this one must come from what the rename sets off or from
  // the watch.
  EXPECT_TRUE(tracker.Has(triangle, PassTracker::DoublyDisturbed));
}

}  // namespace
}  // namespace test
