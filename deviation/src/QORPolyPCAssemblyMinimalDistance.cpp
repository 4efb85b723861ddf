/*
 * Finds the smallest distance between a point cloud and the triangles of placed parts, and keeps
 * it with the closest point on either side. Parts are collected by SetAssembly before a
 * measurement. Measure then searches them in the order of their distance bounds, with one record
 * of the best pair for all, so that a near part spares the search of far ones. GetResult hands out
 * what the last successful search has stored.
 */
#include "QORPolyPCAssemblyMinimalDistance.h"

#include <algorithm>
#include <cmath>

#include "FindBestPair.h"
#include "Placements.h"
#include "QORBVHTreeSet.h"
#include "SmallestDistance.h"

using namespace Poly::Measures;

HRESULT QORPolyPCAssemblyMinimalDistance::SetPointCLoud(const QOR3DPointSetKDTree* cloud) {
  _cloud = cloud;
  // A negative distance means that there is no result, and GetResult refuses it; 0 is a valid
  // distance.
  _distance = -1;
  return S_OK;
}

HRESULT QORPolyPCAssemblyMinimalDistance::SetAssembly(const QORBVHTreeSet& set) {
  _assembly.clear();
  for (const int id : set.GetObjectIds()) {
    const QORBVHNodeConst* const node = set.GetObjectNode(id);
    if (node && set.IsActivated(*node)) _assembly.push_back({set.GetTree(*node), set.GetPosition(*node)});
  }
  return _assembly.empty() ? E_INVALIDARG : S_OK;
}

HRESULT QORPolyPCAssemblyMinimalDistance::SetAssembly(QORBVHTree* tree) {
  _assembly.clear();
  if (!tree || !tree->GetRoot()) return E_INVALIDARG;
  _assembly.push_back({tree, {}});
  return S_OK;
}

HRESULT QORPolyPCAssemblyMinimalDistance::Run(const QORMathTransformation* placement) {
  _distance = -1;
  return _cloud ? Measure(*_cloud, placement) : E_FAIL;
}

HRESULT QORPolyPCAssemblyMinimalDistance::RunOnePoint(const QORMathPoint& point,
                                                      const QORMathTransformation* placement) {
  _distance = -1;
  if (_cloud) return E_FAIL;
  const QOR3DPointSetKDTree cloud({&point, 1});
  return Measure(cloud, placement);
}

HRESULT QORPolyPCAssemblyMinimalDistance::Measure(const QOR3DPointSetKDTree& cloud,
                                                  const QORMathTransformation* placement) {
  if (_assembly.empty() || !cloud.GetTree() || !IsFinite(placement)) return E_FAIL;
  // A cloud whose tree has no root is no error, but leaves no result either.
  if (!cloud.GetTree()->GetRoot()) return S_FALSE;
  const SmallestDistance goal;
  MeasuredTree points(cloud);
  const QORMathBox box(cloud.GetTree()->GetRoot()->GetBox());
  const auto place = [&](const Part& part) {
    return MeasuredTree(*part.tree, OrIdentity(placement) * part.position, {.onlyTriangles = true});
  };

  // The closest parts first: those behind them are mostly passed over.
  std::vector<std::pair<double, const Part*>> parts;
  for (const Part& part : _assembly) {
    const QORMathBox boxOfPart = place(part).GetBox({part.tree->GetRoot()});
    parts.emplace_back(goal.BoundingVolumeToBoundingVolumeMeasure(box, boxOfPart), &part);
  }
  std::ranges::sort(parts);

  // The cost is a squared distance, so the limit is squared too: with _farthest at 5 the record
  // starts at 25, and a part whose bound is 36 is not searched.
  BVHMeasureBetweenLocal_DistanceRecord record(_farthest * _farthest, 0);
  for (const auto& [bound, part] : parts) {
    // The bounds ascend, so none of the parts that follow can beat the record either.
    if (bound >= record.GetCost()) break;
    MeasuredTree tree = place(*part);
    if (const HRESULT result = FindBestPair(points, tree, goal, record); FAILED(result)) return result;
  }
  if (!record.HasDistance()) return S_FALSE;
  _distance = std::sqrt(record.GetCost());
  _ofCloud = record.GetFirst().point, _onAssembly = record.GetSecond().point;
  return S_OK;
}

HRESULT QORPolyPCAssemblyMinimalDistance::GetResult(double& distance, QORMathPoint& ofCloud,
                                                    QORMathPoint& onAssembly) const {
  if (_distance < 0) return E_FAIL;
  distance = _distance, ofCloud = _ofCloud, onAssembly = _onAssembly;
  return S_OK;
}
