// Patches grow in a union-find with signs, whose nodes are the triangles of the touched faces and the
// untouched faces. Bars inside a face that nothing touches are joined from the mesh alone. All others are
// looked at from their tips, where the triangles of all operands meet.

#include "PolyOverlayPatchCPBMBuilder.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <numeric>

#include "PolyIndexLoops.h"
#include "PolyOverlayEdgeOrbitFaceIterator.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentTriangles.h"
#include "PolyOverlayPlainSheets.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWholeFaces.h"
#include "PolySmallVector.h"
#include "PolySortUnique.h"
#include "QORPolyOverlayEdge.h"

namespace PolyOverlay {

namespace {

constexpr std::size_t TipsOfBorderPerTask = 256;

}  // namespace

/// Nodes are ordered as the keys are, and a root is the smallest node of its tree. Several threads may work
/// on it as long as no tree reaches beyond one face, and each has faces of its own.
class PatchCPBMBuilder::Forest {
 public:
  enum Mark : std::uint8_t { Accepted = 0x1, Border = 0x2, Conflict = 0x4 };

  // An untouched face gets one node, a touched one a node for each triangle index including an
  // unused 0, and other cells none. If cell 1 is an untouched face, 2 an edge and 3 a touched face
  // with highest index 4, the first nodes for ids 0 to 4 are 0, 0, 1, 1, 6, and triangle 2 of face
  // 3 is node 3. The extra last entry gives the total. The numbering is fixed here, so no face may
  // become touched while the forest is in use.
  explicit Forest(const QORPolyBodyOverlay& overlay) : _firstNodes(overlay.GetMaxCellId() + 2) {
    for (unsigned id = 1; id <= overlay.GetMaxCellId(); ++id) {
      const QORPolyOverlayFace* const face = overlay.GetFace(id);
      const int count = !face ? 0 : face->IsUntouched() ? 1 : face->mesh->GetMaxTriangleIndex() + 1;
      _firstNodes[id + 1] = _firstNodes[id] + count;
    }
    _parents.resize(_firstNodes.back());
    std::iota(_parents.begin(), _parents.end(), 0);
    _signs.assign(_parents.size(), 1);
    _marks.resize(_parents.size());
  }

  int GetNode(const Triangle& key) const { return _firstNodes[key.cellId] + key.triangle; }
  int GetNbNodes(unsigned cellId) const { return _firstNodes[cellId + 1] - _firstNodes[cellId]; }
  bool Has(const Triangle& key, Mark mark) const { return _marks[GetNode(key)] & mark; }
  void Set(const Triangle& key, Mark mark) { _marks[GetNode(key)] |= mark; }

  /// Returns the root, and the orientation of the node against it.
  std::pair<int, int> Find(int node) {
    int sign = 1;
    // Halves the path on the way up: each visited node is hung on its grandparent, and its sign is
    // multiplied by that of its old parent. This works at the top as well, because a root is its
    // own parent and has sign +1. As it writes, it must not run on one tree from two threads.
    while (_parents[node] != node) {
      const int parent = _parents[node];
      _signs[node] = static_cast<std::int8_t>(_signs[node] * _signs[parent]);
      _parents[node] = _parents[parent];
      sign *= _signs[node];
      node = _parents[node];
    }
    return {node, sign};
  }

  /// The sign is +1 when the two triangles turn alike.
  void Union(const Triangle& a, const Triangle& b, int sign) {
    const auto [rootA, signA] = Find(GetNode(a));
    const auto [rootB, signB] = Find(GetNode(b));
    // The sign between the two roots. If a is turned against its root, b like its own and both
    // alike, the result is -1. It holds in both directions, so it fits whichever root becomes the
    // child.
    const int relative = sign * signA * signB;
    if (rootA == rootB) {
      // The two are already connected, but along a path that turns them the other way, as on a
      // Moebius strip. The tree stays as it is. FillPatches gathers the mark from all nodes of a
      // patch, so it does not matter which one bears it.
      if (relative < 0) Set(a, Conflict);
      return;
    }
    // The smaller root always stays on top, even if its tree is the flatter one. FillPatches needs
    // this order.
    _parents[std::max(rootA, rootB)] = std::min(rootA, rootB);
    _signs[std::max(rootA, rootB)] = static_cast<std::int8_t>(relative);
  }

 private:
  std::vector<int> _firstNodes;  ///< by cell id
  std::vector<int> _parents;
  std::vector<std::int8_t> _signs;  ///< against the parent; +1 at a root
  std::vector<std::uint8_t> _marks;
};

/// What one task finds out at its tips. It only reads the overlay and the forest.
class PatchCPBMBuilder::TipPatchQuery {
 public:
  TipPatchQuery(const PatchCPBMBuilder& builder, const Forest& forest) : _builder(builder), _forest(forest) {}

  /// Looks at all bars that leave a reference tip.
  HRESULT Process(const Tip& tip) {
    _sides.clear();
    const auto add = [&](const Triangle& triangle, const Tip& next, const Tip& previous) {
      // Triangles of an untouched face have no nodes of their own and are replaced by the key of
      // the whole face. This must come before the forest is asked.
      const Triangle key = GetKeyOrWhole(_builder._overlay.GetFace(triangle.cellId), triangle.triangle);
      if (!_forest.Has(key, Forest::Accepted)) return S_OK;
      // The triangle touches two bars at the tip and runs along them in opposite directions, one
      // away from the tip and one towards it. Only the product of two such signs is used later.
      _sides.push_back({next, key, -1});
      _sides.push_back({previous, key, 1});
      return S_OK;
    };
    HRESULT code = IterateThroughRefPermanentTriangles(_builder._overlay, tip, add);
    std::sort(_sides.begin(), _sides.end());
    for (std::size_t first = 0, end = 0; first < _sides.size() && SUCCEEDED(code); first = end) {
      while (end < _sides.size() && _sides[end].farTip == _sides[first].farTip) ++end;
      code = ProcessBar(tip, std::span(_sides).subspan(first, end - first));
    }
    return code;
  }

  // To be called for one query after the other, once all tasks are done. In the order of the
  // tasks, the forest comes out the same for any number of threads.
  void Absorb(Forest& forest, std::vector<Bar>& cutBars) const {
    for (const Join& join : _joins) forest.Union(join.a, join.b, join.sign);
    for (const Triangle& triangle : _onBorder) forest.Set(triangle, Forest::Border);
    cutBars.insert(cutBars.end(), _cutBars.begin(), _cutBars.end());
  }

 private:
  /// A triangle along the bar from the tip to `farTip`.
  struct BarSide {
    Tip farTip;
    Triangle triangle;
    int direction;
    // Compares the members as they are declared. The far tip has to stay first, or the sides of a
    // bar would not lie next to each other after sorting.
    auto operator<=>(const BarSide&) const = default;
  };
  struct Join {
    Triangle a, b;
    int sign;
  };

  HRESULT ProcessBar(const Tip& tip, std::span<const BarSide> sides) {
    const BarSide &first = sides.front(), &last = sides.back();
    // A single side is a border of the patch, even if the filter below also cuts the bar.
    if (sides.size() == 1) _onBorder.push_back(first.triangle);
    // An untouched face can meet itself, and then both sides have the same key. There is no pair
    // to ask the filter about, and the join can only reveal a conflict of orientation.
    const bool isRefused = sides.size() == 2 && first.triangle != last.triangle &&
                           _builder.trianglePairFilter &&
                           !_builder.trianglePairFilter(first.triangle, last.triangle);
    // Three or more sides cut the bar for all of them. The tip filter is asked last and cuts by
    // returning true, while the triangle filter cuts by returning false.
    const bool isCut = sides.size() > 2 || isRefused ||
                       (_builder.tipPairFilter && _builder.tipPairFilter(tip, first.farTip));
    // Triangles turn alike when they run along their common bar in opposite directions: directions
    // -1 and 1 give +1, and two equal ones give -1.
    if (!isCut && sides.size() == 2)
      _joins.push_back({first.triangle, last.triangle, -first.direction * last.direction});
    if (!isCut || !_builder.collectCutBars || tip == first.farTip) return S_OK;
    // The reference bar is the same from either end, so the duplicates vanish when Run sorts the
    // list. A null bar ends the whole build with E_FAIL.
    _cutBars.push_back(GetPermanentRef(_builder._overlay, tip, first.farTip));
    return _cutBars.back().IsNull() ? E_FAIL : S_OK;
  }

  const PatchCPBMBuilder& _builder;
  const Forest& _forest;
  std::vector<BarSide> _sides;  ///< around the tip at hand
  std::vector<Join> _joins;
  std::vector<Triangle> _onBorder;
  std::vector<Bar> _cutBars;
};

// Triangle 0 stands for the whole of an untouched face, so the face filter has to be able to
// answer for 0. The filters are called from several threads at once. Of triangles that are
// permanently one, only the reference passes, and the test is spared where the overlay has no
// patches.
bool PatchCPBMBuilder::Accepts(QORPolyOverlayFace* face, int triangle) const {
  if ((cellFilter && !cellFilter(*face)) || !IsInPlay(face, triangle)) return false;
  if (faceTriangleFilter && !faceTriangleFilter(face, triangle)) return false;
  return triangle == 0 || _overlay.GetNbPatches() == 0 || IsPermanentRef(face, triangle);
}

HRESULT PatchCPBMBuilder::Run() {
  // Must come before the forest is made, because it turns untouched faces into touched ones and so
  // changes the number of nodes.
  SpreadFacesOfSeveralPieces();
  Forest forest(_overlay);
  const std::vector<QORPolyOverlayFace*> faces = CollectFaceCells(_overlay);
  // A list for each face, so that the threads need no lock.
  std::vector<std::vector<Tip>> tipsOfFace(faces.size());
  Poly::ForEachIndex(faces.size(), 1, _overlay.GetThreadMode(),
                     [&](int i) { JoinAcrossPlainBars(faces[i], forest, tipsOfFace[i]); });

  std::vector<Tip> tips;
  for (const std::vector<Tip>& ofFace : tipsOfFace) tips.insert(tips.end(), ofFace.begin(), ofFace.end());
  AddTipsOfBorders(tips);
  // The same tip may be listed by several faces and by an edge, but is to be processed once.
  Poly::SortUnique(tips);

  // Rounds up: 600 tips make 3 tasks. Without tips there is no task, and the patches come from the
  // plain bars alone.
  const std::size_t nbTasks = (tips.size() + TipsOfBorderPerTask - 1) / TipsOfBorderPerTask;
  std::vector<TipPatchQuery> queries(nbTasks, TipPatchQuery(*this, forest));
  std::vector<HRESULT> codes(nbTasks, S_OK);
  Poly::ForEachIndex(nbTasks, 1, _overlay.GetThreadMode(), [&](std::size_t task) {
    const std::size_t end = std::min(tips.size(), (task + 1) * TipsOfBorderPerTask);
    for (std::size_t i = task * TipsOfBorderPerTask; i < end && SUCCEEDED(codes[task]); ++i)
      codes[task] = queries[task].Process(tips[i]);
  });

  std::vector<Bar> cutBars;
  for (std::size_t task = 0; task < nbTasks; ++task) {
    // Returns before the members are set, so an earlier layer and its cut bars survive a failure.
    if (FAILED(codes[task])) return codes[task];
    queries[task].Absorb(forest, cutBars);
  }
  Poly::SortUnique(cutBars);
  auto layer = std::make_shared<TrianglePatchLayer>();
  FillPatches(forest, *layer);
  _cutBars = std::move(cutBars);
  _layer = std::move(layer);
  return S_OK;
}

// One node can stand for a face only if its mesh hangs together. A face of several sheets is
// therefore spread over its triangles. So is one with a mesh border that no edge covers, as
// AddTipsOfBorders finds the borders of untouched faces through their edges.
void PatchCPBMBuilder::SpreadFacesOfSeveralPieces() {
  std::vector<QORPolyOverlayFace*> faces = CollectFaceCells(_overlay);
  std::erase_if(faces, [&](QORPolyOverlayFace* face) { return !face->IsUntouched() || !Accepts(face, 0); });
  Poly::ForEachIndex(faces.size(), 1, _overlay.GetThreadMode(), [&](int i) {
    PlainBars bars;
    bars.Build(*faces[i]);
    PlainSheets sheets;
    sheets.Build(*faces[i], bars, [](int) { return true; });
    // The threads only decide, and clear the entries that need nothing. The spreading changes the
    // overlay and is done afterwards, one face at a time.
    if (sheets.GetNbSheets() <= 1 && !bars.HasBorderWithoutEdge()) faces[i] = nullptr;
  });
  for (QORPolyOverlayFace* face : faces)
    if (face) SpreadOverTriangles(face);
}

/// Marks the accepted nodes of the face too. `otherTips` gets the ends of all bars that were not joined.
void PatchCPBMBuilder::JoinAcrossPlainBars(QORPolyOverlayFace* face, Forest& forest,
                                           std::vector<Tip>& otherTips) const {
  const auto markIfAccepted = [&](int triangle) {
    if (Accepts(face, triangle)) forest.Set(Triangle(face, triangle), Forest::Accepted);
  };
  if (face->IsUntouched()) return markIfAccepted(0);
  // All marks of the face have to be set before the first join, because a join also asks for the
  // mark of the neighbour.
  Poly::ForEachIndex(face->mesh->GetMaxTriangleIndex(), _overlay.GetThreadMode(), [&](int i) {
    if (face->mesh->GetTriangleInSlot(i + 1)) markIfAccepted(i + 1);
  });

  PlainBars bars;
  bars.Build(*face);
  std::vector<bool> isListed(face->mesh->GetMaxVertexIndex() + 1);
  const auto getReference = [&](int vertex) {
    return GetPermanentRefKey(_overlay, MakeTipKey(face, vertex));
  };
  for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
    const Triangle key(face, triangle);
    if (!forest.Has(key, Forest::Accepted)) continue;
    int corners[3];
    face->mesh->GetTriangle(triangle, corners);
    for (int edge = 0; edge < 3; ++edge) {
      const int a = corners[edge], b = corners[(edge + 1) % 3];
      // Without a plain neighbour this is the key of triangle 0. Its node is never accepted in a
      // touched face, so the bar falls through to the tips.
      const Triangle next(face, bars.GetAcross(triangle, edge).triangle);
      // Between two tips there may be more triangles than the records of the bar know of.
      const bool isPlain = forest.Has(next, Forest::Accepted) && !(face->GetTip(a) && face->GetTip(b));
      // Both triangles come to this bar, and the one with the smaller key deals with it.
      if (isPlain && next < key) continue;
      // A bar that a filter refuses here goes to the tips, where it is refused again and can be
      // listed as cut. There its ends may come in the other order, so the answer of the tip filter
      // must not depend on it.
      if (isPlain && (!trianglePairFilter || trianglePairFilter(key, next)) &&
          (!tipPairFilter || !tipPairFilter(getReference(a), getReference(b)))) {
        // Neighbours in one mesh turn alike, hence the fixed sign. Both nodes belong to this face,
        // which keeps the tree inside it.
        forest.Union(key, next, 1);
      } else if (!isListed[a]) {
        // One end is enough, as the query at a tip looks at all bars that leave it. Bars already
        // joined are then united once more with no effect.
        isListed[a] = true;
        otherTips.push_back(getReference(a));
      }
    }
  }
}

/// Untouched faces meet their neighbours along edges only. Where all faces of the edge are untouched, the
/// same holds on each of its bars, and one tip is enough.
void PatchCPBMBuilder::AddTipsOfBorders(std::vector<Tip>& tips) const {
  // Tips inside faces are left out, because JoinAcrossPlainBars has listed those that matter.
  const auto isNoFace = [](const QORPolyOverlayCell* cell) { return !cell->AsFace(); };
  for (const TipOrWholeCell& item : OverlayTipIteratorCellWholeProp(_overlay, isNoFace)) {
    const QORPolyOverlayEdge* const edge = item.cell->AsEdge();
    if (!item.isWhole)
      tips.push_back(GetPermanentRefKey(_overlay, Tip(item.cell->id, item.vertex)));
    else if (edge && edge->curve)
      tips.push_back(GetPermanentRefKey(_overlay, MakeTipKey(edge, edge->curve->GetFirstVertex())));
  }
}

// Goes through the keys in ascending order, so the root of a tree is met before its other nodes
// and opens the patch. The root is accepted as well, since only accepted nodes were joined.
void PatchCPBMBuilder::FillPatches(Forest& forest, TrianglePatchLayer& layer) const {
  layer._values.resize(_overlay.GetMaxCellId() + 1);
  Poly::Map<int, int> patchOfRoot;
  std::vector<std::size_t> counts;
  int lastRoot = -1, patch = 0;
  for (unsigned id = 1; id <= _overlay.GetMaxCellId(); ++id) {
    layer._values[id] = Poly::LargeArray<int>(forest.GetNbNodes(id), _overlay.GetThreadMode());
    for (Triangle key(id, 0); key.triangle < forest.GetNbNodes(id); ++key.triangle) {
      if (!forest.Has(key, Forest::Accepted)) continue;
      const auto [root, sign] = forest.Find(forest.GetNode(key));
      if (root == forest.GetNode(key)) {
        patchOfRoot.Insert(root, static_cast<int>(layer._records.size()));
        layer._records.push_back({_overlay.GetFace(id), key.triangle});
        counts.push_back(0);
      }
      // Consecutive triangles often share a root, and then the search in the map is saved.
      if (std::exchange(lastRoot, root) != root) patch = *patchOfRoot.Find(root);
      TrianglePatchLayer::CPBMPatchRecord& record = layer._records[patch];
      // An untouched face of 12 triangles adds 12 here but only 1 to counts, which is the number
      // of member keys.
      record.nbTriangles += key.triangle == 0 ? _overlay.GetFace(id)->mesh->GetNbTriangles() : 1;
      record.hasBorder |= forest.Has(key, Forest::Border);
      record.hasOrientationConflict |= forest.Has(key, Forest::Conflict);
      // Patch and orientation in one number, with 0 left for triangles in no patch. Patch 2 turned
      // against its root is stored as -3, which is why the patch is raised by one: patch 0 could
      // not carry a sign.
      layer._values[id][key.triangle] = (patch + 1) * sign;
      ++counts[patch];
    }
  }

  // Counts of 3, 1 and 2 give starts of 0, 3, 4 and 6. The members of patch p lie from starts[p]
  // up to starts[p + 1].
  layer._starts.assign(counts.size() + 1, 0);
  std::partial_sum(counts.begin(), counts.end(), layer._starts.begin() + 1);
  // A copy that moves on as members are filled in, while the starts stay. The keys arrive in
  // ascending order, so the first member of a patch is its smallest triangle.
  std::vector<std::size_t> places = layer._starts;
  layer._members = Poly::LargeArray<Triangle>(places.back(), _overlay.GetThreadMode());
  for (unsigned id = 1; id <= _overlay.GetMaxCellId(); ++id)
    for (Triangle key(id, 0); key.triangle < std::ssize(layer._values[id]); ++key.triangle)
      if (const int value = layer._values[id][key.triangle])
        layer._members[places[std::abs(value) - 1]++] = key;
}

// A null pair filter restricts nothing. The layer of the caller is replaced only on success.
HRESULT CreatePatchCPBMLocal(QORPolyBodyOverlay& overlay, const PatchCPBMBuilder::CellFilter& cellFilter,
                             const PatchCPBMBuilder::FaceTriangleFilter& faceTriangleFilter,
                             const PatchCPBMBuilder::TrianglePairFilter* trianglePairFilter,
                             const PatchCPBMBuilder::TipPairFilter* tipPairFilter,
                             std::shared_ptr<CPBMLayer>& layer) {
  PatchCPBMBuilder builder(overlay);
  builder.cellFilter = cellFilter;
  builder.faceTriangleFilter = faceTriangleFilter;
  if (trianglePairFilter) builder.trianglePairFilter = *trianglePairFilter;
  if (tipPairFilter) builder.tipPairFilter = *tipPairFilter;
  const HRESULT code = builder.Run();
  if (SUCCEEDED(code)) layer = builder.GetLayer();
  return code;
}

// ---- the layer ----

CPBMLayer::Membership CPBMLayer::Lookup(const Triangle& triangle) const {
  // Cells with ids beyond those known at the time of the build have no entry.
  if (triangle.cellId >= _values.size()) return {};
  const std::vector<int>& values = _values[triangle.cellId];
  // A single value means that the face was one node when the patches were built. It then holds for
  // any triangle number, even if the face has been touched since.
  const std::size_t place = values.size() == 1 ? 0 : static_cast<std::size_t>(triangle.triangle);
  // The value 0 gives patch -1 with orientation 1, and -3 gives patch 2 with orientation -1.
  const int value = place < values.size() ? values[place] : 0;
  return {std::abs(value) - 1, value < 0 ? -1 : 1};
}

bool CPBMLayer::GetSeed(int patch, Triangle& seed) const {
  // The seed is the smallest key of the patch, with triangle 0 if it is a whole face. Without such
  // a patch, the argument keeps its value.
  if (Exists(patch)) seed = GetMembers(patch).front();
  return Exists(patch);
}

std::pair<QORPolyOverlayFace*, int> CPBMLayer::GetSeedTriangle(int patch) const {
  if (!Exists(patch)) return {nullptr, -1};
  return {_records[patch].seedFace, _records[patch].seedTriangle};
}

HRESULT CPBMLayer::VisitPatches(Poly::FunctionRef<HRESULT(int patch)> callback) const {
  // The ids run from 0 without gaps, so the first that does not exist is the end.
  for (int patch = 0; Exists(patch); ++patch)
    if (const HRESULT code = callback(patch); FAILED(code)) return code;
  return S_OK;
}

HRESULT CPBMLayer::Visit(int patch, Poly::FunctionRef<HRESULT(const Triangle&)> callback) const {
  if (!Exists(patch)) return S_OK;
  const QORPolyBodyOverlay& overlay = _records[patch].seedFace->GetOverlay();
  const auto visit = [&](QORPolyOverlayFace* face, int triangle) {
    // The member list dates from the build, so triangles that have gone out of play since are
    // passed over here.
    return IsInPlay(face, triangle) ? callback(Triangle(face, triangle)) : S_OK;
  };
  for (const Triangle& member : GetMembers(patch)) {
    QORPolyOverlayFace* const face = overlay.GetFace(member.cellId);
    // A face may have been touched since it joined the patch as a whole.
    const HRESULT code =
        member.triangle == 0 ? ForEachTriangleOrWhole(face, visit) : visit(face, member.triangle);
    if (FAILED(code)) return code;
  }
  return S_OK;
}

}  // namespace PolyOverlay
