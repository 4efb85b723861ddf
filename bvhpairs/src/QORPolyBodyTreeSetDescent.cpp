#include "QORPolyBodyTreeSetDescent.h"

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
  _position = position ? *position : QORMathTransformation();
}

HRESULT QORPolyBodyTreeSetDescent::Run() {
  _nbCalls = 0;
  for (QORIPolyInterfInputNodeProcessor* processor : _processors) processor->StartProcessing();
  const HRESULT result = Descent();
  for (QORIPolyInterfInputNodeProcessor* processor : _processors) processor->EndProcessing();
  return result == E_ABORT ? S_OK : result;
}

double QORPolyBodyTreeSetDescent::GetScale(const QORBVHTreeSet* set) {
  const auto tree = GetTree(set);
  return tree ? QORPolyBVProperties::GetRadius(*tree->GetRoot()->GetBoundingVolume()) : 0.0;
}

double QORPolyBodyTreeSetDescent::GetScaledEpsilon() const {
  return _epsilon * std::max(GetScale(_first), GetScale(_second));
}

HRESULT QORPolyBodyTreeSetDescent::Descent() {
  const auto first = GetTree(_first), second = GetTree(_second);
  if (!first || (_second && !second)) return E_FAIL;
  const Poly::BoxOverlap areClose(GetScaledEpsilon() + _tolerance, _second ? &_position : nullptr);
  for (const auto& [a, b] : PolyFindMeetingObjects(*first, second.get(), areClose))
    if (const HRESULT result = ProcessLeafNodes(*a, *b); FAILED(result)) return result;
  return S_OK;
}

HRESULT QORPolyBodyTreeSetDescent::ProcessLeafNodes(const QORBVHNodeConst& a, const QORBVHNodeConst& b) {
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
