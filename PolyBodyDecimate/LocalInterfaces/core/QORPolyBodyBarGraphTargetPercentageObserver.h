#pragma once

#include <optional>
#include <vector>

#include "PolyMap.h"
#include "QORPolyBarGraphObserver.h"
#include "QORRawColl.h"

class QORPolyBody;
class QORPolyBodyBarGraph;
class QORPolyFace;

/// Stops a decimation when a share of the triangles is left, in the whole graph or in each **group** of input
/// faces. The **budget** of a group is how many triangles it may still lose. Register it on the graph.
class QORPolyBodyBarGraphTargetPercentageObserver final : public QORPolyBodyBarGraphObserver {
 public:
  /// The shares to keep, and for each face its position in that list. A position outside the list leaves no
  /// group at all.
  void SetTargets(const QORRawColldouble& targets, const QORMapOfPtrToInt& faces);
  /// One group; the share is brought between 0 and 1.
  void SetTarget(double share);
  /// With one group: never use up the budget, so that more than the share is left.
  void SetStrict(bool isStrict) { _isStrict = isStrict; }

  /// S_FALSE when some face has no mesh or no group, and is not counted.
  HRESULT CountTriangles(const QORPolyBody& body);
  void MapTag(const QORPolyFace* face, int tag);
  /// Once, after all bodies are counted. E_FAIL, with no budget left, when a share is above 1 or a face has a
  /// group without a share.
  HRESULT ComputeBudgets();

  bool IsDone() const { return _nbActiveGroups < 1; }
  bool CanCollapse(const QORPolyBodyBarGraph& graph, int kept, int removed) const;

  HRESULT PrepareToMergeNodes(QORPolyBarGraph& graph, int kept, int removed) override;
  HRESULT ReactToMergeNodes(QORPolyBarGraph& graph, int kept, int removed) override;
  HRESULT ReactToSplitBar(QORPolyBarGraph& graph, int bar, int node, int newBar) override;

 private:
  void Reset(int nbGroups);
  int GetGroup(const QORPolyBodyBarGraph& graph, int face) const;
  void ChangeBudget(int group, int change);

  std::optional<QORMapOfPtrToInt> _faceGroups;  ///< counted from 1; without it there is one group
  QORMapOfIntToInt _tagGroups;                  ///< counted from 0
  std::vector<double> _targets;
  std::vector<int> _triangleCounts, _budgets;
  std::vector<int> _pendingGroups;  ///< of the triangles that the merge under way takes
  int _nbActiveGroups = 0;          ///< with a budget above 0
  bool _isStrict = false;
};
