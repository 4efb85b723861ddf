// The solver's resulting path: read out of the trees, offered to the observer, repaired.
#include <algorithm>

#include "QORGetEnv.h"
#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPReport.h"
#include "QORPolyPathPlanningSolver.h"

using Checker = QORPolyPPConfigurationChecker;

namespace {

const bool debugPath = QORGetEnv("QORPPDebugPath") != nullptr;

/// Tells whether the checker's quick answer is its worst one.
void PrintStatus(std::ostream& out, const QORPolyPPPosition& configuration, Checker& checker) {
  checker.SetFilterGuidingSegment(-1);
  const Checker::CollisionType quick = checker.TestConfiguration(configuration, false);
  checker.SetForceComputeWorst(true);
  const Checker::CollisionType worst = checker.TestConfiguration(configuration, false);
  checker.SetForceComputeWorst(false);
  out << "Status:" << quick << " StatusWorst:" << worst
      << (quick == worst ? " OK" : " KO Something is wrong");
}

void PrintPath(const QORPolyPPPath& path, Checker& checker) {
  std::ostringstream out;
  for (int i = 1; i <= path.Size(); ++i) {
    const QORPolyPPPosition& configuration = *path[i];
    out << "Config[" << i - 1 << "]=[";
    for (unsigned k = 0; k < configuration.Dimension(); ++k)
      out << configuration[k] << (k + 1 < configuration.Dimension() ? "," : "]");
    if (debugPath) PrintStatus(out, configuration, checker);
    out << "\n";
  }
  QORPolyPPReport::Write("QORPolyPathPlanningSolver::MakePath {\n", out.str(), "}\n");
}

}  // namespace

/// Reads the way out of the trees, once a grower has told them where they were joined, and hands it to the
/// observer.
HRESULT QORPolyPathPlanningSolver::DeliverPath() {
  const int before = _path ? _path->Size() : 0;
  MakePath();
  if (_observer) {
    auto segment = std::make_unique<QORPolyPPPath>();
    for (int i = std::max(before, 1); i <= _path->Size(); ++i) segment->Append((*_path)[i]);
    const auto solvedTree = _startTree;
    auto startTree = _startTree, targetTree = _targetTree;
    const bool isAccepted = _observer->OnPathFound(std::move(segment), startTree, targetTree);
    if (_startTree != solvedTree) return _grower ? S_FALSE : E_FAIL;  // it began anew
    if (!isAccepted) {
      while (_path->Size() > before) _path->Remove(_path->Size());
      return S_FALSE;
    }
  }
  return InitRRTrees();
}

/// Appends the way from the root of the start tree to its joint, and on from the target tree's joint, which
/// has the same configuration, to its root.
void QORPolyPathPlanningSolver::MakePath() {
  QORPolyPPRRTNode* const fromStart = _startTree->aGetLastInsertedNode();
  QORPolyPPRRTNode* const fromTarget = _targetTree->aGetLastInsertedNode();
  if (!_path) _path = std::make_unique<QORPolyPPPath>();
  std::vector<QORPolyPPPositionPtr> back;
  for (const QORPolyPPRRTNode* node = fromStart; node; node = node->GetParent())
    back.push_back(node->GetConfiguration());
  if (_path->Size() > 0) back.pop_back();  // the target of the segment before
  for (auto position = back.rbegin(); position != back.rend(); ++position) _path->Append(*position);
  for (const QORPolyPPRRTNode* node = fromTarget ? fromTarget->GetParent() : nullptr; node;
       node = node->GetParent())
    _path->Append(node->GetConfiguration());

  // So that a search which goes on does not find the same way again. Roots stay.
  _startTree->RemoveNode(*fromStart);
  if (fromTarget) _targetTree->RemoveNode(*fromTarget);
  PrintPath(*_path, *_checker);
}

HRESULT QORPolyPathPlanningSolver::RepairPath() {
  if (!_path) return E_FAIL;
  _checker->SetDirectionInBiDirSearch(Checker::Forward);
  QORPolyPPPath repaired;
  for (QORPolyPPPositionPtr configuration : *_path) {
    if (FAILED(RepairConfiguration(configuration))) return E_FAIL;
    if (repaired.Size() == 0)
      repaired.Append(configuration);
    else if (FAILED(RepairSegment(repaired, configuration)))
      return E_FAIL;
  }
  *_path = std::move(repaired);
  return S_OK;
}

/// Replaces a configuration that is refused by a free one next to it. Trees and problem keep the old one.
HRESULT QORPolyPathPlanningSolver::RepairConfiguration(QORPolyPPPositionPtr& configuration) {
  if (_checker->TestConfiguration(*configuration, false) < Checker::Clash) return S_OK;
  constexpr int MostTries = 100;
  constexpr double FirstRadius = 1e-5, Growth = 1.000001;  // what lies farther off would be another place
  double radius = FirstRadius;
  for (int i = 0; i < MostTries; ++i, radius *= Growth) {
    const auto candidate = _definition->GetStart()->GetSpace().GetRandomPosition(*configuration, radius);
    if (!candidate || _checker->TestConfiguration(*candidate, false) >= Checker::Clash) continue;
    candidate->SetType(configuration->GetType());
    candidate->SetUserId(configuration->GetUserId());
    candidate->SetUserData(configuration->GetUserData());
    configuration = candidate;
    return S_OK;
  }
  return E_FAIL;
}

/// Leads the path on to `end`, halving the segment until all pieces are free.
HRESULT QORPolyPathPlanningSolver::RepairSegment(QORPolyPPPath& path, const QORPolyPPPositionPtr& end) {
  const QORPolyPPCartesianProduct& space = _definition->GetStart()->GetSpace();
  std::vector<QORPolyPPPositionPtr> ahead{end};  // the next one last
  while (!ahead.empty()) {
    const QORPolyPPPosition &a = *path[path.Size()], &b = *ahead.back();
    const Checker::CollisionType type = _checker->FastTestConfigurations(a, b);
    if (type < Checker::Clash) {
      path.Append(ahead.back());
      ahead.pop_back();
      continue;
    }
    QORPolyPPPositionPtr middle = space.Interpolate(a, b, 0.5);
    if (type >= Checker::NoResult || FAILED(RepairConfiguration(middle))) return E_FAIL;
    // Pieces that do not get clearly shorter would never end.
    constexpr double ClearlyShorter = 0.9;
    if (!(std::max(space.Distance(a, *middle, true), space.Distance(*middle, b, true)) <
          ClearlyShorter * space.Distance(a, b, true)))
      return E_FAIL;
    ahead.push_back(std::move(middle));
  }
  return S_OK;
}
