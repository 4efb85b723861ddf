#include "QORPolyBVHDescentSelf.h"

#include "PolyDescendPairs.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBodyGeoServicesHelper.h"

QORPolyFace* QORPolyBVHDescentSelf::GetFace(const QORBVHNodeConst& node) {
  QORBVHAttribute* const attribute = node.GetAttribute();
  const QORPolyBVHAttribute* const poly = attribute ? attribute->CastAsPolyAttribute() : nullptr;
  return poly ? poly->GetOwnerFace() : nullptr;
}

std::vector<QORPolyBVHDescentSelf::Couple> QORPolyBVHDescentSelf::GetCouples(Poly::ThreadMode mode) const {
  if (!_tree.GetRoot()) return {};
  const Poly::BoxOverlap areClose(_tolerance);
  const auto mayMeet = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b) {
    if (!areClose(a, b)) return false;
    if (&a != &b) {
      if (!(_mode & InsideFaces)) return true;
      const QORPolyFace *const faceOfA = GetFace(a), *const faceOfB = GetFace(b);
      return !faceOfA || !faceOfB || faceOfA == faceOfB;
    }
    // All couples inside a face lie below its node, paired with itself.
    if (!(_mode & BetweenFaces) && !_discardValidFaces) return true;
    const QORPolyFace* const face = a.IsLeaf() ? nullptr : GetFace(a);
    return !face ||
           (!(_mode & BetweenFaces) && QORPolyBodyGeoServicesHelper::IsGeoValid(*face->GetSurface()));
  };
  using Couples = std::vector<Couple>;
  const auto add = [](const QORBVHNodeConst& a, const QORBVHNodeConst& b, Couples& couples) {
    couples.push_back({&a, &b});
  };
  Couples all;
  for (const Couples& part : Poly::DescendPairs<Couples>(*_tree.GetRoot(), mayMeet, add, mode))
    all.insert(all.end(), part.begin(), part.end());
  return all;
}
