/*
 * Sends rays through the tree of a scene's objects and hands the wanted objects they may meet to
 * the descent through the triangles. Run takes one ray and RunPack a series; both bring directions
 * to unit length and go through RunUnit, which checks the ray, begins it, descends and takes the
 * result. After a ray of a pack that hit something, observers can still drop its result or stop
 * the whole cast.
 */
#include "QORPolyBodyRayTreeSetDescent.h"

#include "QORPolyBVHRay.h"
#include "QORPolyBodyRayCastingObserverList.h"

using namespace Poly::Rays;

namespace {

/// The unit vector, or what is none where there is no direction.
QORMathVector ToUnit(const QORMathVector& direction) {
  // Most callers give unit vectors, but whether the length is 1 to the last bit cannot be guessed.
  const double square = direction.SquareNorm();
  return square > 0.5 && square < 2.0 ? direction / std::sqrt(square) : direction.Normalized();
}

}  // namespace

// The filter is not asked about objects that are switched off.
bool QORPolyBodyRayTreeSetDescent::IsWanted(const QORBVHNodeConst& objectNode) const {
  const QORBVHTreeSet& scene = *_oper._scene;
  const auto& filter = _oper._objectFilter;
  return scene.IsActivated(objectNode) && !(filter && filter->IsIgnored(scene.GetObjectId(objectNode)));
}

HRESULT QORPolyBodyRayTreeSetDescent::Descend(const QORMathPoint& origin, const QORMathVector& direction,
                                              double radius) {
  HRESULT code = S_OK;
  if (!_objects) return code;
  if (_objects->GetRoot()->IsLeaf())  // a single object: its own tree tells as quickly
    return IsWanted(*_objects->GetRoot()) ? _descent.Run(*_objects->GetRoot()) : S_OK;
  const QORPolyBVHRay way(origin, direction, -_descent.GetBehind(), radius, _objects->GetRoot()->GetBox());
  way.Descend(
      *_objects, [](const QORBVHNodeConst&) { return true; },
      [&](const QORBVHNodeConst& leaf) {
        // The first object that fails ends the descent, so its code is not overwritten by that of
        // a later one.
        if (IsWanted(leaf)) code = _descent.Run(leaf);
        return SUCCEEDED(code) && !_descent.IsStopped();
      });
  return code;
}

HRESULT QORPolyBodyRayTreeSetDescent::Run(const QORMathPoint& origin, const QORMathVector& direction,
                                          double radius, int rayId,
                                          QORPolyBodyRayCastingIntersection& result) {
  return RunUnit(origin, ToUnit(direction), radius, rayId, result);
}

HRESULT QORPolyBodyRayTreeSetDescent::RunUnit(const QORMathPoint& origin, const QORMathVector& unit,
                                              double radius, int rayId,
                                              QORPolyBodyRayCastingIntersection& result) {
  const double length = unit.SquareNorm();
  // The negated comparison also refuses a length that is not a number. A zero direction, which
  // cannot be made a unit vector, ends here too. The result is not touched.
  if (!origin.IsFinite() || !(length > 0.5 && length < 2.0)) return E_INVALIDARG;

  // Zero has to come first: std::max then gives 0 for a radius that is not a number, as it does
  // for a negative one.
  radius = std::max(0.0, radius);
  _descent.Begin(origin, unit, radius, rayId);
  const HRESULT code = Descend(origin, unit, radius);
  if (SUCCEEDED(code)) _descent.TakeResult(result);
  return code;
}

// Needs a stop flag from the caller, which is written to without a check. The pack holds ray
// numbers, and results are stored under these. An invalid ray ends the pack, and the rays after it
// get no result.
HRESULT QORPolyBodyRayTreeSetDescent::RunPack(std::span<const std::uint32_t> pack,
                                              const QORMathSetOfPoints& origins,
                                              const QORMathSetOfVectors& directions, double radius,
                                              std::span<QORPolyBodyRayCastingIntersection> results) {
  using Observer = QORPolyBodyRayCastingObserver;
  // The rays of a pack may stand far apart in the lists. All of them at once are quicker to read.
  _rays.resize(pack.size());
  for (std::size_t k = 0; k < pack.size(); ++k) _rays[k] = {origins[pack[k]], ToUnit(directions[pack[k]])};
  for (std::size_t k = 0; k < pack.size() && !_descent.IsStopped(); ++k) {
    // A result may lie across two cache lines.
    const std::uint32_t i = pack[k], soon = pack[std::min(k + 2, pack.size() - 1)];
    __builtin_prefetch(&results[soon], 1);
    __builtin_prefetch(reinterpret_cast<const char*>(&results[soon] + 1) - 1, 1);

    const int rayId = static_cast<int>(i);
    const auto& [origin, unit] = _rays[k];
    if (const HRESULT code = RunUnit(origin, unit, radius, rayId, results[i]); FAILED(code)) return code;
    if (!_oper._observers || results[i].IsEmpty()) continue;
    const int answer = _oper._observers->ReactToRayResult(rayId, &results[i]);
    results[i].Begin();
    // The wish to drop the result can come from a single hit on the way or from the answer to the
    // whole ray.
    if (_descent.IsDropped() || (answer & Observer::DropResult)) results[i] = {};
    if (answer & Observer::StopAll) *_stop = true;
  }
  return S_OK;
}
