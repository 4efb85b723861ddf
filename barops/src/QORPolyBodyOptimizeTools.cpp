#include "QORPolyBodyOptimizeTools.h"

#include <cmath>
#include <limits>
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

/// The percent of the first pass. Each pass gets twice as much as the one before.
double GetFirstShare(double lengthOverTarget) {
  const double nbPasses = std::max(std::ceil(std::log(lengthOverTarget) / std::log(ReductionRatio)) - 1, 1.0);
  return 100.0 / (std::exp2(nbPasses) - 1);
}

/// Remembers that the caller has refused to go on, and does not ask again. The steps of a pass only end
/// early then.
class Stop final : public QORProgressCallback {
 public:
  explicit Stop(QORProgressCallback* callback) : _callback(callback) {}
  bool SetProgress(double done, double total) override {
    isAsked = isAsked || (_callback && !_callback->SetProgress(done, total));
    return !isAsked;
  }

  bool isAsked = false;

 private:
  QORProgressCallback* _callback;
};

/// Keeps only the new bars that are shorter than a length. No split of the same pass takes such a bar away.
class RecordShortBars final : public RecordNewBars {
 public:
  RecordShortBars(QORIPolyBodyBarCache* cache, double length)
      : RecordNewBars(cache), _squareLength(length * length) {}
  HRESULT ReactToSplitBar(const Bar_Data& bar, const std::vector<Bar_Data*>& newBars) override {
    _short.clear();
    std::ranges::copy_if(newBars, std::back_inserter(_short),
                         [this](const Bar_Data* added) { return added->data.value < _squareLength; });
    return _short.empty() ? S_OK : RecordNewBars::ReactToSplitBar(bar, _short);
  }

 private:
  const double _squareLength;
  std::vector<Bar_Data*> _short;
};

}  // namespace

/// What the passes over one body share.
class Optimizer::Passes {
 public:
  Passes(const Optimizer& owner, QORPolyBody& body)
      : _owner(owner), _body(body), _stop(zul::MakeShared<Stop>(owner._progress.get())) {
    const auto oldVertices = zul::MakeShared<QORPolyBodyNewVerticesObserver>(body, false);
    oldVertices->Desactivate();
    _lock = Own(QORPolyBodyBarCollapse::Filter::CreateLockVerticesFilter(&body, oldVertices.get()));
  }

  /// The pass has `share` percent of the progress, from `done` on.
  HRESULT Run(double length, double done, double share) {
    const auto getThird = [&](int step) {
      return GetStep(done + share * step / 3, done + share * (step + 1) / 3);
    };
    _newBars->Clear();
    const auto recorder = zul::MakeShared<RecordShortBars>(_newBars.get(), length / 2);
    HRESULT result = Finish(_owner.Split(_body, length, recorder.get(), getThird(0).get()));
    if (SUCCEEDED(result)) result = Finish(Collapse(length / 2, getThird(1).get()));
    return SUCCEEDED(result) ? Finish(Flip(getThird(2).get())) : result;
  }
  /// Splits what the collapses have made longer than the target.
  HRESULT RunLastSplit() {
    return Finish(_owner.Split(_body, _owner._targetLength, nullptr, GetStep(100, 100).get()));
  }

 private:
  zul::SharedPtr<QORProgressCallback> GetStep(double from, double to) {
    return zul::MakeShared<QORProgressCallback>(_stop.get(), from, to);
  }
  HRESULT Finish(HRESULT result) const { return SUCCEEDED(result) && _stop->isAsked ? E_ABORT : result; }

  HRESULT Collapse(double length, QORProgressCallback* progress) {
    QORPolyBodyBarCollapse collapse(CollapseInput<1>{length, nullptr});
    collapse.AddGeoFilter(FlatAngle, std::numbers::pi, LeastShapeAngle);
    collapse.AddFilter(_lock.get());
    collapse.SetProgressCallback(progress);
    return collapse.Run(_body, _newBars.get());
  }

  HRESULT Flip(QORProgressCallback* progress) {
    constexpr double AnyDistance = std::numeric_limits<double>::max();
    return QORPolyBodyBarFlip::ApplyBarFlip(_body, progress, FlatAngle, AnyDistance, GoodShapeFactor, false);
  }

  const Optimizer& _owner;
  QORPolyBody& _body;
  const zul::SharedPtr<Stop> _stop;
  zul::SharedPtr<QORPolyBodyBarCollapse::Filter> _lock;  ///< of the vertices that the body had
  zul::SharedPtr<QORIPolyBodyBarCache> _newBars = Own(CreateBarBucketsQueueCache());  ///< the short ones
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
  return passes.RunLastSplit();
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
