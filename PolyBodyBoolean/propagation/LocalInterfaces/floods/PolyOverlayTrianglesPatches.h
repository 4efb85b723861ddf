#pragma once

#include <utility>
#include <vector>

#include "PolyFunctionRef.h"
#include "PolyMap.h"
#include "PolyOverlayKeys.h"

namespace PolyOverlay {

/// Parts triangles of an overlay into patches, which are numbered from 0. Triangle 0 stands for a whole face.
class ITrianglesPatches {
 public:
  static constexpr int NoPatch = -1;

  virtual ~ITrianglesPatches() = default;

  virtual int GetPatchOf(const Triangle& triangle) const = 0;
  /// Gives a triangle from which the patch can be reached. False when there is no such patch.
  virtual bool GetSeed(int patch, Triangle& seed) const = 0;
  /// A property of a patch, whose meaning each kind of layer gives.
  virtual bool IsPatchFlagged(int patch) const = 0;
  /// Stops at the first failure of the callback, and returns it.
  virtual HRESULT VisitPatches(Poly::FunctionRef<HRESULT(int patch)> callback) const = 0;
  /// A property of the whole layer, whose meaning each kind of layer gives.
  virtual bool IsFlagged() const { return false; }
  virtual unsigned GetNbPatches() const;
  /// Returns (null, -1) when there is no such patch.
  virtual std::pair<QORPolyOverlayFace*, int> GetSeedTriangle(int patch) const = 0;
  /// Calls back for each triangle or whole face of the patch that is in play, until that fails.
  virtual HRESULT Visit(int patch, Poly::FunctionRef<HRESULT(const Triangle&)> callback) const = 0;
};

/// A number for some triangles of some faces.
class FaceTrianglesToID {
 public:
  void Set(const Triangle& triangle, int id) { _ids.Update(triangle, id); }
  /// Returns -1 for a triangle without one.
  int Find(const Triangle& triangle) const {
    const int* const id = _ids.Find(triangle);
    return id ? *id : -1;
  }

 private:
  Poly::Map<Triangle, int> _ids;
};

/// Patches whose triangles hang together by bars. It stores the patch of each triangle, and walks a patch by
/// a flood from the first triangle that it was given. So `Visit` uses the flood marks, and clears them first.
class ConnexeTrianglesPatchLayerInfo : public ITrianglesPatches {  // spare
 public:
  explicit ConnexeTrianglesPatchLayerInfo(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// A triangle that has no patch of its own has that of its whole face.
  int GetPatchOf(const Triangle& triangle) const override;
  bool GetSeed(int patch, Triangle& seed) const override;
  HRESULT VisitPatches(Poly::FunctionRef<HRESULT(int patch)> callback) const override;
  std::pair<QORPolyOverlayFace*, int> GetSeedTriangle(int patch) const override;
  HRESULT Visit(int patch, Poly::FunctionRef<HRESULT(const Triangle&)> callback) const override;

  /// Returns the number of a new patch with this triangle.
  virtual int AddPatch(QORPolyOverlayFace* face, int triangle);
  /// E_FAIL when there is no such patch.
  virtual HRESULT AddTriangleToPatch(QORPolyOverlayFace* face, int triangle, int patch);
  /// Returns the number of a new patch without triangles.
  int AddPatch();

 protected:
  struct PatchRecord {
    QORPolyOverlayFace* seedFace = nullptr;
    int seedTriangle = 0;
    bool isActive = true;  ///< others are neither counted nor visited
  };

  bool Exists(int patch) const { return patch >= 0 && patch < std::ssize(_patches); }

  QORPolyBodyOverlay& _overlay;
  FaceTrianglesToID _patchOfTriangle;
  std::vector<PatchRecord> _patches;
};

}  // namespace PolyOverlay
