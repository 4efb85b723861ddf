/*
 * Picks the worker for a subdivision by the type of the input given to the constructor, and hands
 * each later run to it. Kind 0 goes to the Loop implementation, while kinds 1 and 2 share an
 * adapter around a split refiner and differ just in the arguments that build it.
 */
#include "QORPolyBodySurfaceSubdivision.h"

#include "QORPolyBodyLoopSubdivisionImpl.h"

namespace {

using Subdivision = QORPolyBodySurfaceSubdivision;
using ImplPtr = std::unique_ptr<QORIPolyBodySurfaceSubdivisionImpl>;

class SplitSubdivision final : public QORIPolyBodySurfaceSubdivisionImpl {
 public:
  template <class... Arguments>
  explicit SplitSubdivision(Arguments... arguments) : _refiner(arguments...) {}

  HRESULT Run(QORPolyBody& body) override { return _refiner.Run(body); }

 private:
  QORPolyBodySplitRefiner _refiner;
};

ImplPtr MakeImpl(const Subdivision::SubdivInput<0>& input) {
  return std::make_unique<QORPolyBodyLoopSubdivisionImpl>(input.level, input.computer);
}

ImplPtr MakeImpl(const Subdivision::SubdivInput<1>& input) {
  return std::make_unique<SplitSubdivision>(input.length, input.splitInTheMiddle, input.computer);
}

ImplPtr MakeImpl(const Subdivision::SubdivInput<2>& input) {
  return std::make_unique<SplitSubdivision>(input.manager, input.filter, input.computer);
}

}  // namespace

template <int Kind>
Subdivision::QORPolyBodySurfaceSubdivision(const SubdivInput<Kind>& input) : _impl(MakeImpl(input)) {}

// The template's body is in this source, so a kind that other sources use must be instantiated
// here, and it needs a `MakeImpl` overload too.
template QOR_EXPORT Subdivision::QORPolyBodySurfaceSubdivision(const SubdivInput<0>&);
template QOR_EXPORT Subdivision::QORPolyBodySurfaceSubdivision(const SubdivInput<1>&);
template QOR_EXPORT Subdivision::QORPolyBodySurfaceSubdivision(const SubdivInput<2>&);

Subdivision::~QORPolyBodySurfaceSubdivision() = default;

HRESULT Subdivision::Run(QORPolyBody& body) { return _impl->Run(body); }
