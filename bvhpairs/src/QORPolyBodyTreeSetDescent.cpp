/*
 * Finds the pairs of objects from one or two scenes whose boxes come within a distance, and offers
 * them to the registered processors. SetInput must come before Run, which tells the processors of
 * start and end around Descent. There the boxes are tested during the visit, and each pair met
 * goes to ProcessLeafNodes. A null second scene means the first against itself.
 */
#include "QORPolyBodyTreeSetDescent.h"

#include <cstdint>
#include <optional>

#include "Placements.h"
#include "PolyDescendPairs.h"
#include "PolyMeetingObjects.h"
#include "QORIPolyInterfInputNodeProcessor.h"
#include "QORPolyBVProperties.h"

namespace {

zul::SharedPtr<QORBVHTree> GetTree(const QORBVHTreeSet* set) {
  return zul::SharedPtr<QORBVHTree>::Attach(set ? set->GetTree() : nullptr);
}

}  // namespace

void QORPolyBodyTreeSetDescent::SetInput(const QORBVHTreeSet* first, const QORBVHTreeSet* second,
                                         const QORMathTransformation* position) {
  _first = first;
  _second = second;
  _position = OrIdentity(position);
}

HRESULT QORPolyBodyTreeSetDescent::Run() {
  _nbCalls = 0;
  for (QORIPolyInterfInputNodeProcessor* processor : _processors) processor->StartProcessing();
  const HRESULT result = Descent();
  // Also called after a failure, so each start has its end.
  for (QORIPolyInterfInputNodeProcessor* processor : _processors) processor->EndProcessing();
  // A processor can stop the search with E_ABORT, which is no error for the caller.
  return result == E_ABORT ? S_OK : result;
}

double QORPolyBodyTreeSetDescent::GetScale(const QORBVHTreeSet* set) {
  const auto tree = GetTree(set);
  return tree ? QORPolyBVProperties::GetRadius(*tree->GetRoot()->GetBoundingVolume()) : 0.0;
}

double QORPolyBodyTreeSetDescent::GetScaledEpsilon() const {
  // Relative to the larger scene: 0.001 with radii 50 and 200 gives 0.2.
  return _epsilon * std::max(GetScale(_first), GetScale(_second));
}

HRESULT QORPolyBodyTreeSetDescent::Descent() {
  const auto first = GetTree(_first), second = GetTree(_second);
  if (!first || (_second && !second)) return E_FAIL;
  const double distance = GetScaledEpsilon() + _tolerance;
  const Poly::BoxOverlap areClose(distance, _second ? &_position : nullptr);
  // Fitted boxes cost more than they spare while objects meet few others.
  constexpr std::int64_t Few = 4;
  std::optional<PolyFittedScenes> fitted;
  std::int64_t nbMet = 0;
  // The fitted boxes are built without the position, so they serve only when it is the identity.
  const bool usesFitted = _usesFittedBoxes && _position == QORMathTransformation();
  const auto mayMeet = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b) {
    if (!areClose(a, b)) return false;
    nbMet += b.IsLeaf();
    // With 100 objects, the first 400 pairs ending in a second leaf pass on plain boxes; the next
    // one has the fitted boxes built.
    if (!usesFitted || nbMet <= Few * _first->GetNbObjects()) return true;
    if (!fitted) fitted.emplace(*_first, _second);
    return fitted->MayComeWithin(a, b, distance);
  };
  return PolyVisitMeetingObjects(*_first, _second, mayMeet,
                                 [this](const QORBVHNodeConst& a, const QORBVHNodeConst& b) -> HRESULT {
                                   const HRESULT code = ProcessLeafNodes(a, b);
                                   // S_FALSE only spares the remaining processors this pair; the
                                   // visit goes on.
                                   return FAILED(code) ? code : S_OK;
                                 });
}

HRESULT QORPolyBodyTreeSetDescent::ProcessLeafNodes(const QORBVHNodeConst& a, const QORBVHNodeConst& b) {
  // Counted before the activation check, so skipped pairs are included.
  ++_nbCalls;
  const QORBVHTreeSet &first = *_first, &second = _second ? *_second : *_first;
  if (!first.IsActivated(a) || !second.IsActivated(b)) return S_OK;
  for (QORIPolyInterfInputNodeProcessor* const processor : _processors) {
    const HRESULT result = processor->ProcessInputNodes(
        *first.GetTree(a), first.GetPosition(a), first.GetObjectId(a), *second.GetTree(b),
        second.GetPosition(b), second.GetObjectId(b), _tolerance);
    if (FAILED(result) || result == S_FALSE) return result;
  }
  return S_OK;
}
