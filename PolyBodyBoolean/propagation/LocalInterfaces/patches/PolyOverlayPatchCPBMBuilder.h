#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "PolyOverlayTrianglesPatches.h"

namespace PolyOverlay {

/// Parts the triangles of an overlay into *patches*: the largest pieces that hang together by bars on which
/// exactly two triangles lie ("connected per bar, manifold"). Elements that are tied permanently count as
/// one, and triangles that are out of play take no part.
///
/// An untouched face joins a patch as a whole, under the triangle number 0. One that is not of one piece, or
/// ends without an edge, is made a touched one first.
class PatchCPBMBuilder {
 public:
  class TrianglePatchLayer;
  // The filters are asked from several threads at once. Empty ones let everything pass.
  using CellFilter = std::function<bool(const QORPolyOverlayCell&)>;
  using FaceTriangleFilter = std::function<bool(QORPolyOverlayFace*, int triangle)>;
  /// Returns true if two triangles on one bar may share a patch.
  using TrianglePairFilter = std::function<bool(const Triangle&, const Triangle&)>;
  /// Returns true if the bar between two reference tips PARTS patches.
  using TipPairFilter = std::function<bool(const Tip&, const Tip&)>;

  explicit PatchCPBMBuilder(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// Replaces the layer. The patches are numbered in the order of their smallest keys, whatever the number
  /// of threads.
  HRESULT Run();

  /// Null before the first successful run.
  const std::shared_ptr<TrianglePatchLayer>& GetLayer() const { return _layer; }
  /// With `collectCutBars`: the references of the bars that part patches, in ascending order. One bar stands
  /// for an edge between untouched faces.
  const std::vector<Bar>& GetCutBars() const { return _cutBars; }

  CellFilter cellFilter;
  FaceTriangleFilter faceTriangleFilter;
  TrianglePairFilter trianglePairFilter;
  TipPairFilter tipPairFilter;
  bool collectCutBars = false;

 private:
  class Forest;
  class TipPatchQuery;

  bool Accepts(QORPolyOverlayFace* face, int triangle) const;
  void SpreadFacesOfSeveralPieces();
  void JoinAcrossPlainBars(QORPolyOverlayFace* face, Forest& forest, std::vector<Tip>& otherTips) const;
  void AddTipsOfBorders(std::vector<Tip>& tips) const;
  void FillPatches(Forest& forest, TrianglePatchLayer& layer) const;

  QORPolyBodyOverlay& _overlay;
  std::shared_ptr<TrianglePatchLayer> _layer;
  std::vector<Bar> _cutBars;
};

/// The patches that a `PatchCPBMBuilder` has found, and how each triangle is turned within its patch. It does
/// not follow edits of the meshes.
class PatchCPBMBuilder::TrianglePatchLayer : public ITrianglesPatches {
 public:
  struct CPBMPatchRecord {
    QORPolyOverlayFace* seedFace = nullptr;
    int seedTriangle = 0;  ///< with the face, the smallest key of the patch
    int orientation = 1;   ///< of the patch against its seed
    unsigned nbTriangles = 0;
    bool hasOrientationConflict = false;  ///< its triangles cannot all be turned alike
    bool hasBorder = false;               ///< some bar has one triangle only
  };
  struct Membership {
    int patch = NoPatch;
    int orientation = 1;  ///< +1 when the mesh's triangle turns as the seed does
  };

  /// Every triangle of a face that is stored as a whole has the answer of the face.
  Membership Lookup(const Triangle& triangle) const;
  CPBMPatchRecord& GetRecord(int patch) { return _records[patch]; }
  const CPBMPatchRecord& GetRecord(int patch) const { return _records[patch]; }
  /// The triangles and whole faces of a patch, in ascending order.
  std::span<const Triangle> GetMembers(int patch) const {
    return {_members.data() + _starts[patch], _members.data() + _starts[patch + 1]};
  }

  int GetPatchOf(const Triangle& triangle) const override { return Lookup(triangle).patch; }
  bool GetSeed(int patch, Triangle& seed) const override;
  /// Returns true if the patch has a free border.
  bool IsPatchFlagged(int patch) const override { return Exists(patch) && _records[patch].hasBorder; }
  HRESULT VisitPatches(Poly::FunctionRef<HRESULT(int patch)> callback) const override;
  /// The patches are numbered without gaps.
  bool IsFlagged() const override { return true; }
  unsigned GetNbPatches() const override { return static_cast<unsigned>(_records.size()); }
  std::pair<QORPolyOverlayFace*, int> GetSeedTriangle(int patch) const override;
  /// Leaves the flood marks alone.
  HRESULT Visit(int patch, Poly::FunctionRef<HRESULT(const Triangle&)> callback) const override;

 private:
  friend class PatchCPBMBuilder;

  bool Exists(int patch) const { return patch >= 0 && patch < std::ssize(_records); }

  /// By cell id and triangle: the patch plus 1, times the orientation. A whole face has just the entry 0.
  std::vector<std::vector<int>> _values;
  std::vector<CPBMPatchRecord> _records;
  std::vector<Triangle> _members;    ///< patch after patch
  std::vector<std::size_t> _starts;  ///< of each patch in `_members`, and their end
};

using CPBMLayer = PatchCPBMBuilder::TrianglePatchLayer;

/// Runs a builder with these filters, of which the last two may be null. A failure leaves `layer` as it is.
HRESULT CreatePatchCPBMLocal(QORPolyBodyOverlay& overlay, const PatchCPBMBuilder::CellFilter& cellFilter,
                             const PatchCPBMBuilder::FaceTriangleFilter& faceTriangleFilter,
                             const PatchCPBMBuilder::TrianglePairFilter* trianglePairFilter,
                             const PatchCPBMBuilder::TipPairFilter* tipPairFilter,
                             std::shared_ptr<CPBMLayer>& layer);

}  // namespace PolyOverlay
