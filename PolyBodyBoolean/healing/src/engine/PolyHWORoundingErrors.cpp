#include "PolyHWORoundingErrors.h"

#include <algorithm>
#include <array>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyHWOContacts.h"
#include "PolyHWOEngineOptions.h"
#include "PolyHWOSpacePartition.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayNonTolerantContactInfo.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using PolyOverlay::Triangle;  // Poly has one, too

namespace {

using Corners = std::array<QORMathPoint, 3>;
using Contact = Poly::Overlay::NonTolerantContactInfo;

/// Moves the sides of a triangle inwards. Returns false if nothing is left.
bool Shrink(Corners& corners, double width) {
  QORMathVector weighted;
  double perimeter = 0;
  for (int i = 0; i < 3; ++i) {
    const double side = corners[(i + 1) % 3].DistanceTo(corners[(i + 2) % 3]);
    weighted += (corners[i] - corners[0]) * side;
    perimeter += side;
  }
  const double radius = ((corners[1] - corners[0]) ^ (corners[2] - corners[0])).Norm() / perimeter;
  if (!(radius > width)) return false;
  const QORMathPoint center = corners[0] + weighted / perimeter;
  for (QORMathPoint& corner : corners) corner = corner + (center - corner) * (width / radius);
  return true;
}

/// Returns true if two triangles meet only so near the border of one of them, or if one has no more width
/// than that. Where surfaces truly cross, some wider triangles do.
bool MeetAtBordersOnly(const Corners& a, const Corners& b, double width, double rounding) {
  Corners inner[2] = {a, b};
  if (!Shrink(inner[0], width) || !Shrink(inner[1], width)) return true;
  const auto areApart = [rounding](const Corners& first, const Corners& second) {
    return QORPolyMathGeoDistanceUtil::SqDistanceMin_TriangleTriangle(first.data(), second.data()) >
           rounding * rounding;
  };
  return areApart(inner[0], b) || areApart(a, inner[1]);
}

/// Returns false if a contact lies between two surfaces, which touch then, or if two triangles have the same
/// corners. Surfaces that share only bars with more than two triangles are two.
bool AreOnOneSurface(const QORPolyBodyOverlay& overlay, const std::vector<Contact>& contacts) {
  std::map<Triangle, int> numbers;
  std::map<std::pair<Tip, Tip>, std::vector<int>> bars;
  std::set<std::array<Tip, 3>> known;
  Poly::DisjointSets surfaces;
  for (const Triangle& triangle : OverlayFaceIterator(overlay)) {
    std::array<Tip, 3> tips;
    if (FAILED(GetTriangleTipHandles(overlay, triangle, tips.data()))) return false;
    const int number = numbers[triangle] = surfaces.Add();
    for (int i = 0; i < 3; ++i) bars[std::minmax(tips[i], tips[(i + 1) % 3])].push_back(number);
    std::ranges::sort(tips);
    if (!known.insert(tips).second) return false;
  }
  for (const auto& [bar, around] : bars)
    if (around.size() == 2) surfaces.Unite(around[0], around[1]);
  return std::ranges::all_of(contacts, [&](const Contact& contact) {
    return surfaces.Find(numbers.at(contact.sides[0].GetTriangle())) ==
           surfaces.Find(numbers.at(contact.sides[1].GetTriangle()));
  });
}

}  // namespace

bool HasOnlyRoundingErrors(QORPolyBodyOverlay& overlay) {
  std::vector<Contact> contacts;
  if (!IsOverlayClosed(overlay) || FAILED(FindExactContacts(overlay, contacts)) || contacts.empty())
    return false;
  constexpr double Width = 1000 * RoundingOfDoubles;  // It adds up when a body passes many operations.
  const QORMathPoint origin;
  const double reach =
      std::max(overlay.GetBox().GetLow().DistanceTo(origin), overlay.GetBox().GetHigh().DistanceTo(origin));
  const auto isRounding = [&](const Contact& contact) {
    Corners corners[2];
    for (const int side : {0, 1})
      if (FAILED(GetTrianglePositions(overlay, contact.sides[side].GetTriangle(), corners[side].data())))
        return false;
    return MeetAtBordersOnly(corners[0], corners[1], Width * reach, RoundingOfDoubles * reach);
  };
  return std::ranges::all_of(contacts, isRounding) && AreOnOneSurface(overlay, contacts);
}

}  // namespace Poly::HWO
