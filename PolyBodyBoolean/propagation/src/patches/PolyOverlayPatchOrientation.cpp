/*
 * Makes the triangles of each patch agree on their orientation and, for the accepted operands, on
 * their jump. A layer of patches is built first and holds each triangle's orientation relative to
 * the others of its patch. Then each patch goes through two passes over its members: the first
 * only reads and counts, the second writes what was chosen. The counts must be complete before the
 * first store, since the stores change the very values that are counted.
 */
#include "PolyOverlayPatchOrientation.h"

#include <map>

#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "PolyOverlayWholeFaces.h"

namespace PolyOverlay {

namespace {

/// Reconciles one patch after the other. Jumps are counted as the seed's orientation turns them.
class ReconcileOrientationOp {
 public:
  ReconcileOrientationOp(QORPolyBodyOverlay& overlay, CPBMLayer& layer,
                         const std::function<bool(int)>* operandFilter, bool flipByMajority)
      : _overlay(overlay), _layer(layer), _operandFilter(operandFilter), _flipByMajority(flipByMajority) {}

  // The seed's orientation is read before anything is stored and is the reference for both passes.
  // A patch with a conflict has no consistent orientation to offer, so it keeps its triangles as
  // they are.
  void Reconcile(int patch) {
    CPBMLayer::CPBMPatchRecord& record = _layer.GetRecord(patch);
    if (record.hasOrientationConflict) return;
    _seedOrientation = GetTriangleOrientation(record.seedFace, record.seedTriangle);
    const unsigned nbDisagreeing = Collect(patch);
    // Of 10 triangles, 6 turned against the seed give 12 > 10 and turn the patch over, while at 5
    // the seed still wins.
    if (_flipByMajority && 2 * nbDisagreeing > record.nbTriangles) record.orientation = -record.orientation;

    // The jumps belong to the triangles as the meshes have them, so they stay when the patch is turned over.
    const std::vector<std::pair<int, int>> chosen = ChooseJumps(record.nbTriangles);
    for (const Triangle& key : _layer.GetMembers(patch)) {
      QORPolyOverlayFace* const face = _overlay.GetFace(key.cellId);
      const int orientation = GetOrientation(key);
      if (GetTriangleOrientation(face, key.triangle) != orientation * record.orientation)
        StoreOrientation(face, key.triangle, orientation * record.orientation);
      // The histograms count each jump multiplied by the triangle's orientation, so multiplying
      // once more gives the jump in the triangle's own sense: a chosen 1 is stored as -1 where the
      // orientation is -1.
      for (const auto& [operand, jump] : chosen) StoreJump(face, key.triangle, operand, orientation * jump);
    }
  }

 private:
  int GetOrientation(const Triangle& key) const { return _layer.Lookup(key).orientation * _seedOrientation; }

  /// Fills the histograms, and returns the number of triangles that are turned against the seed.
  unsigned Collect(int patch) {
    _histograms.clear();
    unsigned nbDisagreeing = 0;
    for (const Triangle& key : _layer.GetMembers(patch)) {
      const QORPolyOverlayFace* const face = _overlay.GetFace(key.cellId);
      // The triangle number 0 stands for the whole face, which therefore weighs as much as all
      // triangles of its mesh.
      const unsigned weight = key.triangle == 0 ? face->mesh->GetNbTriangles() : 1;
      const int orientation = GetOrientation(key);
      if (GetTriangleOrientation(face, key.triangle) != orientation) nbDisagreeing += weight;
      const auto count = [&](int operand) {
        if (const int jump = GetTriangleFirstWN(face, key.triangle, operand))
          _histograms[operand][orientation * jump] += weight;
      };
      // With a state table, only the operands stored for the triangle need a look. A whole face,
      // or a face without a table, is asked about every operand.
      if (key.triangle != 0 && face->states)
        face->states->ForEachStoredOperand(key.triangle, count);
      else
        for (int operand = 0; operand < _overlay.GetNbOperands(); ++operand) count(operand);
    }
    return nbDisagreeing;
  }

  /// Returns the accepted operands on whose jump the triangles disagree, each with the most frequent one; of
  /// equally frequent ones the smallest.
  std::vector<std::pair<int, int>> ChooseJumps(unsigned nbTriangles) {
    std::vector<std::pair<int, int>> chosen;
    for (auto& [operand, histogram] : _histograms) {
      // Jumps of 0 were not counted, so they are what remains of the total: of 10 triangles with 7
      // at jump 1, the other 3 have 0. An operand without any jump in the patch has no histogram
      // and needs no choice.
      unsigned nbZeros = nbTriangles;
      for (const auto& entry : histogram) nbZeros -= entry.second;
      if (nbZeros > 0) histogram[0] = nbZeros;
      // A single entry means that the triangles already agree, and nothing is to be stored.
      if (histogram.size() < 2 || (_operandFilter && !(*_operandFilter)(operand))) continue;
      const auto isRarer = [](const auto& a, const auto& b) { return a.second < b.second; };
      chosen.emplace_back(operand, std::max_element(histogram.begin(), histogram.end(), isRarer)->first);
    }
    return chosen;
  }

  QORPolyBodyOverlay& _overlay;
  CPBMLayer& _layer;
  // Null accepts every operand.
  const std::function<bool(int)>* _operandFilter;
  bool _flipByMajority;
  int _seedOrientation = 1;
  std::map<int, std::map<int, unsigned>> _histograms;  ///< by operand and jump, without the jump 0
};

}  // namespace

HRESULT ReconcilePatchOrientation(QORPolyBodyOverlay& overlay, const PatchCPBMBuilder::CellFilter& cellFilter,
                                  const PatchCPBMBuilder::FaceTriangleFilter& faceFilter,
                                  const std::function<bool(int operand)>* operandFilter, bool flipByMajority,
                                  QORProgressCallback*, QORPolyOverlayDebug*) {
  std::shared_ptr<CPBMLayer> layer;
  const HRESULT code = CreatePatchCPBMLocal(overlay, cellFilter, faceFilter, nullptr, nullptr, layer);
  if (FAILED(code)) return code;
  ReconcileOrientationOp operation(overlay, *layer, operandFilter, flipByMajority);
  return layer->VisitPatches([&](int patch) {
    operation.Reconcile(patch);
    return S_OK;
  });
}

// Applies no cell filter and accepts every operand.
HRESULT ReconcilePatchOrientation(QORPolyBodyOverlay& overlay,
                                  const PatchCPBMBuilder::FaceTriangleFilter& faceFilter, bool flipByMajority,
                                  QORProgressCallback* progress, QORPolyOverlayDebug* debug) {
  return ReconcilePatchOrientation(overlay, {}, faceFilter, nullptr, flipByMajority, progress, debug);
}

}  // namespace PolyOverlay
