/*
 * Remembers hub views by the address of their leaf and tells from two of them whether the leaves
 * meet only at their hubs.
 */
#include "PolyHubLeaves.h"

namespace Poly {

void HubLeaves::Add(const QORBVHNodeConst& leaf, std::span<const HubView::Triangle> triangles,
                    unsigned owner) {
  const auto [place, isNew] = _views.try_emplace(&leaf);
  if (!isNew) return;
  const std::optional<HubView> view = HubView::Create(triangles);
  // Where Insert returns S_OK the leaf stays entered without a view, and MeetOnlyAtHub answers
  // false for it.
  if (view && _hubs[owner].Insert(view->GetHub()) != S_OK) place->second = view;
}

bool HubLeaves::MeetOnlyAtHub(const QORBVHNodeConst& own, const HubLeaves& others,
                              const QORBVHNodeConst& other, double distance) const {
  if (_hubs.empty() || others._hubs.empty()) return false;
  const auto a = _views.find(&own), b = others._views.find(&other);
  return a != _views.end() && a->second && b != others._views.end() && b->second &&
         a->second->MeetsOnlyAtHub(*b->second, distance);
}

}  // namespace Poly
