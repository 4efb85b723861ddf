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

  // From the tips to the root: how far from its joint a body and all that it carries can be.
  const auto branches = PPRobotNodeModel::GetBranches(_robot->GetRobotModel()->GetRoot());
  std::vector<double> reach(branches.size());
  _joints.resize(std::max<size_t>(branches.size(), 1) - 1);
  for (size_t i = 0; i < branches.size(); ++i)
    if (branches[i].node) _carriers.push_back(static_cast<int>(i) - 1);
  for (size_t i = _joints.size(); i > 0; --i) {
    const auto& [joint, node, parent] = branches[i];
    if (node)
      for (const QORMathPoint& point : Sample(bodies, node->GetBodyId()))
        reach[i] = std::max(reach[i], point.DistanceTo(joint->GetFrameInChild().GetOrigin()));
    const bool slides = joint->GetMovement() == PPRobotJointModel::Translation;
    _joints[i - 1] = {parent - 1,
                      slides                                                ? 1
                      : joint->GetMovement() == PPRobotJointModel::Rotation ? reach[i]
                                                                            : 0,
                      joint->GetMovement() == PPRobotJointModel::Rotation};
    if (parent == 0) continue;
    double low, high;
    joint->GetDofLimits(low, high);
    const double stroke = slides ? std::max(std::abs(low), std::abs(high)) : 0;
    const double link = joint->GetFrameInParent().GetOrigin().DistanceTo(
        branches[parent].joint->GetFrameInChild().GetOrigin());
    reach[parent] = std::max(reach[parent], link + stroke + reach[i]);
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
  };
  const int first = base < 0 ? -1 : _carriers[base];
  std::vector<Chain> chains(_joints.size());
  for (int i = 0; i < std::ssize(_joints); ++i) {
    const auto& [parent, speed, turns] = _joints[i];
    if (parent >= 0) chains[i] = chains[parent];
    if (i == first) chains[i] = {};
    if (i <= first || (parent < 0 && first >= 0)) {
      if (i != first) chains[i].length = HUGE_VAL;
      continue;
    }
    const double change = std::abs(b[i] - a[i]), way = change * speed, before = chains[i].turn;
    if (turns) chains[i].turn += change;
    chains[i].length += way;
    chains[i].sag += way * (before + chains[i].turn) / 8;
  }
  std::vector<Travel> travels;
  for (const int joint : _carriers)
    travels.push_back(joint >= 0 ? chains[joint] : Travel{base < 0 || first < 0 ? 0 : HUGE_VAL, 0});
  return travels;
}
