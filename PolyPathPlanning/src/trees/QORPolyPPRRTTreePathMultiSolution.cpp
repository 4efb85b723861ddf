/*
 * Gathers several paths to one target: a given path comes first, then one for each leaf of the
 * start tree that has a free way to the target. Run ranks the leaves, tests the last edge, and
 * follows the parents back to the root. Add stores each path and tells Run when to stop; without
 * criteria, all leaves get their turn.
 */
#include "QORPolyPPRRTTreePathMultiSolution.h"

#include <algorithm>

#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPReport.h"

bool QORPolyPPRRTTreePathMultiSolution::Add(QORPolyPPPath path) {
  _paths.push_back(std::move(path));
  // Asked after storing, so the path that ends the search is kept too.
  return _criteria && _criteria->StopSearching(_paths.back());
}

void QORPolyPPRRTTreePathMultiSolution::Run(const QORPolyPPPath* given) {
  _paths.clear();
  if (!_checker) return;
  QORPolyPPPositionPtr target;
  if (given && given->Size() > 0) {
    if (Add(*given)) return;
    // Positions in a path count from 1, so the size is the index of the last one.
    target = (*given)[given->Size()];
  } else if (_fromTarget && _fromTarget->GetRoot()) {
    target = _fromTarget->GetRoot()->GetConfiguration();
  }
  const QORPolyPPRRTNode* const root = _fromStart ? _fromStart->GetRoot() : nullptr;
  if (!target || !root || target->Dimension() != root->GetConfiguration()->Dimension()) return;
  _checker->SetDirectionInBiDirSearch(QORPolyPPConfigurationChecker::Forward);

  struct Leaf {
    double score;
    QORPolyPPRRTNode* node;
  };
  std::vector<Leaf> leafs;
  // Failed extensions make a leaf count as farther away: distance 2 with 3 failures scores 8 and
  // comes after distance 5 with none.
  for (QORPolyPPRRTNode* node : _fromStart->GetLeafs())
    leafs.push_back(
        {target->GetSpace().Distance(*target, *node->GetConfiguration(), true) * (node->GetNbFailed() + 1),
         node});
  std::stable_sort(leafs.begin(), leafs.end(),
                   [](const Leaf& a, const Leaf& b) { return a.score < b.score; });

  const auto callback = _checker->GetConfigurationCallBack();
  for (const Leaf& leaf : leafs) {
    const QORPolyPPPosition& end = *leaf.node->GetConfiguration();
    if (end.GetSpace().HasJump(end, *target, _checker->GetInterpolationStep()) ||
        _checker->TestConfigurations(end, *target) >= QORPolyPPConfigurationChecker::Clash) {
      if (callback) callback->RejectConfiguration(target.get(), &end);
      continue;
    }
    std::vector<QORPolyPPPositionPtr> way{target};
    // Collects from the target back to the root, hence the reversed loop below. A leaf that
    // already holds the target configuration does not enter it twice.
    for (const QORPolyPPRRTNode* node = leaf.node; node; node = node->GetParent())
      if (node->GetConfiguration() != way.back()) way.push_back(node->GetConfiguration());
    QORPolyPPPath path;
    for (auto position = way.rbegin(); position != way.rend(); ++position) path.Append(*position);
    if (callback) callback->AddConfiguration(target.get(), leaf.node, 0, 0);
    if (_optimise) {
      // Twice: what the first round drops brings other pairs into reach of the bisection.
      const double seconds = QORPolyPPReport::Seconds([&] { ReducePath(path), ReducePath(path); });
      QORPolyPPReport::Write("ReducePath take ", seconds, "path size ", path.Size(), " \n");
    }
    if (Add(std::move(path))) return;
  }
}

/// From each configuration on, a bisection looks for one far down the path that a free segment reaches.
void QORPolyPPRRTTreePathMultiSolution::ReducePath(QORPolyPPPath& path) const {
  for (int anchor = 1; anchor + 1 < path.Size(); ++anchor) {
    // The way to reached counts as free, the one to beyond as blocked or past the end. With 9
    // positions and anchor 1, the probes 9 blocked, 5 free, 7 and 6 blocked leave reached at 5;
    // removing index 2 three times then puts the old fifth position right behind the anchor.
    int reached = anchor + 1, beyond = path.Size() + 1;
    for (int next = path.Size(); reached + 1 < beyond; next = (reached + beyond) / 2) {
      const bool free =
          !path[anchor]->GetSpace().HasJump(*path[anchor], *path[next], _checker->GetInterpolationStep()) &&
          _checker->FastTestConfigurations(*path[anchor], *path[next]) < QORPolyPPConfigurationChecker::Clash;
      (free ? reached : beyond) = next;
    }
    for (; reached > anchor + 1; --reached) path.Remove(anchor + 1);
  }
}
