// What the moving part meets on its way between two configurations.
#include <algorithm>
#include <typeinfo>

#include "PolyFirstMeeting.h"
#include "PolyOperatorGaps.h"
#include "PolyPlacedBodies.h"
#include "QORPolyAssemblyPathPlanning.h"

using namespace Poly::Planning;

using Checker = QORPolyAssemblyPathPlanning3DChecker;

// Finds how many steps of a straight segment the part can take, from the geometry instead of a
// test at each step. FindOpenWay describes the motion by its place at a time and bounds on its
// travel, and LimitWay then shortens the way for each pass and moving object. nbReachable ends at
// what a pass refuses, while nbFree counts steps that need no test, and drops to 0 wherever
// geometry alone cannot speak for the tests.
Checker::OpenWay Checker::FindOpenWay(const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& a,
                                      const QORPolyPPPosition& b, unsigned nbSteps, bool isLeaving) {
  constexpr double NearMiss = 1e-3;  // of a step
  BodyMotion part;
  part.nbSteps = static_cast<int>(nbSteps);
  part.nearMiss = NearMiss * GetInterpolationStep();
  part.isLeaving = isLeaving;
  if (FAILED(m_Specs->m_Distance->GetTravel(a, b, part.length, part.sag))) return {};
  // One position serves all calls of place, so these must not overlap.
  const auto between = zul::MakeShared<QORPolyPPPosition>(a);
  part.place = [&](double time) {
    space.InterpolateStraight(a, b, time, *between);
    return m_Specs->Convert(*between);
  };
  OpenWay way{.nbFree = nbSteps, .nbReachable = nbSteps};
  for (const MultiPassClash& pass : m_Passes)
    if (pass.m_ClashSolver) LimitWay(pass, part, way);
  // A derived class may judge by rules that the geometry does not show.
  const bool hasOwnRules = typeid(*this) != typeid(Checker);
  if (hasOwnRules || !GetFilters().empty() || m_ForceComputeWorst) way.nbFree = 0;
  return way;
}

/// Shortens the way to what the pass lets through.
void Checker::LimitWay(const MultiPassClash& pass, const BodyMotion& part, OpenWay& way) const {
  QORPolyInterferenceOper& oper = *pass.m_ClashSolver;
  const QORBVHTreeSet *const scene = oper.GetFirstOperand(), *const moving = oper.GetSecondOperand();
  if (!scene || !moving) return;
  const OperatorGaps gaps(oper);
  const bool hullsDecide = (pass.m_MovingHull || pass.m_SceneHull) && (pass.m_UseHull || m_HullsOnly);
  if (!gaps.AreKnown() || hullsDecide) way.nbFree = 0;

  for (const int id : moving->GetObjectIds()) {
    const QORBVHNodeConst* const node = moving->GetObjectNode(id);
    if (!node || !Names(pass.m_MovingIds, id)) continue;
    const QORBVHTree& tree = *moving->GetTree(*node);
    if (!HoldsTriangles(tree)) {
      way.nbFree = 0;
      continue;
    }
    BodyMotion motion = part;
    const QORMathTransformation inPart = m_Specs->GetPlaceInPart(id);
    // Applied from right to left: first the object's place in the part, then the part's place at
    // that time.
    motion.place = [&](double time) { return part.place(time) * inPart; };
    const FirstMeeting meeting(*scene, tree, motion);

    // What the pass refuses ends the way. Before that it may have something else to report, which the tests
    // of the configurations have to find.
    bool isSeen = true;
    const bool hasMoreToReport = pass.m_ClashPenetration > 0 || gaps.HasContacts();
    const auto isMeant = [&](int sceneId, const QORBVHTree& object) {
      if (!Names(pass.m_SceneIds, sceneId) || !gaps.IsSeen(sceneId, id)) return false;
      // Remembers that an object of the pass could not be followed. The flag is complete only
      // after Find, so nbFree is set after it.
      isSeen &= HoldsTriangles(object);
      return HoldsTriangles(object);
    };
    const auto getRefused = [&](int sceneId, const QORBVHTree& object) -> std::optional<double> {
      if (!isMeant(sceneId, object)) return {};
      if (gaps.GetClearance() > 0) return gaps.GetClearance();
      const double contact = gaps.HasContacts() ? gaps.GetContactDepth(object, tree) + motion.nearMiss : 0;
      // Negative means an overlap is tolerated: a contact depth of 0.1 and a near miss of 0.002
      // give -0.102, or -0.5 if a penetration of 0.5 is allowed.
      return -std::max(contact, pass.m_ClashPenetration);
    };
    const auto getReported = [&](int sceneId, const QORBVHTree& object) -> std::optional<double> {
      if (!isMeant(sceneId, object)) return {};
      return gaps.GetClearance() + gaps.GetContactDepth(object, tree) + motion.nearMiss;
    };
    way.nbReachable = meeting.Find(getRefused, gaps.GetClearance(), 0, way.nbReachable);
    way.nbFree = isSeen ? std::min(way.nbFree, way.nbReachable) : 0;
    // Searches only the way still free, with wider margins, and leaves nbReachable alone.
    if (hasMoreToReport)
      way.nbFree = meeting.Find(getReported, gaps.GetClearance() + motion.nearMiss, 0, way.nbFree);
  }
}
