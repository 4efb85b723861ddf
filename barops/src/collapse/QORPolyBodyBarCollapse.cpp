// Collapses the bars of a body one at a time, the cheapest first, as long as the filters accept one. A
// *manager* knows what a collapse costs and orders the queue. For an operator that was made with a length,
// that is the length of the bar, and with a tolerance the quadric error of Garland and Heckbert.
//
// A bar enters the queue only if it can collapse now. So after each collapse the bars around the place that
// stays are asked again, and those at it enter anew, since they have new lengths and new names. A collapse
// takes time for the triangles around its two ends, and logarithmic time for the queue.

#include "QORPolyBodyBarCollapse.h"

#include "BarOpsBarEditor.h"
#include "BarOpsRecords.h"
#include "PolyStoppableStep.h"
#include "QORPolyBodyBarBucketsQueueCache.h"
#include "QORPolyBodyBarCollapseFilterSet.h"
#include "QORPolyBodyBarCollapseQMManager.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyVertexFacetNeighborhoodIterator.h"
#include "QORProgressCallback.h"

using Collapse = QORPolyBodyBarCollapse;
using BarOps::Bar_Data;
using BarOps::CollapsePosition;
using FilterSet = QORPolyBodyBarCollapseFilterSet;

namespace {

/// Orders bars by their length, and accepts those that are shorter than a given one.
class QORPolyBodyBarCollapseLengthFilter final : public Collapse::Filter,
                                                 public BarOps::BarDataManager,
                                                 public BarOps::RankingManager {
 public:
  explicit QORPolyBodyBarCollapseLengthFilter(double length) : _length(length > 0 ? length : 0) {}

  HRESULT ComputeData(Bar_Data& bar) override {
    bar.data.value = BarSquareLength(bar);
    return S_OK;
  }
  int Compare(const Bar_Data* a, const Bar_Data* b) const override {
    return a && b ? BarOps::CompareNumbers(a->data.value, b->data.value) : 0;
  }
  double GetRank(const Bar_Data& bar) const override { return bar.data.value; }
  bool IsRankAll() const override { return true; }

  bool IsAFuturCandidate(const Bar_Data& bar) override { return _length * _length > bar.data.value; }
  bool IsEligibleBarToCollapse(const Bar_Data& bar, bool, double, const QORMathPoint&) override {
    return IsAFuturCandidate(bar);
  }

 private:
  double _length;
};

class PropertiesComputer final : public Collapse::QORIPolyComputeBarCollapseProperties {
 public:
  bool ComputeProperties(const Bar_Data& bar, bool& keepFirst, double& ratio, bool& isEligible,
                         QORMathPoint& point) override {
    CollapsePosition position{keepFirst, ratio, point};
    isEligible = filters && filters->IsCollapseEligible(bar, position);
    keepFirst = position.keepFirst;
    ratio = position.ratio;
    point = position.point;
    return filters != nullptr;
  }

  const FilterSet* filters = nullptr;  ///< null once the operator is gone
};

/// Lets only those bars into the cache that can collapse now.
class QORPolyBodyBarCollapseCacheObserver final : public QORIPolyBodyBarCache::Observer {
 public:
  QORPolyBodyBarCollapseCacheObserver(const FilterSet& filters, BarOps::BarDataManager& manager)
      : _filters(filters), _manager(manager) {}

  bool AcceptBar(const Bar_Data& bar) override {
    CollapsePosition position;
    return _filters.IsAFuturCandidate(bar) && _filters.IsCollapseEligible(bar, position);
  }
  HRESULT ReactToFreeBar(const Bar_Data& bar) override {
    _manager.FreeData(bar);
    return S_OK;
  }

 private:
  const FilterSet& _filters;
  BarOps::BarDataManager& _manager;
};

}  // namespace

/// What the operator keeps from run to run.
class QORPolyBodyBarCollapseImpl {
 public:
  QORPolyBodyBarCollapseImpl(BarOps::BarDataManager* ordering, Collapse::Filter* filter,
                             QORPolyBodyBarVertexDataComputer* given)
      : manager(ordering),
        computer(given ? given : zul::MakeShared<QORPolyBodyBarVertexDataComputer>()),
        filters(computer.get()) {
    filters.members.Add(filter);
    _properties->filters = &filters;
  }
  ~QORPolyBodyBarCollapseImpl() { _properties->filters = nullptr; }

  Collapse::QORIPolyComputeBarCollapseProperties* GetProperties() const { return _properties.get(); }

  const zul::SharedPtr<BarOps::BarDataManager> manager;  ///< may be null
  const zul::SharedPtr<QORPolyBodyBarVertexDataComputer> computer;
  FilterSet filters;
  zul::SharedPtr<QORProgressCallback> progress;
  BarOps::SquareLengths lengths;  ///< of the bars that may collapse

 private:
  const zul::SharedPtr<PropertiesComputer> _properties = zul::MakeShared<PropertiesComputer>();
};

namespace {

/// One run over one body.
class CollapseRun {
 public:
  CollapseRun(const QORPolyBodyBarCollapseImpl& settings, QORPolyBody& body)
      : _settings(settings),
        _manager(*settings.manager),
        _body(body),
        _editor(body, *settings.computer),
        _comparer(&_manager),
        _queue(_comparer) {
    _cache.SetQueue(&_queue, false);
    _cache.RegisterObserver(
        zul::MakeShared<QORPolyBodyBarCollapseCacheObserver>(settings.filters, _manager).get());
  }
  ~CollapseRun() { _cache.Clear(); }

  HRESULT Run(QORIPolyBodyBarCache* source) {
    HRESULT result = FillCellIndexMap(_body, _comparer.cellIndices);
    QORProgressCallback* const progress = _settings.progress.get();
    if (SUCCEEDED(result))
      result = Poly::RunStoppably(progress, [&](QORProgressCallback*) {
        return BarOps::FillCacheFromBody(_body, _manager, _cache, source, _settings.lengths);
      });
    if (result == E_ABORT) return S_OK;
    const double nbAtFirst = std::max(_cache.Size(), 1);
    while (SUCCEEDED(result) && _cache.Size() > 0) {
      if (progress && !progress->SetProgress(100.0 - _cache.Size() * 100.0 / nbAtFirst, 100.0)) break;
      CollapsePosition position;
      if (const Bar_Data* const bar = FindNextBar(position)) result = CollapseOneBar(*bar, position);
    }
    if (progress) progress->SetProgress(100.0, 100.0);
    return result;
  }

 private:
  /// The cheapest bar that can collapse now; those before it are dropped.
  const Bar_Data* FindNextBar(CollapsePosition& position) {
    while (const Bar_Data* const bar = _queue.First().Get()) {
      if (_settings.filters.IsCollapseEligible(*bar, position)) return bar;
      BarOps::RemoveBarData(bar, _cache, true);
    }
    return nullptr;
  }

  /// A collapse that the body refuses just drops the bar.
  HRESULT CollapseOneBar(const Bar_Data& bar, const CollapsePosition& position) {
    GatherAffectedBars(bar);
    const bool movesCorner =
        BarOps::Moves(position.keepFirst, position.ratio) || IsCorner(bar, !position.keepFirst);
    const HRESULT result = _editor.Collapse(bar, position.keepFirst, position.ratio, position.point);
    BarOps::RemoveBarData(&bar, _cache, true);
    if (result != S_OK) return FAILED(result) ? result : S_OK;
    return UpdateCacheAfterCollapse(movesCorner);
  }

  /// Whether the first or the second end is a body vertex. When that is removed, it goes to the survivor.
  static bool IsCorner(const Bar_Data& bar, bool first) {
    QORPolyFace* face;
    int ends[2], number;
    QORPolyCell* cell;
    return SUCCEEDED(bar.GetFirstFaceInformation(face, ends[0], ends[1])) &&
           SUCCEEDED(face->GetSurfaceVertexCellLayer()->GetCell(ends[first ? 0 : 1], cell, number)) &&
           cell->CastToVertex();
  }

  /// The bars at both ends, under the names that they have before the collapse.
  void GatherAffectedBars(const Bar_Data& bar) {
    _outdated.clear();
    BarOps::HoldsInAllFaces(bar, [this](QORPolyFace& face, int a, int b) {
      AddBarsAt(face, a, _settings.lengths, _outdated);
      AddBarsAt(face, b, _settings.lengths, _outdated);
      return true;
    });
  }

  /// The bars at the survivor enter anew. Those around it, which may have become eligible, enter unless they
  /// wait.
  HRESULT UpdateCacheAfterCollapse(bool movesCorner) {
    _offered.clear();
    for (const BarOps::BarEditor::InFace& merge : _editor.GetMerges()) {
      AddBarsAt(*merge.face, merge.a, _settings.lengths, _offered);
      AddBarsAround(*merge.face, merge.a, _offered);
    }
    if (movesCorner) AddBarsOfMovedCorner(_editor.GetMerges().front());
    for (const QORPolyBodyBarLight& bar : _outdated) _cache.Remove(bar);
    for (const QORPolyBodyBarLight& bar : _offered)
      if (const HRESULT result = BarOps::ComputeDataAndAdd(bar, _manager, _cache); FAILED(result))
        return result;
    return S_OK;
  }

  /// A body vertex moves in faces that do not have the bar, too. What lengths its bars had is not known.
  void AddBarsOfMovedCorner(const BarOps::BarEditor::InFace& merge) {
    QORPolyCell* cell;
    int number;
    merge.face->GetSurfaceVertexCellLayer()->GetCell(merge.a, cell, number);
    for (QORPolyVertexFacetNeighborhoodIterator around(cell->CastToVertex()); !around.End(); ++around)
      for (auto* const bars : {&_outdated, &_offered})
        AddBarsAt(*around.GetFace(), around.GetSurfaceVertex(), {}, *bars);
  }

  /// Only the bars of these lengths.
  void AddBarsAt(QORPolyFace& face, int vertex, const BarOps::SquareLengths& lengths,
                 std::vector<QORPolyBodyBarLight>& bars) {
    BarOps::GetNeighbors(*face.GetMesh(), vertex, _triangles, _neighbors);
    for (const int neighbor : _neighbors) AddBar(face, vertex, neighbor, lengths, bars);
  }

  void AddBarsAround(QORPolyFace& face, int vertex, std::vector<QORPolyBodyBarLight>& bars) {
    const QORIPolyMesh& mesh = *face.GetMesh();
    mesh.GetTriangleNeighborsOfVertex(vertex, _triangles);
    for (const int triangle : _triangles) {
      int a, b, c;
      mesh.GetTriangle(triangle, a, b, c);
      AddBar(face, a == vertex ? c : a, b == vertex ? c : b, _settings.lengths, bars);
    }
  }

  static void AddBar(QORPolyFace& face, int a, int b, const BarOps::SquareLengths& lengths,
                     std::vector<QORPolyBodyBarLight>& bars) {
    QORMathPoint first, second;
    face.GetMesh()->GetVertexPosition(a, first);
    face.GetMesh()->GetVertexPosition(b, second);
    if (!lengths.Contain(first.SquareDistanceTo(second))) return;
    if (QORPolyBodyBarLight bar; BarOps::ResolveFaceBar(a, b, face, bar)) bars.push_back(bar);
  }

  const QORPolyBodyBarCollapseImpl& _settings;
  BarOps::BarDataManager& _manager;
  QORPolyBody& _body;
  BarOps::BarEditor _editor;
  QORPolyBodyBarPriorityComparer _comparer;
  QORPolyBodyBarQueue _queue;
  QORPolyBodyBarBucketsQueueCache _cache;

  // Of the collapse under way.
  std::vector<QORPolyBodyBarLight> _outdated, _offered;
  QORRawCollint _triangles;
  std::vector<int> _neighbors;
};

}  // namespace

Collapse::QORPolyBodyBarCollapse(const CollapseInput<0>& input)
    : _impl(std::make_unique<QORPolyBodyBarCollapseImpl>(input.manager, nullptr, input.computer)) {}

Collapse::QORPolyBodyBarCollapse(const CollapseInput<1>& input) {
  const auto length = zul::MakeShared<QORPolyBodyBarCollapseLengthFilter>(input.maxLength);
  _impl = std::make_unique<QORPolyBodyBarCollapseImpl>(length.get(), length.get(), input.computer);
  _impl->lengths.most = input.maxLength * input.maxLength;
}

Collapse::QORPolyBodyBarCollapse(const CollapseInput<2>& input) : Collapse(CollapseInput<0>{}) {
  if (!input.body) return;  // without a manager, `Run` fails
  const auto manager = zul::MakeShared<QORPolyBodyBarCollapseQMManager>(*input.body);
  const auto filter = zul::MakeShared<QORPolyBodyBarCollapseQMFilter>(input, *manager);
  _impl = std::make_unique<QORPolyBodyBarCollapseImpl>(manager.get(), filter.get(), manager->GetComputer());
  _impl->lengths.most = input.maxLength * input.maxLength;
  manager->SetPropertiesComputer(_impl->GetProperties());
}

Collapse::~QORPolyBodyBarCollapse() = default;

void Collapse::AddFilter(Filter* filter) { _impl->filters.members.Add(filter); }
void Collapse::RemoveFilter(Filter* filter) { _impl->filters.members.Remove(filter); }
void Collapse::SetProgressCallback(QORProgressCallback* callback) { _impl->progress = callback; }

void Collapse::AddGeoFilter(double normalAngle, double featureAngle, double shapeAngle) {
  AddFilter(BarOps::Own(Filter::CreateGeoFilter(normalAngle, featureAngle, shapeAngle)).get());
}

Collapse::QORIPolyComputeBarCollapseProperties* Collapse::GetBarCollapsePropertiesComputer() const {
  _impl->GetProperties()->AddRef();
  return _impl->GetProperties();
}

HRESULT Collapse::Run(QORPolyBody& body, QORIPolyBodyBarCache* bars) {
  if (!_impl->manager || !Poly::IsFullyEditable(&body)) return E_FAIL;
  return CollapseRun(*_impl, body).Run(bars);
}
