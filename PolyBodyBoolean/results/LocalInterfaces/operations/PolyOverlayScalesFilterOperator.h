#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "PolyOverlayPatchCPBMBuilder.h"

namespace PolyOverlay {

/// Disables *scales*: small patches with a free border, such as the flakes that a nearly tangent contact
/// leaves. The smallest goes first. Patches between which it has stood become one, and a patch that it
/// leaves alone on a bar gets a free border, so it may be the next. One object serves one run.
class ScalesFilterOperator {
 public:
  using TriangleFilter = std::function<bool(QORPolyOverlayFace*, int triangle)>;
  using Action = std::function<HRESULT(QORPolyOverlayFace*, int triangle)>;

  explicit ScalesFilterOperator(QORPolyBodyOverlay& overlay);

  /// Only enabled triangles in play that the filter accepts take part. It is asked from several threads at
  /// once, and gets the triangle 0 for an untouched face.
  void SetTrianglesFilter(const TriangleFilter& filter) { _filter = filter; }
  /// A patch is small below this area,
  void SetAreaThreshold(double area) { _areaThreshold = area; }
  /// or below this share of the largest patch that it hangs together with.
  void SetAreaRatio(double ratio) { _areaRatio = ratio; }
  /// What is done to each triangle of a scale instead of disabling it. It never gets the triangle 0.
  void SetDeactivationAction(const Action& action) { _deactivate = action; }

  HRESULT Run();

 private:
  /// The bars where three or more triangles meet, by how many of them each patch has there.
  using Junction = std::map<int, int>;
  using AreaAndId = std::pair<double, int>;
  struct Patch {
    double area = 0;
    bool hasFreeBorder = false;
    bool isDeactivated = false;
    int parent = 0;  ///< the patch into which it has been merged, or its own number
    int group = 0;
    std::set<int> junctions;
  };

  HRESULT InitializeBarsAndPatchesArea(const std::vector<Bar>& cutBars);
  void BuildGroups();
  AreaAndId GetRank(int patch) const { return {_patches[patch].area, patch}; }
  void ConsiderAsCandidate(int patch);
  void Deactivate(int patch);
  void Settle(int junction);
  void Merge(int kept, int removed);
  HRESULT DesactivatePatches();

  QORPolyBodyOverlay& _overlay;
  double _areaThreshold = 0, _areaRatio = 0;
  TriangleFilter _filter;
  Action _deactivate;

  std::shared_ptr<CPBMLayer> _layer;
  std::vector<Patch> _patches;
  std::vector<Junction> _junctions;
  std::vector<std::set<AreaAndId>> _groups;  ///< the living patches that junctions have tied together
  std::set<AreaAndId> _candidates;
};

}  // namespace PolyOverlay
