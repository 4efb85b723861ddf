// A greedy search. All edits that may help, flips and merges, wait in a queue by how far they would move the
// surface, and the cheapest is tried first. `ClosePairs` counts the intersecting pairs of triangles that are
// close neighbours on the surface, and an edit that does not lower their number is taken back.
//
// An edit changes what others nearby would cost, but the queue is not searched for these. An edit is rated
// again when its turn comes, and goes back into the queue if it has become dearer.

#include "QORPolyBodyRemoveIntersectingSlivers.h"

#include "CheckedEditorImpl.h"
#include "ClosePairs.h"
#include "QORMathBox.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyQueries.h"
#include "QORProgressCallback.h"

using namespace Poly::CheckedEditor;

namespace {

/// The share of the progress, in percent, that the search for intersections takes.
constexpr double CheckShare = 20.0;

/// An edit that may be tried. The cheapest comes first, and of equally cheap ones a merge.
struct SliverCandidate {
  enum Kind { Merge = 0, Flip = 1 };

  bool operator<(const SliverCandidate& other) const {
    return std::tie(cost, kind, bar) < std::tie(other.cost, other.kind, other.bar);
  }

  Bar bar;
  Kind kind;
  double cost = 0.0;        ///< how far the edit moves the surface
  bool secondGoes = false;  ///< which point of the bar a merge takes away
};

}  // namespace

class QORPolyBodyRemoveIntersectingSlivers::Impl {
 public:
  Impl(Editor& editor_, bool checksAtRun) : editor(editor_), _checksAtRun(checksAtRun) {
    _pairs.emplace(editor);
  }

  void ReadIntersections(const QORPolyBodyIntersectionAnomalyList& anomalies);
  HRESULT Run();

  Editor& editor;
  QORProgressCallback* progress = nullptr;
  double tolerance = -1.0;
  bool hasTopologyChanged = false;

 private:
  HRESULT FindIntersections();
  void ChooseTolerance();
  SliverCandidate Evaluate(const Bar& bar, SliverCandidate::Kind kind) const;
  void Queue(const SliverCandidate& candidate);
  void QueueCandidatesOf(const std::vector<Triangle>& triangles);
  void QueueInitialCandidates();
  /// Returns whether the editor has made the edit, even if it was then taken back.
  bool Apply(const SliverCandidate& candidate);
  HRESULT WorkOffQueue();
  bool ReportProgress() const;
  /// An edit may trade several close pairs for fewer distant ones, of which the count of close pairs knows
  /// nothing.
  bool DoesNewTriangleClash() const;

  const bool _checksAtRun;
  std::optional<ClosePairs> _pairs;
  std::vector<Triangle> _region;  ///< the triangles of the close pairs at the start
  std::vector<Triangle> _made;    ///< by the edits that were kept; some have gone since
  std::set<SliverCandidate> _queue;
  int _nbInitialPairs = 0;
  bool _hasDistantPairs = false, _hasBadAnomaly = false;
};

void QORPolyBodyRemoveIntersectingSlivers::Impl::ReadIntersections(
    const QORPolyBodyIntersectionAnomalyList& anomalies) {
  std::vector<Triangle> triangles;
  for (const QORPolyBodyIntersectionAnomaly& anomaly : *anomalies.GetImpl())
    for (const Place& place :
         {Place{anomaly.triangle1, anomaly.face1}, Place{anomaly.triangle2, anomaly.face2}}) {
      const Triangle triangle =
          place.face ? editor.GetTriangle(editor.GetWorkingTriangle(place)) : Triangle();
      if (Triple points; SUCCEEDED(editor.GetTrianglePoints(triangle, points)))
        triangles.push_back(triangle);
      else
        _hasBadAnomaly = true;
    }
  SortUnique(triangles);

  CheckedEditorSpatialIndex& index = editor.GetSpatialIndex();
  index.SetCachValidity(true);
  for (const Triangle triangle : triangles)
    for (const Triangle other : index.GetClashingTriangles(triangle)) {
      index.AddIntersection(triangle, other);
      if (!_pairs->AreClose(triangle, other))
        _hasDistantPairs = true;
      else if (_pairs->Add(triangle, other))
        _region.insert(_region.end(), {triangle, other});
    }
  editor.CommitCache();
  _nbInitialPairs = _pairs->GetCount();
}

HRESULT QORPolyBodyRemoveIntersectingSlivers::Impl::FindIntersections() {
  QORProgressCallback share(progress, 0.0, CheckShare);
  const auto observer = zul::MakeShared<GeoCheckObserver>();
  QORPolyBodyGeoChecker checker;
  checker.RegisterObserver(observer.get());
  checker.SetProgressCallback(&share);
  checker.SetComputeCurves(false);
  if (const HRESULT result = checker.FullCheck(*editor.GetBody(), -1.0, editor.GetTolerance());
      FAILED(result))
    return result;

  _pairs.emplace(editor);
  _region.clear();
  _queue.clear();
  _hasDistantPairs = false;
  ReadIntersections(observer->GetAnomalyList());
  return S_OK;
}

void QORPolyBodyRemoveIntersectingSlivers::Impl::ChooseTolerance() {
  constexpr double ShareOfDiagonal = 0.002;
  QORMathBox box;
  if (!(tolerance > 0.0) && SUCCEEDED(QORPolyGetBoundingBox(*editor.GetBody(), nullptr, box)))
    tolerance = ShareOfDiagonal * box.GetDiagonal().Norm();
}

SliverCandidate QORPolyBodyRemoveIntersectingSlivers::Impl::Evaluate(const Bar& bar,
                                                                     SliverCandidate::Kind kind) const {
  if (kind == SliverCandidate::Flip) return {bar, kind, editor.GetFlipBarDeformation(bar)};
  const bool secondGoes =
      editor.GetTriangleNeighbors(bar.second).size() < editor.GetTriangleNeighbors(bar.first).size();
  const Bar way = secondGoes ? Reversed(bar) : bar;
  return {bar, kind, editor.GetMergePointsDeformation(way.first, way.second), secondGoes};
}

void QORPolyBodyRemoveIntersectingSlivers::Impl::Queue(const SliverCandidate& candidate) {
  if (candidate.cost < tolerance) _queue.insert(candidate);
}

void QORPolyBodyRemoveIntersectingSlivers::Impl::QueueCandidatesOf(const std::vector<Triangle>& triangles) {
  std::vector<Bar> bars;
  for (const Triangle triangle : triangles)
    for (const Bar& bar : editor.GetTriangleBars(triangle)) bars.push_back(bar);
  SortUnique(bars);
  for (const Bar& bar : bars)
    for (const SliverCandidate::Kind kind : {SliverCandidate::Flip, SliverCandidate::Merge})
      Queue(Evaluate(bar, kind));
}

void QORPolyBodyRemoveIntersectingSlivers::Impl::QueueInitialCandidates() {
  SortUnique(_region);
  std::vector<Triangle> triangles = _region;
  for (const Triangle triangle : _region)
    for (const Triangle neighbor : editor.GetTriangleBarNeighbors(triangle)) triangles.push_back(neighbor);
  QueueCandidatesOf(triangles);
}

bool QORPolyBodyRemoveIntersectingSlivers::Impl::Apply(const SliverCandidate& candidate) {
  std::vector<Triangle> made;
  Editor::OperationOptions options(true, false, false);
  options.judge = [&](std::span<const TriangleRecord> removed, std::span<const TriangleRecord> added) {
    for (const TriangleRecord& record : added) made.push_back(record.triangle);
    return _pairs->JudgeEdit(removed, added);
  };

  HRESULT result;
  if (candidate.kind == SliverCandidate::Flip) {
    result = editor.FlipBar(candidate.bar, options);
  } else {
    const Bar way = candidate.secondGoes ? Reversed(candidate.bar) : candidate.bar;
    const bool changesTopology = hasTopologyChanged || editor.MergeChangesTopology(way);
    result = editor.MergePoints(way.first, way.second, options);
    if (SUCCEEDED(result)) hasTopologyChanged = changesTopology;
  }
  if (result != S_OK) return SUCCEEDED(result);
  _made.insert(_made.end(), made.begin(), made.end());

  std::vector<Triangle> around;
  for (const Triangle triangle : made)
    for (const Triangle neighbor : editor.GetTriangleBarNeighbors(triangle)) around.push_back(neighbor);
  QueueCandidatesOf(around);
  return true;
}

bool QORPolyBodyRemoveIntersectingSlivers::Impl::ReportProgress() const {
  const double start = _checksAtRun ? CheckShare : 0.0;
  const double done = _nbInitialPairs == 0 ? 0.0
                                           : 1.0 - static_cast<float>(_pairs->GetCount()) /
                                                       static_cast<float>(_nbInitialPairs);
  return !progress || progress->SetProgress(start + done * (100.0 - start), 100.0);
}

bool QORPolyBodyRemoveIntersectingSlivers::Impl::DoesNewTriangleClash() const {
  return std::any_of(_made.begin(), _made.end(), [this](Triangle triangle) {
    return !editor.GetSpatialIndex().GetClashingTriangles(triangle).empty();
  });
}

HRESULT QORPolyBodyRemoveIntersectingSlivers::Impl::WorkOffQueue() {
  constexpr double ToleratedGrowth = 1.1;  // of a cost, before the edit has to wait again
  constexpr int MostPassesWithoutReport = 1000;
  if (!ReportProgress()) return E_ABORT;
  for (int nbSilent = 0; !_queue.empty() && _queue.begin()->cost < tolerance && _pairs->GetCount() > 0;) {
    const SliverCandidate queued = _queue.extract(_queue.begin()).value();
    const SliverCandidate fresh = Evaluate(queued.bar, queued.kind);
    const bool isDearer = fresh.cost > ToleratedGrowth * queued.cost || !(fresh.cost < tolerance);
    if (isDearer) Queue(fresh);
    const bool isMade = !isDearer && Apply(fresh);
    if (!isMade && ++nbSilent <= MostPassesWithoutReport) continue;
    nbSilent = 0;
    if (!ReportProgress()) return E_ABORT;
  }
  Poly::GetGeoDiagnosis(*editor.GetBody())->Clear();
  return S_OK;
}

HRESULT QORPolyBodyRemoveIntersectingSlivers::Impl::Run() {
  if (!editor.GetBody()) return E_FAIL;
  if (const HRESULT result = _checksAtRun ? FindIntersections() : S_OK; FAILED(result)) return result;
  if (_hasBadAnomaly) return E_FAIL;
  ChooseTolerance();
  QueueInitialCandidates();
  if (const HRESULT result = _queue.empty() ? S_OK : WorkOffQueue(); FAILED(result)) return result;
  return _pairs->GetCount() > 0 || _hasDistantPairs || DoesNewTriangleClash() ? S_FALSE : S_OK;
}

QORPolyBodyRemoveIntersectingSlivers::QORPolyBodyRemoveIntersectingSlivers(QORPolyBodyCheckedEditor& editor)
    : _impl(std::make_unique<Impl>(*editor._impl, true)) {}

QORPolyBodyRemoveIntersectingSlivers::QORPolyBodyRemoveIntersectingSlivers(
    QORPolyBodyCheckedEditor& editor, const QORPolyBodyIntersectionAnomalyList& anomalies)
    : _impl(std::make_unique<Impl>(*editor._impl, false)) {
  _impl->ReadIntersections(anomalies);
}

QORPolyBodyRemoveIntersectingSlivers::~QORPolyBodyRemoveIntersectingSlivers() = default;

HRESULT QORPolyBodyRemoveIntersectingSlivers::SetTolerance(double tolerance) {
  _impl->tolerance = tolerance;
  return S_OK;
}

HRESULT QORPolyBodyRemoveIntersectingSlivers::SetProgressCallback(QORProgressCallback* callback) {
  _impl->progress = callback;
  return S_OK;
}

HRESULT QORPolyBodyRemoveIntersectingSlivers::Run() { return _impl->Run(); }

bool QORPolyBodyRemoveIntersectingSlivers::TopologyChanged() const { return _impl->hasTopologyChanged; }

zul::SharedPtr<QORPolyBody> QORPolyBodyRemoveIntersectingSlivers::GetResult(bool force) {
  const QORPolyBody* const body = _impl->editor.GetBody();
  if (!body || (TopologyChanged() && !force)) return nullptr;
  return QORPolyBodyCopier(QORPolyBodyCopier::Shared).DoCopy(*body);
}

HRESULT QORPolyBodyRemoveIntersectingSlivers::GetResult(QORPolyBody*& result, bool force) {
  result = GetResult(force).Detach();
  return result ? S_OK : E_FAIL;
}
