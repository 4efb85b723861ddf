#include "QORPolyIntersectionChecker.h"

#include <map>
#include <mutex>

#include "CoupleExaminer.h"
#include "QORPolyCurveFromBarsIterator.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyMeshImpl.h"

std::atomic<int> QORPolyIntersectionChecker::CoupleData::nbintersectglobal = 0;
std::atomic<int> QORPolyIntersectionChecker::CoupleData::nbcontactglobal = 0;

namespace {

/// The corners of both triangles.
QORListValQORMathPoint GetCorners(const FoundPair& pair) {
  QORListValQORMathPoint corners;
  corners.Resize(6);
  for (int side = 0; side < 2; ++side) {
    QORMathPoint* const p = corners.begin() + 3 * side;
    pair.faces[side]->GetMesh()->GetTrianglePoints(pair.triangles[side], p[0], p[1], p[2]);
  }
  return corners;
}

void Tell(const QORPolyBodySelfClearanceObserver::List& observers, const FoundPair& pair) {
  if (observers.IsEmpty()) return;
  const auto idOf = [&](int side) {
    return zul::SharedPtr<QORCellId>::Attach(QORCellId::New(pair.faces[side]));
  };
  const auto first = idOf(0), second = idOf(1);
  if (pair.kind == FoundPair::TooClose) {
    const QORListValQORMathPoint corners = GetCorners(pair);
    QORMathPoint weights[2];
    for (int side = 0; side < 2; ++side) {
      const QORPolyMathGeoDistanceUtil::TriangleData triangle(corners.begin() + 3 * side);
      const auto closest = QORPolyMathGeoDistanceUtil::ClosestPoint(pair.points[side], triangle);
      weights[side] = {closest.weights[0], closest.weights[1], closest.weights[2]};
    }
    observers.Tell([&](QORPolyBodySelfClearanceObserver& observer) {
      observer.AddClearance(first.get(), pair.triangles[0], weights[0], second.get(), pair.triangles[1],
                            weights[1], pair.distance);
    });
    return;
  }
  QORListValQORMathPoint points;
  if (pair.kind == FoundPair::OverArea)
    points = GetCorners(pair);
  else
    for (int i = 0; i < (pair.kind == FoundPair::AtPoint ? 1 : 2); ++i) points.Append(pair.points[i]);
  observers.Tell([&](QORPolyBodySelfClearanceObserver& observer) {
    observer.AddIntersection(first.get(), pair.triangles[0], second.get(), pair.triangles[1], points);
  });
}

void AddOutlines(const FoundPair& pair, QORPolyCurveFromBarsConcatenator& bars) {
  const QORListValQORMathPoint corners = GetCorners(pair);
  for (int i = 0; i < 6; ++i) bars.AddBar(corners.begin()[i], corners.begin()[i / 3 * 3 + (i + 1) % 3]);
}

/// What two triangles have in common.
void AddBars(const FoundPair& pair, QORPolyCurveFromBarsConcatenator& bars) {
  if (pair.kind == FoundPair::AlongSegment) bars.AddBar(pair.points[0], pair.points[1]);
  if (pair.kind == FoundPair::OverArea) AddOutlines(pair, bars);
}

void AddTriangles(const FoundPair& pair, QORPolyMeshImpl& mesh) {
  const QORListValQORMathPoint corners = GetCorners(pair);
  int vertices[6], triangle;
  for (int i = 0; i < 6; ++i) mesh.AddVertex(corners.begin()[i], vertices[i]);
  for (const int i : {0, 3}) mesh.AddTriangle(vertices[i], vertices[i + 1], vertices[i + 2], triangle);
}

/// Sums up what was found by pairs of faces.
class FaceCouples {
 public:
  explicit FaceCouples(int options) : _options(options) {}

  void Add(const FoundPair& pair) {
    QORPolyFace *first = pair.faces[0], *second = pair.faces[1];
    if (second->GetTag() < first->GetTag()) std::swap(first, second);
    Couple& couple = _couples[{first->GetTag(), second->GetTag()}];
    couple.first = first, couple.second = second;
    const bool meets = pair.kind != FoundPair::TooClose;
    couple.meets |= meets;
    constexpr int OwnCurves =
        QORPolyIntersectionChecker::AllIntersections | QORPolyIntersectionChecker::Curves;
    if (meets ? (_options & OwnCurves) != OwnCurves : !(_options & QORPolyIntersectionChecker::Outlines))
      return;
    if (!couple.curves) couple.curves = std::make_unique<QORPolyCurveFromBarsIterator>();
    (meets ? AddBars : AddOutlines)(pair, couple.curves->GetConcatenator());
  }
  /// In the order of the faces' tags; null when there is none.
  zul::SharedPtr<QORPolyBodySimpleClashFaceEdgeIterator> Take() {
    if (_couples.empty()) return nullptr;
    const auto list = zul::MakeShared<QORPolyBodySimpleClashFaceEdgeIterator>();
    for (auto& [tags, couple] : _couples)
      list->AddCurves(
          zul::SharedPtr<QORCellId>::Attach(QORCellId::New(couple.first)).get(),
          zul::SharedPtr<QORCellId>::Attach(QORCellId::New(couple.second)).get(), std::move(couple.curves),
          couple.meets ? QORPolyBodySimpleClashOper::Clash : QORPolyBodySimpleClashOper::TooClose);
    return list;
  }

 private:
  struct Couple {
    QORPolyFace *first, *second;
    bool meets = false;
    std::unique_ptr<QORPolyCurveFromBarsIterator> curves;
  };
  int _options;
  std::map<std::pair<unsigned, unsigned>, Couple> _couples;
};

/// Tells everybody how far a check is and remembers whether somebody wants it to stop.
class Reporter {
 public:
  Reporter(const QORPolyBodySelfClearanceObserver::List& observers, QORProgressCallback* progress, int total)
      : _observers(observers), _progress(progress), _total(total) {}

  /// So much more is done. Any thread may call it.
  void Add(int count) {
    if (!_progress && _observers.IsEmpty()) return;
    const std::lock_guard lock(_mutex);
    _done += count;
    _observers.Tell([&](QORPolyBodySelfClearanceObserver& observer) {
      if (!_stop && observer.Progress(_done, _total) != 0) _stop = true;
    });
    if (!_stop && _progress && !_progress->SetProgress(_done, _total)) _stop = true;
  }
  bool MustStop() const { return _stop; }

 private:
  const QORPolyBodySelfClearanceObserver::List& _observers;
  QORProgressCallback* _progress;
  std::mutex _mutex;
  std::atomic<bool> _stop = false;
  int _done = 0, _total;
};

}  // namespace

int QORPolyIntersectionChecker::Check() {
  _curves.reset();
  _triangles.Reset();
  _faceCouples.Reset();

  constexpr std::size_t Stretch = 64;
  std::vector<std::vector<FoundPair>> parts((_couples.size() + Stretch - 1) / Stretch);
  std::atomic<bool> isDecided = false;
  Reporter reporter(_observers, _progress.get(), static_cast<int>(_couples.size()));
  const auto examine = [&](std::size_t begin, std::size_t end, unsigned) {
    if (isDecided || reporter.MustStop()) return;
    CoupleExaminer examiner(_tree, _options & Clearance ? _clearance : -1.0, _tolerated);
    std::vector<FoundPair>& pairs = parts[begin / Stretch];
    for (std::size_t i = begin; i < end && !isDecided; ++i) {
      examiner.Examine(_couples[i], pairs);
      if (_options == AnyIntersection && !pairs.empty()) isDecided = true;
    }
    const int count = static_cast<int>(end - begin);
    CoupleData::nbintersectglobal += count;
    if (_options & Clearance) CoupleData::nbcontactglobal += count;
    reporter.Add(count);
  };
  reporter.Add(0);
  Poly::ForEachRange(_couples.size(), Stretch, examine, _mode);
  if (reporter.MustStop()) return E_ABORT;
  if (_options == AnyIntersection) return isDecided ? Intersection : 0;

  int findings = 0;
  FaceCouples faceCouples(_options);
  auto curves = std::make_unique<QORPolyCurveFromBarsIterator>(_tolerance.GetLengthEpsilon());
  const auto triangles = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  for (const Finding finding : {Intersection, TooClose})
    for (const std::vector<FoundPair>& part : parts)
      for (const FoundPair& pair : part) {
        if ((pair.kind == FoundPair::TooClose) != (finding == TooClose)) continue;
        findings |= finding;
        Tell(_observers, pair);
        faceCouples.Add(pair);
        if (finding == TooClose) AddTriangles(pair, *triangles);
        if (_options & Curves) AddBars(pair, curves->GetConcatenator());
      }
  if (_options & Curves && findings & Intersection) _curves = std::move(curves);
  if (findings & TooClose) _triangles = triangles;
  _faceCouples = faceCouples.Take();
  return findings;
}
