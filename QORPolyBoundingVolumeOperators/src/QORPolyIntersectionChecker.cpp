#include "QORPolyIntersectionChecker.h"

#include <map>

#include "PolyFitBodies.h"
#include "PolyThreadLimit.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyCurveFromBarsIterator.h"
#include "QORPolyIntersectionCheckerJob.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyMeshImpl.h"

using namespace Poly::SelfChecks;

std::atomic<int> QORPolyIntersectionChecker::CoupleData::nbintersectglobal = 0;
std::atomic<int> QORPolyIntersectionChecker::CoupleData::nbcontactglobal = 0;
std::atomic<double> QORPolyIntersectionChecker::CoupleData::intersecttime = 0.0;
std::atomic<double> QORPolyIntersectionChecker::CoupleData::contacttime = 0.0;

namespace {

using CoupleData = QORPolyIntersectionChecker::CoupleData;
using Faces = std::pair<const QORPolyFace*, const QORPolyFace*>;

Faces InOrder(const QORPolyFace* f, const QORPolyFace* g) {
  return g->GetTag() < f->GetTag() ? Faces(g, f) : Faces(f, g);
}

Faces GetFaces(const QORPolyIntersectionChecker::Couple& couple) {
  return InOrder(QORPolyBVHDescentSelf::GetFace(*couple.first),
                 QORPolyBVHDescentSelf::GetFace(*couple.second));
}

/// Returns the corners of both triangles.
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

/// Adds what two triangles have in common: the segment along which they cross, or the outlines of both where
/// they share an area.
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

/// Returns the tree of all couples if they are of one body, else null.
const QORBVHTree* GetCommonTree(const std::vector<QORPolyIntersectionChecker::Couple>& couples) {
  if (couples.empty()) return nullptr;
  const QORBVHTree& tree = couples[0].first->GetTree();
  const QORPolyBVHAttribute* const body = QORPolyBVHAttribute::Get(*tree.GetRoot());
  const auto isInTree = [&](const QORPolyIntersectionChecker::Couple& couple) {
    return &couple.first->GetTree() == &tree && &couple.second->GetTree() == &tree;
  };
  // The check is made in the frame of the body, so the tree must not have another.
  const bool isCommon = body && body->GetPolyBody() && !body->GetPosition() &&
                        std::all_of(couples.begin(), couples.end(), isInTree);
  return isCommon ? &tree : nullptr;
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
    if (!meets) couple.status = QORPolyBodySimpleClashOper::TooClose;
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
      list->AddCurves(zul::SharedPtr<QORCellId>::Attach(QORCellId::New(couple.first)).get(),
                      zul::SharedPtr<QORCellId>::Attach(QORCellId::New(couple.second)).get(),
                      std::move(couple.curves), couple.status);
    return list;
  }

 private:
  struct Couple {
    QORPolyFace *first, *second;
    QORPolyBodySimpleClashOper::ClashStatus status = QORPolyBodySimpleClashOper::Clash;
    std::unique_ptr<QORPolyCurveFromBarsIterator> curves;
  };
  int _options;
  std::map<std::pair<unsigned, unsigned>, Couple> _couples;
};

}  // namespace

/// One check under way.
class QORPolyIntersectionChecker::Examination {
 public:
  Examination(const QORPolyIntersectionChecker& checker, std::size_t nbCouples)
      : _checker(checker),
        _total(static_cast<int>(nbCouples) * (checker._options & Clearance ? 2 : 1)),
        _faceCouples(checker._options),
        _curves(std::make_unique<QORPolyCurveFromBarsIterator>(checker._tolerance.GetLengthEpsilon())) {}

  /// Bits of Finding, or E_ABORT. The outputs get what was found in either case.
  int Run(std::vector<Couple> couples, Outputs& outputs) {
    // Fitted boxes only pay where those along the axes have pruned badly, as they do among long slanted
    // triangles. A leaf of an even mesh has about seven couples, and half of the nodes are leaves.
    constexpr std::size_t ManyCouplesPerNode = 10;
    if (const QORBVHTree* const tree = GetCommonTree(couples)) {
      _fans.emplace(*tree);
      if (couples.size() >= ManyCouplesPerNode * tree->GetNbNodes())
        _fitted = Poly::Clashes::FitBodies({*tree->GetRoot(), {}}, {*tree->GetRoot(), {}});
    }
    bool isComplete = RunPass(std::nullopt, couples);
    if (isComplete && _checker._options & Clearance) {
      std::vector<Couple> open = couples;
      _done += static_cast<int>(std::erase_if(open, [&](const Couple& couple) { return IsSettled(couple); }));
      isComplete = RunPass(_checker.GetClearance(), open);
      outputs.examined[1] = std::move(open);
    }
    outputs.examined[0] = std::move(couples);
    outputs.states = std::move(_states);
    if (_checker._options & Curves && _findings & Intersection) outputs.curves = std::move(_curves);
    outputs.triangles = _triangles;
    outputs.faceCouples = _faceCouples.Take();
    return isComplete ? _findings : E_ABORT;
  }

 private:
  /// One thread takes a stretch of couples at a time. After each round of stretches the calling thread tells
  /// what they found, in their order.
  static constexpr std::size_t Stretch = 32, Round = 512 * Stretch;

  /// Leaves the couples that it got to. False when it was stopped.
  bool RunPass(std::optional<double> clearance, std::vector<Couple>& couples) {
    if (_checker._startTimer) _checker._startTimer();
    std::size_t done = 0;
    bool goesOn = clearance || Advance(0);
    for (std::size_t size = Round / 16; goesOn && done < couples.size() && !IsDecided();
         size = std::min(2 * size, Round)) {
      const auto round = std::span(couples).subspan(done, std::min(size, couples.size() - done));
      (clearance ? CoupleData::nbcontactglobal : CoupleData::nbintersectglobal) +=
          static_cast<int>(round.size());
      done += round.size();
      goesOn = RunRound(clearance, round);
    }
    couples.resize(done);
    if (_checker._readTimer)
      (clearance ? CoupleData::contacttime : CoupleData::intersecttime) = _checker._readTimer();
    return goesOn;
  }

  bool RunRound(std::optional<double> clearance, std::span<const Couple> couples) {
    std::vector<std::vector<FoundPair>> parts((couples.size() + Stretch - 1) / Stretch);
    const auto examine = [&](std::size_t begin, std::size_t end, unsigned) {
      QORPolyIntersectionCheckerJob job(clearance, _checker._tolerated, _fitted ? &*_fitted : nullptr,
                                        _fans && !_fans->IsEmpty() ? &*_fans : nullptr);
      for (std::size_t i = begin; i < end; ++i) job.Check(couples[i], parts[begin / Stretch]);
    };
    Poly::ForEachRange(couples.size(), Stretch, examine);
    for (std::size_t i = 0; i < parts.size(); ++i) {
      for (const FoundPair& pair : parts[i]) Record(pair);
      if (!Advance(std::min(Stretch, couples.size() - i * Stretch))) return false;
      if (_isEnough) break;
    }
    return true;
  }

  void Record(const FoundPair& pair) {
    const Faces faces = InOrder(pair.faces[0], pair.faces[1]);
    _states.Insert(faces, {});
    CoupleData::State& state = _states.Find(faces)->state;
    if (pair.kind == FoundPair::Tolerated) {
      state = std::max(state, CoupleData::Touching);
      return;
    }
    const bool meets = pair.kind != FoundPair::TooClose;
    state = std::max(state, meets ? CoupleData::Intersecting : CoupleData::TooClose);
    _findings |= meets ? Intersection : TooClose;
    if (_checker._options == AnyIntersection) return;

    Tell(_checker._observers, pair);
    _faceCouples.Add(pair);
    if (_checker._options & Curves) AddBars(pair, _curves->GetConcatenator());
    if (meets) return;
    if (!_triangles) _triangles = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
    AddTriangles(pair, *_triangles);
  }

  /// Returns true if nothing that is still to come can change the answer, or nobody wants to know it.
  bool IsDecided() const { return _isEnough || (_checker._options == AnyIntersection && _findings != 0); }

  /// Returns true for a couple that needs no test: faces that touch or meet are close anyway.
  bool IsSettled(const Couple& couple) const {
    const CoupleData* const data = _states.IsEmpty() ? nullptr : _states.Find(GetFaces(couple));
    return data && (data->state == CoupleData::Touching || !(_checker._options & Outlines));
  }

  /// Tells everybody that so many more couples are done. Returns false if the check has to be given up. An
  /// observer that has seen enough ends it as well, but what was found by then is true, and is kept.
  bool Advance(std::size_t count) {
    _done += static_cast<int>(count);
    _checker._observers.Tell(
        [&](auto& observer) { _isEnough = _isEnough || observer.Progress(_done, _total) != 0; });
    if (_isEnough && _findings == 0) return false;  // "nothing found" would be a guess
    return !_checker._progress || _checker._progress->SetProgress(_done, _total);
  }

  const QORPolyIntersectionChecker& _checker;
  std::optional<Poly::Clashes::PolyFittedPair> _fitted;
  std::optional<LargeFans> _fans;
  int _done = 0, _total;
  int _findings = 0;
  bool _isEnough = false;  ///< an observer wants no more
  MapOfCouplesToData _states;
  FaceCouples _faceCouples;
  std::unique_ptr<QORPolyCurveFromBarsIterator> _curves;
  zul::SharedPtr<QORPolyMeshImpl> _triangles;
};

int QORPolyIntersectionChecker::Check(const QORSetOfInt* faces) {
  const Poly::ThreadLimit limit(_nbThreads);
  _outputs = Outputs();
  CoupleData::intersecttime = CoupleData::contacttime = 0.0;
  if (_stack) ReadStack();
  std::vector<Couple> couples = SelectCouples(faces);
  Examination examination(*this, couples.size());
  return examination.Run(std::move(couples), _outputs);
}

void QORPolyIntersectionChecker::ReadStack() {
  if (_descent) _descent->GetCouples();
  _couples.clear();
  const Poly::BoxOverlap areClose(_options & Clearance ? GetClearance() : 0.0);
  using Couples = std::vector<Couple>;
  const auto add = [](const QORBVHNodeConst& a, const QORBVHNodeConst& b, Couples& couples) {
    if (QORPolyBVHDescentSelf::GetFace(a) && QORPolyBVHDescentSelf::GetFace(b)) couples.push_back({&a, &b});
  };
  for (QORPolyBVHNodePair pair; _stack->Pop(pair) == S_OK;) {
    const QORBVHNodeConst *const a = pair.GetFirstNode(), *const b = pair.GetSecondNode();
    if (!a || !b) continue;
    if (a->IsLeaf() && b->IsLeaf()) {
      add(*a, *b, _couples);
      continue;
    }
    // A descent of the caller's own may end above the leaves.
    for (const Couples& part : a == b ? Poly::DescendPairs<Couples>(*a, areClose, add)
                                      : Poly::DescendPairs<Couples>(*a, *b, areClose, add))
      _couples.insert(_couples.end(), part.begin(), part.end());
  }
  _stack->Reset();
}

std::vector<QORPolyIntersectionChecker::Couple> QORPolyIntersectionChecker::SelectCouples(
    const QORSetOfInt* faces) const {
  std::vector<Couple> couples = _couples;
  if (faces || _validFaces)
    std::erase_if(couples, [&](const Couple& couple) {
      const auto [f, g] = GetFaces(couple);
      return (faces && !faces->Contains(f->GetIndex()) && !faces->Contains(g->GetIndex())) ||
             (_validFaces && f == g && _validFaces->Contains(f));
    });
  return couples;
}

QORPolyIntersectionChecker::MapOfCouplesToData QORPolyIntersectionChecker::GetMapOfCouplesToData() const {
  MapOfCouplesToData map = _outputs.states;
  for (const int pass : {0, 1})
    for (const Couple& couple : _outputs.examined[pass]) {
      const Faces faces = GetFaces(couple);
      map.Insert(faces, {});
      CoupleData& data = *map.Find(faces);
      ++(pass == 0 ? data.nbIntersectionExaminations : data.nbContactExaminations);
    }
  return map;
}
