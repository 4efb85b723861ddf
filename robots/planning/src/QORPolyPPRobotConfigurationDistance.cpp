#include "QORPolyPPRobotConfigurationDistance.h"

#include <algorithm>
#include <cmath>

#include "QORBVHTreeSet.h"
#include "QORPolyPPRobotServices.h"

namespace {

/// Returns the corners of the body's box. The volume of a tree is always a box, so the body reaches no
/// farther than they do.
std::vector<QORMathPoint> Sample(const QORBVHTreeSet* bodies, int id) {
  const QORBVHNodeConst* node = bodies ? bodies->GetObjectNode(id) : nullptr;
  if (!node) return {};
  return QORPolyPPRobotServices::GetSamplingOfBoundingVolume(
      *bodies->GetTree(*node)->GetRoot()->GetBoundingVolume());
}

}  // namespace

QORPolyPPRobotConfigurationDistance::QORPolyPPRobotConfigurationDistance(zul::SharedPtr<PPRobot> robot)
    : _robot(std::move(robot)) {
  if (!_robot || !_robot->GetRobotModel()) return;
  const QORBVHTreeSet* bodies = _robot->GetBodyReps();
  for (const int id : _robot->GetRobotModel()->GetRobotPartIdList()) _samples.push_back(Sample(bodies, id));
  const std::vector<int> ids = _robot->GetRobotModel()->GetRobotPartIdList();
  const std::vector<int> leafs = _robot->GetRobotModel()->GetRobotLeafPartIdList();
  for (size_t i = 0; i < ids.size(); ++i)
    if (!_samples[i].empty() && std::ranges::count(leafs, ids[i]) > 0) _tips.push_back(i);

  const auto branches = PPRobotNodeModel::GetBranches(_robot->GetRobotModel()->GetRoot());
  for (size_t i = 0; i < branches.size(); ++i)
    if (branches[i].node) _carriers.push_back(static_cast<int>(i) - 1);

  // The origin of a body's own joint, in its coordinates; the root has none.
  const auto getOrigin = [&](int i) {
    return i > 0 ? branches[i].joint->GetFrameInChild().GetOrigin() : QORMathPoint();
  };
  const auto getStroke = [&](int i) {
    if (i == 0 || branches[i].joint->GetMovement() != PPRobotJointModel::Translation) return 0.0;
    double low, high;
    branches[i].joint->GetDofLimits(low, high);
    return std::max(std::abs(low), std::abs(high));
  };
  const auto getLink = [&](int i) {
    return branches[i].joint->GetFrameInParent().GetOrigin().DistanceTo(getOrigin(branches[i].parent));
  };
  // From the tips to the root: how far from its joint a body and all that it carries can be.
  std::vector<double> reach(branches.size());
  for (int i = static_cast<int>(branches.size()); i-- > 0;) {
    if (branches[i].node)
      for (const QORMathPoint& point : Sample(bodies, branches[i].node->GetBodyId()))
        reach[i] = std::max(reach[i], point.DistanceTo(getOrigin(i)));
    if (i > 0)
      reach[branches[i].parent] = std::max(reach[branches[i].parent], getLink(i) + getStroke(i) + reach[i]);
  }
  // From the root to the tips: how far from the joint the rest of the robot can be.
  std::vector<double> rest(branches.size());
  for (int i = 1; i < std::ssize(branches); ++i) {
    const auto& [joint, node, parent] = branches[i];
    rest[i] = getLink(i) + getStroke(parent) + std::max(reach[parent], rest[parent]);
    const bool turns = joint->GetMovement() == PPRobotJointModel::Rotation;
    const double slide = joint->GetMovement() == PPRobotJointModel::Translation ? 1 : 0;
    _joints.push_back({parent - 1, turns ? reach[i] : slide, turns ? rest[i] : slide, turns});
  }
}

HRESULT QORPolyPPRobotConfigurationDistance::SquareDistance(const QORPolyPPPosition& a,
                                                            const QORPolyPPPosition& b, double& square) {
  square = 0;
  if (_samples.empty()) return S_OK;
  const auto from = _robot->ComputePartTransfo(a.toVector()), to = _robot->ComputePartTransfo(b.toVector());
  for (size_t i = 0; i < std::min({_samples.size(), from.size(), to.size()}); ++i)
    square = std::max(square, QORPolyPPRobotServices::GetMaxMovementSquare(_samples[i], from[i], to[i]));
  return S_OK;
}

// The largest displacement is not below the root mean square of some.
void QORPolyPPRobotConfigurationDistance::GetImage(const QORPolyPPPosition& position, double* image) const {
  std::fill_n(image, GetImageDimension(), 0.0);
  const auto placements = _robot->ComputePartTransfo(position.toVector());
  const double share = std::sqrt(0.5 / _tips.size());
  for (const size_t tip : _tips) {
    if (tip >= placements.size()) return;
    for (const QORMathPoint& corner : {_samples[tip].front(), _samples[tip].back()}) {
      const QORMathVector place = share * (placements[tip] * corner).ToVector();
      image = std::copy_n(place.data(), 3, image);
    }
  }
}

HRESULT QORPolyPPRobotConfigurationDistance::TravelLength(const QORPolyPPPosition& a,
                                                          const QORPolyPPPosition& b, double& length) const {
  if (a.Dimension() != _joints.size() || b.Dimension() != _joints.size()) return E_INVALIDARG;
  std::vector<double> travel(_joints.size());
  length = a.IsFinite() && b.IsFinite() ? 0 : HUGE_VAL;
  for (size_t i = 0; i < _joints.size(); ++i) {
    travel[i] =
        std::abs(b[i] - a[i]) * _joints[i].speed + (_joints[i].parent < 0 ? 0 : travel[_joints[i].parent]);
    length = std::max(length, travel[i]);
  }
  return S_OK;
}

// Where joint i moves a point by v(i) and all joints up to it turn by w(i), the point's acceleration is at
// most the sum of v(i) (w(i) + w(i - 1)): each joint's own motion is turned by itself and by those below it,
// and stretched by those above. A way with that acceleration is nowhere farther from its chord than an
// eighth.
std::vector<QORPolyPPRobotConfigurationDistance::Travel> QORPolyPPRobotConfigurationDistance::GetTravels(
    const QORPolyPPPosition& a, const QORPolyPPPosition& b, int base) const {
  struct Chain : Travel {
    double turn = 0;
    bool isKnown = false;
  };
  std::vector<Chain> chains(_joints.size() + 1);  // the root's, and then that of what each joint carries
  const auto cross = [&](const Chain& before, int joint, double speed) {
    const double change = std::abs(b[joint] - a[joint]), way = change * speed;
    Chain chain = before;
    if (_joints[joint].turns) chain.turn += change;
    chain.length += way;
    chain.sag += way * (before.turn + chain.turn) / 8;
    return chain;
  };
  // Seen from the base, each joint below it moves all but what it carries.
  int link = base < 0 ? 0 : _carriers[base] + 1;
  chains[link].isKnown = true;
  while (link > 0) {
    const auto& [parent, speed, speedOfRest, turns] = _joints[link - 1];
    chains[parent + 1] = cross(chains[link], link - 1, speedOfRest);
    link = parent + 1;
  }
  for (int i = 0; i < std::ssize(_joints); ++i)
    if (!chains[i + 1].isKnown) chains[i + 1] = cross(chains[_joints[i].parent + 1], i, _joints[i].speed);
  std::vector<Travel> travels;
  for (const int joint : _carriers) travels.push_back(chains[joint + 1]);
  return travels;
}
