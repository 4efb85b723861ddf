/*
 * Finds the closest pair between a point cloud and the parts of an assembly. Both setters and both
 * run methods first put the distance at -1, which marks that no result is held. A run bounds each
 * part by its top box, then searches the parts from the nearest on, each hit lowering the limit
 * for the next. GetResult reads what the last run left.
 */
#include "QORPolyPCAssemblyMinimalDistance.h"

#include "FindBestPair.h"
#include "QORBVHTreeSet.h"
#include "SmallestDistance.h"

HRESULT QORPolyPCAssemblyMinimalDistance::SetPointCLoud(const QOR3DPointSetKDTree* cloud) {
  _cloud = cloud;
  _distance = -1;
  return S_OK;
}

HRESULT QORPolyPCAssemblyMinimalDistance::SetAssembly(const QORBVHTreeSet& set) {
  _assembly.clear();
  _distance = -1;
  for (const int id : set.GetObjectIds()) {
    const QORBVHNodeConst* const node = set.GetObjectNode(id);
    if (node && set.IsActivated(*node)) _assembly.push_back({set.GetTree(*node), set.GetPosition(*node)});
  }
  return _assembly.empty() ? E_INVALIDARG : S_OK;
}

HRESULT QORPolyPCAssemblyMinimalDistance::SetAssembly(QORBVHTree* tree) {
  _assembly.clear();
  _distance = -1;
  if (!tree || !tree->GetRoot()) return E_INVALIDARG;
  _assembly.push_back({tree, {}});
  return S_OK;
}

HRESULT QORPolyPCAssemblyMinimalDistance::Run(const QORMathTransformation* placement) {
  _distance = -1;
  return _cloud ? Measure(*_cloud, placement ? *placement : QORMathTransformation()) : E_FAIL;
}

HRESULT QORPolyPCAssemblyMinimalDistance::RunOnePoint(const QORMathPoint& point,
                                                      const QORMathTransformation* placement) {
  _distance = -1;
  if (_cloud) return E_FAIL;
  // This cloud of one point lives just for the call; the result keeps a copy of the point, not the
  // cloud.
  const QOR3DPointSetKDTree cloud({&point, 1});
  return Measure(cloud, placement ? *placement : QORMathTransformation());
}

HRESULT QORPolyPCAssemblyMinimalDistance::Measure(const QOR3DPointSetKDTree& cloud,
                                                  const QORMathTransformation& placement) {
  if (_assembly.empty() || !cloud.GetTree() || !cloud.GetTree()->GetRoot()) return E_FAIL;
  const SmallestDistance goal;
  MeasuredTree points(cloud);
  // The placement moves the parts, not the cloud, so this box serves for all of them.
  const QORMathBox box(cloud.GetTree()->GetRoot()->GetBox());

  // The closest parts first: those behind them are mostly passed over.
  std::vector<std::pair<double, const Part*>> parts;
  for (const Part& part : _assembly) {
    const MeasuredTree tree(*part.tree, placement * part.position);
    parts.emplace_back(goal.GetBound(box, tree.GetBox(tree.GetTop()[0])), &part);
  }
  std::stable_sort(parts.begin(), parts.end(),
                   [](const auto& a, const auto& b) { return a.first < b.first; });

  double square = _farthest * _farthest;
  for (const auto& [bound, part] : parts) {
    // Bounds ascend, so the first one above the limit rules out the rest: with a square of 4 and
    // bounds 1, 3 and 5, the third part is never searched.
    if (bound > square) break;
    MeasuredTree tree(*part->tree, placement * part->position);
    BestPair best;
    const HRESULT result = FindBestPair(points, tree, goal, square, best);
    if (FAILED(result)) return result;
    // The first pair found is taken even when its cost equals the limit; later ones must be
    // strictly smaller, so on a tie the nearer-sorted part stays.
    if (!best.isFound || (_distance >= 0 && best.cost >= square)) continue;
    square = best.cost;
    _distance = std::sqrt(square), _ofCloud = best.at.first, _onAssembly = best.at.second;
  }
  return _distance < 0 ? S_FALSE : S_OK;
}

HRESULT QORPolyPCAssemblyMinimalDistance::GetResult(double& distance, QORMathPoint& ofCloud,
                                                    QORMathPoint& onAssembly) const {
  if (_distance < 0) return E_FAIL;
  distance = _distance, ofCloud = _ofCloud, onAssembly = _onAssembly;
  return S_OK;
}
