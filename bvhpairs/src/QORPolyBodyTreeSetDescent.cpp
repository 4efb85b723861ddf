#include "QORPolyBodyTreeSetDescent.h"

#include "PolyMeetingObjects.h"
#include "QORIPolyInterfInputNodeProcessor.h"
#include "QORPolyBVProperties.h"

void QORPolyBodyTreeSetDescent::SetInput(const QORBVHTreeSet* first, const QORBVHTreeSet* second,
                                         const QORMathTransformation* position) {
  _first = first;
  _second = second;
  _position = position ? *position : QORMathTransformation();
}

HRESULT QORPolyBodyTreeSetDescent::Run() {
  _nbCalls = 0;
  for (QORIPolyInterfInputNodeProcessor* processor : _processors) processor->StartProcessing();
  const HRESULT result = Process();
  for (QORIPolyInterfInputNodeProcessor* processor : _processors) processor->EndProcessing();
  return result == E_ABORT ? S_OK : result;
}

HRESULT QORPolyBodyTreeSetDescent::Process() {
  const auto treeOf = [](const QORBVHTreeSet* set) {
    return zul::SharedPtr<QORBVHTree>::Attach(set ? set->GetTree() : nullptr);
  };
  const auto first = treeOf(_first), second = treeOf(_second);
  if (!first || (_second && !second)) return E_FAIL;

  double size = 0;
  for (const auto& tree : {first, second})
    if (tree) size = std::max(size, QORPolyBVProperties::GetRadius(*tree->GetRoot()->GetBoundingVolume()));
  const Poly::BoxOverlap areClose(_epsilon * size + _tolerance, &_position);
  const QORBVHTreeSet& other = _second ? *_second : *_first;
  for (const auto& [a, b] : PolyFindMeetingObjects(*first, second.get(), areClose)) {
    ++_nbCalls;
    if (!_first->IsActivated(*a) || !other.IsActivated(*b)) continue;
    HRESULT result = S_OK;
    for (std::size_t i = 0; i < _processors.size() && result == S_OK; ++i)
      result = _processors[i]->ProcessInputNodes(*_first->GetTree(*a), _first->GetPosition(*a),
                                                 _first->GetObjectId(*a), *other.GetTree(*b),
                                                 other.GetPosition(*b), other.GetObjectId(*b), _tolerance);
    if (FAILED(result)) return result;
  }
  return S_OK;
}
