// Splits the bars of a body one at a time, the longest first if the refiner was made from a length, until no
// filter accepts one any more. The bars wait in a queue that is ordered by a *manager*. A split makes up to
// four new bars around the new vertex, and these enter the queue. With the longest bar first this is Rivara's
// longest-edge refinement, which keeps angles from getting ever smaller.
//
// Two kinds of bars would be split without an end, and are dropped: those beside a flat triangle whose long
// side may not be split, and those that are so short for their distance from the origin that doubles have no
// number near their middle.

#include "QORPolyBodySplitRefiner.h"

#include <algorithm>
#include <optional>

#include "BarOpsBarEditor.h"
#include "BarOpsBars.h"
#include "BarOpsRecords.h"
#include "PolyStoppableStep.h"
#include "QORAssert.h"
#include "QORPolyBodyBarBucketsQueueCache.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodySplitLengthDataManager.h"
#include "QORProgressCallback.h"

using Refiner = QORPolyBodySplitRefiner;
using Bar_Data = Refiner::Bar_Data;

namespace {

/// The cosine of the widest angle, 170 degrees, of a triangle that does not count as flat.
constexpr double CosineOfFlat = -0.984807753012208;

/// All filters of a refiner as one.
class QORPolyBodySplitRefinerFilterSet final : public Refiner::Filter {
 public:
  bool IsCandidate(const Bar_Data& bar) override {
    return members.All([&](Filter& filter) { return filter.IsCandidate(bar); });
  }
  bool IsEligibleBarToSplit(const Bar_Data& bar, const Refiner::QORPolyIsBarLocked& isLocked,
                            bool* remove) override {
    return members.All([&](Filter& filter) {
      bool wantsRemoval = false;
      const bool isEligible = filter.IsEligibleBarToSplit(bar, isLocked, &wantsRemoval);
      if (wantsRemoval && remove) *remove = true;
      return isEligible;
    });
  }
  bool IsBarLocked(const Bar_Data& bar) override {
    return members.Any([&](Filter& filter) { return filter.IsBarLocked(bar); });
  }

  BarOps::FilterList<Filter> members;
};

/// What a refiner keeps from run to run.
struct Settings {
  zul::SharedPtr<Refiner::BarDataManager> manager;
  zul::SharedPtr<QORPolyBodyBarVertexDataComputer> computer;
  zul::SharedPtr<QORPolyBodySplitRefinerFilterSet> filters =
      zul::MakeShared<QORPolyBodySplitRefinerFilterSet>();
  Refiner::Observer::List observers;
  zul::SharedPtr<QORProgressCallback> progress;
  std::optional<double> length;  ///< if the refiner was made from one
};

/// Turns the size of the queue, which grows before it shrinks, into a share that only grows.
class Progress {
 public:
  explicit Progress(QORProgressCallback* callback) : _callback(callback) {}

  /// Returns false when the caller wants the refiner to stop.
  bool Report(int nbWaiting) {
    if (!_callback) return true;
    _mostWaiting = std::max(_mostWaiting, nbWaiting);
    _percent = std::max(_percent, (1.0 - static_cast<double>(nbWaiting) / _mostWaiting) * 100.0);
    return _callback->SetProgress(_percent, 100.0);
  }

 private:
  QORProgressCallback* _callback;
  int _mostWaiting = 0;
  double _percent = 0;
};

/// One run over one body.
class QORPolyBodyBarSplitDriver {
 public:
  QORPolyBodyBarSplitDriver(const Settings& settings, QORPolyBody& body)
      : _settings(settings),
        _manager(*settings.manager),
        _goesByLength(dynamic_cast<QORPolyBodySplitLengthDataManager*>(&_manager) != nullptr),
        _body(body),
        _editor(body, *settings.computer),
        _comparer(&_manager),
        _queue(_comparer) {
    _cache.SetQueue(&_queue, false);
    _cache.RegisterObserver(
        zul::MakeShared<QORPolyBodyBarDataObserver>(&_manager, settings.filters.get()).get());
  }
  ~QORPolyBodyBarSplitDriver() { _cache.Clear(); }

  HRESULT Run(QORIPolyBodyBarCache* source) {
    HRESULT result = FillCellIndexMap(_body, _comparer.cellIndices);
    if (SUCCEEDED(result))
      result = Poly::RunStoppably(_settings.progress.get(), [&](QORProgressCallback*) {
        const double least = _settings.length.value_or(0);
        return BarOps::FillCacheFromBody(_body, _manager, _cache, source, {.least = least * least});
      });
    if (result == E_ABORT) return S_OK;
    Progress progress(_settings.progress.get());
    while (SUCCEEDED(result) && _cache.Size() > 0) {
      const Bar_Data* const bar = FindNextBar();
      if (!bar || !progress.Report(_cache.Size())) break;
      result = Split(*bar);
    }
    return result;
  }

 private:
  /// Drops the bars that are refused on the way.
  const Bar_Data* FindNextBar() {
    const Refiner::QORPolyIsBarLocked noneIsLocked;
    while (const Bar_Data* const bar = _queue.Last().Get()) {
      bool remove = true;
      if (_settings.filters->IsEligibleBarToSplit(*bar, noneIsLocked, &remove) &&
          !(_goesByLength && (OnlyFlattens(*bar) || !CanBeHalved(*bar))))
        return _manager.FindPriorityBar(_queue.Last(), *_settings.filters);
      BarOps::RemoveBarData(bar, _cache, true);
    }
    return nullptr;
  }

  /// Returns false if rounding moves the bar's middle by half the way to an end, or more. Far from the origin
  /// numbers lie that far apart, and then splits would go on without making bars short.
  static bool CanBeHalved(const Bar_Data& bar) {
    QORMathPoint first, second;
    if (!BarOps::GetEnds(bar, first, second)) return true;
    const QORMathVector half = (second - first) * 0.5;
    const QORMathPoint middle = first + half;
    return 2 * ((middle - first) - half).Norm() < half.Norm();
  }

  /// Whether the bar is a short side of a flat triangle. As the longest bar that waits, it is that only if
  /// the long side stays, and then splits would lead closer and closer to that side without an end.
  bool OnlyFlattens(const Bar_Data& bar) {
    const auto isWideAt = [](const QORMathPoint& apex, const QORMathPoint& p, const QORMathPoint& q) {
      const double dot = (p - apex) * (q - apex);
      return dot < 0 && dot < CosineOfFlat * (p - apex).Norm() * (q - apex).Norm();
    };
    return !BarOps::HoldsInAllFaces(bar, [&](const QORPolyFace& face, int a, int b) {
      const QORIPolyMesh& mesh = *face.GetMesh();
      QORMathPoint first, second, third;
      mesh.GetVertexPosition(a, first);
      mesh.GetVertexPosition(b, second);
      mesh.GetTriangleNeighborsOfBar(a, b, _triangles);
      return std::none_of(_triangles.begin(), _triangles.end(), [&](int triangle) {
        mesh.GetVertexPosition(BarOps::GetOppositeVertex(mesh, triangle, a, b), third);
        const auto isBeside = [&](const QORMathPoint& apex, const QORMathPoint& end) {
          return isWideAt(apex, end, third) && end.SquareDistanceTo(third) > bar.data.value;
        };
        return isBeside(first, second) || isBeside(second, first);
      });
    });
  }

  HRESULT Split(const Bar_Data& bar) {
    _settings.observers.Tell([&](Refiner::Observer& observer) { observer.PrepareToSplitBar(bar); });
    HRESULT result = _editor.Split(bar, _manager.ComputeBestSplitRatio(bar));
    if (FAILED(result)) return result;
    const bool isSplit = result == S_OK;
    QOR_ASSERT(!isSplit || !_editor.GetNewBars().empty());
    BarOps::RemoveBarData(&bar, _cache, false);

    result = QueueNewBars();
    if (SUCCEEDED(result) && isSplit && _manager.IsUpdateRequired())
      result = _manager.UpdateActiveBar(bar, _editor.GetNewVertex(), _cache);
    if (SUCCEEDED(result) && !_settings.observers.IsEmpty()) {
      _newBarPointers.clear();
      for (Bar_Data& added : _newBars) _newBarPointers.push_back(&added);
      _settings.observers.Tell(
          [&](Refiner::Observer& observer) { observer.ReactToSplitBar(bar, _newBarPointers); });
    }
    _cache.Free(&bar);
    return FAILED(result) ? result : S_OK;
  }

  /// Keeps a copy of each for the observers: the cache uses the records of refused bars again at once.
  HRESULT QueueNewBars() {
    _newBars.clear();
    for (const BarOps::BarEditor::InFace& added : _editor.GetNewBars()) {
      Bar_Data* const bar = BarOps::MakeFaceBarData(added.a, added.b, *added.face, _cache);
      if (!bar) continue;
      const HRESULT result = _manager.ComputeData(*bar);
      _newBars.push_back(*bar);
      if (FAILED(result) || _cache.Find(bar))
        _cache.Free(bar);
      else
        _cache.Add(bar);
      if (FAILED(result)) return result;
    }
    return S_OK;
  }

  const Settings& _settings;
  Refiner::BarDataManager& _manager;
  const bool _goesByLength;
  QORPolyBody& _body;
  BarOps::BarEditor _editor;
  QORPolyBodyBarPriorityComparer _comparer;
  QORPolyBodyBarQueue _queue;
  QORPolyBodyBarBucketsQueueCache _cache;
  QORRawCollint _triangles;
  std::vector<Bar_Data> _newBars;
  std::vector<Bar_Data*> _newBarPointers;
};

}  // namespace

class Refiner::Impl : public Settings {};

Refiner::QORPolyBodySplitRefiner(double length, bool splitInTheMiddle,
                                 QORPolyBodyBarVertexDataComputer* computer)
    : Refiner(zul::MakeShared<QORPolyBodySplitLengthDataManager>(length * length, splitInTheMiddle).get(),
              BarOps::Own(Filter::CreateLengthFilter(length)).get(), computer) {
  _impl->length = length;
}

Refiner::QORPolyBodySplitRefiner(BarDataManager* manager, Filter* filter,
                                 QORPolyBodyBarVertexDataComputer* computer)
    : _impl(std::make_unique<Impl>()) {
  _impl->manager = manager;
  _impl->computer = computer ? computer : zul::MakeShared<QORPolyBodyBarVertexDataComputer>();
  AddFilter(filter);
}

Refiner::~QORPolyBodySplitRefiner() = default;

void Refiner::AddFilter(Filter* filter) { _impl->filters->members.Add(filter); }
void Refiner::RemoveFilter(Filter* filter) { _impl->filters->members.Remove(filter); }
void Refiner::RegisterObserver(Observer* observer) { _impl->observers.Register(observer); }
void Refiner::UnregisterObserver(Observer* observer) { _impl->observers.Unregister(observer); }
void Refiner::SetProgressCallback(QORProgressCallback* callback) { _impl->progress = callback; }

HRESULT Refiner::Run(QORPolyBody& body, QORIPolyBodyBarCache* bars) {
  if (!_impl->manager) return E_FAIL;
  if (const std::optional<double> length = _impl->length) {
    if (!(*length > 0)) return E_INVALIDARG;
    const bool takesAllBars = !bars && _impl->filters->members.Size() == 1;
    if (takesAllBars && BarOps::IsTooFine(body, *length)) return E_OUTOFMEMORY;
  }
  const HRESULT result = QORPolyBodyBarSplitDriver(*_impl, body).Run(bars);
  if (_impl->progress) _impl->progress->SetProgress(100.0, 100.0);
  const auto isFrozen = [](const QORPolyFace* face) { return !Poly::IsFullyEditable(face->GetSurface()); };
  const bool allFrozen = body.GetNbFaces() > 0 && std::ranges::all_of(body.GetFaces(), isFrozen);
  return result == S_OK && allFrozen ? S_FALSE : result;
}
