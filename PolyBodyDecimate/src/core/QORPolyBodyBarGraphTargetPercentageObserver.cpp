/*
 * Keeps a budget of triangles that may still go, either one for the whole body or one for each
 * group of faces. Targets are set first, then triangles are counted and tags mapped to groups, and
 * ComputeBudgets turns shares into numbers. From then on CanCollapse asks the budgets, merges of
 * nodes spend them and splits of bars add to them.
 */
#include "QORPolyBodyBarGraphTargetPercentageObserver.h"

#include <algorithm>
#include <cmath>

#include "PolyDecimateGraph.h"
#include "QORIPolyMesh.h"
#include "QORPolyBody.h"

using namespace Poly::Decimate;
using Target = QORPolyBodyBarGraphTargetPercentageObserver;

namespace {

/// Calls `visit(face)` for each triangle that goes when the two nodes merge.
template <class Visit>
void ForEachLostTriangle(const Graph& graph, int kept, int removed, const Visit& visit) {
  // Several bars may join the two nodes, and each loses the triangles on both of its sides.
  for (const int bar : BarsAt(graph, removed))
    if (graph.GetMate(bar, removed) == kept)
      for (const int node : {kept, removed})
        if (const int face = graph.GetAdjacentFace(node, bar)) visit(face);
}

}  // namespace

void Target::Reset(int nbGroups) {
  _faceGroups.reset();
  _tagGroups.RemoveAll();
  _targets.assign(nbGroups, 0.0);
  _triangleCounts.assign(nbGroups, 0);
  _budgets.clear();
  _nbActiveGroups = 0;
}

void Target::SetTargets(const QORRawColldouble& targets, const QORMapOfPtrToInt& faces) {
  bool isSound = true;
  // Groups are numbered from 1 here. One number out of range leaves no groups at all, so no budget
  // arises and CanCollapse refuses everything.
  for (unsigned i = 0; i < faces.Size(); ++i)
    isSound = isSound && faces.GetValue(i) >= 1 && faces.GetValue(i) <= targets.Size();
  Reset(isSound ? targets.Size() : 0);
  _faceGroups = faces;
  std::copy_n(targets.begin(), _targets.size(), _targets.begin());
}

void Target::SetTarget(double share) {
  Reset(1);
  _targets[0] = std::clamp(share, 0.0, 1.0);
}

HRESULT Target::CountTriangles(const QORPolyBody& body) {
  HRESULT result = S_OK;
  for (const QORPolyFace* const face : body.GetFaces()) {
    // Without a map all faces belong to group 1. With one, a face that it lacks isn't counted, and
    // the result becomes S_FALSE.
    int group = _faceGroups ? 0 : 1;
    if (_faceGroups) _faceGroups->Locate(face, group);
    if (face->GetMesh() && group >= 1 && group <= static_cast<int>(_triangleCounts.size()))
      _triangleCounts[group - 1] += face->GetMesh()->GetNbTriangles();
    else
      result = S_FALSE;
  }
  return result;
}

void Target::MapTag(const QORPolyFace* face, int tag) {
  if (int group = 0; _faceGroups && _faceGroups->Locate(face, group)) _tagGroups.Update(tag, group - 1);
}

HRESULT Target::ComputeBudgets() {
  std::vector<int> budgets;
  for (std::size_t group = 0; group < _targets.size(); ++group) {
    // The target is the share that stays: 0.25 of 10 triangles gives 7.5 + 0.5, so 8 may go. A
    // negative target counts as 0, and one well above 1 makes the budget negative and fails, as
    // NaN does.
    const double budget = std::trunc((1 - std::max(_targets[group], 0.0)) * _triangleCounts[group] + 0.5);
    if (!(budget >= 0)) return E_FAIL;
    budgets.push_back(static_cast<int>(budget));
  }
  // GetGroup hands these values out as indices into the budgets, so they are checked before any is
  // used.
  for (unsigned i = 0; i < _tagGroups.Size(); ++i)
    if (_tagGroups.GetValue(i) < 0 || _tagGroups.GetValue(i) >= static_cast<int>(budgets.size()))
      return E_FAIL;
  if (!_budgets.empty()) return S_OK;  // they are being spent already
  _budgets = budgets;
  _nbActiveGroups =
      static_cast<int>(std::count_if(budgets.begin(), budgets.end(), [](int left) { return left > 0; }));
  return S_OK;
}

/// A face that stitching has split off belongs to the group of the face that it was part of.
int Target::GetGroup(const Graph& graph, int face) const {
  int group = 0;
  if (_faceGroups) _tagGroups.Locate(graph.GetOriginCell(face), group);
  return group;
}

void Target::ChangeBudget(int group, int change) {
  if (group >= static_cast<int>(_budgets.size())) return;
  // Taking the group out before the change and counting it again after keeps the number right
  // whichever way the budget crosses zero. From 1 to 0, for instance, one is taken off and none
  // added.
  _nbActiveGroups -= _budgets[group] > 0;
  _budgets[group] += change;
  _nbActiveGroups += _budgets[group] > 0;
}

bool Target::CanCollapse(const Graph& graph, int kept, int removed) const {
  if (_budgets.empty()) return false;
  // A single target that isn't strict may be overshot by the last collapse: with 1 left, two
  // triangles may still go. The strict form wants at least 1 left afterwards, so a loss of 2 needs
  // a budget of 3.
  if (!_faceGroups && !_isStrict) return _budgets[0] >= 1;
  bool isPaid = true;
  int left = _budgets[0];
  ForEachLostTriangle(graph, kept, removed, [&](int face) {
    isPaid = isPaid && _budgets[GetGroup(graph, face)] >= 1;
    --left;
  });
  return _faceGroups ? isPaid : left >= 1;
}

HRESULT Target::PrepareToMergeNodes(QORPolyBarGraph& base, int kept, int removed) {
  const Graph& graph = static_cast<const Graph&>(base);
  // The groups are noted now because the triangles can't be found after the merge. Clearing first
  // drops what a merge that never finished has left.
  _pendingGroups.clear();
  ForEachLostTriangle(graph, kept, removed,
                      [&](int face) { _pendingGroups.push_back(GetGroup(graph, face)); });
  return S_OK;
}

HRESULT Target::ReactToMergeNodes(QORPolyBarGraph&, int, int) {
  for (const int group : _pendingGroups) ChangeBudget(group, -1);
  _pendingGroups.clear();
  return S_OK;
}

HRESULT Target::ReactToSplitBar(QORPolyBarGraph& base, int bar, int node, int) {
  const Graph& graph = static_cast<const Graph&>(base);
  // A split turns the triangle on each side of the bar into two, so each side gives one back to
  // its group.
  for (const int face : {graph.GetAdjacentFaceCW(node, bar), graph.GetAdjacentFace(node, bar)})
    if (face) ChangeBudget(GetGroup(graph, face), 1);
  return S_OK;
}
