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
  // The origin of a body's own joint, in its coordinates; the root has none.
  const auto getOrigin = [&](int i) {
    return i > 0 ? branches[i].joint->GetFrameInChild().GetOrigin() : QORMathPoint();
  };
  for (int i = 0; i < std::ssize(branches); ++i) {
    const auto& [joint, node, parent] = branches[i];
    Link link{parent, 0, 0, PPRobotJointModel::Rigid};
    if (joint) {
      link.toParent = joint->GetFrameInParent().GetOrigin().DistanceTo(getOrigin(parent));
      link.movement = joint->GetMovement();
    }
    if (node) {
      _linkOfPart.push_back(i);
      for (const QORMathPoint& point : Sample(bodies, node->GetBodyId()))
        link.radius = std::max(link.radius, point.DistanceTo(getOrigin(i)));
    }
    _links.push_back(link);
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
  const size_t nbJoints = std::max<size_t>(_links.size(), 1) - 1;
  if (a.Dimension() != nbJoints || b.Dimension() != nbJoints) return E_INVALIDARG;
  length = a.IsFinite() && b.IsFinite() ? 0 : HUGE_VAL;
  for (const Travel& travel : GetTravels(a, b)) length = std::max(length, travel.length);
  return S_OK;
}

// Where joint i moves a point by v(i) and all joints up to it turn by w(i), the point's acceleration is at
// most the sum of v(i) (w(i) + w(i - 1)): each joint's own motion is turned by itself and by those below it,
// and stretched by those above. A way with that acceleration is nowhere farther from its chord than an
// eighth.
std::vector<QORPolyPPRobotConfigurationDistance::Travel> QORPolyPPRobotConfigurationDistance::GetTravels(
    const QORPolyPPPosition& a, const QORPolyPPPosition& b, int base) const {
  const int nbLinks = static_cast<int>(_links.size());
  const auto getStroke = [&](int i) {
    const bool slides = _links[i].movement == PPRobotJointModel::Translation;
    return slides ? std::max(std::abs(a[i - 1]), std::abs(b[i - 1])) : 0;
  };
  // From the tips to the root: how far from its joint a body and all that it carries can be.
  std::vector<double> reach(nbLinks), rest(nbLinks);
  for (int i = nbLinks; i-- > 0;) {
    const auto& [parent, radius, toParent, movement] = _links[i];
    reach[i] = std::max(reach[i], radius);
    if (i > 0) reach[parent] = std::max(reach[parent], toParent + getStroke(i) + reach[i]);
  }
  // From the root to the tips: how far from the joint the rest of the robot can be.
  for (int i = 1; i < nbLinks; ++i) {
    const int parent = _links[i].parent;
    rest[i] = _links[i].toParent + getStroke(parent) + std::max(reach[parent], rest[parent]);
  }

  struct Chain : Travel {
    double turn = 0;
    bool isKnown = false;
  };
  std::vector<Chain> chains(nbLinks);
  const auto cross = [&](const Chain& before, int link, double radius) {
    const double change = std::abs(b[link - 1] - a[link - 1]);
    const bool turns = _links[link].movement == PPRobotJointModel::Rotation;
    const bool slides = _links[link].movement == PPRobotJointModel::Translation;
    const double way = turns ? change * radius : slides ? change : 0;
    Chain chain = before;
    if (turns) chain.turn += change;
    chain.length += way;
    chain.sag += way * (before.turn + chain.turn) / 8;
    return chain;
  };
  // Seen from the base, each joint below it moves all but what it carries.
  int link = base < 0 ? 0 : _linkOfPart[base];
  if (nbLinks > 0) chains[link].isKnown = true;
  for (; link > 0; link = _links[link].parent)
    chains[_links[link].parent] = cross(chains[link], link, rest[link]);
  for (int i = 1; i < nbLinks; ++i)
    if (!chains[i].isKnown) chains[i] = cross(chains[_links[i].parent], i, reach[i]);
  std::vector<Travel> travels;
  for (const int i : _linkOfPart) travels.push_back(chains[i]);
  return travels;
}
