// What the bodies of a robot meet on its way between two configurations.
#include <algorithm>
#include <cmath>
#include <map>
#include <typeinfo>

#include "PolyFirstMeeting.h"
#include "PolyOperatorGaps.h"
#include "QORIPolyInterfInputCoupleFilter.h"
#include "QORPolyPPRobotChecker.h"
#include "QORPolyPPRobotConfigurationDistance.h"

using namespace Poly::Planning;

using Checker = QORPolyPPRobotChecker;

/// The way under test. Each pass shortens it to what it lets through, which is all that gives it no record.
class Checker::Way {
 public:
  // Keeps references to all its arguments, so it must not outlive the call that made it, and
  // dereferences the robot and its model, which FindOpenWay checks beforehand. Both counts start
  // at the full number of steps and are only lowered from there.
  Way(const Checker& checker, const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& a,
      const QORPolyPPPosition& b, unsigned nbSteps, bool isLeaving)
      : _checker(checker),
        _robot(*checker._Robot),
        _bodies(*_robot.GetBodyReps()),
        _space(space),
        _a(a),
        _b(b),
        _between(zul::MakeShared<QORPolyPPPosition>(a)),
        _distance(dynamic_cast<const QORPolyPPRobotConfigurationDistance*>(space.GetDistance().get())),
        _nbSteps(nbSteps),
        _isLeaving(isLeaving),
        _parts(_robot.GetRobotModel()->GetRobotPartIdList()),
        _open{nbSteps, nbSteps} {}

  OpenWay Find() {
    // The travel bounds come from the robot's own distance; a space with another distance gets the
    // default result.
    if (!_distance) return {};
    if (_checker._Scene && _checker._Scene->GetNbObjects() > 0)
      for (const InterferencePass& pass : _checker._scenePasses) TestScene(pass);
    for (const InterferencePass& pass : _checker._selfPasses) TestSelf(pass);
    // A derived checker, a filter or configurations forced invalid can refuse what the geometry
    // allows. No step is then reported as free, while the reachable count still holds as a limit.
    const bool hasOwnRules = typeid(_checker) != typeid(Checker);
    if (hasOwnRules || _checker._filter || !_checker._forcedInvalid.empty()) _open.nbFree = 0;
    return _open;
  }

 private:
  void TestScene(const InterferencePass& pass) {
    if (!pass.Oper) return;
    const auto travels = _distance->GetTravels(_a, _b);
    // The last parts get farthest, and what ends their way spares the others a search.
    for (size_t part = _parts.size(); part-- > 0;) {
      const auto place = [&, part](double time) { return PlaceParts(time)[part]; };
      Test(pass, *_checker._Scene, part, travels[part], place,
           [&](int id) { return Sees(pass, id, _parts[part]); });
    }
  }

  /// Looks from each body at those behind it in the list.
  void TestSelf(const InterferencePass& pass) {
    if (!pass.Oper) return;
    for (size_t base = 0; base < _parts.size(); ++base) {
      const QORBVHNodeConst* const node = _bodies.GetObjectNode(_parts[base]);
      if (!node) continue;
      // These travels are relative to the base, so a joint that carries both bodies adds nothing
      // to them.
      const auto travels = _distance->GetTravels(_a, _b, static_cast<int>(base));
      for (size_t part = base + 1; part < _parts.size(); ++part) {
        if (!Sees(pass, _parts[base], _parts[part])) continue;
        // The base stands still where it is now.
        const auto place = [&, base, part](double time) {
          // Takes the part into the base's coordinates at this time and then to where the base is
          // stored in the set. With plain shifts along x, a base now at 5 but stored at 1 and a
          // part at 7 give 1 - 5 + 7 = 3, still 2 ahead of the base.
          const std::vector<QORMathTransformation>& placements = PlaceParts(time);
          QORMathTransformation toBase;
          placements[base].ComputeInverse(toBase);
          return _bodies.GetPosition(*node) * toBase * placements[part];
        };
        // The set searched holds all bodies of the robot, so the predicate picks out the base; the
        // filter was asked before.
        Test(pass, _bodies, part, travels[part], place, [&](int id) { return id == _parts[base]; });
      }
    }
  }

  template <class IsMeant>
  void Test(const InterferencePass& pass, const QORBVHTreeSet& scene, size_t part,
            const QORPolyPPRobotConfigurationDistance::Travel& travel,
            std::function<QORMathTransformation(double)> place, IsMeant isMeant) {
    const QORBVHNodeConst* const node = _bodies.GetObjectNode(_parts[part]);
    if (!node) return;
    constexpr double NearMiss = 1e-3;  // of a step
    const QORBVHTree& body = *_bodies.GetTree(*node);
    const OperatorGaps gaps(*pass.Oper);
    // Becomes false once the operator's gaps are unknown or a body that matters has no triangles
    // to measure. The callback below changes it during the search, so it is final only after Find.
    bool areAllSeen = gaps.AreKnown() && HoldsTriangles(body);
    if (HoldsTriangles(body)) {
      const BodyMotion motion{
          std::move(place), travel.length, travel.sag, _nbSteps, NearMiss * _checker.GetInterpolationStep(),
          _isLeaving};
      // An empty result makes the search pass over the object. Objects that are not meant leave
      // areAllSeen alone, while a meant one without triangles clears it.
      const auto getGap = [&](int id, const QORBVHTree& object) -> std::optional<double> {
        if (!isMeant(id)) return {};
        areAllSeen &= HoldsTriangles(object);
        if (!HoldsTriangles(object)) return {};
        return gaps.GetClearance() + gaps.GetContactDepth(object, body);
      };
      _open.nbReachable = FirstMeeting(scene, body, motion)
                              .Find(getGap, gaps.GetClearance(), 0, static_cast<int>(_open.nbReachable));
    }
    // If 6 of 10 steps are reachable and all was seen, at most 6 are free; if something could not
    // be measured, none are. Once 0, the count stays 0 through later tests.
    _open.nbFree = areAllSeen ? std::min(_open.nbFree, _open.nbReachable) : 0;
  }

  // A couple counts only if the filter does not hold it back and the operator looks at it. The
  // pass must have an operator, which both callers check first.
  static bool Sees(const InterferencePass& pass, int firstId, int secondId) {
    return !pass.Filter->Filter(firstId, secondId) && OperatorGaps(*pass.Oper).IsSeen(firstId, secondId);
  }

  /// The searches for all bodies ask for the same times.
  const std::vector<QORMathTransformation>& PlaceParts(double time) {
    // Inserting into a map does not move its other entries, so references returned for earlier
    // times stay valid. The single scratch position is overwritten for each new time, and only the
    // placements are kept.
    const auto [known, isNew] = _placements.try_emplace(time);
    if (isNew) {
      _space.InterpolateStraight(_a, _b, time, *_between);
      known->second = _robot.ComputePartTransfo(_between->toVector());
    }
    return known->second;
  }

  const Checker& _checker;
  const PPRobot& _robot;
  const QORBVHTreeSet& _bodies;
  const QORPolyPPCartesianProduct& _space;
  const QORPolyPPPosition &_a, &_b;
  const QORPolyPPPositionPtr _between;
  const QORPolyPPRobotConfigurationDistance* const _distance;
  const int _nbSteps;
  const bool _isLeaving;
  const std::vector<int> _parts;
  std::map<double, std::vector<QORMathTransformation>> _placements;  ///< by time
  OpenWay _open;
};

Checker::OpenWay Checker::FindOpenWay(const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& a,
                                      const QORPolyPPPosition& b, unsigned nbSteps, bool isLeaving) {
  const bool canMove = _Robot && GetMovingModel() && _Robot->GetRobotModel() &&
                       !_Robot->ComputePartTransfo(a.toVector()).empty();
  return canMove ? Way(*this, space, a, b, nbSteps, isLeaving).Find() : OpenWay();
}
