/*
 * Decides which bars a refiner may split. A filter is asked twice: IsCandidate judges a bar on its
 * own, and IsEligibleBarToSplit judges it when its turn comes and can also ask for its removal
 * from the queue. One base class puts off its whole test until that turn and looks at the vertices
 * opposite to the bar; the other derives both answers from IsBarLocked. The lock made from a cache
 * keeps following that cache, so its answers change with it.
 */
#include <map>

#include "BarOpsBars.h"
#include "QORPolyBodySplitRefiner.h"

namespace {

using Filter = QORPolyBodySplitRefiner::Filter;
using Bar_Data = QORPolyBodySplitRefiner::Bar_Data;
using IsLocked = QORPolyBodySplitRefiner::QORPolyIsBarLocked;

/// Passes the answer on, and asks for the removal of a bar that is refused.
bool Answer(bool isAccepted, bool* remove) {
  // The flag is only ever raised here, so the caller must set it to false first if it wants to see
  // a refusal.
  if (!isAccepted && remove) *remove = true;
  return isAccepted;
}

class LengthFilter final : public Filter {
 public:
  explicit LengthFilter(double length) : _squareLength(length * length) {}
  // The bar's value must be its square length, as the length manager stores it. With a length of
  // 2, a bar of exactly 2 stays (4 > 4 fails), while one of 2.1 is split (4.41 > 4).
  bool IsCandidate(const Bar_Data& bar) override { return bar.data.value > _squareLength; }
  bool IsEligibleBarToSplit(const Bar_Data& bar, const IsLocked&, bool* remove) override {
    if (remove) *remove = !IsCandidate(bar);
    return IsCandidate(bar);
  }

 private:
  double _squareLength;
};

/// Looks at each vertex that lies opposite to the bar, when the bar's turn has come.
class OppositeVertexFilter : public Filter {
 public:
  // Splits nearby change the opposite vertices and their neighbors, so nothing is refused this
  // early.
  bool IsCandidate(const Bar_Data&) final { return true; }
  bool IsEligibleBarToSplit(const Bar_Data& bar, const IsLocked&, bool* remove) final {
    const auto passes = [this](const QORPolyFace& face, int a, int b) {
      const QORIPolyMesh* const mesh = face.GetMesh();
      if (!mesh) return true;
      mesh->GetTriangleNeighborsOfBar(a, b, _triangles);
      return std::all_of(_triangles.begin(), _triangles.end(), [&](int triangle) {
        return Accepts(*mesh, a, b, BarOps::GetOppositeVertex(*mesh, triangle, a, b));
      });
    };
    return Answer(BarOps::HoldsInAllFaces(bar, passes), remove);
  }

 private:
  virtual bool Accepts(const QORIPolyMesh& mesh, int a, int b, int opposite) = 0;

  QORRawCollint _triangles;
};

class ValenceFilter final : public OppositeVertexFilter {
 public:
  explicit ValenceFilter(int valence) : _valence(valence) {}

 private:
  bool Accepts(const QORIPolyMesh& mesh, int, int, int opposite) override {
    BarOps::GetNeighbors(mesh, opposite, _around, _neighbors);
    // A split joins the new vertex to the opposite one, which gains a neighbor. With a valence of
    // 6, a vertex that has 5 neighbors passes and ends up with 6.
    return static_cast<int>(_neighbors.size()) < _valence;
  }

  int _valence;
  QORRawCollint _around;
  std::vector<int> _neighbors;
};

class AngleLockFilter final : public OppositeVertexFilter {
 public:
  explicit AngleLockFilter(double angle) : _angle(angle) {}

 private:
  bool Accepts(const QORIPolyMesh& mesh, int a, int b, int opposite) override {
    QORMathPoint first, second, apex;
    mesh.GetVertexPosition(a, first);
    mesh.GetVertexPosition(b, second);
    mesh.GetVertexPosition(opposite, apex);
    const double angle = (first - apex).GetAngleTo(second - apex);
    // The cut divides the angle at the opposite vertex, so it must be at least twice the given
    // one. For 0.3, an angle of 0.7 passes (0.49 >= 0.36) and one of 0.5 does not (0.25). Squares
    // make the sign irrelevant.
    return angle * angle >= 4 * _angle * _angle;
  }

  double _angle;
};

/// Accepts the bars that it does not lock.
class LockFilter : public Filter {
 public:
  bool IsCandidate(const Bar_Data& bar) final { return !IsBarLocked(bar); }
  // The lock is looked up anew, so a bar that becomes locked while it waits is still refused.
  bool IsEligibleBarToSplit(const Bar_Data& bar, const IsLocked&, bool* remove) final {
    return Answer(!IsBarLocked(bar), remove);
  }
};

class FacesLockFilter final : public LockFilter {
 public:
  FacesLockFilter(const QORSetOfPtr& faces, bool lockGivenFaces)
      : _faces(faces), _locksGiven(lockGivenFaces) {}
  bool IsBarLocked(const Bar_Data& bar) override {
    // One locked face is enough to lock the bar. A bar between a given face and another one is
    // therefore locked whichever way the flag is set.
    return !BarOps::HoldsInAllFaces(
        bar, [this](const QORPolyFace& face, int, int) { return _faces.Contains(&face) != _locksGiven; });
  }

 private:
  QORSetOfPtr _faces;
  bool _locksGiven;
};

class SphereFilter final : public LockFilter {
 public:
  using Sphere = std::pair<QORMathPoint, double>;

  SphereFilter(std::vector<Sphere> spheres, bool inside) : _spheres(std::move(spheres)), _inside(inside) {}
  bool IsBarLocked(const Bar_Data& bar) override {
    QORMathPoint first, second;
    if (!BarOps::GetEnds(bar, first, second)) return false;
    const QORMathVector along = second - first;
    const auto touches = [&](const Sphere& sphere) {
      const QORMathVector toCenter = sphere.first - first;
      // The place on the bar nearest to the center, from 0 at the first end to 1 at the second.
      // For a bar from (0,0,0) to (4,0,0) and a center at (5,1,0), 20 / 16 is cut to 1, and the
      // square distance is 2. A bar without length uses its first end, which avoids a division by
      // zero.
      const double t =
          along.SquareNorm() > 0 ? std::clamp(toCenter * along / along.SquareNorm(), 0.0, 1.0) : 0.0;
      return sphere.second * sphere.second > (toCenter - along * t).SquareNorm();
    };
    // With _inside set, bars that touch no sphere are locked; otherwise those that touch one are.
    // An empty list thus locks every bar with known ends, or none.
    return std::ranges::any_of(_spheres, touches) != _inside;
  }

 private:
  std::vector<Sphere> _spheres;
  bool _inside;
};

/// Counts the bars of a cache by their two numbers, and follows its changes.
class PairCounter final : public QORIPolyBodyBarCache::Observer {
 public:
  bool Contains(const Bar_Data& bar) const { return _counts.contains(std::minmax(bar.first, bar.second)); }
  HRESULT ReactToAddBar(const Bar_Data& bar) override {
    ++_counts[std::minmax(bar.first, bar.second)];
    return S_OK;
  }
  HRESULT ReactToRemoveBar(const Bar_Data& bar) override {
    const auto found = _counts.find(std::minmax(bar.first, bar.second));
    // Contains only asks whether the pair is there, so a count that falls to 0 must be erased.
    // Pairs that were never counted are ignored.
    if (found != _counts.end() && --found->second == 0) _counts.erase(found);
    return S_OK;
  }

 private:
  std::map<std::pair<int, int>, int> _counts;
};

class BarLockFilter final : public LockFilter {
 public:
  explicit BarLockFilter(QORIPolyBodyBarCache* cache) : _cache(cache) {
    if (!cache) return;
    // The observer hears only of later changes, so the bars already in the cache are counted
    // first.
    for (const auto bars = BarOps::Own(cache->GetIterator()); !bars->End(); bars->Next())
      _pairs->ReactToAddBar(*bars->Get());
    cache->RegisterObserver(_pairs.get());
  }
  ~BarLockFilter() override {
    if (_cache) _cache->UnregisterObserver(_pairs.get());
  }
  bool IsBarLocked(const Bar_Data& bar) override { return _pairs->Contains(bar); }

 private:
  zul::SharedPtr<QORIPolyBodyBarCache> _cache;
  zul::SharedPtr<PairCounter> _pairs = zul::MakeShared<PairCounter>();
};

}  // namespace

// Each of these functions returns a new object that the caller has to take over, as the refiner
// does with BarOps::Own.
Filter* Filter::CreateLengthFilter(double length) { return new LengthFilter(length); }
Filter* Filter::CreateValenceFilter(int valence) { return new ValenceFilter(valence); }
Filter* Filter::CreateAngleLockFilter(double angle) { return new AngleLockFilter(angle); }
Filter* Filter::CreateBarLockFilter(QORIPolyBodyBarCache* bars) { return new BarLockFilter(bars); }

Filter* Filter::CreateFacesLockFilter(const QORSetOfPtr& faces, bool lockGivenFaces) {
  return new FacesLockFilter(faces, lockGivenFaces);
}

Filter* Filter::CreateSphereFilter(const std::vector<std::pair<QORMathPoint, double>>& spheres, bool inside) {
  return new SphereFilter(spheres, inside);
}

Filter* Filter::CreateSphereFilter(double radius, const QORMathPoint& center, bool inside) {
  return new SphereFilter({{center, radius}}, inside);
}
