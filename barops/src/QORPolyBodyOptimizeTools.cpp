#include "QORPolyBodyOptimizeTools.h"

#include <cmath>
#include <numbers>

#include "BarOpsBars.h"
#include "BarOpsRecords.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyBarCollapse.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyNewVerticesObserver.h"

using BarOps::Own;

namespace QORPolyBodyOptimizeTools {
namespace {

constexpr double ReductionRatio = std::numbers::phi;  ///< of the working length from pass to pass
constexpr double FlatAngle = 1e-5;                    ///< by which a normal may turn, in radians
constexpr double LeastShapeAngle = 1e-15;             ///< only triangles without area keep a collapse off
constexpr double GoodShapeFactor = 0.7;               ///< two such triangles are not flipped
constexpr double PoorShapeFactor = 0.2;

/// The percent of the first pass. Each pass gets twice as much as the one before.
double GetFirstShare(double lengthOverTarget) {
  const double nbPasses = std::max(std::ceil(std::log(lengthOverTarget) / std::log(ReductionRatio)) - 1, 1.0);
  return 100.0 / (std::exp2(nbPasses) - 1);
}

}  // namespace

/// What the passes over one body share.
class Optimizer::Passes {
 public:
  Passes(const Optimizer& owner, QORPolyBody& body) : _owner(owner), _body(body) {
    const auto oldVertices = zul::MakeShared<QORPolyBodyNewVerticesObserver>(body, false);
    oldVertices->Desactivate();
    _lock = Own(QORPolyBodyBarCollapse::Filter::CreateLockVerticesFilter(&body, oldVertices.get()));
  }

  /// The pass has `share` percent of the progress, from `done` on.
  HRESULT Run(double length, double done, double share) {
    const auto third = [&](int step) -> zul::SharedPtr<QORProgressCallback> {
      if (!_owner._progress) return nullptr;
      return zul::MakeShared<QORProgressCallback>(_owner._progress.get(), done + share * step / 3,
                                                  done + share * (step + 1) / 3);
    };
    _newBars->Clear();
    HRESULT result =
        _owner.Split(_body, length, zul::MakeShared<RecordNewBars>(_newBars.get()).get(), third(0).get());
    if (SUCCEEDED(result)) result = Collapse(length / 2, third(1).get());
    return SUCCEEDED(result) ? Flip(third(2).get()) : result;
  }

 private:
  HRESULT Collapse(double length, QORProgressCallback* progress) {
    QORPolyBodyBarCollapse collapse(CollapseInput<1>{length, nullptr});
    collapse.AddGeoFilter(FlatAngle, std::numbers::pi, LeastShapeAngle);
    collapse.AddFilter(_lock.get());
    collapse.SetProgressCallback(progress);
    return collapse.Run(_body, _newBars.get());
  }

  HRESULT Flip(QORProgressCallback* progress) {
    QORPolyBodyBarFlip flip(Own(CreateTriangleShapeFactorManager<0>()).get());
    flip.AddNormalAngleFilter(FlatAngle);
    flip.AddShapeFactorValenceFilter(GoodShapeFactor, false);
    flip.AddFilter(zul::MakeShared<MaxShapeFactorFilter>(PoorShapeFactor).get());
    flip.SetProgressCallback(progress);
    return flip.Run(_body);
  }

  const Optimizer& _owner;
  QORPolyBody& _body;
  zul::SharedPtr<QORPolyBodyBarCollapse::Filter> _lock;  ///< of the vertices that the body had
  zul::SharedPtr<QORIPolyBodyBarCache> _newBars = Own(CreateBarBucketsQueueCache());
};

void Optimizer::AddFilter(const zul::SharedPtr<QORPolyBodySplitRefiner::Filter>& filter) {
  if (filter) _filters.push_back(filter);
}

HRESULT Optimizer::Split(QORPolyBody& body, double length, QORPolyBodySplitRefiner::Observer* observer,
                         QORProgressCallback* progress) const {
  QORPolyBodySplitRefiner refiner(length, _splitInTheMiddle, _computer.get());
  for (const auto& filter : _filters) refiner.AddFilter(filter.get());
  refiner.RegisterObserver(observer);
  refiner.SetProgressCallback(progress);
  return refiner.Run(body);
}

HRESULT Optimizer::Run(QORPolyBody& body, QORIPolyBodyBarCache*) {
  if (!(_targetLength > 0)) return S_FALSE;
  double longest;
  GetLengthInitInformation(body, longest);
  double factor = longest / _targetLength;  // the working length over the target
  if (!std::isfinite(factor) || (_filters.empty() && BarOps::IsTooFine(body, _targetLength)))
    return E_OUTOFMEMORY;

  Passes passes(*this, body);
  for (double done = 0, share = GetFirstShare(factor); factor > 1; done += share, share *= 2) {
    factor /= ReductionRatio;
    if (factor < ReductionRatio) factor = 1;
    if (const HRESULT result = passes.Run(factor * _targetLength, done, share); FAILED(result)) return result;
  }
  return Split(body, _targetLength, nullptr, nullptr);
}

HRESULT RecordNewBars::ReactToSplitBar(const Bar_Data& bar, const std::vector<Bar_Data*>& newBars) {
  if (!_cache) return S_OK;
  _cache->Remove(&bar, false, false);
  for (const Bar_Data* const added : newBars)
    _cache->Add(BarOps::MakeBarData(added->first, added->second, added->cell, *_cache));
  return S_OK;
}

HRESULT GetLengthInitInformation(const QORPolyBody& body, double& length) {
  double square = 0;
  for (const QORPolyFace* const face : body.GetFaces()) {
    if (!Poly::IsFullyEditable(face->GetSurface())) continue;
    for (const int triangle : QORIPolyMeshTriangleIterator(face->GetMesh())) {
      QORMathPoint a, b, c;
      face->GetMesh()->GetTrianglePoints(triangle, a, b, c);
      square = std::max({square, a.SquareDistanceTo(b), b.SquareDistanceTo(c), c.SquareDistanceTo(a)});
    }
  }
  length = std::sqrt(square);
  return S_OK;
}

}  // namespace QORPolyBodyOptimizeTools
