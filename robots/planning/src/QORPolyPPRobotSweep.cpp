/*
 * Builds one body from the volumes that chosen robot parts sweep along a path. The path is first
 * turned into a list of placements for each part, thinned as it grows. Each body in a part's tree
 * is then meshed and swept through that list, and the results are gathered as faces of a single
 * body.
 */
#include <algorithm>
#include <map>

#include "PolyPlacedBodies.h"
#include "QORPolyBodySweptVolumeOper.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyPPRobotPlanningServices.h"

namespace {

/// Appends a placement, unless it adds no motion; a straight translation that goes on only gets a new end.
void AppendThinned(std::vector<QORMathTransformation>& placements, const QORMathTransformation& next) {
  if (placements.size() >= 2) {
    const QORMathTransformation &before = placements[placements.size() - 2], &last = placements.back();
    if (before.GetMatrix() == last.GetMatrix() && last.GetMatrix() == next.GetMatrix()) {
      const QORMathVector first = last.GetVector() - before.GetVector();
      const QORMathVector second = next.GetVector() - last.GetVector();
      if (second == QORMathVector()) return;
      // The dot product must be positive, so turning back is kept: x = 0, 1, 2 shrinks to 0, 2,
      // but 0, 2, 1 stays whole.
      if (first * second > 0 && first.GetAngleTo(second) <= QORGetDefaultTolerance().GetAngularTolerance())
        placements.pop_back();
    }
  }
  placements.push_back(next);
}

}  // namespace

zul::SharedPtr<QORPolyBody> QORPolyPPRobotServices::Sweep(const QORPolyPPPath& path,
                                                          QORPolyPPRobotChecker& checker, std::set<int> ids,
                                                          bool exclude) {
  const QORBVHTreeSet* trees = checker.GetMovingModel();
  if (!trees) return {};
  std::map<int, std::vector<QORMathTransformation>> ways;
  // With exclude set, the ids name the parts to leave out: {2} then selects all but 2. Indexing
  // the map creates the empty way, and the node check allows the dereference further down.
  for (const int id : trees->GetObjectIds())
    if (ids.contains(id) != exclude && trees->GetObjectNode(id)) ways[id];
  const PPRobot& robot = *checker.GetRobot();
  for (const auto& configuration : checker.InterpolatePath(path, true)) {
    const auto placements = robot.ComputePartTransfo(configuration->toVector());
    for (auto& [id, way] : ways)
      if (const auto placement = robot.GetTranfoOfPart(id, placements)) AppendThinned(way, *placement);
  }

  const auto result = QORPolyBody::NewNative();
  for (const auto& [id, way] : ways) {
    Poly::Planning::PlacedBodies bodies;
    Poly::Planning::CollectTreeBodies(*trees->GetTree(*trees->GetObjectNode(id)), bodies);
    for (const auto& [body, inTree] : bodies) {
      std::vector<QORMathTransformation> placements = way;
      // The body's place in its tree applies first, so it stands on the right.
      for (QORMathTransformation& placement : placements) placement = placement * inTree;
      const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
      QORPolyBodySweptVolumeOper sweep;
      // A body that cannot be meshed or swept is skipped, and the others still count.
      if (FAILED(QORPolyBodyToPolyMeshConverter().Run(*body, *mesh)) ||
          FAILED(sweep.SetPositions(placements.size(), placements.data())))
        continue;
      sweep.SetMesh(mesh.get());
      if (FAILED(sweep.Run())) continue;
      const zul::SharedPtr<QORIPolyMesh> swept = sweep.GetResult();
      if (swept) result->MakeFace(swept.get());
    }
  }
  return result->GetNbFaces() > 0 ? result : nullptr;
}
